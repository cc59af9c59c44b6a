import { inject, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { isFileMissingError, SiteFilesReader } from '@app/shared/data/files/site-files';
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { ClubRecord } from '@common/wire/session';
import type { Observable, Subscription } from 'rxjs';
import { SiteWriter } from './site-writer';
import { TaskQueue } from './task-queue';

/** If the data is needed again within this time, the previous request is used. In milliseconds. */
const SHARED_LOAD_MS = 1000;
/** After this time, the data is loaded again when a page opens. In milliseconds. */
const MAX_DATA_AGE_MS = 30_000;

/**
 * The base class for data of the current club's website, such as its menu or settings. It is loaded when it is first
 * needed, and again after each switch of clubs. The value is undefined until it is loaded.
 */
export abstract class SiteData<T> {
  protected readonly clubs = inject(ClubService);
  protected readonly siteFiles = inject(SiteFilesReader);
  protected readonly toasts = inject(ToastService);
  protected readonly writer = inject(SiteWriter);
  protected readonly loadedData = this.clubs.createClubState<T>();
  protected readonly saveQueue = new TaskQueue();
  /** For `app-loading-state`: undefined while the data is loading, false if this failed. */
  readonly loadingState = signal<false | undefined>(undefined);
  /** For each part of the data, such as the header, the version that was last saved on this device. */
  private readonly lastSavedVersions = new Map<string, unknown>();
  /**
   * The version that each form has last saved. The key is the object with which the form was opened, because this
   * object stays the same when the form saves several times.
   */
  private readonly savedFormVersions = new WeakMap<object, unknown>();
  private clubSubscription?: Subscription;
  private currentLoad?: { club: string; startedAt: number; isFinished: boolean; result: Promise<boolean> };

  /** Loads the data of a club into `loadedData`, unless the person has switched clubs. Returns false if this fails. */
  protected abstract loadForClub(club: ClubRecord): Promise<boolean>;

  /** Returns the data. It is loaded first if it is missing or old. */
  protected observeData(): Observable<T | undefined> {
    if (!this.clubSubscription) {
      // The stream starts with the current club, so this also loads the data for the first time.
      this.clubSubscription = this.clubs.currentClubChanges.subscribe(() => void this.load());
      return this.loadedData;
    }

    const dataAge = Date.now() - (this.currentLoad?.startedAt ?? 0);
    if (this.loadedData.value === undefined || dataAge > MAX_DATA_AGE_MS) {
      void this.load();
    }
    return this.loadedData;
  }

  /** Loads the data of the current club. Returns false if this fails. */
  protected async load(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    if (club.addressBookId < 1) return false;

    const previousLoad = this.currentLoad;
    if (previousLoad?.club === club.club) {
      const isRecent = Date.now() - previousLoad.startedAt < SHARED_LOAD_MS;
      if (!previousLoad.isFinished || isRecent) return previousLoad.result;
    }

    const newLoad = {
      club: club.club,
      startedAt: Date.now(),
      isFinished: false,
      result: this.loadForClub(club),
    };
    this.currentLoad = newLoad;
    this.loadingState.set(undefined);
    return newLoad.result.finally(() => {
      newLoad.isFinished = true;
      const isLatestLoad = this.currentLoad === newLoad;
      if (isLatestLoad && this.loadedData.value === undefined) {
        this.loadingState.set(false);
      }
    });
  }

  retryLoading(): void {
    this.discardData();
    void this.load();
  }

  /** Discards the data, so that it is loaded again. */
  protected discardData(): void {
    this.currentLoad = undefined;
    this.loadedData.next(undefined);
  }

  protected isCurrentClub({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  /** Loads a file without a cache. Returns undefined if it doesn't exist, and false if it can't be loaded. */
  protected async readFile<F>(club: ClubRecord, name: string): Promise<F | undefined | false> {
    try {
      const text = await this.siteFiles.readText(club, name);
      if (!text) return false;

      const content: unknown = JSON.parse(text);
      // Some files contain JSON that was encoded twice.
      const isEncodedTwice = typeof content === 'string';
      return (isEncodedTwice ? JSON.parse(content) : content) as F;
    } catch (error) {
      if (isFileMissingError(error)) return undefined;
      console.warn(`${name} could not be read`, error);
      return false;
    }
  }

  /**
   * Merges the changes of a form (`mine`) with the latest version on the server (`theirs`). `formStart` is the version
   * with which the form was opened. If this overwrites another person's change, a message offers to restore it with
   * `save`.
   */
  protected mergeAndOfferUndo<F>(
    part: string,
    formStart: F | undefined,
    mine: F,
    theirs: F,
    save: (value: F, before: F) => unknown,
  ): F {
    const savedFormVersion = this.savedFormVersions.get(formStart as object) as F | undefined;
    const before = savedFormVersion ?? formStart;
    const lastSavedVersion = this.lastSavedVersions.get(part) ?? before;
    const merged = mergeChanges(before, mine, theirs);
    const overwritesTheirs = hasConflict(before, mine, theirs) && hasConflict(lastSavedVersion, mine, theirs);
    if (before && overwritesTheirs) {
      this.offerUndo(() => save(mergeChanges(before, theirs, mine), merged));
    }
    this.lastSavedVersions.set(part, merged);
    return merged;
  }

  /** Shows a message that another person's change was overwritten, with a button to restore it. */
  private offerUndo(restoreTheirs: () => unknown): void {
    const club = this.clubs.getCurrentClub();
    void this.toasts.presentToast('website.overruled', undefined, {
      text: 'website.useTheirs',
      action: () => this.isCurrentClub(club) && restoreTheirs(),
    });
  }

  /**
   * Waits until a form is saved, and remembers the saved version. If the person later changes a field back to its
   * original value, a comparison with this version recognises the change.
   */
  protected async rememberSavedVersion(
    saving: Promise<boolean>,
    savedVersion: unknown,
    formStart: object | undefined,
  ): Promise<boolean> {
    const isSaved = await saving;
    if (isSaved && formStart) {
      this.savedFormVersions.set(formStart, savedVersion);
    }
    return isSaved;
  }

  /** Shows an error that the change wasn't saved. Always returns false, so that callers can return it. */
  protected showNotSaved(): false {
    void this.toasts.presentToast('website.notSaved');
    return false;
  }
}
