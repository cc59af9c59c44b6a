import type { PublishFile, SitePage } from '@common/wire/website';
import ejs from 'ejs';
import { areaState } from '../area-state';
import { FileResponse } from '../handlers';
import type { DrawnPage, RenamedTeam, World } from '../world';
import { renameTeamInMenu } from './menu-text';
import { sharedScriptTag } from './static';
import { removeContact } from './visitors';

/** An entry in a list of news. */
interface ListEntry {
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
  /** When each file was drawn, and which members it may name. */
  private readonly drawingsByPath = new Map<string, Pick<DrawnPage, 'startedAt' | 'namedUserIds'>>();
  /** When something that the club’s pages may show last changed. */
  private lastChangedAt = 0;
  /**
   * When members have left the club, or have asked not to be named any more. Pages that name such a member aren’t shown
   * if they were drawn before this time.
   */
  private readonly hiddenMemberTimes = new Map<number, number>();
  /** The preview pictures for shared links, by path, with the page to which they belong. */
  private readonly pictures = new Map<string, { url: string; picture: Buffer }>();
  /**
   * The address of the page to which each data file belongs, by the path of the file. The page’s scripts load this
   * file.
   */
  private readonly pageUrlByDataFile = new Map<string, string>();
  /** The new address for each old one. Undefined until the list of redirects was read. */
  redirects?: ReadonlyMap<string, string>;
  /** The menu as it was last published. */
  menu?: string;
  /** The sponsors as they were last published. */
  sponsors?: string;
  /** Whether the published menu is empty. This is the case if the club had no home page when the menu was drawn. */
  private hasEmptyMenu = false;
  /** The data from which each page was drawn, by address. */
  private readonly drawingsByUrl = new Map<string, DrawnPage>();
  /**
   * Finished pages, so that they aren’t created again for each visitor. They are forgotten when something is published.
   */
  private readonly finishedPages = new Map<string, string>();

  constructor(private readonly dirRoute: string) {}

  /** Replaces all files of one drawing at once, so that visitors never see half of them. */
  storeFiles(files: readonly PublishFile[], drawing?: DrawnPage): void {
    const paths = files.map(({ outputFilename }) => withoutLeadingSlashes(outputFilename));
    const pagePath = paths.find(isPageTemplate);
    for (const [index, path] of paths.entries()) {
      this.files.set(path, files[index]?.content ?? '');
      this.drawingsByPath.set(path, drawing ?? { startedAt: Date.now(), namedUserIds: new Set() });
      if (pagePath && path.endsWith('-data.json')) {
        this.pageUrlByDataFile.set(path, urlOfTemplate(pagePath));
      }
    }
    if (paths.includes('partials/sponsors.ejs')) {
      this.sponsors = drawing?.sponsors;
    }
    if (paths.includes(MENU_PATH)) {
      this.menu = drawing?.menu;
      this.hasEmptyMenu = !!drawing?.hasNoSite;
    }
    // The club now has a home page, so the empty menu has to be drawn again.
    if (pagePath === 'index.ejs' && this.hasEmptyMenu) {
      this.drawingsByPath.delete(MENU_PATH);
    }
    if (pagePath && drawing) {
      this.drawingsByUrl.set(urlOfTemplate(pagePath), drawing);
    }
    this.finishedPages.clear();
  }

  /** The id of the page that was published at this address. In the app, the page may already have another address. */
  publishedPageId(url: string): number | undefined {
    return this.drawingsByUrl.get(url)?.record?.sitesPageId;
  }

  /** The title that a page had when it was published. */
  publishedTitleOf({ url, sitesPageId }: SitePage): string | undefined {
    const record = this.publishedDrawingOf(url)?.record;
    const isSamePage = record?.sitesPageId === sitesPageId;
    return isSamePage ? record.title : undefined;
  }

  /** Whether somebody has edited a page since it was drawn. */
  isEditedSincePublishing({ url, sitesPageId, editedTimestamp }: SitePage): boolean {
    const record = this.drawingsByUrl.get(url)?.record;
    const isSamePage = record?.sitesPageId === sitesPageId;
    return isSamePage && record.editedTimestamp < editedTimestamp;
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

  /** Whether one of the published files contains this text. */
  includesText(text: string): boolean {
    return [...this.files.values()].some((content) => content.includes(text));
  }

  hasFile(path: string): boolean {
    return this.files.has(withoutLeadingSlashes(path));
  }

  /** Finds a file that belongs to a page: its preview picture, or data for its scripts. */
  findAttachedFile(path: string): { url?: string; file: FileResponse } | undefined {
    const preview = this.pictures.get(path);
    if (preview) return { url: preview.url, file: new FileResponse('image/png', preview.picture) };

    const data = path.endsWith('-data.json') ? this.files.get(path) : undefined;
    if (data === undefined) return undefined;
    return { url: this.pageUrlByDataFile.get(path), file: new FileResponse('application/json', data) };
  }

  addPicture(path: string, templatePath: string, picture: Buffer): void {
    const url = urlOfTemplate(withoutLeadingSlashes(templatePath));
    this.pictures.set(path, { url, picture });
  }

  hasPage(url: string): boolean {
    return this.files.has(templatePathOf(url));
  }

  /** Whether a file may name somebody who was hidden after it was drawn. */
  private namesHiddenMember(path: string): boolean {
    const { startedAt = 0, namedUserIds = [] } = this.drawingsByPath.get(path) ?? {};
    return [...namedUserIds].some((id) => {
      const hiddenAt = this.hiddenMemberTimes.get(id) ?? -1;
      return hiddenAt >= startedAt;
    });
  }

  /** Whether the page and all its parts can be shown to visitors as they are. */
  canShowPage(url: string): boolean {
    const paths = [templatePathOf(url), ...this.includedPaths(url)];
    return paths.every((path) => this.files.has(path) && !this.namesHiddenMember(path));
  }

  /**
   * Whether a page has to be drawn again, because something has changed since it was drawn. `since` is the time of the
   * latest change in the club, such as a changed event.
   */
  isPageOutdated(url: string, since = 0): boolean {
    const hasExpired = this.expiryOf(url) < Date.now();
    return hasExpired || this.isFileOutdated(templatePathOf(url), since);
  }

  /** The parts of a page that have to be drawn again, or were never drawn. */
  findOutdatedParts(url: string, since = 0): string[] {
    return this.includedPaths(url).filter((path) => this.isFileOutdated(path, since));
  }

  private isFileOutdated(path: string, since: number): boolean {
    const drawnAt = this.drawingsByPath.get(path)?.startedAt ?? 0;
    const hasChanged = drawnAt <= Math.max(this.lastChangedAt, since);
    return hasChanged || this.namesHiddenMember(path);
  }

  /** When a page stops being valid. Only the page with today’s matches has such a time. */
  private expiryOf(url: string): number {
    const template = this.files.get(templatePathOf(url)) ?? '';
    const [, expiry] = /class="refreshDue"[^>]* refresh="(\d+)"/.exec(template) ?? [];
    return Number(expiry ?? Infinity);
  }

  /**
   * Removes a member from the contacts on the published page of a team, or of all teams if there is no `teamId`.
   * Everything else on these pages stays as it was published.
   */
  private removeContactFromPages(userAccountId: number, teamId?: number): void {
    for (const drawing of this.drawingsByUrl.values()) {
      if (!drawing.teams) continue;

      const teams = new Map(drawing.teams);
      for (const [id, sitesData] of drawing.teams) {
        const hasLeftTeam = teamId === undefined || id === teamId;
        if (hasLeftTeam) {
          teams.set(id, removeContact(sitesData, userAccountId));
        }
      }
      drawing.teams = teams;
    }
  }

  removeFromClub(userAccountId: number): void {
    this.removeContactFromPages(userAccountId);
    this.hideMember(userAccountId);
  }

  removeFromTeam(userAccountId: number, teamId: number): void {
    this.removeContactFromPages(userAccountId, teamId);
    this.markAsChanged();
  }

  renameTeam(team: RenamedTeam): void {
    if (this.menu) {
      this.menu = renameTeamInMenu(this.menu, team);
    }
    this.markAsChanged();
  }

  /** Changes the texts of published pages, for example to remove a deleted document. */
  changeTexts(changeText: (text: string) => string): void {
    for (const [url, drawing] of this.drawingsByUrl) {
      const text = drawing.text && changeText(drawing.text);
      if (text !== drawing.text) {
        this.drawingsByUrl.set(url, { ...drawing, text });
      }
    }
    this.markAsChanged();
  }

  deletePage(url: string): void {
    this.files.delete(templatePathOf(url));
    this.finishedPages.clear();
  }

  /** Whether visitors can write to a member from one of the pages. */
  hasContactCard(encryptedMemberId: string, isUnavailable: (url: string) => boolean): boolean {
    const visibleTemplates = [...this.files].filter(([path]) => {
      const isPart = path.startsWith('partials/');
      const isVisible = isPart || !isUnavailable(urlOfTemplate(path));
      return path.endsWith('.ejs') && isVisible && !this.namesHiddenMember(path);
    });
    return visibleTemplates.some(([, template]) => template.includes(`"${encryptedMemberId}"`));
  }

  /** Whether the published home page features this page. */
  isFeaturedOnHomePage(url: string): boolean {
    return !!this.files.get('partials/promoFeed.ejs')?.includes(`/${url}"`);
  }

  /** The addresses of all published pages. */
  get pageUrls(): string[] {
    return [...this.files.keys()].filter(isPageTemplate).map(urlOfTemplate);
  }

  /** The paths of the parts that a page includes. */
  private includedPaths(url: string): string[] {
    const template = this.files.get(templatePathOf(url)) ?? '';
    const includeTags = template.matchAll(/include\(viewPath \+ '([^']+)'/g);
    const paths = Array.from(includeTags, ([, path = '']) => path);
    return [...new Set(paths)];
  }

  /**
   * Creates a page for a visitor. If the page has a long list of news, it shows only the entries for this page number
   * and tag. Entries are left out if `isUnavailable` returns true for their address.
   */
  createPageForVisitor(
    url: string,
    { listPage = 1, tag = '', isUnavailable = () => false }: Partial<ListRequest> = {},
  ): string | undefined {
    const templatePath = templatePathOf(url);
    const template = this.files.get(templatePath);
    if (template === undefined || this.namesHiddenMember(templatePath)) return undefined;

    const savedEntries = JSON.parse(this.files.get(`data/${url}_data.json`) ?? '[]') as ListEntry[];
    const entries = savedEntries.filter((entry) => !isUnavailable(entry.url));
    const newsTags = usefulTagsOf(entries);
    const newsTag = newsTags.includes(tag) ? tag : '';
    const newsJson = newsTag ? entries.filter((entry) => tagsOf(entry).includes(newsTag)) : entries;
    const lastPage = Math.max(1, Math.ceil(newsJson.length / ENTRIES_PER_PAGE));
    const page = Math.min(Math.max(1, listPage), lastPage);
    const cacheKey = JSON.stringify([page, entries.map((entry) => entry.url), newsTag, url]);
    const cachedHtml = this.finishedPages.get(cacheKey);
    if (cachedHtml !== undefined) return cachedHtml;

    // The templates use these names.
    const data = {
      dirRoute: this.dirRoute,
      viewPath: '',
      globalPath: 'global',
      page,
      newsJson,
      newsTags,
      newsTag,
    };
    const html = ejs.render(template, data, { includer: (path) => ({ template: this.partTemplate(path) }) });
    this.finishedPages.set(cacheKey, html);
    return html;
  }

  private partTemplate(path: string): string {
    if (path === 'global/latestJS.ejs') return sharedScriptTag;
    if (this.namesHiddenMember(path)) return '';
    return this.files.get(path) ?? '';
  }
}

/** The published websites, by the code of the club. */
const publishedSitesOf = areaState((world) => {
  const sites = new Map<string, PublishedSite>();
  world.memberLeftListeners.push((club, userAccountId) => sites.get(club)?.removeFromClub(userAccountId));
  world.memberHiddenListeners.push((club, userAccountId) => sites.get(club)?.hideMember(userAccountId));
  world.teamLeftListeners.push((club, userAccountId, teamId) =>
    sites.get(club)?.removeFromTeam(userAccountId, teamId),
  );
  world.teamRenamedListeners.push((club, team) => sites.get(club)?.renameTeam(team));
  world.calendarListeners.push((club) => sites.get(club)?.markAsChanged());
  return sites;
});

export function publishedSite(world: World, club: string): PublishedSite {
  const sites = publishedSitesOf(world);
  const site = sites.get(club) ?? new PublishedSite(`/sites/${club}`);
  sites.set(club, site);
  return site;
}

const tagsOf = ({ tags = '', tagTitles = tags.split(',') }: ListEntry): string[] => tagTitles;

/**
 * The tags by which visitors can filter a list, sorted by name. If all entries have the same tag, it is left out,
 * because it would filter nothing.
 */
function usefulTagsOf(entries: readonly ListEntry[]): string[] {
  const tags = new Set(entries.flatMap(tagsOf));
  const isUseful = (tag: string) => !!tag && !entries.every((entry) => tagsOf(entry).includes(tag));
  return [...tags].filter(isUseful).sort((tag, otherTag) => tag.localeCompare(otherTag));
}

const isPageTemplate = (path: string): boolean => path.endsWith('.ejs') && !path.startsWith('partials/');
const withoutLeadingSlashes = (path: string) => path.replace(/^\/+/, '');

/**
 * Returns the address of the page that is drawn with this template. Only the home page and the “Page not found” page
 * have an address with a leading "/".
 */
function urlOfTemplate(templatePath: string): string {
  const name = templatePath.replace(/\.ejs$/, '');
  if (name === 'index') return '/';
  return name === '404' ? '/404' : name;
}

function templatePathOf(url: string): string {
  const name = url === '/' ? 'index' : withoutLeadingSlashes(url);
  return `${name}.ejs`;
}
