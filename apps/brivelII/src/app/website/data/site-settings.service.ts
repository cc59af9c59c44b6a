import { inject, Injectable } from '@angular/core';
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
import { followed, isWebAddress } from './site-links';
import { Turns } from './turns';
import { WebMenuService } from './web-menu.service';

/** The settings of the club's website, which are stored in a file and in the club's record. */
@Injectable({ providedIn: 'root' })
export class SiteSettingsService extends SiteData<SiteSettings> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly menu = inject(WebMenuService);
  private readonly rights = inject(RightsService);

  /** Changes of the record run one after another, because each of them sends all fields of the website. */
  private readonly records = new Turns();
  /** The file's content when it was last loaded or saved. */
  private known?: SiteSettings;

  readonly isValidHttpUrl = isWebAddress;

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  getViewSiteSettings(): Observable<SiteSettings | undefined> {
    return this.view();
  }

  loadSettings(): Promise<boolean> {
    return this.load();
  }

  /**
   * Saves the settings, and keeps what others have changed since `before`. Returns whether it was successful. The
   * person sees an error if it wasn't.
   */
  save(settings: SiteSettings, before: SiteSettings | undefined = this.known): Promise<boolean> {
    const save = (other: SiteSettings, now: SiteSettings) => this.save(other, now);
    const saving = this.change((latest) =>
      latest ? this.merge('settings', before, settings, latest, save) : settings,
    );
    return this.noted(saving, settings, before);
  }

  /** Applies a change to the latest settings on the server. They are undefined if the club has none yet. */
  change(edit: (latest?: SiteSettings) => SiteSettings): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    return this.turns.run(async () => {
      const file = this.isCurrent(club) && (await this.readFile<SiteSettings>(club, 'site-settings.json'));
      if (file === false) return this.notSaved();

      const latest = file && whole(club, file);
      const saved = { ...edit(latest), edited: Date.now() };
      if (!(await this.writer.write(club, 'site-settings.json', saved, file))) return this.notSaved();
      if (!this.isCurrent(club)) return true;

      this.known = saved;
      this.held.next(saved);
      this.menu.menuChangesSubject.next('menu');
      if (isOtherLook(latest, saved)) {
        void this.menu.lookChanged();
      }
      return true;
    });
  }

  /** Updates the links in the settings after a page has moved. Without `to`, the page was deleted. */
  async follow(from: string, to?: string): Promise<void> {
    if (!this.held.value) {
      await this.load();
    }
    const settings = this.held.value;
    const led = (latest: SiteSettings): SiteSettings => ({
      ...latest,
      ...(latest.mainNewsPage && { mainNewsPage: followed(latest.mainNewsPage, from, to) }),
      ...(latest.redirectMap && {
        redirectMap: latest.redirectMap.map((link) => ({
          ...link,
          newLink: followed(link.newLink, from, to),
        })),
      }),
    });
    if (settings && !isDeepEqual(led(settings), settings)) {
      await this.change((latest = settings) => led(latest));
    }
  }

  /** Shows the default settings for a club without any. They aren't saved yet. */
  loadDefault(): void {
    this.held.next(plainSettings(this.clubs.getCurrentClub()));
  }

  /** Resets the settings after a confirmation. Returns true if this was done. */
  async reset(): Promise<boolean> {
    const text = 'website.settings';
    if (!(await this.alerts.confirm(`${text}.reset`, `${text}.resetSure`, 'website.reset'))) return false;
    const plain = plainSettings(this.clubs.getCurrentClub());
    return this.change(() => plain);
  }

  /** Saves only the changed switches, because others may have changed the rest. */
  async saveSiteContent(changed: ClubSitesData['sitesContent']): Promise<boolean> {
    const saved = await this.changeRecord(({ sitesContent }) => ({
      sitesContent: { ...sitesContent, ...changed },
    }));
    if (saved) {
      void this.menu.lookChanged();
    }
    return saved;
  }

  /** Saves the colours, and keeps what others have changed since `before`. */
  async saveSiteColours(
    siteColours: ClubSitesData['siteColours'],
    before?: ClubSitesData['siteColours'],
  ): Promise<boolean> {
    const save = (other: typeof siteColours, now: typeof siteColours) => this.saveSiteColours(other, now);
    const saving = this.changeRecord(({ siteColours: latest }) => ({
      siteColours: latest ? this.merge('colours', before, siteColours, latest, save) : siteColours,
    }));
    const saved = await this.noted(saving, siteColours, before);
    if (saved) {
      void this.menu.lookChanged();
    }
    return saved;
  }

  /**
   * Saves the email addresses for visitors' messages. The contact forms show the names of these lists, and are hidden
   * if there are none.
   */
  async saveSiteDataEmail(
    lists: ClubSitesData['clubEmail'],
    before?: ClubSitesData['clubEmail'],
  ): Promise<boolean> {
    const namesOf = (sitesData?: ClubSitesData) => siteContacts({ ...this.currentClub, sitesData }).join();
    const save = (other: typeof lists, now: typeof lists) => this.saveSiteDataEmail(other, now);
    let isOther = false;
    const saving = this.changeRecord((sitesData) => {
      const { clubEmail: latest } = sitesData;
      const clubEmail = latest ? this.merge('lists', before, lists, latest, save) : lists;
      isOther = namesOf({ clubEmail }) !== namesOf(sitesData);
      return { clubEmail };
    });
    const saved = await this.noted(saving, lists, before);
    if (saved && isOther) {
      void this.menu.lookChanged();
    }
    return saved;
  }

  /** Saves the club's own domain. */
  saveDomain(domain: string): Promise<boolean> {
    return this.changeRecord(({ setup }) => ({ setup: { ...setup, domain } }));
  }

  /** Switches the sponsors in the club's emails on or off, or those in the newsfeed if `onNewsfeed` is true. */
  saveSiteSponsorsInEmail(value: boolean | string, onNewsfeed = false): Promise<boolean> {
    return this.changeRecord(() =>
      onNewsfeed ? { showSponsorsOnNewsfeed: !!value } : { sponsorsInEmail: value },
    );
  }

  /** Marks the sponsors as changed, so that devices update their copies. */
  saveSponsorsChanged(): Promise<boolean> {
    return this.changeRecord(() => ({ sponsorsLastUpdated: Date.now() }), 'nowhere');
  }

  /** Saves the time since which the website has pages, or removes it if `clear` is true. */
  async pagesBackupTime(clear = false): Promise<void> {
    await this.stamp('pagesBackupTime', clear);
  }

  /** Saves the time since which the website has settings, or removes it if `clear` is true. */
  async siteSettingsExistTime(clear = false): Promise<void> {
    await this.stamp('siteSettingsExistTime', clear);
  }

  protected async read(club: ClubRecord): Promise<boolean> {
    const settings = await this.readFile<SiteSettings>(club, 'site-settings.json');
    if (!this.isCurrent(club) || settings === false) return false;

    this.known = settings && whole(club, settings);
    if (this.known) {
      this.held.next(this.known);
      void this.siteSettingsExistTime();
      return true;
    }
    if (!club.sitesData?.siteSettingsExistTime) {
      this.loadDefault();
      return true;
    }

    // The settings existed before. Don't show defaults, because saving them would overwrite everything.
    if (this.rights.rights().isWebmaster) {
      void this.alerts.showMessage('website.settings.lost');
    }
    return false;
  }

  private async stamp(field: 'pagesBackupTime' | 'siteSettingsExistTime', clear: boolean): Promise<void> {
    const club = this.clubs.getCurrentClub();
    if (!this.writer.mayEdit(club) || (!clear && club.sitesData?.[field])) return;
    await this.changeRecord((before) => {
      if (!clear && before[field]) return undefined;
      return { [field]: clear ? undefined : Date.now() };
    }, 'nowhere');
  }

  /** Applies a change to the latest record, because others may have changed other fields. */
  private changeRecord(
    change: (before: ClubSitesData) => ClubSitesData | undefined,
    told?: ToastPlace,
  ): Promise<boolean> {
    const { club } = this.clubs.getCurrentClub();
    return this.records.run(async () => {
      if (!this.isCurrent({ club })) return false;
      const saved = await this.account.editClub(
        club,
        ({ sitesData: before }) => {
          const changes = change(before ?? {});
          return changes && { sitesData: { sitesContent: {}, ...before, ...changes } };
        },
        told,
      );
      return !!saved;
    });
  }
}

/** Whether the published pages look outdated. The website's addresses and its redirects don't affect them. */
function isOtherLook(before: SiteSettings | undefined, now: SiteSettings): boolean {
  const look = (settings?: SiteSettings) =>
    JSON.stringify({ ...settings, edited: 0, redirectMap: 0, siteURL: 0, stagingURL: 0 });
  return look(before) !== look(now);
}

/** The file of a new website is empty, so fill in the defaults that its form shows. */
const whole = (club: ClubRecord, file: SiteSettings): SiteSettings => ({ ...plainSettings(club), ...file });

export function plainSettings({ club }: Pick<ClubRecord, 'club'>): SiteSettings {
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
