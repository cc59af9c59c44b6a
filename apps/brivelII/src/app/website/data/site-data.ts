import { inject, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { ClubRecord } from '@common/wire/session';
import type { Observable, Subscription } from 'rxjs';
import { isMissing, SiteFilesReader } from './site-files';
import { SiteWriter } from './site-writer';
import { Turns } from './turns';

/** Requests within this time share the loaded data. In milliseconds. */
const SHARED = 1000;
/** After this time, the data is loaded again when a page opens. In milliseconds. */
const FRESH = 30_000;

/**
 * The base class for data of the current club's website, such as its menu or settings. It is loaded when it is first
 * needed, and again after each switch of clubs. The value is undefined until it is loaded.
 */
export abstract class SiteData<T> {
  protected readonly clubs = inject(ClubService);
  protected readonly files = inject(SiteFilesReader);
  protected readonly toasts = inject(ToastService);
  protected readonly writer = inject(SiteWriter);
  protected readonly held = this.clubs.createClubState<T>();
  protected readonly turns = new Turns();
  /** For `app-loading-state`: undefined while the data is loading, false if this failed. */
  readonly missing = signal<false | undefined>(undefined);
  /** The versions that were last saved on this device, by their names. */
  private readonly written = new Map<string, unknown>();
  /**
   * The last saved version for each object that a form started with. A form may save several times without updating its
   * starting point.
   */
  private readonly sent = new WeakMap<object, unknown>();
  private following?: Subscription;
  private loading?: { club: string; since: number; done: Promise<boolean>; isOver: boolean };

  /** Loads the data into `held`, unless the club has changed. Returns false if this fails. */
  protected abstract read(club: ClubRecord): Promise<boolean>;

  protected view(): Observable<T | undefined> {
    if (!this.following) {
      this.following = this.clubs.currentClubChanges.subscribe(() => void this.load());
    } else if (this.held.value === undefined || Date.now() - (this.loading?.since ?? 0) > FRESH) {
      void this.load();
    }
    return this.held;
  }

  protected async load(): Promise<boolean> {
    const club = this.clubs.getCurrentClub();
    if (club.addressBookId < 1) return false;

    const known = this.loading;
    if (known?.club === club.club && (!known.isOver || Date.now() - known.since < SHARED)) return known.done;

    const loading = { club: club.club, since: Date.now(), isOver: false, done: this.read(club) };
    this.loading = loading;
    this.missing.set(undefined);
    return loading.done.finally(() => {
      loading.isOver = true;
      if (this.loading === loading && this.held.value === undefined) {
        this.missing.set(false);
      }
    });
  }

  /** Tries again after a failure. */
  again(): void {
    this.forget();
    void this.load();
  }

  /** Discards the data, so that it is loaded again. */
  protected forget(): void {
    this.loading = undefined;
    this.held.next(undefined);
  }

  protected isCurrent({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  /** Loads a file without a cache. Returns undefined if it doesn't exist, and false if it can't be loaded. */
  protected async readFile<F>(club: ClubRecord, name: string): Promise<F | undefined | false> {
    try {
      const text = await this.files.readText(club, name);
      if (!text) return false;
      const content: unknown = JSON.parse(text);
      return (typeof content === 'string' ? JSON.parse(content) : content) as F;
    } catch (error) {
      if (isMissing(error)) return undefined;
      console.warn(`${name} could not be read`, error);
      return false;
    }
  }

  /**
   * Merges changes like `mergeChanges`. If this overwrites another person's change, a message offers to restore it with
   * `save`.
   */
  protected merge<F>(
    part: string,
    begun: F | undefined,
    mine: F,
    theirs: F,
    save: (value: F, before: F) => unknown,
  ): F {
    const before = (this.sent.get(begun as object) as F | undefined) ?? begun;
    const own = this.written.get(part) ?? before;
    const merged = mergeChanges(before, mine, theirs);
    if (before && [before, own].every((known) => hasConflict(known, mine, theirs))) {
      const club = this.clubs.getCurrentClub();
      const go = () => this.isCurrent(club) && save(mergeChanges(before, theirs, mine), merged);
      void this.toasts.presentToast('website.overruled', undefined, {
        text: 'website.useTheirs',
        action: go,
      });
    }
    this.written.set(part, merged);
    return merged;
  }

  /** Remembers the saved version, so that a later change back to the original is also recognised. */
  protected async noted(
    saving: Promise<boolean>,
    mine: unknown,
    begun: object | undefined,
  ): Promise<boolean> {
    const isSaved = await saving;
    if (isSaved && begun) {
      this.sent.set(begun, mine);
    }
    return isSaved;
  }

  /** Shows an error that the change wasn't saved. Returns false. */
  protected notSaved(): false {
    void this.toasts.presentToast('website.notSaved');
    return false;
  }
}
