import { inject, Service, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { NetworkService } from '@app/platform/data/network.service';
import { firstDefinedValue } from '@common/loadable';
import { websiteLanguage, websiteLookKey } from '@common/site-pages';
import type { ContactLabel } from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { MenuItem, SiteFooter, SiteHeader, SiteMenu } from '@common/wire/website';
import { BehaviorSubject, filter, firstValueFrom, type Observable, skip } from 'rxjs';
import {
  createDefaultFooter,
  createDefaultHeader,
  mapMenuLinks,
  mergeMenu,
  mergeTree,
  updateMenuLinks,
} from './menu-tree';
import { SiteData } from './site-data';
import { isWebAddress } from './site-links';

/** The `editedTimestamp` of the default menu, until somebody saves it. */
const NEVER_EDITED = -1;

/**
 * The part of the website that was changed and has to be updated in the preview. If a page was saved, this is the
 * page's template.
 */
export type SiteChange = 'settings' | 'header' | 'footer' | 'menu' | 'sponsors' | 'reels' | (string & {});

/** Manages the menu, the header and the footer of the club's website. Several people can edit them at the same time. */
@Service()
export class WebMenuService extends SiteData<SiteMenu> {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly labels = inject(ContactLabelService);

  readonly menuChangesSubject = new BehaviorSubject<SiteChange | undefined>(undefined);
  readonly menuChanges: Observable<SiteChange | undefined> = this.menuChangesSubject;

  /** The file's content when it was last loaded or saved. */
  private storedMenu?: SiteMenu;
  private readonly clubsInNewSeason = new Set<string>();
  /** True if there are changes of the main menu that couldn't be saved yet. */
  readonly hasUnsavedMenu = signal(false);

  constructor() {
    super();
    this.clubs.currentClubChanges.subscribe(() => this.hasUnsavedMenu.set(false));
    const reconnected = inject(NetworkService).connected.pipe(skip(1), filter(Boolean));
    reconnected.subscribe(() => {
      if (this.hasUnsavedMenu()) {
        void this.save();
      }
    });
  }

  getViewMenu(): Observable<SiteMenu | undefined> {
    return this.observeData();
  }

  /** Changes the main menu without saving it. Call `save` afterwards. */
  changeMainMenu(mainMenu: MenuItem[]): void {
    if (this.loadedData.value) {
      this.loadedData.next({ ...this.loadedData.value, mainMenu });
    }
  }

  /** Saves the default menu if a new website has none yet. Returns false if this fails. */
  async saveDefaultMenu(): Promise<boolean> {
    await this.load();
    const menu = this.loadedData.value;
    if (!menu) return false;

    const isDefaultMenu = menu.editedTimestamp === NEVER_EDITED && !menu.lastPublishedTimestamp;
    if (!isDefaultMenu) return true;
    return this.changeMenu(undefined, (latest) => ({ ...latest, editedTimestamp: Date.now() }));
  }

  /** Replaces an entry of the top level, without saving it. */
  update(item: MenuItem): void {
    const items = this.loadedData.value?.mainMenu ?? [];
    this.changeMainMenu(items.map((other) => (other.uuid === item.uuid ? item : other)));
  }

  /** Saves the main menu. `removed` is the id of a top-level entry to delete. Returns whether it was successful. */
  save(removed = ''): Promise<boolean> {
    return this.changeMenu('menu', (menu) => ({
      ...menu,
      mainMenu: menu.mainMenu.filter(({ uuid }) => uuid !== removed),
    }));
  }

  saveSettings(settings: SiteMenu['settings']): Promise<boolean> {
    return this.changeMenu('settings', (menu) => ({ ...menu, settings, lookEditedTimestamp: Date.now() }));
  }

  /**
   * Records that the website's design has changed, so that all pages are published again the next time. Until then, the
   * old pages stay online.
   */
  async markDesignChanged(): Promise<boolean> {
    if (!this.loadedData.value) {
      await this.load();
    }
    const isSitePublished = !!this.loadedData.value?.lastPublishedTimestamp;
    if (!isSitePublished) return true;

    const now = Date.now();
    return this.changeMenu(undefined, (menu) => ({
      ...menu,
      editedTimestamp: now,
      lookEditedTimestamp: now,
    }));
  }

  /**
   * Saves the header, and merges it with other people's changes. `before` is the header without this person's changes.
   * If both have changed the same field, this person's change wins.
   */
  saveHeader(header: SiteHeader, before?: SiteHeader): Promise<boolean> {
    const restoreTheirs = (theirs: SiteHeader, merged: SiteHeader) => this.saveHeader(theirs, merged);
    const saving = this.changeMenu('header', (menu) => {
      const now = Date.now();
      const mergedHeader = this.mergeAndOfferUndo('header', before, header, menu.header, restoreTheirs);
      const changedMenu = { ...menu, header: { ...mergedHeader, lastEditedTimestamp: now } };
      // The website's name is part of every page's title, so all pages have to be published again.
      const hasNewSiteName = header.header !== menu.header.header;
      return hasNewSiteName ? { ...changedMenu, lookEditedTimestamp: now } : changedMenu;
    });
    return this.rememberSavedVersion(saving, header, before);
  }

  saveFooter(footer: SiteFooter, before?: SiteFooter): Promise<boolean> {
    const restoreTheirs = (theirs: SiteFooter, merged: SiteFooter) => this.saveFooter(theirs, merged);
    const saving = this.changeMenu('footer', (menu) => {
      const mergedFooter = this.mergeAndOfferUndo('footer', before, footer, menu.footer, restoreTheirs);
      return { ...menu, footer: { ...mergedFooter, lastEditedTimestamp: Date.now() } };
    });
    return this.rememberSavedVersion(saving, footer, before);
  }

  /**
   * Updates the menu's links after a page's address has changed. If `to` is missing, the page was deleted, and the
   * links to it are removed. Returns whether the menu contained such links.
   */
  async updatePageLinks(from: string, to?: string): Promise<boolean> {
    if (!this.writer.canEditSite(this.clubs.getCurrentClub())) return false;

    if (!this.loadedData.value) {
      await this.load();
    }
    const menu = this.loadedData.value;
    const hasLinks = menu && updateMenuLinks(menu, from, to) !== menu;
    if (!hasLinks) return false;
    const isSaved = await this.changeMenu(undefined, (latest) => updateMenuLinks(latest, from, to));
    if (!isSaved) return false;

    for (const part of ['menu', 'header', 'footer']) {
      this.menuChangesSubject.next(part);
    }
    return true;
  }

  /** The time at which the menu was last changed, or -1 for the default menu of a new website. */
  async loadEditTime(): Promise<number | undefined> {
    await this.load();
    return this.loadedData.value?.editedTimestamp;
  }

  /**
   * Marks the parts that all pages share as published. If the menu was changed after `publishedEditTime`, it still has
   * to be published again. `withPages` says whether all pages were published, too, which is necessary after a change of
   * the design.
   */
  setPublished(publishedEditTime: number | undefined, { withPages = false } = {}): Promise<boolean> {
    const publishedLook = websiteLookKey(this.clubs.getCurrentClub());
    return this.changeMenu(undefined, (menu) => {
      const { editedTimestamp, lookEditedTimestamp = 0, lastPublishedTimestamp = 0 } = menu;
      const hasNewChanges =
        !!publishedEditTime && publishedEditTime > 0 && editedTimestamp !== publishedEditTime;
      const hasNewDesign = lookEditedTimestamp > lastPublishedTimestamp;
      const staysUnpublished = hasNewChanges || (hasNewDesign && !withPages);
      const wasPublished = !!lastPublishedTimestamp;
      if (wasPublished && staysUnpublished) return menu;

      const publishedAt = hasNewChanges ? editedTimestamp - 1 : Math.max(Date.now(), editedTimestamp);
      return { ...menu, lastPublishedTimestamp: publishedAt, publishedLook };
    });
  }

  /** Replaces the menu with the default one after a confirmation. Returns true if this was done. */
  async resetMenu(): Promise<boolean> {
    const isConfirmed = await this.alerts.confirm(
      'website.menu.reset',
      'website.menu.resetSure',
      'website.reset',
    );
    if (!isConfirmed) return false;

    const club = this.clubs.getCurrentClub();
    return this.saveQueue.run(async () => {
      const defaultMenu = await this.requestDefaultMenu(club);
      if (!defaultMenu || !this.isCurrentClub(club)) return this.showNotSaved();

      const newMenu = { ...defaultMenu, editedTimestamp: Date.now(), club: club.club };
      const isSaved = await this.writer.writeFile(club, 'menu.json', newMenu);
      if (!isSaved) return this.showNotSaved();

      this.storedMenu = newMenu;
      if (this.isCurrentClub(club)) {
        this.loadedData.next(newMenu);
      }
      return true;
    });
  }

  /**
   * If a menu entry leads to a team of the previous season, returns an entry that leads to the same team in the new
   * season.
   */
  checkTeamNSwap(item: MenuItem, labels: readonly ContactLabel[]): MenuItem {
    const teamId = item.pageData?.contactLabelId;
    const team = labels.find(({ contactLabelId }) => contactLabelId === teamId);
    const latestId = team?.newSeasonId;
    if (!latestId || latestId < 1) return item;

    const isTeamPage = item.page.includes('teams/team/');
    return {
      ...item,
      page: isTeamPage ? `teams/team/${latestId}` : item.page,
      pageData: { contactLabelId: latestId },
      lastEditedTimestamp: Date.now(),
    };
  }

  /** Adds the website's name to a title, unless the title already contains it. */
  pageTitle(title: string): string {
    const siteName = this.loadedData.value?.header.header || this.clubs.getCurrentClub().title;
    const containsSiteName = title.toLowerCase().includes(siteName.toLowerCase());
    return containsSiteName ? title : `${title} | ${siteName}`;
  }

  /** The HTML tags with a page's title and description, for browsers, search engines and social networks. */
  titleTags(pageTitle: string, pageDescription: string): string {
    const title = escapeMarkup(pageTitle);
    const description = escapeMarkup(pageDescription);
    return [
      `<meta name="description" content="${description}">`,
      `<title>${title}</title>`,
      `<meta property="og:title" content="${title}">`,
      `<meta name="twitter:title" content="${title}">`,
      `<meta property="og:description" content="${description}">`,
      `<meta name="twitter:description" content="${description}">`,
    ].join('\n');
  }

  readonly isValidHttpUrl = isWebAddress;

  readonly mergeTree = mergeTree;

  protected async loadForClub(club: ClubRecord): Promise<boolean> {
    const menu = await this.readFile<SiteMenu>(club, 'menu.json');
    if (!this.isCurrentClub(club) || menu === false) return false;
    if (!menu) {
      await this.loadDefault(club);
      return false;
    }

    this.mergeStoredMenu(menu);
    void this.updateTeamsForNewSeason(club);
    void this.checkClubDesign(club, menu);
    return true;
  }

  /** Makes the menu's links lead to the teams of the new season. This is only done once for each club. */
  private async updateTeamsForNewSeason(club: ClubRecord): Promise<void> {
    if (this.clubsInNewSeason.has(club.club) || !this.writer.canEditSite(club)) return;

    this.clubsInNewSeason.add(club.club);
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    if (!this.isCurrentClub(club) || !this.loadedData.value) return;

    let hasOldTeams = false;
    const updateTeams = (menu: SiteMenu) =>
      mapMenuLinks(menu, (item) => {
        const updatedItem = this.checkTeamNSwap(item, labels);
        hasOldTeams ||= updatedItem !== item;
        return updatedItem;
      });
    // Apply the change to the loaded menu first, to find out whether there is anything to save.
    updateTeams(this.loadedData.value);
    if (hasOldTeams) {
      await this.changeMenu(undefined, updateTeams);
    }
  }

  /**
   * Checks whether the club's name, crest or colours have changed since the website was published. If so, all pages
   * have to be published again.
   */
  private async checkClubDesign(club: ClubRecord, menu: SiteMenu): Promise<void> {
    const { publishedLook, lookEditedTimestamp = 0, lastPublishedTimestamp = 0 } = menu;
    const hasNewDesign = !!publishedLook && publishedLook !== websiteLookKey(club);
    const isAlreadyMarked = lookEditedTimestamp > lastPublishedTimestamp;
    if (hasNewDesign && !isAlreadyMarked && this.writer.canEditSite(club)) {
      await this.markDesignChanged();
    }
  }

  /** Merges the menu from the file with the person's unsaved changes, and shows the result. */
  private mergeStoredMenu(file: SiteMenu): void {
    const theirs = withMissingFields(file);
    const mine = this.loadedData.value;
    const merged = mine ? mergeMenu(mine, theirs, this.storedMenu) : theirs;
    this.storedMenu = theirs;
    this.loadedData.next(merged);
  }

  /**
   * Loads the default menu for a new website. If an existing website has lost its menu, the webmaster is asked first.
   */
  private async loadDefault(club: ClubRecord): Promise<void> {
    // Keep the existing menu, because it may contain unsaved changes.
    if (this.loadedData.value) return;
    const { isRenderingSite } = this.writer;
    if (!isRenderingSite && !this.writer.canEditSite(club)) return;

    const hasLostMenu = !!club.sitesData?.pagesBackupTime;
    if (hasLostMenu && !isRenderingSite) {
      void this.askToResetLostMenu();
      return;
    }

    const defaultMenu = await this.requestDefaultMenu(club);
    if (!defaultMenu || !this.isCurrentClub(club)) return;

    // Remember this version. If another webmaster also saves a first menu, both menus are merged by comparing them with
    // it.
    this.storedMenu = defaultMenu;
    this.loadedData.next(defaultMenu);
  }

  private async askToResetLostMenu(): Promise<void> {
    const buttons = { reset: 'website.reset', cancel: 'website.tryAgain' };
    const answer = await this.alerts.ask('website.menu.lost', 'website.menu.lostMore', buttons);
    if (answer === 'reset') {
      await this.resetMenu();
    }
  }

  private async requestDefaultMenu(club: ClubRecord): Promise<SiteMenu | undefined> {
    if (!this.writer.canEditSite(club) && !this.writer.isRenderingSite) return undefined;
    try {
      const address = `/brivel/webDefault/menu.json?dt=${Date.now()}&language=${websiteLanguage(club)}`;
      const text = await firstValueFrom(this.http.absoluteGetText(address));
      const defaultMenu = JSON.parse(text) as SiteMenu;
      // The ids are always the same, so that the changes of two webmasters can be merged.
      const mainMenu = defaultMenu.mainMenu.map((item, index) => ({
        ...item,
        uuid: item.uuid || `begun-${index}`,
      }));
      return { ...withMissingFields({ ...defaultMenu, mainMenu }), editedTimestamp: NEVER_EDITED };
    } catch (error) {
      console.warn('The menu of a new site could not be read', error);
      return undefined;
    }
  }

  /**
   * Applies a change to the latest file, so that other people's changes are kept. If `part` is missing, no error is
   * shown.
   */
  private changeMenu(part: SiteChange | undefined, change: (menu: SiteMenu) => SiteMenu): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.saveQueue.run(async () => {
      if (!this.loadedData.value) {
        await this.load();
      }
      if (!this.isCurrentClub(club) || !this.loadedData.value) return this.reportFailure(part, club);

      const file = await this.readFile<SiteMenu>(club, 'menu.json');
      const isNewSite = this.loadedData.value?.editedTimestamp === NEVER_EDITED;
      const isFileMissing = !file && !isNewSite;
      if (!this.isCurrentClub(club) || file === false || isFileMissing) return this.reportFailure(part, club);

      if (file) {
        this.mergeStoredMenu(file);
      }
      const menuBefore = this.loadedData.value;
      const changedMenu = change(menuBefore);
      const newMenu = { ...changedMenu, ...(part && { editedTimestamp: Date.now() }), club: club.club };
      const isSaved = await this.writer.writeFile(club, 'menu.json', newMenu, file);
      if (!isSaved) return this.reportFailure(part, club);
      if (this.isCurrentClub(club)) {
        this.showSavedMenu(newMenu, menuBefore, part);
      }
      return true;
    });
  }

  private showSavedMenu(savedMenu: SiteMenu, menuBefore: SiteMenu, part: SiteChange | undefined): void {
    const currentMenu = this.loadedData.value;
    this.storedMenu = savedMenu;
    // The person may have made more changes during the request.
    const hasNewChanges = currentMenu && currentMenu !== menuBefore;
    this.loadedData.next(hasNewChanges ? mergeMenu(currentMenu, savedMenu, menuBefore) : savedMenu);
    this.hasUnsavedMenu.set(false);
    if (part) {
      this.menuChangesSubject.next(part);
    }
  }

  /** Shows an error if a part of the menu wasn't saved. Always returns false, so that callers can return it. */
  private reportFailure(part: SiteChange | undefined, club: ClubRecord): false {
    if (part === 'menu' && this.isCurrentClub(club)) {
      this.hasUnsavedMenu.set(true);
    }
    return part ? this.showNotSaved() : false;
  }
}

/** Adds fields that are missing in old files, and ids that are missing in the default menu. */
function withMissingFields(menu: SiteMenu): SiteMenu {
  const completeItems = (items: MenuItem[] = []): MenuItem[] =>
    items.map((item, index) => ({
      ...item,
      uuid: item.uuid || crypto.randomUUID(),
      orderIndex: item.orderIndex ?? index,
      ...(item.subMenuItems && { subMenuItems: completeItems(item.subMenuItems) }),
    }));
  return {
    ...menu,
    mainMenu: completeItems(menu.mainMenu),
    header: { ...createDefaultHeader(), ...menu.header },
    footer: { ...createDefaultFooter(), ...menu.footer },
  };
}
