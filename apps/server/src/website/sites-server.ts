import { isPublicPage } from '@common/site-pages';
import { Environment } from '@common/environment';
import type { ContentBlock, MenuItem, PageLayout, SiteMenu, SitePage } from '@common/wire/website';
import { at } from '../demo/tools';
import { File, insist, type Paths, StatusRefusal } from '../handlers';
import { areaState, type World } from '../world';
import { type Site, sitesOf } from './demo';
import { mayPublish } from './rights';

/** Published pages by the club's code and their address. They stay as they are until they are published again. */
const publishedOf = areaState((world) => {
  const published = new Map<string, Map<string, string>>();
  for (const club of [...world.clubs.keys(), 'brivel']) {
    const pages = new Map<string, string>();
    for (const page of siteFor(world, club)?.pages.values() ?? []) {
      if (page.lastPublishedTimestamp && !page.data.isDraft) pages.set(page.url, draw(world, club, page));
    }
    published.set(club, pages);
  }
  return published;
});

interface PublishRequest {
  publishPost?: { publishUrls?: string[] };
}

/** Plays the server that shows the clubs' websites to the world. */
export const sitesServerPaths = (world: World): Paths => ({
  'POST /sites/': ({ rest, body, fields, pass }) => {
    const [club = '', action = ''] = rest.split('/');
    const { publishPost } = fields as PublishRequest;
    const routes = publishPost?.publishUrls ?? [];
    if (!mayPublish(world, pass, club, action === 'publish' ? routes : undefined)) {
      throw new StatusRefusal(403, 'You may not change this site');
    }
    const pages = publishedOf(world).get(club);
    insist(pages, 'There is no such site');
    if (action === 'favicon') {
      icons.set(club, pictureIn(body));
      return {};
    }
    // Every page shows the parts that all of them share.
    const isShared = routes.some((route) => /^partial=partials.*menu\.ejs/.test(route));
    for (const route of isShared ? [...pages.keys()].map((url) => `page=${url}`) : routes) {
      const [, url] = /^page=(.*?)(&np=true)?$/.exec(route) ?? [];
      const page = [...(siteFor(world, club)?.pages.values() ?? [])].find(
        (one) => one.url === url && (one.deleted ?? -1) < 1,
      );
      if (page) pages.set(page.url, draw(world, club, page));
    }
    return 'done';
  },
  'GET /sites/': ({ rest }) => {
    const [club = '', ...path] = rest.split('/');
    if (club === 'favicons') {
      const icon = icons.get(path[0] ?? '');
      if (!icon) throw new StatusRefusal(404, 'There is no such icon');
      return new File('image/png', icon);
    }
    if (path[0] === '_traffic') return traffic(club);
    const pages = publishedOf(world).get(club);
    const url = path.join('/') || '/';
    const own = [...(siteFor(world, club)?.pages.values() ?? [])].filter((page) => page.url === url);
    const found = (!own.length || own.some(isPublicPage) ? pages?.get(url) : undefined) ?? pages?.get('/404');
    return new File('text/html; charset=utf-8', found ?? frame('Not published yet', '', ''));
  },
});

/** A month of visits, more of them at weekends. */
function traffic(club: string) {
  const isVisited = club === 'saltmarsh';
  const count = (days: number) =>
    ([0, 6].includes(new Date(at(days)).getDay()) ? 140 : 60) + ((days * 37) % 23);
  const days = Array.from({ length: 30 }, (_, day) => ({ date: at(day - 29), count: count(day - 29) }));
  const all = days.reduce((sum, day) => sum + day.count, 0);
  const share = (name: string, part: number) => ({ name, count: Math.round(all * part) });
  return {
    types: isVisited ? [share('phone', 0.66), share('computer', 0.27), share('tablet', 0.07)] : [],
    days: isVisited ? days : [],
  };
}

const icons = new Map<string, Buffer>();

/** The file of a form that holds nothing else. */
function pictureIn(body: Buffer): Buffer {
  const start = body.indexOf('\r\n\r\n') + 4;
  return body.subarray(start, body.lastIndexOf('\r\n--'));
}

function siteFor(world: World, club: string): Site | undefined {
  const id = club === 'brivel' ? Environment.brivelDravoVoucherId : world.clubs.get(club)?.dravoVoucherId;
  return sitesOf(world).get(id ?? 0);
}

function draw(world: World, club: string, page: SitePage): string {
  const site = siteFor(world, club);
  const read = <T>(name: string) => JSON.parse(site?.files.get(name) ?? 'null') as T | null;
  const menu = read<SiteMenu>('menu.json');
  const name = menu?.header?.header || world.clubs.get(club)?.title || club;
  const href = ({ page: target, externalDestination }: Pick<MenuItem, 'page' | 'externalDestination'>) =>
    externalDestination
      ? /^https?:/.test(target)
        ? escape(target)
        : '#'
      : `/sites/${escape(club)}/${target === '/' ? '' : escape(target)}`;
  const links = (items: MenuItem[]): string =>
    items
      .map((item) => {
        const text = escape(item.anchorText);
        const own = item.page ? `<a href="${href(item)}">${text}</a>` : text;
        return `<li>${own}${item.subMenuItems?.length ? `<ul>${links(item.subMenuItems)}</ul>` : ''}</li>`;
      })
      .join('');
  const layout = read<PageLayout>(`${page.data.srcUrl}.json`);
  const parts = (layout?.subPages ?? []).map(
    ({ menuText, blocks }) =>
      `<section>${menuText ? `<h2>${escape(menuText)}</h2>` : ''}${blocks.map((block) => content(block, href)).join('')}</section>`,
  );
  const news = ['home', 'News index'].includes(page.template)
    ? [...(site?.pages.values() ?? [])]
        .filter((one) => one.template === 'News article' && isPublicPage(one))
        .map(
          (one) =>
            `<li><a href="${href({ page: one.url, externalDestination: false })}">${escape(one.title)}</a></li>`,
        )
        .join('')
    : '';
  const { primary = '#123', primaryContrast = '#fff' } = world.clubs.get(club)?.sitesData?.siteColours ?? {};
  const body = `<h1>${escape(page.title)}</h1><p>${escape(page.description)}</p>${parts.join('')}${news && `<h2>News</h2><ul>${news}</ul>`}`;
  const head = `<header style="background:${colour(primary)};color:${colour(primaryContrast)}"><b>${escape(name)}</b><nav><ul>${links(menu?.mainMenu ?? [])}</ul></nav></header>`;
  return frame(`${page.title} | ${name}`, head, body);
}

function content(
  { type, blockData }: ContentBlock,
  href: (link: { page: string; externalDestination: boolean }) => string,
): string {
  if (type === 'HEADER') return `<h3>${escape(blockData)}</h3>`;
  if (type === 'TEXT') return plainMarkup(blockData);
  if (type === 'MEDIA & TEXT') return plainMarkup(blockData.text);
  if (type === 'TABLE') {
    const row = (cells: string[]) =>
      `<tr>${cells.map((cell) => `<td>${plainMarkup(cell)}</td>`).join('')}</tr>`;
    return `<table>${blockData.data.map(row).join('')}</table>`;
  }
  if (type !== 'LINKS') return '';
  return blockData
    .map(({ anchorText, page, externalDestination = false }) => {
      return `<p><a href="${href({ page, externalDestination })}">${escape(anchorText)}</a></p>`;
    })
    .join('');
}

const frame = (title: string, head: string, body: string) =>
  `<!doctype html><html lang="en"><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${escape(title)}</title><style>body{margin:0;font:17px/1.5 system-ui,sans-serif}header{padding:16px}main{max-width:44rem;margin:auto;padding:16px}a{color:inherit}nav ul{display:flex;flex-wrap:wrap;gap:4px 16px;padding:0;list-style:none}td{padding:4px 16px 4px 0}</style>${head}<main>${body || `<h1>${escape(title)}</h1>`}</main></html>`;

const signs: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
const escape = (text: string) => text.replace(/[&<>"]/g, (sign) => signs[sign] ?? '');
const colour = (text: string) => (/^#[0-9a-f]{3,8}$/i.test(text) ? text : '#123');

/** What people wrote keeps its emphasis and lists; nothing else of it is more than text. */
function plainMarkup(text: string): string {
  return escape(text.replaceAll('&nbsp;', ' ').replaceAll('&amp;', '&')).replace(
    /&lt;(\/?)(p|strong|b|em|i|u|ul|ol|li|br)&gt;/g,
    '<$1$2>',
  );
}
