import type { PublishFile, SitePage } from '@common/wire/website';
import ejs from 'ejs';
import { FileResponse } from '../handlers';
import { areaState, type DrawnPage, type RenamedTeam } from '../world';
import { renamedInMenu } from './menu-text';
import { latestScripts } from './static';
import { withoutContact } from './visitors';

interface ListItem {
  url: string;
  tags?: string;
  tagTitles?: string[];
}

interface ListWish {
  listPage: number;
  tag: string;
  isGone: (url: string) => boolean;
}

const menuPart = 'partials/menu.ejs';

/** Cards on one page of a list. */
const onePage = 12;

/** What a club has published: templates, with the data of their lists and their pictures. */
export class PublishedSite {
  private readonly files = new Map<string, string>();
  /** When each of them was begun, and whom it may name. */
  private readonly drawn = new Map<string, Pick<DrawnPage, 'since' | 'people'>>();
  /** When something changed in the club that its pages may show. */
  private changed = 0;
  /** Who has left, or refused to be seen as before, and when. Nobody gets what was drawn until then and names them. */
  private readonly hidden = new Map<number, number>();
  /** By their paths: the page that each shows where a link to it is shared. */
  private readonly pictures = new Map<string, { url: string; picture: Buffer }>();
  /** To which page the data belongs that its scripts read. */
  private readonly dataOf = new Map<string, string>();
  /** Old addresses with the new ones, once they were read. */
  redirects?: ReadonlyMap<string, string>;
  /** The menu as it was published. */
  menu?: string;
  /** The sponsors as they were published. */
  sponsors?: string;
  /** The menu was drawn when the club had no website yet. */
  private hasNoEntries = false;
  /** Of what the pages were made, by their addresses. */
  private readonly origins = new Map<string, DrawnPage>();
  /** Pages as visitors got them, until something is published. */
  private readonly served = new Map<string, string>();

  constructor(private readonly dirRoute: string) {}

  /** Puts a whole run in place at once, so that nobody meets half of it. */
  put(files: readonly PublishFile[], origin?: DrawnPage): void {
    const paths = files.map(({ outputFilename }) => plain(outputFilename));
    const page = paths.find((path) => path.endsWith('.ejs') && !path.startsWith('partials/'));
    for (const { outputFilename, content } of files) {
      const path = plain(outputFilename);
      this.files.set(path, content);
      if (page && path.endsWith('-data.json')) {
        this.dataOf.set(path, urlOf(page));
      }
      this.drawn.set(path, origin ?? { since: Date.now(), people: new Set() });
    }
    if (paths.includes('partials/sponsors.ejs')) {
      this.sponsors = origin?.sponsors;
    }
    if (paths.includes(menuPart)) {
      this.menu = origin?.menu;
      this.hasNoEntries = !!origin?.hasNoSite;
    }
    // Now the menu leads somewhere, and has to be drawn again.
    if (page === 'index.ejs' && this.hasNoEntries) {
      this.drawn.delete(menuPart);
    }
    if (page && origin) {
      this.origins.set(urlOf(page), origin);
    }
    this.served.clear();
  }

  /** Which record a page was made of, so that it is found at another address later. */
  recordOf(url: string): number | undefined {
    return this.origins.get(url)?.record?.sitesPageId;
  }

  /** What a page was called when it was published. */
  titleOf({ url, sitesPageId }: SitePage): string | undefined {
    const record = this.originOf(url)?.record;
    return record?.sitesPageId === sitesPageId ? record.title : undefined;
  }

  /** Whether somebody has changed a page since it was drawn. */
  isOlderThan({ url, sitesPageId, editedTimestamp }: SitePage): boolean {
    const record = this.origins.get(url)?.record;
    return record?.sitesPageId === sitesPageId && record.editedTimestamp < editedTimestamp;
  }

  change(): void {
    this.changed = Date.now();
  }

  /** Somebody has left, or doesn't want to be seen as before. */
  hide(userAccountId: number): void {
    this.hidden.set(userAccountId, Date.now());
    for (const [path, { url }] of this.pictures) {
      if (!this.isShown(url)) {
        this.pictures.delete(path);
      }
    }
    this.served.clear();
  }

  /** Of what a page is to be made that is drawn again, but not published anew. */
  originOf(url: string): DrawnPage | undefined {
    return this.hasPage(url) ? this.origins.get(url) : undefined;
  }

  has(path: string): boolean {
    return this.files.has(plain(path));
  }

  /** What goes with a page, and is there as long as that is: its picture, and what its scripts read, such as events. */
  attached(path: string): { url?: string; file: FileResponse } | undefined {
    const shot = this.pictures.get(path);
    if (shot) return { url: shot.url, file: new FileResponse('image/png', shot.picture) };
    const data = path.endsWith('-data.json') ? this.files.get(path) : undefined;
    return data === undefined
      ? undefined
      : { url: this.dataOf.get(path), file: new FileResponse('application/json', data) };
  }

  addPicture(path: string, outputFilename: string, picture: Buffer): void {
    this.pictures.set(path, { url: urlOf(plain(outputFilename)), picture });
  }

  hasPage(url: string): boolean {
    return this.files.has(templateOf(url));
  }

  private isHidden(path: string): boolean {
    const { since = 0, people = [] } = this.drawn.get(path) ?? {};
    return [...people].some((id) => (this.hidden.get(id) ?? -1) >= since);
  }

  /** Whether visitors may have the page as it is, with all its parts. */
  isShown(url: string): boolean {
    const paths = [templateOf(url), ...this.partsOf(url)];
    return paths.every((path) => this.files.has(path) && !this.isHidden(path));
  }

  /** Whether the page was drawn before something changed, or before this time. */
  isDue(url: string, since = 0): boolean {
    return this.isOld(templateOf(url), since) || this.refreshOf(url) < Date.now();
  }

  /** The parts that the page puts in of which that is so, and those that nobody has published yet. */
  dueParts(url: string, since = 0): string[] {
    return this.partsOf(url).filter((path) => this.isOld(path, since));
  }

  private isOld(path: string, since: number): boolean {
    return (this.drawn.get(path)?.since ?? 0) <= Math.max(this.changed, since) || this.isHidden(path);
  }

  /** The games of the day say until when they hold. */
  private refreshOf(url: string): number {
    const page = this.files.get(templateOf(url)) ?? '';
    return Number(/class="refreshDue"[^>]* refresh="(\d+)"/.exec(page)?.[1] ?? Infinity);
  }

  /** What was published stays as it was, but for whom visitors write to. */
  private dropContact(userAccountId: number, teamId?: number): void {
    for (const origin of this.origins.values()) {
      if (!origin.teams) continue;
      const isLeft = (id: number) => teamId === undefined || id === teamId;
      origin.teams = new Map(
        [...origin.teams].map(([id, site]) => [id, isLeft(id) ? withoutContact(site, userAccountId) : site]),
      );
    }
  }

  leaveClub(userAccountId: number): void {
    this.dropContact(userAccountId);
    this.hide(userAccountId);
  }

  leaveTeam(userAccountId: number, teamId: number): void {
    this.dropContact(userAccountId, teamId);
    this.change();
  }

  renameTeam(team: RenamedTeam): void {
    this.menu &&= renamedInMenu(this.menu, team);
    this.change();
  }

  /** What was deleted for good is no longer on published pages either. */
  changeTexts(change: (text: string) => string): void {
    for (const [url, origin] of this.origins) {
      const text = origin.text && change(origin.text);
      if (text !== origin.text) {
        this.origins.set(url, { ...origin, text });
      }
    }
    this.change();
  }

  deletePage(url: string): void {
    this.files.delete(templateOf(url));
    this.served.clear();
  }

  /** Whether a page offers to write to whom this stands for. */
  offers(contact: string, isGone: (url: string) => boolean): boolean {
    return [...this.files].some(([path, text]) => {
      const isThere = path.startsWith('partials/') || !isGone(urlOf(path));
      return path.endsWith('.ejs') && isThere && !this.isHidden(path) && text.includes(`"${contact}"`);
    });
  }

  /** Whether what the first page features leads there. */
  features(url: string): boolean {
    return !!this.files.get('partials/promoFeed.ejs')?.includes(`/${url}"`);
  }

  /** The addresses of all pages. */
  get pages(): string[] {
    const templates = [...this.files.keys()].filter(
      (path) => path.endsWith('.ejs') && !path.startsWith('partials/'),
    );
    return templates.map(urlOf);
  }

  private partsOf(url: string): string[] {
    const template = this.files.get(templateOf(url)) ?? '';
    const paths = Array.from(template.matchAll(/include\(viewPath \+ '([^']+)'/g), ([, path = '']) => path);
    return [...new Set(paths)];
  }

  /** A page as visitors see it; with lists, that page of those with the tag, less what `isGone`. */
  serve(
    url: string,
    { listPage = 1, tag = '', isGone = () => false }: Partial<ListWish> = {},
  ): string | undefined {
    const template = this.files.get(templateOf(url));
    if (template === undefined || this.isHidden(templateOf(url))) return undefined;

    const all = JSON.parse(this.files.get(`data/${url}_data.json`) ?? '[]') as ListItem[];
    const listed = all.filter((item) => !isGone(item.url));
    // What all of them have would tell nothing apart.
    const newsTags = [...new Set(listed.flatMap(tagsOf))]
      .filter((one) => one && !listed.every((item) => tagsOf(item).includes(one)))
      .sort((one, other) => one.localeCompare(other));
    const newsTag = newsTags.includes(tag) ? tag : '';
    const newsJson = newsTag ? listed.filter((item) => tagsOf(item).includes(newsTag)) : listed;
    const page = Math.min(Math.max(1, listPage), Math.max(1, Math.ceil(newsJson.length / onePage)));
    const key = JSON.stringify([page, listed.map((item) => item.url), newsTag, url]);
    const known = this.served.get(key);
    if (known !== undefined) return known;

    const { dirRoute } = this;
    const data = { dirRoute, viewPath: '', globalPath: 'global', page, newsJson, newsTags, newsTag };
    const html = ejs.render(template, data, { includer: (path) => ({ template: this.part(path) }) });
    this.served.set(key, html);
    return html;
  }

  private part(path: string): string {
    if (path === 'global/latestJS.ejs') return latestScripts;
    return (!this.isHidden(path) && this.files.get(path)) || '';
  }
}

/** By the code of the club. */
const sites = areaState((world) => {
  const known = new Map<string, PublishedSite>();
  world.memberLeftListeners.push((club, userAccountId) => known.get(club)?.leaveClub(userAccountId));
  world.memberHiddenListeners.push((club, userAccountId) => known.get(club)?.hide(userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    known.get(club)?.leaveTeam(userAccountId, teamId),
  );
  world.teamRenamedListeners.push((club, team) => known.get(club)?.renameTeam(team));
  world.calendarListeners.push((club) => known.get(club)?.change());
  return known;
});

export function publishedSite(world: Parameters<typeof sites>[0], club: string): PublishedSite {
  const known = sites(world).get(club) ?? new PublishedSite(`/sites/${club}`);
  sites(world).set(club, known);
  return known;
}

const tagsOf = ({ tags = '', tagTitles = tags.split(',') }: ListItem) => tagTitles;
const plain = (path: string) => path.replace(/^\/+/, '');
/** Addresses have no leading "/", but for the first page and the one for what isn't found. */
const urlOf = (path: string) => {
  const address = path.replace(/\.ejs$/, '');
  return address === 'index' ? '/' : address === '404' ? '/404' : address;
};
const templateOf = (url: string) => `${url === '/' ? 'index' : plain(url)}.ejs`;
