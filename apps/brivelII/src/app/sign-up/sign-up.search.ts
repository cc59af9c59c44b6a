/*
 * Two search entries for people who want to log in on another device or who can't get in. The
 * first carries an `appPath` to open; the second has neither `opens` nor `title` and is marked
 * with `isHelp` instead. In both, `words` mixes English and Spanish phrases that people may type.
 */
import type { SearchEntry } from '@app/area-search';

/**
 * Commas separate the phrases, not line breaks: “can’t log in” and “cuál es mi contraseña” each
 * run over two lines. A phrase added at the end therefore needs a comma before it.
 */
export default [
  {
    name: 'desktopLogin',
    title: 'search.desktopLogin',
    icon: 'desktop-outline',
    opens: { appPath: '/app/desktopLogin' },
    words: `
      I don’t have a smartphone, no smartphone, without a phone,
      no tengo smartphone, sin móvil,
      log in on another phone, use it on my tablet, two phones,
      entrar en otro móvil, usar en la tableta,
      use it on my laptop, computer, browser, qr code, log in on a pc, web version, pc,
      use it on a computer, open on my laptop, second device, website login,
      usar en el portátil, ordenador, navegador, código qr, entrar en el pc, versión web,
      en el ordenador, otro dispositivo
    `,
  },
  {
    name: 'noPassword',
    icon: 'key-outline',
    isHelp: true,
    words: `
      member can’t log in, un socio no puede entrar,
      can’t get in,
      no me deja entrar,
      login doesn’t work,
      cómo entro,
      code not coming, it asks for a code,
      me pide un código, he olvidado la clave,
      code expired, wrong code, sms doesn’t arrive, locked out, logged out all the time, account hacked,
      somebody uses my account, two-factor,
      no puedo entrar en la app, código incorrecto, el sms no llega, me han hackeado la cuenta,
      forgot my password, reset password, change password, new password, what is my password, can’t log
      in, code doesn’t arrive, no login code,
      he olvidado la contraseña, contraseña olvidada, cambiar contraseña, recuperar contraseña, cuál es
      mi contraseña, no puedo entrar, no me llega el código,
      parents can’t log in
    `,
  },
] satisfies SearchEntry[];
