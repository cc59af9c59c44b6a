import { inject } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { calcBackgroundImage, calcEvContactLabels } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { mergeChanges } from '@common/merge-changes';
import { websiteLanguage } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PageTag, SitePage, SitePageData } from '@common/wire/website';
import { firstValueFrom, type Observable } from 'rxjs';
import { withFollowed } from './home-page';
import { withFormerUrls } from './page-address';
import { PromoteService } from './promote.service';
import { RoPublishService } from './ro-publish.service';
import { SiteData } from './site-data';
import { plainAddress } from './site-links';
import { SiteSettingsService } from './site-settings.service';
import { SitesPagesService } from './sites-pages.service';
import { SponsorsService } from './sponsors.service';
import { WebMenuService } from './web-menu.service';

/** Manages the records of the website's pages. */
export abstract class WebPages extends SiteData<SitePage[]> {
  protected readonly account = inject(UserAccountService);
  protected readonly alerts = inject(AlertsService);
  private readonly events = inject(EventFixtureService);
  private readonly http = inject(HttpService);
  private readonly labels = inject(ContactLabelService);
  private readonly menu = inject(WebMenuService);
  private readonly promotes = inject(PromoteService);
  private readonly readers = inject(RoPublishService);
  private readonly pages = inject(SitesPagesService);
  private readonly settings = inject(SiteSettingsService);
  private readonly sponsors = inject(SponsorsService);

  private readonly moved = new Set<string>();
  /** The club whose default pages couldn't all be saved. */
  private halfBegun = '';

  /** Pages that somebody else has deleted, and that the person decided not to restore. */
  protected readonly leftDeleted = new Set<string>();

  /** Asks whether to restore a page that somebody else has deleted. */
  protected abstract wantsBack(page: SitePage): Promise<boolean>;

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** All pages that aren't deleted. There is always a home page and one for missing addresses. */
  getViewAllPages(reset = false): Observable<SitePage[] | undefined> {
    if (reset) {
      this.forget();
    }
    return this.view();
  }

  loadPages(): Promise<boolean> {
    return this.load();
  }

  /**
   * Saves a page and returns it. Returns false if the server refused; the person has seen an error then. If `before` is
   * given, other people's changes since then are kept.
   */
  savePage(page: SitePage, before?: SitePage): Promise<SitePage | false> {
    this.readers.forgetPages();
    if (!this.isWebPage(page)) return Promise.resolve(false);
    return this.turns.run(async () => {
      await this.load();
      const { dravoVoucherId, club } = this.currentClub;
      // The person has switched clubs while the form was open.
      if (page.dravoVoucherId > 0 && page.dravoVoucherId !== dravoVoucherId) return this.notSaved();

      const latest = this.find(page);
      // Somebody else has created a page with this address, so keep theirs. An event has only one report.
      const isTaken = latest && latest.sitesPageId > 0 && latest.uuid !== page.uuid;
      if (!before && page.sitesPageId < 1 && isTaken)
        return latest.data.eventFixtureId ? latest : this.notSaved();

      const merged = before && latest ? mergeChanges(before, page, latest) : page;
      const isStored = page.sitesPageId > 0;
      const sent = isStored
        ? withFormerUrls(merged, latest)
        : { ...merged, sitesPageId: latest?.sitesPageId ?? -1, dravoVoucherId };
      const others = this.held.value?.filter((other) => other !== latest) ?? [];
      // Send the previous version, too, so that the server can merge changes that others save at the same time.
      const known = before && withoutText(latest ?? before);
      const stored = await this.pages.saveSitesPage(withoutText(sent), known, async (gone) => {
        const isWanted = await this.wantsBack(gone);
        if (!isWanted) {
          this.leftDeleted.add(page.uuid);
        }
        return isWanted;
      });
      if (!stored || !this.isCurrent({ club })) return stored;

      const { editedTimestamp, lastPublishedTimestamp = 0 } = stored;
      // The page was just changed, so it counts as unpublished.
      const due = lastPublishedTimestamp > editedTimestamp;
      const kept = due ? { ...stored, lastPublishedTimestamp: editedTimestamp - 1000 } : stored;
      this.keep(kept, latest);
      if (sent.sitesPageId < 1 && isOfSite(kept)) {
        await this.storeBeginning(others);
      }
      this.menu.menuChangesSubject.next(kept.template);
      if (isStored && latest && latest.url !== kept.url) {
        await this.menu.follow(latest.url, kept.url);
        await this.follow(latest.url, kept.url);
        if (this.writer.mayEdit(this.currentClub)) {
          await this.promotes.follow(latest.url, kept.url);
        }
      }
      return kept;
    });
  }

  /** Returns the latest version of a page. A default page that was never saved is saved first. */
  async stored(page: SitePage): Promise<SitePage | false> {
    const known = this.find(page) ?? page;
    return known.sitesPageId > 0 ? known : this.savePage(known, known);
  }

  /** Deletes a page. Returns false if this fails. */
  deletePage(page: SitePage): Promise<boolean> {
    this.readers.forgetPages();
    return this.turns.run(async () => {
      await this.load();
      const { userAccountId: deletorId } = this.account.getCurrentUser();
      const { dravoVoucherId } = this.currentClub;
      const deleted = Date.now();
      const found = this.find(page);
      if (page.sitesPageId > 0 || (found?.sitesPageId ?? 0) > 0) {
        const known = withoutText(found ?? page);
        const sent = { ...known, dravoVoucherId, deletorId, deleted };
        if (!(await this.pages.saveSitesPage(sent, known))) return false;
      } else if (
        found &&
        !(await this.storeBeginning(this.held.value?.filter((one) => one !== found) ?? []))
      ) {
        // Otherwise, the website would start with all default pages again.
        return false;
      }
      // The list may have been loaded again during the request.
      const gone = this.find(page);
      this.held.next(this.held.value?.filter((other) => other !== gone));
      await this.follow(page.url);
      return true;
    });
  }

  /** Updates links outside the menu after a page has moved. Without `to`, the page was deleted. */
  private async follow(from: string, to?: string): Promise<void> {
    if (!this.writer.mayEdit(this.currentClub)) return;

    const home = this.held.value?.find(({ template }) => template === 'home');
    const data = home && home.sitesPageId > 0 && withFollowed(home.data, from, to);
    const stored = data && (await this.pages.saveSitesPage(withoutText({ ...home, data }), home));
    if (stored) {
      this.keep(stored, home);
    }
    await this.settings.follow(from, to);
    await this.sponsors.follow(from, to);
  }

  async setPagesPublished(sitesPageIds: number[], isQuiet = false): Promise<boolean> {
    const marked = await this.pages.setPagesPublished(sitesPageIds, isQuiet);
    if (!marked) return false;
    const isMarked = new Set(marked);
    this.held.next(
      this.held.value?.map((page) => {
        if (!isMarked.has(page.sitesPageId)) return page;
        // The clock of the person who edited the page may be ahead.
        const now = Date.now();
        const time = now < page.editedTimestamp ? page.editedTimestamp + 1000 : now;
        return { ...page, lastPublishedTimestamp: time };
      }),
    );
    return true;
  }

  checkFor404(pages: SitePage[]): SitePage[] {
    const has = (template: string) => pages.some((page) => page.template === template);
    return [...pages, ...(has('404') ? [] : [notFoundPage()]), ...(has('home') ? [] : [homePage()])];
  }

  /** Merges pages into the list. A page is replaced if the given one was edited later, and added if it is missing. */
  mergePages(pages: SitePage[]): SitePage[] {
    const index = this.held.value ?? [];
    const merged = index.map((page) => {
      const other = pages.find(({ uuid }) => uuid === page.uuid);
      return other && (other.editedTimestamp || 0) > (page.editedTimestamp || 0)
        ? { ...page, ...other }
        : page;
    });
    return [...merged, ...pages.filter(({ uuid }) => !index.some((page) => page.uuid === uuid))];
  }

  /** Finds a page by its address. If an event has no report yet, its page is created. */
  async findOrCreate(
    url: string,
    event?: EventFixture,
    labels: readonly ContactLabel[] = [],
  ): Promise<SitePage | false> {
    if (!(await this.load()) && !this.held.value) return false;

    const pages = await firstDefinedValue(this.getViewAllPages());
    const found = pages.find((page) => plainAddress(page.url) === plainAddress(url));
    if (found) return found;

    const id = Number(/^events\/reports\/(\d+)$/.exec(plainAddress(url))?.[1] ?? 0);
    const about = event ?? (id ? await this.events.getEventFixture(id) : undefined);
    // Only create a report for an event that exists.
    if (!about) return false;

    const all = await firstDefinedValue(this.labels.allContactLabels);
    const teams = labels.length ? labels : calcEvContactLabels(about, all);
    const isMatch = about.eventType === 'Fixture';
    const name = [isMatch ? teams[0]?.name : '', about.title].filter(Boolean).join(' ');
    return this.savePage({
      ...blankPage(),
      url: plainAddress(url),
      pageName: name,
      title: name,
      template: 'News article',
      bannerImageUrl: calcBackgroundImage(about, isMatch ? teams[0] : undefined) ?? '',
      data: {
        tags: [fixedTag('News'), fixedTag(isMatch ? 'Match Report' : 'Article'), ...teams.map(teamTag)],
        eventFixtureId: about.eventFixtureId,
        createdTimestamp: Date.now(),
        isDraft: true,
        // Other people can only read the report after a webmaster has changed this.
        visible: 'teamOnly',
      },
    });
  }

  /** In each new season, teams continue as copies. This returns the ids of the latest copies. */
  checkTeamNSwap(ids: readonly number[], labels: readonly ContactLabel[]): number[] {
    return ids.map((id) => {
      const next = labels.find(({ contactLabelId }) => contactLabelId === id)?.newSeasonId ?? 0;
      return next > 0 ? next : id;
    });
  }

  isWebPage(value: unknown): value is SitePage {
    return typeof value === 'object' && value !== null && 'url' in value && 'pageName' in value;
  }

  badCharactersRemoved(text: string): string {
    return text.replaceAll('&', '');
  }

  templateUrlFromName(template: string): string {
    return `${template}.svg`;
  }

  protected async read(club: ClubRecord): Promise<boolean> {
    const found = await this.pages.loadPages(club);
    if (!found || !this.isCurrent(club)) return false;

    const isBegun = found.some(isOfSite);
    // The website has pages, but they can't be loaded. Stop here, so that visitors keep the published ones.
    if (!isBegun && this.writer.isDrawing && club.sitesData?.pagesBackupTime) {
      console.warn('Unable to load pages index');
      return false;
    }

    void this.markSite(club, isBegun);
    const others = isBegun ? [] : await this.defaultPages(club);
    if (!others || !this.isCurrent(club)) return false;

    const pages = [...found, ...others];
    // A default page that isn't saved may be open in a form, so it keeps its id when the list is loaded again.
    const begun = this.held.value?.filter(({ sitesPageId }) => sitesPageId < 1);
    const nameOf = ({ sitesPageId, uuid, url }: SitePage) =>
      (sitesPageId < 1 && begun?.find((page) => page.url === url)?.uuid) || uuid || crypto.randomUUID();
    const whole = this.checkFor404(pages).map((page) => ({ ...page, uuid: nameOf(page) }));
    this.held.next(whole);
    void this.moveToNewSeason(club);
    return true;
  }

  private find({ sitesPageId, uuid, url }: SitePage): SitePage | undefined {
    const pages = this.held.value ?? [];
    return (
      (sitesPageId > 0 ? pages.find((page) => page.sitesPageId === sitesPageId) : undefined) ??
      pages.find((page) => !!uuid && page.uuid === uuid) ??
      (sitesPageId > 0 ? undefined : pages.find((page) => page.url === url))
    );
  }

  /**
   * Adds a saved page to the list. If the list isn't loaded, nothing is added, because a single page would look like
   * the whole website.
   */
  private keep(page: SitePage, before?: SitePage): void {
    const pages = this.held.value;
    if (!pages) return;
    const place = before && pages.includes(before) ? before : this.find(page);
    this.held.next(place ? pages.map((other) => (other === place ? page : other)) : [...pages, page]);
  }

  /**
   * Saves the default pages together with the first page of a new website, because they are only offered while it has
   * none.
   */
  private async storeBeginning(pages: SitePage[]): Promise<boolean> {
    const club = this.currentClub;
    const beginning = pages.filter(isOfSite);
    const isNew = beginning.every(({ sitesPageId }) => sitesPageId < 1) || this.halfBegun === club.club;
    if (!isNew || !this.writer.mayEdit(club)) return true;

    this.halfBegun = club.club;
    for (const page of beginning.filter(({ sitesPageId }) => sitesPageId < 1)) {
      // Another webmaster may do the same at this moment. The server keeps their version then.
      const stored = await this.pages.saveSitesPage({ ...page, dravoVoucherId: club.dravoVoucherId }, page);
      if (!stored || !this.isCurrent(club)) return false;
      this.keep(stored, page);
    }
    this.halfBegun = '';
    return true;
  }

  private async markSite(club: ClubRecord, hasPages: boolean): Promise<void> {
    if (!this.writer.mayEdit(club) || hasPages === !!club.sitesData?.pagesBackupTime) return;
    // After this, a website without a menu counts as damaged, so make sure that it has one.
    if (hasPages && !(await this.menu.begin())) return;
    await this.settings.pagesBackupTime(!hasPages);
  }

  /** Loads the default pages. They aren't saved yet. */
  private async defaultPages(club: ClubRecord): Promise<SitePage[] | undefined> {
    try {
      const address = `/brivel/webDefault/pages.json?dt=${Date.now()}&language=${websiteLanguage(club)}`;
      const pages = JSON.parse(await firstValueFrom(this.http.absoluteGetText(address))) as SitePage[];
      const { dravoVoucherId } = club;
      return pages.map((page) => ({ ...blankPage(), ...page, dravoVoucherId, sitesPageId: -1 }));
    } catch (error) {
      console.warn('The pages of a new site could not be read', error);
      return undefined;
    }
  }

  private async moveToNewSeason(club: ClubRecord): Promise<void> {
    if (this.moved.has(club.club) || !this.writer.mayEdit(club)) return;
    this.moved.add(club.club);
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    for (const page of this.held.value ?? []) {
      const data = movedData(page, (ids) => this.checkTeamNSwap(ids, labels));
      if (!this.isCurrent(club)) return;
      if (data && page.sitesPageId > 0) {
        await this.savePage({ ...page, data }, page);
      }
    }
  }
}

/** Whether a page belongs to the website. Articles and reports can also be written in clubs without one. */
const isOfSite = ({ template }: SitePage) => !['News article', 'News'].includes(template);

/** Removes the text from the record, because it is stored in a file. */
function withoutText(page: SitePage): SitePage {
  const { templateData, ...data } = page.data ?? {};
  void templateData;
  return { ...page, data };
}

/** Updates the teams on a page for the new season. Returns undefined if nothing changes. */
function movedData(page: SitePage, move: (ids: readonly number[]) => number[]): SitePageData | undefined {
  const { newsSectionIds, teamIds, fixturesResults } = page.data ?? {};
  const isIndex = page.template === 'News index' && newsSectionIds;
  const isCalendar = page.template === 'Calendar' && teamIds;
  const shown = page.template === 'home' && fixturesResults?.sections;
  const data: SitePageData = {
    ...page.data,
    ...(isIndex && { newsSectionIds: move(newsSectionIds) }),
    ...(isCalendar && { teamIds: move(teamIds) }),
    ...(shown && {
      fixturesResults: {
        ...fixturesResults,
        sections: shown.map((section) => ({
          ...section,
          teamContactLabelIds: move(section.teamContactLabelIds),
          sectionContactLabelId: move([section.sectionContactLabelId])[0] ?? section.sectionContactLabelId,
        })),
      },
    }),
  };
  return JSON.stringify(data) === JSON.stringify(page.data) ? undefined : data;
}

/** The name of the file with a page's text. */
export function layoutName(url: string): string {
  const safe = plainAddress(url).replace(/[^\w/-]+/g, '');
  return `${safe.replace(/\/{2,}|^\/|\/$/g, '') || 'page'}_template_${Date.now()}`;
}

export const fixedTag = (tagTitle: string): PageTag => ({
  type: 'label',
  tagTitle,
  tagDataId: null,
  tagsChecked: true,
});

export const teamTag = (label: ContactLabel): PageTag => ({
  isChecked: true,
  tagDataId: label.contactLabelId,
  tagTitle: label.name,
  tagsChecked: true,
  type: label.displayTeam ? 'Team' : label.displayAddressBook ? 'Section' : '',
});

/** An empty page. */
export const blankPage = (): SitePage => ({
  sitesPageId: -1,
  dravoVoucherId: 0,
  uuid: crypto.randomUUID(),
  url: '',
  pageName: '',
  editUrl: false,
  title: '',
  description: '',
  template: '',
  editedTimestamp: -1,
  editTemplate: false,
  bannerImageUrl: '',
  requestCurrentSite: true,
  currentSiteUrl: '',
  data: {},
});

const notFoundPage = (): SitePage => ({
  ...blankPage(),
  pageName: '404',
  url: '/404',
  title: 'Page not found',
  description: 'Page not found page - 404',
  template: '404',
  requestCurrentSite: false,
  editedTimestamp: Date.now(),
});

const homePage = (): SitePage => ({
  ...blankPage(),
  pageName: 'Home',
  url: '/',
  title: 'Welcome',
  template: 'home',
  requestCurrentSite: false,
  editedTimestamp: Date.now(),
  data: {
    showSponsors: false,
    fixturesResults: { show: false, sections: [] },
    infoText: '',
    showInfoText: true,
    showContactUs: false,
    showFindUs: false,
    showTwitter: false,
    locations: [],
    twitterHandle: '',
  },
});
