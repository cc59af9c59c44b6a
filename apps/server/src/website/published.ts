import type { PublishFile, SitePage } from '@common/wire/website';
import ejs from 'ejs';
import { File } from '../handlers';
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

/** Cards on one page of a list. */
const onePage = 12;

const minute = 60_000;
const hour = 60 * minute;
const menuPath = 'partials/menu.ejs';
/** Calendars are brought up to date by their script. */
const upcomingLists = /<ul class="list(?![^"]*list-default)[^"]* upcoming"[^>]*>.*?<\/ul>/gs;

/** What a club has published: templates, with the data of their lists and their pictures. */
export class PublishedSite {
  private readonly files = new Map<string, string>();
  private readonly drawn = new Map<string, number>();
  /** When visitors last had them drawn anew: what fails isn't tried again for each of them. */
  private readonly tried = new Map<string, number>();
  private eventsChanged = 0;
  /** By their paths: the page that each shows where a link to it is shared. */
  private readonly pictures = new Map<string, { url: string; picture: Buffer }>();
  /** To which page the data belongs that its scripts read. */
  private readonly dataOf = new Map<string, string>();
  /** Old addresses with the new ones, once they were read. */
  redirects?: ReadonlyMap<string, string>;
  /** The menu as it was published. */
  menu?: string;
  /** The same as it was drawn last, without what was gone then. */
  drawnMenu?: string;
  /** Of what the pages were made, by their addresses. */
  private readonly origins = new Map<string, DrawnPage>();
  /** Who isn't to be seen as before, and since when. */
  private readonly hidden = new Map<number, number>();
  /** Pages that name one of them. Nobody gets these before they are drawn again. */
  private readonly withheld = new Set<string>();
  /** Pages that show what isn't so any more. They stay online until they are drawn again. */
  private readonly stale = new Set<string>();
  /** Pages as visitors got them, until something is published. */
  private readonly served = new Map<string, string>();

  constructor(private readonly dirRoute: string) {}

  /** Puts a whole run in place at once, so that nobody meets half of it. */
  put(files: readonly PublishFile[], origin?: DrawnPage): void {
    const paths = files.map(({ outputFilename }) => plain(outputFilename));
    const page = paths.find((path) => path.endsWith('.ejs') && !path.startsWith('partials/'));
    // Somebody may have changed their mind while it was drawn.
    const { people = [], since = 0 } = origin ?? {};
    const isOld = [...people].some((id) => (this.hidden.get(id) ?? 0) >= since);
    for (const { outputFilename, content } of files) {
      const path = plain(outputFilename);
      this.files.set(path, content);
      if (page && path.endsWith('-data.json')) this.dataOf.set(path, urlOf(page));
      this.drawn.set(path, Date.now());
      this.tried.delete(path);
      this.stale.delete(urlOf(path));
    }
    if (paths.includes(menuPath)) [this.menu, this.drawnMenu] = [origin?.menu, origin?.drawnMenu];
    if (page && origin) {
      this.origins.set(urlOf(page), origin);
      if (isOld) this.withheld.add(urlOf(page));
      else this.withheld.delete(urlOf(page));
    }
    if (isOld) this.dropOffers();
    this.served.clear();
  }

  /** Which record a page was made of, so that it is found at another address later. */
  recordOf(url: string): number | undefined {
    return this.origins.get(url)?.record?.sitesPageId;
  }

  /** Whether somebody has changed a page since it was drawn. */
  isOlderThan({ url, sitesPageId, editedTimestamp }: SitePage): boolean {
    const record = this.origins.get(url)?.record;
    return record?.sitesPageId === sitesPageId && record.editedTimestamp < editedTimestamp;
  }

  /** Somebody has left, or doesn't want to be seen as before. */
  withhold(userAccountId: number): void {
    this.hidden.set(userAccountId, Date.now());
    for (const [url, { people }] of this.origins) if (people.has(userAccountId)) this.withheld.add(url);
    for (const [path, { url }] of this.pictures) if (this.withheld.has(url)) this.pictures.delete(path);
    this.dropOffers();
    this.served.clear();
  }

  /** Parts that pages share name members only where visitors write to them, and are drawn again before the next visit. */
  private dropOffers(): void {
    for (const [path, text] of this.files) {
      if (path.startsWith('partials/') && text.includes('targetid=')) this.files.delete(path);
    }
  }

  /** Of what a page is to be made that is drawn again, but not published anew. */
  originOf(url: string): DrawnPage | undefined {
    return this.hasPage(url) ? this.origins.get(url) : undefined;
  }

  has(path: string): boolean {
    return this.files.has(plain(path));
  }

  /** What goes with a page, and is there as long as that is: its picture, and what its scripts read, such as events. */
  attached(path: string): { url?: string; file: File } | undefined {
    const shot = this.pictures.get(path);
    if (shot) return { url: shot.url, file: new File('image/png', shot.picture) };
    const data = path.endsWith('-data.json') ? this.files.get(path) : undefined;
    return data === undefined
      ? undefined
      : { url: this.dataOf.get(path), file: new File('application/json', data) };
  }

  addPicture(path: string, outputFilename: string, picture: Buffer): void {
    this.pictures.set(path, { url: urlOf(plain(outputFilename)), picture });
  }

  hasPage(url: string): boolean {
    return this.files.has(templateOf(url));
  }

  /** Whether the page shows how something was before this time. */
  isBefore(url: string, time: number): boolean {
    return (this.drawn.get(templateOf(url)) ?? time) < time;
  }

  /** Whether the page has to be drawn before somebody sees it. */
  isDue(url: string): boolean {
    return !this.hasPage(url) || this.stale.has(url) || this.withheld.has(url);
  }

  outdatePage(url: string): void {
    this.stale.add(url);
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
    this.withhold(userAccountId);
  }

  /** Who was taken off a team is on its pages until they are drawn again. */
  leaveTeam(userAccountId: number, teamId: number): void {
    this.dropContact(userAccountId, teamId);
    for (const [url, { people }] of this.origins) {
      if (people.has(userAccountId) && isOfTeam(url, teamId)) this.outdatePage(url);
    }
  }

  /** The menu, the team's own pages and what lists events show the new name once they are drawn again. */
  renameTeam(team: RenamedTeam): void {
    this.menu &&= renamedInMenu(this.menu, team);
    this.stale.add(urlOf(menuPath));
    for (const url of this.pages) {
      if (isOfTeam(url, team.teamId)) this.outdatePage(url);
    }
    this.outdateEvents();
  }

  /** A venue has another address or name: the pages that lead there tell it once they are drawn again. */
  moveVenue(addressId: number): void {
    for (const [url, { record }] of this.origins) {
      // The first page names the home ground without being told to.
      if (record?.template === 'home' || record?.data.locations?.includes(addressId)) this.outdatePage(url);
    }
    this.stale.add('partials/home-header');
    this.outdateEvents();
  }

  /** What was deleted for good is no longer on published pages either. */
  changeTexts(change: (text: string) => string): void {
    for (const [url, origin] of this.origins) {
      const text = origin.text && change(origin.text);
      if (text === origin.text) continue;
      this.origins.set(url, { ...origin, text });
      this.outdatePage(url);
    }
  }

  deletePage(url: string): void {
    this.files.delete(templateOf(url));
    this.served.clear();
  }

  /** Whether a page offers to write to whom this stands for. */
  offers(contact: string, isGone: (url: string) => boolean): boolean {
    const isHidden = (url: string) => this.withheld.has(url) || isGone(url);
    return [...this.files].some(([path, text]) => {
      const isShown = path.endsWith('.ejs') && (path.startsWith('partials/') || !isHidden(urlOf(path)));
      return isShown && text.includes(`"${contact}"`);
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

  /** The parts that a page puts in and that nobody has published yet. */
  missingParts(url: string): string[] {
    return this.partsOf(url).filter((path) => !this.files.has(path));
  }

  /** An event was changed: what lists events is to be drawn again. */
  outdateEvents(): void {
    this.eventsChanged = Date.now();
    this.tried.clear();
  }

  /** What a page shows of the club's events and was drawn too long ago, and parts that aren't right any more. */
  outdated(url: string, now = Date.now()): string[] {
    const page = templateOf(url);
    const due = this.dueOf(url);
    const isOldList = (path: string) => {
      const drawn = this.drawn.get(path) ?? Infinity;
      return (drawn <= this.eventsChanged || now - drawn > hour) && this.listsEvents(path);
    };
    const old = [page, ...this.partsOf(url)].filter(
      (path) =>
        now - (this.tried.get(path) ?? 0) > minute &&
        (isOldList(path) || (path === page ? due < now : this.stale.has(urlOf(path)))),
    );
    for (const path of old) this.tried.set(path, now);
    return old.map((path) => (path === page ? `page=${url}&np=true` : `partial=${path}`));
  }

  /** When the games of the day are to be drawn again. */
  private dueOf(url: string): number {
    const page = this.files.get(templateOf(url)) ?? '';
    return Number(/class="refreshDue"[^>]* refresh="(\d+)"/.exec(page)?.[1] ?? Infinity);
  }

  /** Whether visitors would read of something as to come, or as being played, that was over when the page was drawn. */
  announcesPast(url: string, now = Date.now()): boolean {
    if (this.dueOf(url) < now) return true;
    return [templateOf(url), ...this.partsOf(url)].some((path) => {
      const lists = this.files.get(path)?.match(upcomingLists) ?? [];
      return Array.from(lists.join('').matchAll(/datetime="([^"]+)"/g), ([, time = '']) => time).some(
        // Without an hour it is to come until its day is over, wherever the club is.
        (time) => Date.parse(time) + (time.includes('T') ? 1 : 36) * hour < now,
      );
    });
  }

  private listsEvents(path: string): boolean {
    const isPart = /^partials\/(promoFeed|home(Upcoming|Results)|(team|comp)\/fixtures\/.*)\.ejs$/.test(path);
    // A calendar, or the matches of a competition.
    return isPart || / caldata=|class="comp-match"/.test(this.files.get(path) ?? '');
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
    if (template === undefined || this.withheld.has(url)) return undefined;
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
    return path === 'global/latestJS.ejs' ? latestScripts : (this.files.get(path) ?? '');
  }
}

/** By the code of the club. */
const sites = areaState((world) => {
  const known = new Map<string, PublishedSite>();
  world.followLeaving.push((club, userAccountId) => known.get(club)?.leaveClub(userAccountId));
  world.followHiding.push((club, userAccountId) => known.get(club)?.withhold(userAccountId));
  world.followTeams.push((club, userAccountId, teamId) => known.get(club)?.leaveTeam(userAccountId, teamId));
  world.followRenaming.push((club, team) => known.get(club)?.renameTeam(team));
  world.followCalendar.push((club, venueId) => {
    if (venueId === undefined) known.get(club)?.outdateEvents();
    else known.get(club)?.moveVenue(venueId);
  });
  return known;
});

export function publishedSite(world: Parameters<typeof sites>[0], club: string): PublishedSite {
  const known = sites(world).get(club) ?? new PublishedSite(`/sites/${club}`);
  sites(world).set(club, known);
  return known;
}

const tagsOf = ({ tags = '', tagTitles = tags.split(',') }: ListItem) => tagTitles;
const isOfTeam = (url: string, teamId: number) => `${url}/`.startsWith(`teams/team/${teamId}/`);
const plain = (path: string) => path.replace(/^\/+/, '');
/** Addresses have no leading "/", but for the first page and the one for what isn't found. */
const urlOf = (path: string) => {
  const address = path.replace(/\.ejs$/, '');
  return address === 'index' ? '/' : address === '404' ? '/404' : address;
};
const templateOf = (url: string) => `${url === '/' ? 'index' : plain(url)}.ejs`;
