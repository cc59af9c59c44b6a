import type { PublishFile, SitePage } from '@common/wire/website';
import ejs from 'ejs';
import { FileResponse } from '../handlers';
import { areaState, type DrawnPage, type RenamedTeam } from '../world';
import { renameTeamInMenu } from './menu-text';
import { sharedScriptTag } from './static';
import { removeContact } from './visitors';

interface ListItem {
  url: string;
  tags?: string;
  tagTitles?: string[];
}

interface ListRequest {
  listPage: number;
  tag: string;
  isUnavailable: (url: string) => boolean;
}

const MENU_PATH = 'partials/menu.ejs';

/** The number of entries on one page of a list. */
const ENTRIES_PER_PAGE = 12;

/** The published website of a club: the templates of its pages, the data of their lists, and preview pictures. */
export class PublishedSite {
  private readonly files = new Map<string, string>();
  /** When each file was drawn, and whom it may name. */
  private readonly drawingsByPath = new Map<string, Pick<DrawnPage, 'startedAt' | 'namedUserIds'>>();
  /** When something last changed in the club that its pages may show. */
  private lastChangedAt = 0;
  /**
   * People who have left or no longer want to be shown, and since when. Older pages that name them aren’t shown any
   * more.
   */
  private readonly hiddenMemberTimes = new Map<number, number>();
  /** The preview pictures for shared links, by path, with the page to which they belong. */
  private readonly pictures = new Map<string, { url: string; picture: Buffer }>();
  /** The page to which each data file for scripts belongs. */
  private readonly pageUrlByDataFile = new Map<string, string>();
  /** Old addresses with their new ones. Undefined until they have been read. */
  redirects?: ReadonlyMap<string, string>;
  /** The menu when it was last published. */
  menu?: string;
  /** The sponsors when they were last published. */
  sponsors?: string;
  /** Whether the published menu is empty, because the club had no website when it was drawn. */
  private hasEmptyMenu = false;
  /** The data from which each page was drawn, by address. */
  private readonly drawingsByUrl = new Map<string, DrawnPage>();
  /** Finished pages, until something is published. */
  private readonly finishedPages = new Map<string, string>();

  constructor(private readonly dirRoute: string) {}

  /** Replaces all files of one drawing at once, so that visitors never see half of them. */
  storeFiles(files: readonly PublishFile[], origin?: DrawnPage): void {
    const paths = files.map(({ outputFilename }) => withoutLeadingSlashes(outputFilename));
    const page = paths.find((path) => path.endsWith('.ejs') && !path.startsWith('partials/'));
    for (const { outputFilename, content } of files) {
      const path = withoutLeadingSlashes(outputFilename);
      this.files.set(path, content);
      if (page && path.endsWith('-data.json')) {
        this.pageUrlByDataFile.set(path, urlOfTemplate(page));
      }
      this.drawingsByPath.set(path, origin ?? { startedAt: Date.now(), namedUserIds: new Set() });
    }
    if (paths.includes('partials/sponsors.ejs')) {
      this.sponsors = origin?.sponsors;
    }
    if (paths.includes(MENU_PATH)) {
      this.menu = origin?.menu;
      this.hasEmptyMenu = !!origin?.hasNoSite;
    }
    // The club now has a home page, so the empty menu has to be drawn again.
    if (page === 'index.ejs' && this.hasEmptyMenu) {
      this.drawingsByPath.delete(MENU_PATH);
    }
    if (page && origin) {
      this.drawingsByUrl.set(urlOfTemplate(page), origin);
    }
    this.finishedPages.clear();
  }

  /** The id of the page that was published at this address. It may have moved since. */
  publishedPageId(url: string): number | undefined {
    return this.drawingsByUrl.get(url)?.record?.sitesPageId;
  }

  /** The title of a page when it was published. */
  publishedTitleOf({ url, sitesPageId }: SitePage): string | undefined {
    const record = this.publishedDrawingOf(url)?.record;
    return record?.sitesPageId === sitesPageId ? record.title : undefined;
  }

  /** Whether somebody has edited a page since it was drawn. */
  isOlderThan({ url, sitesPageId, editedTimestamp }: SitePage): boolean {
    const record = this.drawingsByUrl.get(url)?.record;
    return record?.sitesPageId === sitesPageId && record.editedTimestamp < editedTimestamp;
  }

  markAsChanged(): void {
    this.lastChangedAt = Date.now();
  }

  /** Stops showing pages that name this person, until they are drawn again. */
  hideMember(userAccountId: number): void {
    this.hiddenMemberTimes.set(userAccountId, Date.now());
    for (const [path, { url }] of this.pictures) {
      if (!this.canShowPage(url)) {
        this.pictures.delete(path);
      }
    }
    this.finishedPages.clear();
  }

  /** The published data of a page, so that it can be drawn again without publishing later changes. */
  publishedDrawingOf(url: string): DrawnPage | undefined {
    return this.hasPage(url) ? this.drawingsByUrl.get(url) : undefined;
  }

  hasFile(path: string): boolean {
    return this.files.has(withoutLeadingSlashes(path));
  }

  /** Finds a file that belongs to a page: its preview picture, or data for its scripts. */
  findAttachedFile(path: string): { url?: string; file: FileResponse } | undefined {
    const shot = this.pictures.get(path);
    if (shot) return { url: shot.url, file: new FileResponse('image/png', shot.picture) };
    const data = path.endsWith('-data.json') ? this.files.get(path) : undefined;
    return data === undefined
      ? undefined
      : { url: this.pageUrlByDataFile.get(path), file: new FileResponse('application/json', data) };
  }

  addPicture(path: string, outputFilename: string, picture: Buffer): void {
    this.pictures.set(path, { url: urlOfTemplate(withoutLeadingSlashes(outputFilename)), picture });
  }

  hasPage(url: string): boolean {
    return this.files.has(templatePathOf(url));
  }

  private namesHiddenMember(path: string): boolean {
    const { startedAt = 0, namedUserIds = [] } = this.drawingsByPath.get(path) ?? {};
    return [...namedUserIds].some((id) => (this.hiddenMemberTimes.get(id) ?? -1) >= startedAt);
  }

  /** Whether the page and all its parts can be shown to visitors as they are. */
  canShowPage(url: string): boolean {
    const paths = [templatePathOf(url), ...this.includedPaths(url)];
    return paths.every((path) => this.files.has(path) && !this.namesHiddenMember(path));
  }

  /** Whether the page has to be drawn again, because something has changed since. */
  isPageOutdated(url: string, since = 0): boolean {
    return this.isFileOutdated(templatePathOf(url), since) || this.expiryOf(url) < Date.now();
  }

  /** The parts of a page that have to be drawn again, or were never drawn. */
  findOutdatedParts(url: string, since = 0): string[] {
    return this.includedPaths(url).filter((path) => this.isFileOutdated(path, since));
  }

  private isFileOutdated(path: string, since: number): boolean {
    return (
      (this.drawingsByPath.get(path)?.startedAt ?? 0) <= Math.max(this.lastChangedAt, since) ||
      this.namesHiddenMember(path)
    );
  }

  /** A list of today’s matches says in the page until when it is valid. */
  private expiryOf(url: string): number {
    const page = this.files.get(templatePathOf(url)) ?? '';
    return Number(/class="refreshDue"[^>]* refresh="(\d+)"/.exec(page)?.[1] ?? Infinity);
  }

  /**
   * Removes somebody from the published pages as a person to whom visitors can write. Everything else stays as it was
   * published.
   */
  private removeContact(userAccountId: number, teamId?: number): void {
    for (const origin of this.drawingsByUrl.values()) {
      if (!origin.teams) continue;
      const isLeft = (id: number) => teamId === undefined || id === teamId;
      origin.teams = new Map(
        [...origin.teams].map(([id, site]) => [id, isLeft(id) ? removeContact(site, userAccountId) : site]),
      );
    }
  }

  removeFromClub(userAccountId: number): void {
    this.removeContact(userAccountId);
    this.hideMember(userAccountId);
  }

  removeFromTeam(userAccountId: number, teamId: number): void {
    this.removeContact(userAccountId, teamId);
    this.markAsChanged();
  }

  renameTeam(team: RenamedTeam): void {
    this.menu &&= renameTeamInMenu(this.menu, team);
    this.markAsChanged();
  }

  /** Changes the texts of published pages, for example to remove a deleted document. */
  changeTexts(change: (text: string) => string): void {
    for (const [url, origin] of this.drawingsByUrl) {
      const text = origin.text && change(origin.text);
      if (text !== origin.text) {
        this.drawingsByUrl.set(url, { ...origin, text });
      }
    }
    this.markAsChanged();
  }

  deletePage(url: string): void {
    this.files.delete(templatePathOf(url));
    this.finishedPages.clear();
  }

  /** Whether a page offers to write to a member. `contact` is their encrypted id. */
  hasContactCard(contact: string, isGone: (url: string) => boolean): boolean {
    return [...this.files].some(([path, text]) => {
      const isThere = path.startsWith('partials/') || !isGone(urlOfTemplate(path));
      return (
        path.endsWith('.ejs') && isThere && !this.namesHiddenMember(path) && text.includes(`"${contact}"`)
      );
    });
  }

  /** Whether the published home page features this page. */
  isFeaturedOnHomePage(url: string): boolean {
    return !!this.files.get('partials/promoFeed.ejs')?.includes(`/${url}"`);
  }

  /** The addresses of all published pages. */
  get pageUrls(): string[] {
    const templates = [...this.files.keys()].filter(
      (path) => path.endsWith('.ejs') && !path.startsWith('partials/'),
    );
    return templates.map(urlOfTemplate);
  }

  private includedPaths(url: string): string[] {
    const template = this.files.get(templatePathOf(url)) ?? '';
    const paths = Array.from(template.matchAll(/include\(viewPath \+ '([^']+)'/g), ([, path = '']) => path);
    return [...new Set(paths)];
  }

  /**
   * Creates a page for a visitor. If it has a list, it shows one page of the entries with this tag, without those that
   * are `isUnavailable`.
   */
  createPageForVisitor(
    url: string,
    { listPage = 1, tag = '', isUnavailable = () => false }: Partial<ListRequest> = {},
  ): string | undefined {
    const template = this.files.get(templatePathOf(url));
    if (template === undefined || this.namesHiddenMember(templatePathOf(url))) return undefined;

    const all = JSON.parse(this.files.get(`data/${url}_data.json`) ?? '[]') as ListItem[];
    const listed = all.filter((item) => !isUnavailable(item.url));
    // A tag that all entries have is useless as a filter.
    const newsTags = [...new Set(listed.flatMap(tagsOf))]
      .filter((one) => one && !listed.every((item) => tagsOf(item).includes(one)))
      .sort((one, other) => one.localeCompare(other));
    const newsTag = newsTags.includes(tag) ? tag : '';
    const newsJson = newsTag ? listed.filter((item) => tagsOf(item).includes(newsTag)) : listed;
    const page = Math.min(Math.max(1, listPage), Math.max(1, Math.ceil(newsJson.length / ENTRIES_PER_PAGE)));
    const key = JSON.stringify([page, listed.map((item) => item.url), newsTag, url]);
    const known = this.finishedPages.get(key);
    if (known !== undefined) return known;

    const { dirRoute } = this;
    const data = { dirRoute, viewPath: '', globalPath: 'global', page, newsJson, newsTags, newsTag };
    const html = ejs.render(template, data, { includer: (path) => ({ template: this.partTemplate(path) }) });
    this.finishedPages.set(key, html);
    return html;
  }

  private partTemplate(path: string): string {
    if (path === 'global/latestJS.ejs') return sharedScriptTag;
    return (!this.namesHiddenMember(path) && this.files.get(path)) || '';
  }
}

/** The published websites, by the code of the club. */
const publishedSitesOf = areaState((world) => {
  const known = new Map<string, PublishedSite>();
  world.memberLeftListeners.push((club, userAccountId) => known.get(club)?.removeFromClub(userAccountId));
  world.memberHiddenListeners.push((club, userAccountId) => known.get(club)?.hideMember(userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    known.get(club)?.removeFromTeam(userAccountId, teamId),
  );
  world.teamRenamedListeners.push((club, team) => known.get(club)?.renameTeam(team));
  world.calendarListeners.push((club) => known.get(club)?.markAsChanged());
  return known;
});

export function publishedSite(world: Parameters<typeof publishedSitesOf>[0], club: string): PublishedSite {
  const known = publishedSitesOf(world).get(club) ?? new PublishedSite(`/sites/${club}`);
  publishedSitesOf(world).set(club, known);
  return known;
}

const tagsOf = ({ tags = '', tagTitles = tags.split(',') }: ListItem) => tagTitles;
const withoutLeadingSlashes = (path: string) => path.replace(/^\/+/, '');
/** Addresses have no leading "/", except for the home page and the “Page not found” page. */
const urlOfTemplate = (path: string) => {
  const address = path.replace(/\.ejs$/, '');
  if (address === 'index') return '/';
  return address === '404' ? '/404' : address;
};
const templatePathOf = (url: string) => `${url === '/' ? 'index' : withoutLeadingSlashes(url)}.ejs`;
