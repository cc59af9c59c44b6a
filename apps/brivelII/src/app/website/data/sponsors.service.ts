import { inject, Injectable, Injector } from '@angular/core';
import { mailPreview } from '@app/chats/chats.screens';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { DAY_MS } from '@common/time';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Sponsor, SponsorList } from '@common/wire/website';
import type { Observable } from 'rxjs';
import { mailFoot } from './mail-foot';
import { SiteData } from './site-data';
import { followed } from './site-links';
import { SiteSettingsService } from './site-settings.service';
import { WebMenuService } from './web-menu.service';

/** How long the cached sponsors are used if it isn't known when they last changed. */
const THREE_DAYS = 3 * DAY_MS;
const FILE = 'sponsors.json';
/** Sample text for the preview of an email. */
const SAMPLE =
  'Lorem ipsum dolor sit amet, consectetur adipiscing elit, sed do eiusmod tempor incididunt ut labore et dolore magna aliqua. ';

interface Cached {
  lastCached: number;
  sponsors: SponsorList;
}

/** Manages the club's sponsors. Several people can edit them at the same time. */
@Injectable({ providedIn: 'root' })
export class SponsorsService extends SiteData<SponsorList> {
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly settings = inject(SiteSettingsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly generalUtils = inject(GeneralUtilsService);

  getViewAllSponsors(): Observable<SponsorList | undefined> {
    return this.view();
  }

  /**
   * Saves a sponsor, or the unchanged list if none is given. If `before` is given, other people's changes of the
   * sponsor are kept. Returns whether it was successful, like the other methods.
   */
  async saveSponsor(sponsor?: Sponsor, before?: Sponsor): Promise<boolean> {
    let isBack = false;
    const save = (other: Sponsor, now: Sponsor) => this.saveSponsor(other, now);
    const saved = await this.write((list) => {
      const known = [...list.headline, ...list.secondary].find(({ uuid }) => uuid === sponsor?.uuid);
      isBack = !!before && !known;
      const isShared = sponsor && known && before;
      const merged = isShared ? this.merge(sponsor.uuid, before, sponsor, known, save) : sponsor;
      return { ...(merged ? put(merged, list) : list), editedTimestamp: Date.now() };
    });
    if (saved && isBack) {
      void this.toasts.presentToast('website.sponsorPage.back');
    }
    return saved;
  }

  /** Deletes a sponsor, and saves a backup of the list. */
  deleteSponsor({ uuid }: Sponsor): Promise<boolean> {
    const isOther = (other: Sponsor) => other.uuid !== uuid;
    return this.write(
      ({ headline, secondary, ...stamps }) => ({
        ...stamps,
        headline: headline.filter(isOther),
        secondary: secondary.filter(isOther),
        editedTimestamp: Date.now(),
      }),
      true,
    );
  }

  /** Updates the sponsors' links after a page has moved. Without `to`, the page was deleted. */
  async follow(from: string, to?: string): Promise<void> {
    const moved = (sponsor: Sponsor): Sponsor => {
      const { externalDestination, targetPage = '' } = sponsor;
      const page = externalDestination ? targetPage : followed(targetPage, from, to);
      return page === targetPage ? sponsor : { ...sponsor, targetPage: page };
    };
    if (!this.held.value) {
      await this.load();
    }
    const { headline = [], secondary = [] } = this.held.value ?? {};
    if ([...headline, ...secondary].every((sponsor) => moved(sponsor) === sponsor)) return;
    await this.write((list) => ({
      ...list,
      headline: list.headline.map(moved),
      secondary: list.secondary.map(moved),
      editedTimestamp: Date.now(),
    }));
  }

  /** The time of the last change. */
  async editedAt(): Promise<number | undefined> {
    await this.load();
    return this.held.value?.editedTimestamp;
  }

  /**
   * Marks the sponsors as published. `built` is the time of the version that was published: if they were changed since,
   * they stay marked as unpublished.
   */
  setPublished(built: number | undefined): Promise<boolean> {
    const published = (list: SponsorList) => {
      const now = Date.now();
      // Set a time even if the club has no sponsors. Otherwise, they would always count as unpublished.
      const editedTimestamp = list.editedTimestamp || now - 1000;
      const isLate = !!built && editedTimestamp !== built;
      const lastPublishedTimestamp = isLate ? editedTimestamp - 1 : Math.max(now, editedTimestamp);
      return { ...list, editedTimestamp, lastPublishedTimestamp };
    };
    return this.write(published, false, true);
  }

  /** Updates the sponsors in the club's emails. */
  async publishSponsors(_user: CurrentUser, { dravoVoucherId, sitesData }: ClubRecord): Promise<boolean> {
    const isOn = !!sitesData?.sponsorsInEmail;
    // The server creates this part of the emails from the files in this folder.
    if (
      isOn &&
      !(await this.settings.saveSiteSponsorsInEmail(this.generalUtils.getDirectoryFromId(dravoVoucherId)))
    ) {
      return false;
    }
    return this.saveSponsor();
  }

  /**
   * The HTML below the club's emails: the lottery banner, and the sponsors if they are switched on for emails. If `all`
   * is true, they are always included. Returns undefined on failure; the person has seen an error then.
   */
  async mailFoot(club: ClubRecord, all = false): Promise<string | undefined> {
    if (!all && !club.sitesData?.sponsorsInEmail) return mailFoot([], club);

    if (!this.held.value) {
      await this.load();
    }
    const list = this.held.value;
    if (list) return mailFoot([...list.headline, ...list.secondary], club);

    void this.toasts.presentToast('contacts.noMailPreview');
    return undefined;
  }

  /** Shows a preview of an email from the club. */
  async previewEmail(_user: CurrentUser, club: ClubRecord): Promise<void> {
    const foot = await this.mailFoot(club, true);
    if (foot === undefined) return;

    // Loaded only here, because few people need it.
    const { BroadcastService } = await import('@app/chats/data/broadcast.service');
    const below = foot || this.language.text('website.sponsorPage.noneInMails');
    const mail = await this.injector.get(BroadcastService).previewEmail(SAMPLE, '', [], below);
    if (mail) {
      await this.modals.open(mailPreview, mail);
    }
  }

  /** Returns the sponsors from the device's cache if it is up to date. Undefined if they can't be loaded. */
  async getCachedSponsors(club: ClubRecord): Promise<SponsorList | undefined> {
    const key = `${club.dravoVoucherId}cachedSponsors`;
    const changed = club.sitesData?.sponsorsLastUpdated;
    const cached = read(await this.storage.get(key));
    if (cached && cached.lastCached > (changed || Date.now() - THREE_DAYS)) return cached.sponsors;

    let sponsors: SponsorList;
    try {
      sponsors = whole(await this.files.find<SponsorList>(club, FILE));
    } catch {
      return cached?.sponsors;
    }
    // If the storage is full, the sponsors are loaded again next time.
    await this.storage
      .set(key, JSON.stringify({ lastCached: Date.now(), sponsors } satisfies Cached))
      .catch(() => undefined);
    return sponsors;
  }

  protected async read(club: ClubRecord): Promise<boolean> {
    const list = await this.readFile<SponsorList>(club, FILE);
    if (list === false || !this.isCurrent(club)) return false;
    this.held.next(whole(list));
    return true;
  }

  /** Applies a change to the latest file, because others may have added sponsors. */
  private write(
    change: (list: SponsorList) => SponsorList,
    keepsCopy = false,
    quietly = false,
  ): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    const refused = () => (quietly ? false : this.notSaved());
    return this.turns.run(async () => {
      const latest = this.isCurrent(club) ? await this.readFile<SponsorList>(club, FILE) : false;
      if (latest === false) return refused();

      const copied =
        !keepsCopy || !latest || (await this.writer.write(club, this.writer.backupName('sponsors'), latest));
      const list = change(whole(latest));
      if (!copied || !(await this.writer.write(club, FILE, list, latest))) return refused();
      if (!this.isCurrent(club)) return true;

      this.held.next(list);
      if (quietly) return true;

      this.menu.menuChangesSubject.next('sponsors');
      await this.settings.saveSponsorsChanged();
      return true;
    });
  }
}

const whole = (list?: SponsorList): SponsorList => ({
  ...list,
  headline: list?.headline ?? [],
  secondary: list?.secondary ?? [],
});

/** Replaces a sponsor in its group, or adds it at the end. A sponsor can only be in one group. */
function put(sponsor: Sponsor, list: SponsorList): SponsorList {
  const own = sponsor.sponsorType.toLowerCase() === 'headline' ? 'headline' : 'secondary';
  const other = own === 'headline' ? 'secondary' : 'headline';
  const isThis = ({ uuid }: Sponsor) => uuid === sponsor.uuid;
  return {
    ...list,
    [own]: list[own].some(isThis)
      ? list[own].map((known) => (isThis(known) ? sponsor : known))
      : [...list[own], sponsor],
    [other]: list[other].filter((known) => !isThis(known)),
  };
}

function read(text: string | undefined): Cached | undefined {
  try {
    return text ? (JSON.parse(text) as Cached) : undefined;
  } catch {
    return undefined;
  }
}
