import { withOwnPictures } from '@common/branding';
import { languageOf, siteColours } from '@common/site-pages';
import type { KeptClub } from '../world';
import { folder } from './static';

const texts = {
  notYet: {
    en: ['Not published yet', 'This club is still working on its website. Come back soon.'],
    es: ['Aún no está publicada', 'El club todavía está preparando su web. Vuelve pronto.'],
  },
  soon: {
    en: ['This page is on its way', 'That takes a moment. It opens here by itself.'],
    es: ['Esta página está en camino', 'Tarda un momento. Se abrirá aquí sola.'],
  },
} as const;

/** What visitors meet where the app has drawn nothing for them: in the club's language and colours, too. */
export function notice(kind: keyof typeof texts, club: KeptClub): string {
  const language = languageOf(club);
  const [title, text] = texts[kind][language];
  const name = escapeText(club.title);
  const { groupIcon } = withOwnPictures(club);
  const crest = groupIcon ? `<img src="${escapeText(groupIcon)}" alt="">` : '';
  return [
    `<!doctype html><html lang="${language}" class="menu-horizontal doc-root"><head><meta charset="utf-8">`,
    '<meta name="viewport" content="width=device-width, initial-scale=1">',
    kind === 'soon' ? '<meta http-equiv="refresh" content="15">' : '',
    `<title>${title} | ${name}</title><link rel="stylesheet" href="${folder}/main.css">`,
    `<style>${siteColours(club).rule}</style></head><body class="bg-body not-found-page">`,
    `<header class="menu"><a class="menu-club" href="/sites/${club.club}/">${crest}<span>${name}</span></a></header>`,
    `<div class="page"><section class="not-found"><h1>${title}</h1><p>${text}</p></section></div></body></html>`,
  ].join('');
}

export const escapeText = (text: string): string =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
