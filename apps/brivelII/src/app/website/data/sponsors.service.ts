import { inject, Injector, Service } from '@angular/core';
import { mailPreview } from '@app/chats/chats.screens';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { LanguageService } from '@app/platform/data/language.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ModalService } from '@app/shared/modal.service';
import { DAY_MS } from '@common/time';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Sponsor, SponsorList } from '@common/wire/website';
import type { Observable } from 'rxjs';
import { emailFooterHtml } from './mail-foot';
import { SiteData } from './site-data';
import { updatedLink } from './site-links';
import { SiteSettingsService } from './site-settings.service';
import { WebMenuService } from './web-menu.service';

/** How long the cached sponsors are used if it isn't known when they last changed. */
const MAX_CACHE_AGE_MS = 3 * DAY_MS;
const FILE = 'sponsors.json';
/** Sample text for the preview of an email. */
const SAMPLE_EMAIL =
  'Lorem ipsum dolor sit amet, consectetur adipiscing elit, sed do eiusmod tempor incididunt ut labore et dolore magna aliqua. ';

interface CachedSponsors {
  lastCached: number;
  sponsors: SponsorList;
}

/** Manages the club's sponsors. Several people can edit them at the same time. */
@Service()
export class SponsorsService extends SiteData<SponsorList> {
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly menu = inject(WebMenuService);
  private readonly modals = inject(ModalService);
  private readonly settings = inject(SiteSettingsService);
  private readonly storage = inject(KeyValueStorage);
  private readonly generalUtils = inject(GeneralUtilsService);

  getViewAllSponsors(): Observable<SponsorList | undefined> {
    return this.observeData();
  }

  /**
   * Saves a sponsor, or only marks the list as edited if no sponsor is given. `before` is the sponsor without this
   * person's changes: if it is given, other people's changes are kept. Returns whether it was successful.
   */
  async saveSponsor(sponsor?: Sponsor, before?: Sponsor): Promise<boolean> {
    let isRestored = false;
    const restoreTheirs = (theirs: Sponsor, merged: Sponsor) => this.saveSponsor(theirs, merged);
    const isSaved = await this.changeSponsors((list) => {
      const editedTimestamp = Date.now();
      if (!sponsor) return { ...list, editedTimestamp };

      const storedSponsor = [...list.headline, ...list.secondary].find(({ uuid }) => uuid === sponsor.uuid);
      // Somebody else has deleted the sponsor in the meantime, so this adds it again.
      isRestored = !!before && !storedSponsor;
      const mergedSponsor =
        before && storedSponsor
          ? this.mergeAndOfferUndo(sponsor.uuid, before, sponsor, storedSponsor, restoreTheirs)
          : sponsor;
      return { ...withSponsor(mergedSponsor, list), editedTimestamp };
    });
    if (isSaved && isRestored) {
      void this.toasts.presentToast('website.sponsorPage.back');
    }
    return isSaved;
  }

  /** Deletes a sponsor, and saves a backup of the list. */
  deleteSponsor({ uuid }: Sponsor): Promise<boolean> {
    const isOtherSponsor = (other: Sponsor) => other.uuid !== uuid;
    return this.changeSponsors(
      (list) => ({
        ...list,
        headline: list.headline.filter(isOtherSponsor),
        secondary: list.secondary.filter(isOtherSponsor),
        editedTimestamp: Date.now(),
      }),
      { savesBackup: true },
    );
  }

  /** Updates the sponsors' links after a page's address has changed. If `to` is missing, the page was deleted. */
  async updatePageLinks(from: string, to?: string): Promise<void> {
    const updateLink = (sponsor: Sponsor): Sponsor => {
      const { externalDestination, targetPage = '' } = sponsor;
      if (externalDestination) return sponsor;
      const newTarget = updatedLink(targetPage, from, to);
      return newTarget === targetPage ? sponsor : { ...sponsor, targetPage: newTarget };
    };
    if (!this.loadedData.value) {
      await this.load();
    }
    const { headline = [], secondary = [] } = this.loadedData.value ?? {};
    const hasLink = [...headline, ...secondary].some((sponsor) => updateLink(sponsor) !== sponsor);
    if (!hasLink) return;

    await this.changeSponsors((list) => ({
      ...list,
      headline: list.headline.map(updateLink),
      secondary: list.secondary.map(updateLink),
      editedTimestamp: Date.now(),
    }));
  }

  /** The time at which the sponsors were last changed. */
  async loadEditTime(): Promise<number | undefined> {
    await this.load();
    return this.loadedData.value?.editedTimestamp;
  }

  /**
   * Marks the sponsors as published. `publishedEditTime` is the time of the last change that was published: if there
   * were more changes since, the sponsors stay marked as unpublished.
   */
  setPublished(publishedEditTime: number | undefined): Promise<boolean> {
    const markAsPublished = (list: SponsorList): SponsorList => {
      const now = Date.now();
      // Set a time even if the club has no sponsors. Otherwise, they would always count as unpublished.
      const editedTimestamp = list.editedTimestamp || now - 1000;
      const hasNewChanges = !!publishedEditTime && editedTimestamp !== publishedEditTime;
      const lastPublishedTimestamp = hasNewChanges ? editedTimestamp - 1 : Math.max(now, editedTimestamp);
      return { ...list, editedTimestamp, lastPublishedTimestamp };
    };
    return this.changeSponsors(markAsPublished, { isQuiet: true });
  }

  /** Updates the sponsors in the club's emails. */
  async publishSponsors(_user: CurrentUser, { dravoVoucherId, sitesData }: ClubRecord): Promise<boolean> {
    if (sitesData?.sponsorsInEmail) {
      // The server reads the sponsors for the emails from this folder.
      const folder = this.generalUtils.getDirectoryFromId(dravoVoucherId);
      const isSaved = await this.settings.saveSiteSponsorsInEmail(folder);
      if (!isSaved) return false;
    }
    return this.saveSponsor();
  }

  /**
   * The HTML at the end of the club's emails: the lottery banner, and the sponsors if they are switched on for emails
   * or if `alwaysWithSponsors` is true. Shows an error and returns undefined if the sponsors can't be loaded.
   */
  async createEmailFooter(
    club: ClubRecord,
    { alwaysWithSponsors = false } = {},
  ): Promise<string | undefined> {
    const includesSponsors = alwaysWithSponsors || club.sitesData?.sponsorsInEmail;
    if (!includesSponsors) return emailFooterHtml([], club);

    if (!this.loadedData.value) {
      await this.load();
    }
    const sponsors = this.loadedData.value;
    if (sponsors) return emailFooterHtml([...sponsors.headline, ...sponsors.secondary], club);

    void this.toasts.presentToast('contacts.noMailPreview');
    return undefined;
  }

  async previewEmail(_user: CurrentUser, club: ClubRecord): Promise<void> {
    const footer = await this.createEmailFooter(club, { alwaysWithSponsors: true });
    if (footer === undefined) return;

    // Load this service only when it is needed, because few people preview an email.
    const { BroadcastService } = await import('@app/chats/data/broadcast.service');
    const shownFooter = footer || this.language.text('website.sponsorPage.noneInMails');
    const broadcasts = this.injector.get(BroadcastService);
    const email = await broadcasts.previewEmail(SAMPLE_EMAIL, '', [], shownFooter);
    if (email) {
      await this.modals.open(mailPreview, email);
    }
  }

  /**
   * Returns the sponsors from the device's cache if it is up to date, or else from the server. Returns undefined if
   * they can't be loaded.
   */
  async getCachedSponsors(club: ClubRecord): Promise<SponsorList | undefined> {
    const storageKey = `${club.dravoVoucherId}cachedSponsors`;
    const cache = parseCache(await this.storage.get(storageKey));
    const lastChangeAt = club.sitesData?.sponsorsLastUpdated || Date.now() - MAX_CACHE_AGE_MS;
    if (cache && cache.lastCached > lastChangeAt) return cache.sponsors;

    let sponsors: SponsorList;
    try {
      const file = await this.siteFiles.readJson<SponsorList>(club, FILE);
      sponsors = withBothGroups(file);
    } catch {
      return cache?.sponsors;
    }
    const newCache: CachedSponsors = { lastCached: Date.now(), sponsors };
    // If the storage is full, the sponsors are loaded again next time.
    await this.storage.set(storageKey, JSON.stringify(newCache)).catch(() => undefined);
    return sponsors;
  }

  protected async loadForClub(club: ClubRecord): Promise<boolean> {
    const list = await this.readFile<SponsorList>(club, FILE);
    if (list === false || !this.isCurrentClub(club)) return false;
    this.loadedData.next(withBothGroups(list));
    return true;
  }

  /**
   * Applies a change to the latest file, because others may have added sponsors. With `isQuiet`, no error is shown, and
   * other devices aren't told about the change.
   */
  private changeSponsors(
    change: (list: SponsorList) => SponsorList,
    { savesBackup = false, isQuiet = false } = {},
  ): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    const reportFailure = () => (isQuiet ? false : this.showNotSaved());
    return this.saveQueue.run(async () => {
      if (!this.isCurrentClub(club)) return reportFailure();
      const file = await this.readFile<SponsorList>(club, FILE);
      if (file === false) return reportFailure();

      if (savesBackup && file) {
        const backupName = this.writer.backupFileName('sponsors');
        const hasBackup = await this.writer.writeFile(club, backupName, file);
        if (!hasBackup) return reportFailure();
      }
      const newList = change(withBothGroups(file));
      const isSaved = await this.writer.writeFile(club, FILE, newList, file);
      if (!isSaved) return reportFailure();
      if (!this.isCurrentClub(club)) return true;

      this.loadedData.next(newList);
      if (!isQuiet) {
        this.menu.menuChangesSubject.next('sponsors');
        await this.settings.saveSponsorsChanged();
      }
      return true;
    });
  }
}

/** Adds the groups of sponsors that are missing in the file. */
const withBothGroups = (list?: SponsorList): SponsorList => ({
  ...list,
  headline: list?.headline ?? [],
  secondary: list?.secondary ?? [],
});

/** Replaces a sponsor in its group, or adds it at the end. A sponsor can only be in one group. */
function withSponsor(sponsor: Sponsor, list: SponsorList): SponsorList {
  const isHeadline = sponsor.sponsorType.toLowerCase() === 'headline';
  const group = isHeadline ? 'headline' : 'secondary';
  const otherGroup = isHeadline ? 'secondary' : 'headline';
  const isSameSponsor = ({ uuid }: Sponsor) => uuid === sponsor.uuid;
  const isInGroup = list[group].some(isSameSponsor);
  return {
    ...list,
    [group]: isInGroup
      ? list[group].map((other) => (isSameSponsor(other) ? sponsor : other))
      : [...list[group], sponsor],
    [otherGroup]: list[otherGroup].filter((other) => !isSameSponsor(other)),
  };
}

function parseCache(text: string | undefined): CachedSponsors | undefined {
  if (!text) return undefined;
  try {
    return JSON.parse(text) as CachedSponsors;
  } catch {
    return undefined;
  }
}
