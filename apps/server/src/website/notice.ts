/*
 * Builds complete HTML pages as strings, for a club whose page can’t be shown and for an address
 * without a club. Each of the two page builders picks its texts by language and hands finished
 * HTML to `buildPage`, which inserts the parts unchanged. That is why the club’s name, its icon
 * and the app’s address go through `escapeHtml` before they get there, while the fixed texts are
 * used as they stand.
 */
import { withoutStockImages } from '@common/branding';
import { siteColours, websiteLanguage } from '@common/site-pages';
import type { StoredClub } from '../world';
import { ASSETS_PATH } from './static';

const noticeTexts = {
  notYet: {
    en: ['No website yet', 'This club doesn’t have a website yet.'],
    es: ['Aún no hay web', 'Este club todavía no tiene página web.'],
  },
  /** Only used if the website’s own “Page not found” page couldn’t be drawn. */
  missing: {
    en: ['Page not found', 'It may have moved. Try the club’s home page.'],
    es: ['Página no encontrada', 'Puede que haya cambiado de sitio. Prueba en la portada del club.'],
  },
  soon: {
    en: ['This page is almost ready', 'It will open here in a moment.'],
    es: ['Esta página está casi lista', 'Se abrirá aquí en un momento.'],
  },
} as const;

const unknownClubTexts = {
  en: [
    'We couldn’t find this club',
    'Please check the address for typos. You can also find your club in the app.',
    'Open the app',
  ],
  es: [
    'No hemos encontrado este club',
    'Revisa si la dirección está bien escrita. También puedes encontrar tu club en la app.',
    'Abrir la app',
  ],
} as const;

/**
 * A simple page that visitors see if the club has no website, or if a page is missing or not ready. It has the club’s
 * language and colours.
 */
export function createNoticePage(kind: keyof typeof noticeTexts, club: StoredClub): string {
  const language = websiteLanguage(club);
  const [title, text] = noticeTexts[kind][language];
  const clubName = escapeHtml(club.title);
  // Without an icon of its own, the club gets no `img` element at all, rather than one with an
  // empty address.
  const { groupIcon } = withoutStockImages(club);
  const crest = groupIcon ? `<img src="${escapeHtml(groupIcon)}" alt="">` : '';
  // Only the `soon` notice reloads itself, every 15 seconds, so the visitor gets the real page
  // once it is served at this address. The other notices stay as they are.
  const reloadTag = kind === 'soon' ? '<meta http-equiv="refresh" content="15">' : '';
  return buildPage({
    language,
    title: `${title} | ${clubName}`,
    head: `${reloadTag}<style>${siteColours(club).rule}</style>`,
    menu: `<a class="menu-club" href="/sites/${club.club}/">${crest}<span>${clubName}</span></a>`,
    content: `<h1>${title}</h1><p>${text}</p>`,
  });
}

/** The page at an address that belongs to no club, in the visitor’s language. */
export function createUnknownClubPage(language: 'en' | 'es', appUrl: string): string {
  const [title, text, buttonText] = unknownClubTexts[language];
  const href = escapeHtml(appUrl);
  return buildPage({
    language,
    title,
    menu: `<a class="menu-club" href="${href}"><span>Brivel</span></a>`,
    content: `<h1>${title}</h1><p>${text}</p><div class="links"><a class="button-brand" href="${href}">${buttonText}</a></div>`,
  });
}

function buildPage(parts: { language: string; title: string; head?: string; menu: string; content: string }) {
  // The extra head content comes after the stylesheet, so the club’s colour rule wins over rules
  // of equal specificity in `main.css`. Without the `''` fallback, the word “undefined” would end
  // up in the page.
  return [
    `<!doctype html><html lang="${parts.language}" class="menu-horizontal doc-root"><head><meta charset="utf-8">`,
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    `<title>${parts.title}</title><link rel="stylesheet" href="${ASSETS_PATH}/main.css">${parts.head ?? ''}</head>`,
    `<body class="bg-body not-found-page"><header class="menu">${parts.menu}</header>`,
    `<div class="page"><section class="not-found">${parts.content}</section></div></body></html>`,
  ].join('');
}

/**
 * The ampersand must be replaced first: otherwise `<` would become `&lt;` and then `&amp;lt;`.
 * Single quotes stay unchanged, so attributes that hold an escaped value need double quotes.
 */
export const escapeHtml = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
