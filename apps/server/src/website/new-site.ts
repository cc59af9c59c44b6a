import type { MenuItem, SitePage } from '@common/wire/website';

type Language = 'en' | 'es';

const words = {
  en: {
    home: ['Home', 'Who we are, when we play, and how to join in.'],
    news: ['News', 'What happens at the club.'],
    contact: ['Contact', 'Where to find us and whom to ask.'],
  },
  es: {
    home: ['Inicio', 'Quiénes somos, cuándo jugamos y cómo participar.'],
    news: ['Noticias', 'Lo que pasa en el club.'],
    contact: ['Contacto', 'Dónde estamos y a quién preguntar.'],
  },
} satisfies Record<Language, Record<string, [name: string, description: string]>>;

const item = (anchorText: string, page: string): Partial<MenuItem> => ({
  anchorText,
  editAnchor: true,
  showIcon: false,
  iconUrl: '',
  canDelete: page !== '/',
  page,
  pageData: null,
  externalDestination: false,
});

/** What every new website begins with. */
export function newMenu(language: Language) {
  const { home, news, contact } = words[language];
  return {
    mainMenu: [item(home[0], '/'), item(news[0], 'news'), item(contact[0], 'contact')],
    settings: { horizontal: true },
    editedTimestamp: -1,
  };
}

const page = (template: string, url: string, [pageName, description]: string[]): Partial<SitePage> => ({
  ...{ template, url, pageName, title: pageName, description, editedTimestamp: -1, bannerImageUrl: '' },
  data: template === 'News index' ? { newsSectionIds: [], incTeamsNewsSection: true } : {},
});

export function newPages(language: Language) {
  const { home, news, contact } = words[language];
  return [page('home', '/', home), page('News index', 'news', news), page('Contact', 'contact', contact)];
}
