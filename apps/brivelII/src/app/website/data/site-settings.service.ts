import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import type { ToastPlace } from '@app/session/data/club-records.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { isDeepEqual } from '@common/merge-changes';
import type { ClubRecord, ClubSitesData } from '@common/wire/session';
import type { SiteSettings } from '@common/wire/website';
import type { Observable } from 'rxjs';
import { siteContacts } from './email-lists';
import { SiteData } from './site-data';
import { isWebAddress, updatedLink } from './site-links';
import { TaskQueue } from './task-queue';
import { WebMenuService } from './web-menu.service';

/** The settings of the club's website, which are stored in a file and in the club's record. */
@Service()
export class SiteSettingsService extends SiteData<SiteSettings> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly menu = inject(WebMenuService);
  private readonly rights = inject(RightsService);

  /**
   * Runs only one change of the club's record at a time. Each change sends all fields about the website, so two at once
   * would overwrite each other.
   */
  private readonly clubRecordQueue = new TaskQueue();
  /** The file's content when it was last loaded or saved. */
  private storedSettings?: SiteSettings;

  readonly isValidHttpUrl = isWebAddress;

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  getViewSiteSettings(): Observable<SiteSettings | undefined> {
    return this.observeData();
  }

  loadSettings(): Promise<boolean> {
    return this.load();
  }

  /**
   * Saves the settings, and merges them with other people's changes. `before` contains the settings without this
   * person's changes. Shows an error and returns false if this fails.
   */
  save(settings: SiteSettings, before: SiteSettings | undefined = this.storedSettings): Promise<boolean> {
    const restoreTheirs = (theirs: SiteSettings, merged: SiteSettings) => this.save(theirs, merged);
    const saving = this.changeSettings((latest) => {
      if (!latest) return settings;
      return this.mergeAndOfferUndo('settings', before, settings, latest, restoreTheirs);
    });
    return this.rememberSavedVersion(saving, settings, before);
  }

  /** Applies a change to the latest settings on the server. They are undefined if the club has none yet. */
  changeSettings(change: (latest?: SiteSettings) => SiteSettings): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.saveQueue.run(async () => {
      if (!this.isCurrentClub(club)) return this.showNotSaved();
      const file = await this.readFile<SiteSettings>(club, 'site-settings.json');
      if (file === false) return this.showNotSaved();

      const latestSettings = file ? withDefaults(club, file) : undefined;
      const newSettings = { ...change(latestSettings), edited: Date.now() };
      const isSaved = await this.writer.writeFile(club, 'site-settings.json', newSettings, file);
      if (!isSaved) return this.showNotSaved();
      if (!this.isCurrentClub(club)) return true;

      this.storedSettings = newSettings;
      this.loadedData.next(newSettings);
      this.menu.menuChangesSubject.next('menu');
      if (hasVisibleChange(latestSettings, newSettings)) {
        void this.menu.markDesignChanged();
      }
      return true;
    });
  }

  /** Updates the links in the settings after a page's address has changed. If `to` is missing, the page was deleted. */
  async updatePageLinks(from: string, to?: string): Promise<void> {
    if (!this.loadedData.value) {
      await this.load();
    }
    const loadedSettings = this.loadedData.value;
    if (!loadedSettings) return;

    const updateLinks = (settings: SiteSettings): SiteSettings => {
      const updatedSettings = { ...settings };
      if (settings.mainNewsPage) {
        updatedSettings.mainNewsPage = updatedLink(settings.mainNewsPage, from, to);
      }
      if (settings.redirectMap) {
        updatedSettings.redirectMap = settings.redirectMap.map((redirect) => ({
          ...redirect,
          newLink: updatedLink(redirect.newLink, from, to),
        }));
      }
      return updatedSettings;
    };
    const containsLink = !isDeepEqual(updateLinks(loadedSettings), loadedSettings);
    if (containsLink) {
      await this.changeSettings((latestSettings) => updateLinks(latestSettings ?? loadedSettings));
    }
  }

  /** Shows the default settings if a club has none, without saving them. */
  loadDefault(): void {
    this.loadedData.next(createDefaultSettings(this.clubs.getCurrentClub()));
  }

  /** Resets the settings after a confirmation. Returns true if this was done. */
  async reset(): Promise<boolean> {
    const isConfirmed = await this.alerts.confirm(
      'website.settings.reset',
      'website.settings.resetSure',
      'website.reset',
    );
    if (!isConfirmed) return false;

    const defaultSettings = createDefaultSettings(this.clubs.getCurrentClub());
    return this.changeSettings(() => defaultSettings);
  }

  /** Saves the changed switches. All other switches keep their latest values, which others may have changed. */
  async saveSiteContent(changedSwitches: ClubSitesData['sitesContent']): Promise<boolean> {
    const isSaved = await this.changeClubRecord(({ sitesContent }) => ({
      sitesContent: { ...sitesContent, ...changedSwitches },
    }));
    if (isSaved) {
      void this.menu.markDesignChanged();
    }
    return isSaved;
  }

  /**
   * Saves the colours, and merges them with other people's changes. `before` contains the colours without this person's
   * changes.
   */
  async saveSiteColours(
    siteColours: ClubSitesData['siteColours'],
    before?: ClubSitesData['siteColours'],
  ): Promise<boolean> {
    const restoreTheirs = (theirs: typeof siteColours, merged: typeof siteColours) =>
      this.saveSiteColours(theirs, merged);
    const saving = this.changeClubRecord(({ siteColours: latest }) => {
      if (!latest) return { siteColours };
      return { siteColours: this.mergeAndOfferUndo('colours', before, siteColours, latest, restoreTheirs) };
    });
    const isSaved = await this.rememberSavedVersion(saving, siteColours, before);
    if (isSaved) {
      void this.menu.markDesignChanged();
    }
    return isSaved;
  }

  /**
   * Saves the lists of email addresses for visitors' messages. Visitors choose one of the lists by its name. The
   * contact forms are hidden if there are no lists.
   */
  async saveSiteDataEmail(
    lists: ClubSitesData['clubEmail'],
    before?: ClubSitesData['clubEmail'],
  ): Promise<boolean> {
    const shownNames = (sitesData: ClubSitesData) => siteContacts({ ...this.currentClub, sitesData }).join();
    const restoreTheirs = (theirs: typeof lists, merged: typeof lists) =>
      this.saveSiteDataEmail(theirs, merged);
    let haveNamesChanged = false;
    const saving = this.changeClubRecord((sitesData) => {
      const latest = sitesData.clubEmail;
      const clubEmail = latest
        ? this.mergeAndOfferUndo('lists', before, lists, latest, restoreTheirs)
        : lists;
      haveNamesChanged = shownNames({ clubEmail }) !== shownNames(sitesData);
      return { clubEmail };
    });
    const isSaved = await this.rememberSavedVersion(saving, lists, before);
    if (isSaved && haveNamesChanged) {
      void this.menu.markDesignChanged();
    }
    return isSaved;
  }

  saveDomain(domain: string): Promise<boolean> {
    return this.changeClubRecord(({ setup }) => ({ setup: { ...setup, domain } }));
  }

  /**
   * Switches the sponsors in the club's emails on or off. If `onNewsfeed` is true, this switches the sponsors in the
   * newsfeed instead.
   */
  saveSiteSponsorsInEmail(value: boolean | string, onNewsfeed = false): Promise<boolean> {
    return this.changeClubRecord(() =>
      onNewsfeed ? { showSponsorsOnNewsfeed: !!value } : { sponsorsInEmail: value },
    );
  }

  saveSponsorsOnNewsfeed(isShown: boolean): Promise<boolean> {
    return this.saveSiteSponsorsInEmail(isShown, true);
  }

  /** Marks the sponsors as changed, so that devices update their copies. */
  saveSponsorsChanged(): Promise<boolean> {
    return this.changeClubRecord(() => ({ sponsorsLastUpdated: Date.now() }), 'nowhere');
  }

  /** Saves in the club's record that the website has pages, or removes this if `clear` is true. */
  async pagesBackupTime(clear = false): Promise<void> {
    await this.saveTimestamp('pagesBackupTime', clear);
  }

  /** Saves in the club's record that the website has settings, or removes this if `clear` is true. */
  async siteSettingsExistTime(clear = false): Promise<void> {
    await this.saveTimestamp('siteSettingsExistTime', clear);
  }

  protected async loadForClub(club: ClubRecord): Promise<boolean> {
    const file = await this.readFile<SiteSettings>(club, 'site-settings.json');
    if (!this.isCurrentClub(club) || file === false) return false;

    this.storedSettings = file ? withDefaults(club, file) : undefined;
    if (this.storedSettings) {
      this.loadedData.next(this.storedSettings);
      void this.siteSettingsExistTime();
      return true;
    }
    const hadSettings = !!club.sitesData?.siteSettingsExistTime;
    if (!hadSettings) {
      this.loadDefault();
      return true;
    }

    // The club once had settings, but their file is missing. Don't show defaults, because saving them would replace the
    // lost settings for good.
    if (this.rights.rights().isWebmaster) {
      void this.alerts.showMessage('website.settings.lost');
    }
    return false;
  }

  /**
   * Saves the current time in a field of the club's record, unless the field already has a value. If `clear` is true,
   * the field is cleared.
   */
  private async saveTimestamp(
    field: 'pagesBackupTime' | 'siteSettingsExistTime',
    clear: boolean,
  ): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const isAlreadySaved = !clear && !!club.sitesData?.[field];
    if (isAlreadySaved || !this.writer.canEditSite(club)) return;

    await this.changeClubRecord((sitesData) => {
      if (clear) return { [field]: undefined };
      // Another webmaster may have saved a time already.
      return sitesData[field] ? undefined : { [field]: Date.now() };
    }, 'nowhere');
  }

  /**
   * Applies a change to the latest record of the club, because others may have changed other fields. Nothing is saved
   * if `change` returns undefined.
   */
  private changeClubRecord(
    change: (sitesData: ClubSitesData) => ClubSitesData | undefined,
    toastPlace?: ToastPlace,
  ): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    return this.clubRecordQueue.run(async () => {
      if (!this.isCurrentClub({ club })) return false;

      const savedClub = await this.account.editClub(
        club,
        ({ sitesData }) => {
          const changes = change(sitesData ?? {});
          if (!changes) return undefined;
          return { sitesData: { sitesContent: {}, ...sitesData, ...changes } };
        },
        toastPlace,
      );
      return !!savedClub;
    });
  }
}

/**
 * Whether a change of the settings is visible on the published pages. Changes of the website's own address or of the
 * redirects aren't visible.
 */
function hasVisibleChange(before: SiteSettings | undefined, after: SiteSettings): boolean {
  const serializeVisible = (settings?: SiteSettings) => {
    const withoutInvisible = { ...settings, edited: 0, redirectMap: 0, siteURL: 0, stagingURL: 0 };
    return JSON.stringify(withoutInvisible);
  };
  return serializeVisible(before) !== serializeVisible(after);
}

/** Fills in the defaults, because the settings file of a new website is empty. */
const withDefaults = (club: ClubRecord, file: SiteSettings): SiteSettings => ({
  ...createDefaultSettings(club),
  ...file,
});

export function createDefaultSettings({ club }: Pick<ClubRecord, 'club'>): SiteSettings {
  return {
    edited: Date.now(),
    siteURL: '',
    stagingURL: `${Environment.clubSitesHost}/${club}`,
    googleAnalyticsId: '',
    googleAnalyticsUA: '',
    redirectMap: [],
    favicon: '',
    faviconStatus: '',
    mobileFeaturedReel: '',
    desktopFeaturedReel: '',
    defaultHeaderImage: '',
    contactEmail: '',
    socialAccounts: { facebook: '', twitter: '', youtube: '', Instagram: '' },
  };
}
