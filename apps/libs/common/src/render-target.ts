import { decodeUriSafely } from './parse-url';

/** What to render of a club's website: either parts that several pages share, or a page. */
export interface RenderTarget {
  page: string;
  partials: string[];
  /** Whether to leave out the parts that all pages share. */
  noPartials: boolean;
}

/** Reads a query such as "page=about&np=true" or "partial=partials/menu.ejs&partial=partials%2Ffooter.ejs". */
export const parseRenderTarget = (query: URLSearchParams): RenderTarget => ({
  page: query.get('page') || '/',
  partials: query.getAll('partial').map(decodeUriSafely),
  noPartials: query.get('np') === 'true',
});

/** Turns the target into a query again, without any other parameters that the original query had. */
export function formatRenderTarget(target: RenderTarget): string {
  if (target.partials.length) {
    // The path is decoded twice: as a part of the address, and as the name of a file.
    return target.partials.map((path) => `partial=${encodePath(encodePath(path))}`).join('&');
  }
  const page = `page=${encodePath(target.page)}`;
  return target.noPartials ? `${page}&np=true` : page;
}

const encodePath = (path: string) => encodeURIComponent(path).replaceAll('%2F', '/');
