import type { SearchEntry } from '@app/area-search';

export default [
  {
    name: 'desktopLogin',
    title: 'search.desktopLogin',
    icon: 'desktop-outline',
    opens: { appPath: '/app/desktopLogin' },
    words: `
      use it on my laptop, computer, browser, qr code, log in on a pc, web version, pc,
      use it on a computer, open on my laptop, second device, website login,
      usar en el portátil, ordenador, navegador, código qr, entrar en el pc, versión web,
      en el ordenador, otro dispositivo
    `,
  },
] satisfies SearchEntry[];
