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

/** The number of entries on one page of a list. */
const onePage = 12;

/** The published website of a club: the templates of its pages, the data of their lists, and preview pictures. */
export class PublishedSite {
  private readonly files = new Map<string, string>();
  /** When each file was drawn, and whom it may name. */
  private readonly drawn = new Map<string, Pick<DrawnPage, 'startedAt' | 'namedUserIds'>>();
  /** When something last changed in the club that its pages may show. */
  private changed = 0;
  /**
   * People who have left or no longer want to be shown, and since when. Older pages that name them aren’t shown any
   * more.
   */
  private readonly hidden = new Map<number, number>();
  /** The preview pictures for shared links, by path, with the page to which they belong. */
  private readonly pictures = new Map<string, { url: string; picture: Buffer }>();
  /** The page to which each data file for scripts belongs. */
  private readonly dataOf = new Map<string, string>();
  /** Old addresses with their new ones. Undefined until they have been read. */
  redirects?: ReadonlyMap<string, string>;
  /** The menu when it was last published. */
  menu?: string;
  /** The sponsors when they were last published. */
  sponsors?: string;
  /** Whether the published menu is empty, because the club had no website when it was drawn. */
  private hasNoEntries = false;
  /** The data from which each page was drawn, by address. */
  private readonly origins = new Map<string, DrawnPage>();
  /** Finished pages, until something is published. */
  private readonly served = new Map<string, string>();

  constructor(private readonly dirRoute: string) {}

  /** Replaces all files of one drawing at once, so that visitors never see half of them. */
  put(files: readonly PublishFile[], origin?: DrawnPage): void {
    const paths = files.map(({ outputFilename }) => plain(outputFilename));
    const page = paths.find((path) => path.endsWith('.ejs') && !path.startsWith('partials/'));
    for (const { outputFilename, content } of files) {
      const path = plain(outputFilename);
      this.files.set(path, content);
      if (page && path.endsWith('-data.json')) {
        this.dataOf.set(path, urlOf(page));
      }
      this.drawn.set(path, origin ?? { startedAt: Date.now(), namedUserIds: new Set() });
    }
    if (paths.includes('partials/sponsors.ejs')) {
      this.sponsors = origin?.sponsors;
    }
    if (paths.includes(menuPart)) {
      this.menu = origin?.menu;
      this.hasNoEntries = !!origin?.hasNoSite;
    }
    // The club now has a home page, so the empty menu has to be drawn again.
    if (page === 'index.ejs' && this.hasNoEntries) {
      this.drawn.delete(menuPart);
    }
    if (page && origin) {
      this.origins.set(urlOf(page), origin);
    }
    this.served.clear();
  }

  /** The id of the page that was published at this address. It may have moved since. */
  recordOf(url: string): number | undefined {
    return this.origins.get(url)?.record?.sitesPageId;
  }

  /** The title of a page when it was published. */
  titleOf({ url, sitesPageId }: SitePage): string | undefined {
    const record = this.originOf(url)?.record;
    return record?.sitesPageId === sitesPageId ? record.title : undefined;
  }

  /** Whether somebody has edited a page since it was drawn. */
  isOlderThan({ url, sitesPageId, editedTimestamp }: SitePage): boolean {
    const record = this.origins.get(url)?.record;
    return record?.sitesPageId === sitesPageId && record.editedTimestamp < editedTimestamp;
  }

  change(): void {
    this.changed = Date.now();
  }

  /** Stops showing pages that name this person, until they are drawn again. */
  hide(userAccountId: number): void {
    this.hidden.set(userAccountId, Date.now());
    for (const [path, { url }] of this.pictures) {
      if (!this.isShown(url)) {
        this.pictures.delete(path);
      }
    }
    this.served.clear();
  }

  /** The published data of a page, so that it can be drawn again without publishing later changes. */
  originOf(url: string): DrawnPage | undefined {
    return this.hasPage(url) ? this.origins.get(url) : undefined;
  }

  has(path: string): boolean {
    return this.files.has(plain(path));
  }

  /** Finds a file that belongs to a page: its preview picture, or data for its scripts. */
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
    const { startedAt = 0, namedUserIds = [] } = this.drawn.get(path) ?? {};
    return [...namedUserIds].some((id) => (this.hidden.get(id) ?? -1) >= startedAt);
  }

  /** Whether the page and all its parts can be shown to visitors as they are. */
  isShown(url: string): boolean {
    const paths = [templateOf(url), ...this.partsOf(url)];
    return paths.every((path) => this.files.has(path) && !this.isHidden(path));
  }

  /** Whether the page has to be drawn again, because something has changed since. */
  isDue(url: string, since = 0): boolean {
    return this.isOld(templateOf(url), since) || this.refreshOf(url) < Date.now();
  }

  /** The parts of a page that have to be drawn again, or were never drawn. */
  dueParts(url: string, since = 0): string[] {
    return this.partsOf(url).filter((path) => this.isOld(path, since));
  }

  private isOld(path: string, since: number): boolean {
    return (this.drawn.get(path)?.startedAt ?? 0) <= Math.max(this.changed, since) || this.isHidden(path);
  }

  /** A list of today’s matches says in the page until when it is valid. */
  private refreshOf(url: string): number {
    const page = this.files.get(templateOf(url)) ?? '';
    return Number(/class="refreshDue"[^>]* refresh="(\d+)"/.exec(page)?.[1] ?? Infinity);
  }

  /**
   * Removes somebody from the published pages as a person to whom visitors can write. Everything else stays as it was
   * published.
   */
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

  /** Changes the texts of published pages, for example to remove a deleted document. */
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

  /** Whether a page offers to write to a member. `contact` is their encrypted id. */
  offers(contact: string, isGone: (url: string) => boolean): boolean {
    return [...this.files].some(([path, text]) => {
      const isThere = path.startsWith('partials/') || !isGone(urlOf(path));
      return path.endsWith('.ejs') && isThere && !this.isHidden(path) && text.includes(`"${contact}"`);
    });
  }

  /** Whether the published home page features this page. */
  features(url: string): boolean {
    return !!this.files.get('partials/promoFeed.ejs')?.includes(`/${url}"`);
  }

  /** The addresses of all published pages. */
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

  /**
   * Creates a page for a visitor. If it has a list, it shows one page of the entries with this tag, without those that
   * `isGone`.
   */
  serve(
    url: string,
    { listPage = 1, tag = '', isGone = () => false }: Partial<ListWish> = {},
  ): string | undefined {
    const template = this.files.get(templateOf(url));
    if (template === undefined || this.isHidden(templateOf(url))) return undefined;

    const all = JSON.parse(this.files.get(`data/${url}_data.json`) ?? '[]') as ListItem[];
    const listed = all.filter((item) => !isGone(item.url));
    // A tag that all entries have is useless as a filter.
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

/** The published websites, by the code of the club. */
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
/** Addresses have no leading "/", except for the home page and the “Page not found” page. */
const urlOf = (path: string) => {
  const address = path.replace(/\.ejs$/, '');
  if (address === 'index') return '/';
  return address === '404' ? '/404' : address;
};
const templateOf = (url: string) => `${url === '/' ? 'index' : plain(url)}.ejs`;
