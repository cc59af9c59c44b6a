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
import { withUpdatedLinks } from './home-page';
import { withFormerUrls } from './page-address';
import { PromoteService } from './promote.service';
import { RoPublishService } from './ro-publish.service';
import { SiteData } from './site-data';
import { withoutLeadingSlash } from './site-links';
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
  private readonly websiteFeatures = inject(PromoteService);
  private readonly sitePages = inject(RoPublishService);
  private readonly pageRecords = inject(SitesPagesService);
  private readonly settings = inject(SiteSettingsService);
  private readonly sponsors = inject(SponsorsService);

  private readonly clubsInNewSeason = new Set<string>();
  /** The club whose default pages couldn't all be saved. */
  private clubWithUnsavedPages = '';

  /** Pages that somebody else has deleted, and that the person decided not to restore. */
  protected readonly pagesLeftDeleted = new Set<string>();

  /** Asks whether to restore a page that somebody else has deleted. */
  protected abstract confirmRestoring(page: SitePage): Promise<boolean>;

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** All pages that aren't deleted. The list always contains a home page and a "not found" page. */
  getViewAllPages(reset = false): Observable<SitePage[] | undefined> {
    if (reset) {
      this.discardData();
    }
    return this.observeData();
  }

  loadPages(): Promise<boolean> {
    return this.load();
  }

  /**
   * Saves a page and returns it. Shows an error and returns false if the server refuses. `before` is the page without
   * this person's changes: if it is given, other people's changes are kept.
   */
  savePage(page: SitePage, before?: SitePage): Promise<SitePage | false> {
    this.sitePages.clearPageCache();
    if (!this.isWebPage(page)) return Promise.resolve(false);
    return this.saveQueue.run(() => this.mergeAndSavePage(page, before));
  }

  private async mergeAndSavePage(page: SitePage, before?: SitePage): Promise<SitePage | false> {
    await this.load();
    const { dravoVoucherId, club } = this.currentClub;
    const hasSwitchedClubs = page.dravoVoucherId > 0 && page.dravoVoucherId !== dravoVoucherId;
    if (hasSwitchedClubs) return this.showNotSaved();

    const latestPage = this.findLoadedPage(page);
    const isNew = page.sitesPageId < 1;
    const isAddressTaken = latestPage && latestPage.sitesPageId > 0 && latestPage.uuid !== page.uuid;
    if (isNew && !before && isAddressTaken) {
      // Somebody else has already created a page with this address. An event only has one report, so return theirs.
      const isEventReport = !!latestPage.data.eventFixtureId;
      return isEventReport ? latestPage : this.showNotSaved();
    }

    const mergedPage = before && latestPage ? mergeChanges(before, page, latestPage) : page;
    const pageToSave = isNew
      ? { ...mergedPage, sitesPageId: latestPage?.sitesPageId ?? -1, dravoVoucherId }
      : withFormerUrls(mergedPage, latestPage);
    const otherPages = this.loadedData.value?.filter((other) => other !== latestPage) ?? [];
    // Send the previous version, too, so that the server can merge changes that others save at the same time.
    const previousVersion = before ? withoutText(latestPage ?? before) : undefined;
    const storedPage = await this.pageRecords.saveSitesPage(
      withoutText(pageToSave),
      previousVersion,
      (deletedPage) => this.askToRestore(deletedPage, page.uuid),
    );
    if (!storedPage || !this.isCurrentClub({ club })) return storedPage;

    const savedPage = markAsUnpublished(storedPage);
    this.addToLoadedPages(savedPage, latestPage);
    if (pageToSave.sitesPageId < 1 && isWebsitePage(savedPage)) {
      await this.saveDefaultPages(otherPages);
    }
    this.menu.menuChangesSubject.next(savedPage.template);
    if (!isNew && latestPage && latestPage.url !== savedPage.url) {
      await this.updateAllLinks(latestPage.url, savedPage.url);
    }
    return savedPage;
  }

  /** Asks whether to restore a deleted page, and remembers if the person doesn't want this. */
  private async askToRestore(deletedPage: SitePage, uuid: string): Promise<boolean> {
    const isWanted = await this.confirmRestoring(deletedPage);
    if (!isWanted) {
      this.pagesLeftDeleted.add(uuid);
    }
    return isWanted;
  }

  /** Updates all links to a page whose address has changed. */
  private async updateAllLinks(from: string, to: string): Promise<void> {
    await this.menu.updatePageLinks(from, to);
    await this.updatePageLinks(from, to);
    if (this.writer.canEditSite(this.currentClub)) {
      await this.websiteFeatures.updatePageLinks(from, to);
    }
  }

  /** Returns the latest version of a page. A default page that was never saved is saved first. */
  async ensureSaved(page: SitePage): Promise<SitePage | false> {
    const latestPage = this.findLoadedPage(page) ?? page;
    const isSaved = latestPage.sitesPageId > 0;
    return isSaved ? latestPage : this.savePage(latestPage, latestPage);
  }

  /** Deletes a page. Returns false if this fails. */
  deletePage(page: SitePage): Promise<boolean> {
    this.sitePages.clearPageCache();
    return this.saveQueue.run(async () => {
      await this.load();
      const isDeleted = await this.deleteRecord(page);
      if (!isDeleted) return false;

      // The list may have been loaded again during the request.
      const deletedPage = this.findLoadedPage(page);
      this.loadedData.next(this.loadedData.value?.filter((other) => other !== deletedPage));
      await this.updatePageLinks(page.url);
      return true;
    });
  }

  /** Marks the record of a page as deleted on the server. Returns false if this fails. */
  private async deleteRecord(page: SitePage): Promise<boolean> {
    const latestPage = this.findLoadedPage(page);
    const isStored = page.sitesPageId > 0 || (latestPage?.sitesPageId ?? 0) > 0;
    if (isStored) {
      const record = withoutText(latestPage ?? page);
      const { dravoVoucherId } = this.currentClub;
      const { userAccountId: deletorId } = this.account.getCurrentUser();
      const deletedRecord = { ...record, dravoVoucherId, deletorId, deleted: Date.now() };
      const storedPage = await this.pageRecords.saveSitesPage(deletedRecord, record);
      return !!storedPage;
    }
    if (!latestPage) return true;

    // This is a default page, which has no record on the server. Save all other default pages instead, because a
    // website without any saved page would start with all default pages again.
    const otherPages = this.loadedData.value?.filter((other) => other !== latestPage) ?? [];
    return this.saveDefaultPages(otherPages);
  }

  /** Updates links outside the menu after a page's address has changed. If `to` is missing, the page was deleted. */
  private async updatePageLinks(from: string, to?: string): Promise<void> {
    if (!this.writer.canEditSite(this.currentClub)) return;

    const homePage = this.loadedData.value?.find(({ template }) => template === 'home');
    if (homePage && homePage.sitesPageId > 0) {
      await this.updateHomePageLinks(homePage, from, to);
    }
    await this.settings.updatePageLinks(from, to);
    await this.sponsors.updatePageLinks(from, to);
  }

  private async updateHomePageLinks(homePage: SitePage, from: string, to?: string): Promise<void> {
    const data = withUpdatedLinks(homePage.data, from, to);
    if (!data) return;

    const updatedPage = withoutText({ ...homePage, data });
    const storedPage = await this.pageRecords.saveSitesPage(updatedPage, homePage);
    if (storedPage) {
      this.addToLoadedPages(storedPage, homePage);
    }
  }

  /** Marks pages as published. Returns false if this fails. If `isQuiet` is true, no error is shown. */
  async setPagesPublished(sitesPageIds: number[], { isQuiet = false } = {}): Promise<boolean> {
    const publishedIds = await this.pageRecords.setPagesPublished(sitesPageIds, { isQuiet });
    if (!publishedIds) return false;

    const pages = this.loadedData.value?.map((page) => {
      if (!publishedIds.includes(page.sitesPageId)) return page;
      const now = Date.now();
      // If the clock of the person who edited the page is ahead, use a time after the last change. Otherwise, the page
      // would still count as unpublished.
      const isClockAhead = page.editedTimestamp > now;
      return { ...page, lastPublishedTimestamp: isClockAhead ? page.editedTimestamp + 1000 : now };
    });
    this.loadedData.next(pages);
    return true;
  }

  /** Adds a home page and a "not found" page if the list doesn't contain them. */
  checkFor404(pages: SitePage[]): SitePage[] {
    const hasTemplate = (template: string) => pages.some((page) => page.template === template);
    const completePages = [...pages];
    if (!hasTemplate('404')) {
      completePages.push(createNotFoundPage());
    }
    if (!hasTemplate('home')) {
      completePages.push(createHomePage());
    }
    return completePages;
  }

  /** Merges pages into the loaded ones. A page is replaced by a later version, and added if it is missing. */
  mergePages(pages: SitePage[]): SitePage[] {
    const loadedPages = this.loadedData.value ?? [];
    const mergedPages = loadedPages.map((loadedPage) => {
      const otherVersion = pages.find(({ uuid }) => uuid === loadedPage.uuid);
      const isLater = otherVersion && (otherVersion.editedTimestamp || 0) > (loadedPage.editedTimestamp || 0);
      return isLater ? { ...loadedPage, ...otherVersion } : loadedPage;
    });
    const newPages = pages.filter(({ uuid }) => !loadedPages.some((page) => page.uuid === uuid));
    return [...mergedPages, ...newPages];
  }

  /** Finds a page by its address. If an event has no report yet, its page is created. */
  async findOrCreate(
    url: string,
    event?: EventFixture,
    labels: readonly ContactLabel[] = [],
  ): Promise<SitePage | false> {
    const isLoaded = await this.load();
    if (!isLoaded && !this.loadedData.value) return false;

    const pages = await firstDefinedValue(this.getViewAllPages());
    const pageUrl = withoutLeadingSlash(url);
    const existingPage = pages.find((page) => withoutLeadingSlash(page.url) === pageUrl);
    if (existingPage) return existingPage;

    // Only create a report for an event that exists.
    const reportedEvent = event ?? (await this.findReportedEvent(pageUrl));
    if (!reportedEvent) return false;

    const allLabels = await firstDefinedValue(this.labels.allContactLabels);
    const teams = labels.length ? labels : calcEvContactLabels(reportedEvent, allLabels);
    return this.savePage(createReport(pageUrl, reportedEvent, teams));
  }

  /** Finds the event for the address of its report, such as "events/reports/12". */
  private async findReportedEvent(reportUrl: string): Promise<EventFixture | false | undefined> {
    const [, eventId] = /^events\/reports\/(\d+)$/.exec(reportUrl) ?? [];
    return Number(eventId) ? this.events.getEventFixture(Number(eventId)) : undefined;
  }

  /** Replaces the ids of teams from the previous season with those of the same teams in the new season. */
  checkTeamNSwap(teamIds: readonly number[], labels: readonly ContactLabel[]): number[] {
    return teamIds.map((teamId) => {
      const team = labels.find(({ contactLabelId }) => contactLabelId === teamId);
      const latestId = team?.newSeasonId ?? 0;
      return latestId > 0 ? latestId : teamId;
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

  protected async loadForClub(club: ClubRecord): Promise<boolean> {
    const savedPages = await this.pageRecords.loadPages(club);
    if (!savedPages || !this.isCurrentClub(club)) return false;

    const hasWebsitePages = savedPages.some(isWebsitePage);
    const hadWebsitePages = !!club.sitesData?.pagesBackupTime;
    if (!hasWebsitePages && hadWebsitePages && this.writer.isRenderingSite) {
      // The website has pages, but they can't be loaded. Stop here, so that visitors keep the published ones.
      console.warn('Unable to load pages index');
      return false;
    }

    void this.updatePagesBackupTime(club, hasWebsitePages);
    const defaultPages = hasWebsitePages ? [] : await this.loadDefaultPages(club);
    if (!defaultPages || !this.isCurrentClub(club)) return false;

    const pages = this.checkFor404([...savedPages, ...defaultPages]);
    this.loadedData.next(this.withIds(pages));
    void this.updateTeamsForNewSeason(club);
    return true;
  }

  /**
   * Gives an id to each page. A default page that isn't saved may be open in a form, so it keeps its id when the list
   * is loaded again.
   */
  private withIds(pages: SitePage[]): SitePage[] {
    const unsavedPages = this.loadedData.value?.filter(({ sitesPageId }) => sitesPageId < 1) ?? [];
    return pages.map((page) => {
      const isUnsaved = page.sitesPageId < 1;
      const previousPage = isUnsaved ? unsavedPages.find(({ url }) => url === page.url) : undefined;
      return { ...page, uuid: previousPage?.uuid || page.uuid || crypto.randomUUID() };
    });
  }

  /** Finds the latest version of a page in the loaded list. */
  private findLoadedPage({ sitesPageId, uuid, url }: SitePage): SitePage | undefined {
    const pages = this.loadedData.value ?? [];
    const findByUuid = () => pages.find((page) => !!uuid && page.uuid === uuid);
    const isSaved = sitesPageId > 0;
    if (isSaved) return pages.find((page) => page.sitesPageId === sitesPageId) ?? findByUuid();
    return findByUuid() ?? pages.find((page) => page.url === url);
  }

  /**
   * Adds a saved page to the list. If the list isn't loaded, nothing is added, because a single page would look like
   * the whole website.
   */
  private addToLoadedPages(savedPage: SitePage, before?: SitePage): void {
    const pages = this.loadedData.value;
    if (!pages) return;

    const previousVersion = before && pages.includes(before) ? before : this.findLoadedPage(savedPage);
    const newPages = previousVersion
      ? pages.map((page) => (page === previousVersion ? savedPage : page))
      : [...pages, savedPage];
    this.loadedData.next(newPages);
  }

  /**
   * Saves all default pages together with the first page of a new website, because they are only offered while the
   * website has no saved pages.
   */
  private async saveDefaultPages(pages: SitePage[]): Promise<boolean> {
    const club = this.currentClub;
    const websitePages = pages.filter(isWebsitePage);
    const unsavedPages = websitePages.filter(({ sitesPageId }) => sitesPageId < 1);
    const isNewWebsite = unsavedPages.length === websitePages.length;
    const wasInterrupted = this.clubWithUnsavedPages === club.club;
    const mustSave = isNewWebsite || wasInterrupted;
    if (!mustSave || !this.writer.canEditSite(club)) return true;

    this.clubWithUnsavedPages = club.club;
    for (const page of unsavedPages) {
      const pageToSave = { ...page, dravoVoucherId: club.dravoVoucherId };
      // Another webmaster may save the same default pages at this moment. If so, the server keeps the other webmaster's
      // changes.
      const storedPage = await this.pageRecords.saveSitesPage(pageToSave, page);
      if (!storedPage || !this.isCurrentClub(club)) return false;
      this.addToLoadedPages(storedPage, page);
    }
    this.clubWithUnsavedPages = '';
    return true;
  }

  /** Saves in the club's record whether the website has pages. */
  private async updatePagesBackupTime(club: ClubRecord, hasPages: boolean): Promise<void> {
    const isUpToDate = hasPages === !!club.sitesData?.pagesBackupTime;
    if (isUpToDate || !this.writer.canEditSite(club)) return;

    if (hasPages) {
      // Once this is saved, a missing menu counts as lost, and webmasters get a warning. So make sure that there is a
      // menu.
      const hasMenu = await this.menu.saveDefaultMenu();
      if (!hasMenu) return;
    }
    const clear = !hasPages;
    await this.settings.pagesBackupTime(clear);
  }

  /** Loads the default pages. They aren't saved yet. */
  private async loadDefaultPages(club: ClubRecord): Promise<SitePage[] | undefined> {
    try {
      const address = `/brivel/webDefault/pages.json?dt=${Date.now()}&language=${websiteLanguage(club)}`;
      const text = await firstValueFrom(this.http.absoluteGetText(address));
      const pages = JSON.parse(text) as SitePage[];
      const { dravoVoucherId } = club;
      return pages.map((page) => ({ ...createBlankPage(), ...page, dravoVoucherId, sitesPageId: -1 }));
    } catch (error) {
      console.warn('The pages of a new site could not be read', error);
      return undefined;
    }
  }

  /** Replaces the teams on the website's pages by those of the new season. This is only done once for each club. */
  private async updateTeamsForNewSeason(club: ClubRecord): Promise<void> {
    if (this.clubsInNewSeason.has(club.club) || !this.writer.canEditSite(club)) return;

    this.clubsInNewSeason.add(club.club);
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const findLatestIds = (teamIds: readonly number[]) => this.checkTeamNSwap(teamIds, labels);
    for (const page of this.loadedData.value ?? []) {
      if (!this.isCurrentClub(club)) return;
      const data = updateTeamsInData(page, findLatestIds);
      const isSaved = page.sitesPageId > 0;
      if (data && isSaved) {
        await this.savePage({ ...page, data }, page);
      }
    }
  }
}

/**
 * Whether a page is part of the club's website. Articles and reports don't count, because clubs without a website can
 * have them, too.
 */
const isWebsitePage = ({ template }: SitePage) => !['News article', 'News'].includes(template);

/** Removes the text from the record, because it is stored in a file. */
function withoutText(page: SitePage): SitePage {
  const { templateData, ...data } = page.data ?? {};
  void templateData;
  return { ...page, data };
}

/** Makes sure that the page was published before its last change, because only then it counts as unpublished. */
function markAsUnpublished(page: SitePage): SitePage {
  const { editedTimestamp, lastPublishedTimestamp = 0 } = page;
  const countsAsPublished = lastPublishedTimestamp > editedTimestamp;
  return countsAsPublished ? { ...page, lastPublishedTimestamp: editedTimestamp - 1000 } : page;
}

/** Replaces the teams in the settings of a page by those of the new season. Returns undefined if nothing changes. */
function updateTeamsInData(
  page: SitePage,
  findLatestIds: (teamIds: readonly number[]) => number[],
): SitePageData | undefined {
  const { newsSectionIds, teamIds, fixturesResults } = page.data ?? {};
  const data: SitePageData = { ...page.data };
  if (page.template === 'News index' && newsSectionIds) {
    data.newsSectionIds = findLatestIds(newsSectionIds);
  }
  if (page.template === 'Calendar' && teamIds) {
    data.teamIds = findLatestIds(teamIds);
  }
  if (page.template === 'home' && fixturesResults?.sections) {
    const sections = fixturesResults.sections.map((section) => {
      const [latestSectionId] = findLatestIds([section.sectionContactLabelId]);
      return {
        ...section,
        teamContactLabelIds: findLatestIds(section.teamContactLabelIds),
        sectionContactLabelId: latestSectionId ?? section.sectionContactLabelId,
      };
    });
    data.fixturesResults = { ...fixturesResults, sections };
  }
  const isUnchanged = JSON.stringify(data) === JSON.stringify(page.data);
  return isUnchanged ? undefined : data;
}

/** Creates the page for an event's report. It is a draft that only the teams can read. */
function createReport(url: string, event: EventFixture, teams: readonly ContactLabel[]): SitePage {
  const isMatch = event.eventType === 'Fixture';
  const matchTeam = isMatch ? teams[0] : undefined;
  const name = [matchTeam?.name, event.title].filter(Boolean).join(' ');
  const typeTag = createBuiltInTag(isMatch ? 'Match Report' : 'Article');
  return {
    ...createBlankPage(),
    url,
    pageName: name,
    title: name,
    template: 'News article',
    bannerImageUrl: calcBackgroundImage(event, matchTeam) ?? '',
    data: {
      tags: [createBuiltInTag('News'), typeTag, ...teams.map((team) => createTeamTag(team))],
      eventFixtureId: event.eventFixtureId,
      createdTimestamp: Date.now(),
      isDraft: true,
      // Only the teams can read the report until a webmaster changes this.
      visible: 'teamOnly',
    },
  };
}

/** Creates a name for the file with a page's text, from the page's address and the current time. */
export function createLayoutName(url: string): string {
  const validCharacters = withoutLeadingSlash(url).replace(/[^\w/-]+/g, '');
  const baseName = validCharacters.replace(/\/{2,}|^\/|\/$/g, '');
  return `${baseName || 'page'}_template_${Date.now()}`;
}

/** Creates one of the app's own tags, such as "News". The tag is already selected. */
export const createBuiltInTag = (tagTitle: string): PageTag => ({
  type: 'label',
  tagTitle,
  tagDataId: null,
  tagsChecked: true,
});

/** Creates the tag for a team or a section. The tag is already selected. */
export function createTeamTag(label: ContactLabel): PageTag {
  return {
    isChecked: true,
    tagDataId: label.contactLabelId,
    tagTitle: label.name,
    tagsChecked: true,
    type: findTagType(label),
  };
}

function findTagType({ displayTeam, displayAddressBook }: ContactLabel): string {
  if (displayTeam) return 'Team';
  return displayAddressBook ? 'Section' : '';
}

export const createBlankPage = (): SitePage => ({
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

const createNotFoundPage = (): SitePage => ({
  ...createBlankPage(),
  pageName: '404',
  url: '/404',
  title: 'Page not found',
  description: 'Page not found page - 404',
  template: '404',
  requestCurrentSite: false,
  editedTimestamp: Date.now(),
});

const createHomePage = (): SitePage => ({
  ...createBlankPage(),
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
