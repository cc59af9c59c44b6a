import { decodeUriSafely } from './parse-url';

/** What is to be drawn of a club's website: parts that pages share, or else a page. */
export interface RenderTarget {
  page: string;
  partials: string[];
  /** Without the parts that all pages share. */
  noPartials: boolean;
}

/** "page=about&np=true", "partial=partials/menu.ejs&partial=partials%2Ffooter.ejs" */
export const parseRenderTarget = (query: URLSearchParams): RenderTarget => ({
  page: query.get('page') || '/',
  partials: query.getAll('partial').map(decodeUriSafely),
  noPartials: query.get('np') === 'true',
});

/** The same again, and nothing else that the text had with it. */
export function formatRenderTarget({ page, partials, noPartials }: RenderTarget): string {
  // It is read twice: by the page's address, and as the name of a file.
  if (partials.length) return partials.map((path) => `partial=${escaped(escaped(path))}`).join('&');
  return `page=${escaped(page)}${noPartials ? '&np=true' : ''}`;
}

const escaped = (text: string) => encodeURIComponent(text).replaceAll('%2F', '/');
