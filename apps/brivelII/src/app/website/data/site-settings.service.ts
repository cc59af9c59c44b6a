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

/** The settings of the club's website: its own file, and what the club's record says of the site. */
@Injectable({ providedIn: 'root' })
export class SiteSettingsService extends SiteData<SiteSettings> {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly menu = inject(WebMenuService);
  private readonly rights = inject(RightsService);

  /** Each change of the record sends all of the site's fields, so they take turns. */
  private readonly records = new Turns();
  /** As the file held them when it was last read or written. */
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
   * Saves the settings, with what others have changed since `before`, which the person began with. Answers whether that
   * was done; who isn't told otherwise hears of a failure.
   */
  save(settings: SiteSettings, before: SiteSettings | undefined = this.known): Promise<boolean> {
    const save = (other: SiteSettings, now: SiteSettings) => this.save(other, now);
    const saving = this.change((latest) =>
      latest ? this.merge('settings', before, settings, latest, save) : settings,
    );
    return this.noted(saving, settings, before);
  }

  /** Begins with the settings as the server has them now; a club may have none yet. */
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

  /** A page is at another address now, or without one it is gone: the news may stand there, and old links lead to it. */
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

  /** What a club without settings begins with. They are written once somebody saves. */
  loadDefault(): void {
    this.held.next(plainSettings(this.clubs.getCurrentClub()));
  }

  /** Asks first. True once that was done. */
  async reset(): Promise<boolean> {
    const text = 'website.settings';
    if (!(await this.alerts.confirm(`${text}.reset`, `${text}.resetSure`, 'website.reset'))) return false;
    const plain = plainSettings(this.clubs.getCurrentClub());
    return this.change(() => plain);
  }

  /** Only the switches that were changed: others may have set the rest. */
  async saveSiteContent(changed: ClubSitesData['sitesContent']): Promise<boolean> {
    const saved = await this.changeRecord(({ sitesContent }) => ({
      sitesContent: { ...sitesContent, ...changed },
    }));
    if (saved) {
      void this.menu.lookChanged();
    }
    return saved;
  }

  /** `before` is what the person began with, also of the lists below: what others saved since then stays. */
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

  /** The forms for visitors name the lists, and are closed while there is none. */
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

  /** The club's own domain, which the site shall have. */
  saveDomain(domain: string): Promise<boolean> {
    return this.changeRecord(({ setup }) => ({ setup: { ...setup, domain } }));
  }

  /** Whether sponsors stand in the club's mails, or with `onNewsfeed` among the posts. */
  saveSiteSponsorsInEmail(value: boolean | string, onNewsfeed = false): Promise<boolean> {
    return this.changeRecord(() =>
      onNewsfeed ? { showSponsorsOnNewsfeed: !!value } : { sponsorsInEmail: value },
    );
  }

  /** Devices keep copies of the sponsors, and read them again after this. */
  saveSponsorsChanged(): Promise<boolean> {
    return this.changeRecord(() => ({ sponsorsLastUpdated: Date.now() }), 'nowhere');
  }

  /** Notes since when the site has pages, or with `clear` that it has none. */
  async pagesBackupTime(clear = false): Promise<void> {
    await this.stamp('pagesBackupTime', clear);
  }

  /** The same for its settings. */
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

    // It was there before. Who saves defaults now would lose all that was set.
    if (this.rights.rights().isWebmaster) {
      void this.alerts.tell('website.settings.lost');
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

  /** Begins with what the server has now, since others change other fields. */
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

/** Whether the pages that are online don't fit any more. Addresses and old links concern none of them. */
function isOtherLook(before: SiteSettings | undefined, now: SiteSettings): boolean {
  const look = (settings?: SiteSettings) =>
    JSON.stringify({ ...settings, edited: 0, redirectMap: 0, siteURL: 0, stagingURL: 0 });
  return look(before) !== look(now);
}

/** A new site's file holds nothing yet, where its form shows what a site begins with. */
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
