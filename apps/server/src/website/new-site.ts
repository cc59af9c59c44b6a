/*
 * Builds the menu and the first three pages of a new website in English or Spanish. Menu and pages
 * take their names from the same `words` entry, so a menu item reads the same as the title of the
 * page that it opens. Both builders only return partial records without ids and store nothing.
 */
import type { MenuItem, SitePage } from '@common/wire/website';

type Language = 'en' | 'es';

/**
 * `satisfies` requires both languages and a pair for each page, but keeps the exact keys, so the
 * compiler notices if `home`, `news` or `contact` is missing where they are read.
 */
const words = {
  en: {
    home: [
      'Home',
      'Who we are, when and where we train and play, and how to join in. Players, parents and volunteers of every age are welcome.',
    ],
    news: [
      'News',
      'The latest from the club: match reports, results, changes to training and events, and stories about our players and volunteers.',
    ],
    contact: [
      'Contact',
      'Where to find us, who to ask about joining, training and matches, and how to contact the club about anything else you’d like to know.',
    ],
  },
  es: {
    home: [
      'Inicio',
      'Quiénes somos, cuándo y dónde entrenamos y jugamos, y cómo participar. Jugadores, familias y voluntarios son bienvenidos.',
    ],
    news: [
      'Noticias',
      'Lo último del club: crónicas y resultados, cambios en los entrenamientos, actividades e historias de quienes lo forman.',
    ],
    contact: [
      'Contacto',
      'Dónde estamos, a quién preguntar por inscripciones, entrenamientos y partidos, y cómo escribir al club para todo lo demás.',
    ],
  },
} satisfies Record<Language, Record<string, [name: string, description: string]>>;

const createMenuItem = (anchorText: string, page: string): Partial<MenuItem> => ({
  anchorText,
  editAnchor: true,
  showIcon: false,
  iconUrl: '',
  canDelete: page !== '/',
  page,
  pageData: null,
  externalDestination: false,
});

/** The menu of a new website. */
export function createDefaultMenu(language: Language) {
  const { home, news, contact } = words[language];
  // These addresses must equal those in `createDefaultPages`, or a menu item would lead to no
  // page. Only the home page, `/`, gets `canDelete: false`.
  return {
    mainMenu: [
      createMenuItem(home[0], '/'),
      createMenuItem(news[0], 'news'),
      createMenuItem(contact[0], 'contact'),
    ],
    settings: { horizontal: true },
    editedTimestamp: -1,
  };
}

/**
 * All news pages created here share this one object, so a change made in place would show up in
 * each of them.
 */
const allNews = { newsSectionIds: [], incTeamsNewsSection: true, incMatchReports: true, allNews: true };

const createPage = (template: string, url: string, [pageName, description]: string[]): Partial<SitePage> => ({
  template,
  url,
  pageName,
  title: pageName,
  description,
  editedTimestamp: -1,
  bannerImageUrl: '',
  data: template === 'News index' ? allNews : {},
});

export function createDefaultPages(language: Language) {
  const { home, news, contact } = words[language];
  return [
    createPage('home', '/', home),
    createPage('News index', 'news', news),
    createPage('Contact', 'contact', contact),
  ];
}
