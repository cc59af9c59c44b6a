import { inject, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { hasConflict, mergeChanges } from '@common/merge-changes';
import type { ClubRecord } from '@common/wire/session';
import type { Observable, Subscription } from 'rxjs';
import { isMissing, SiteFilesReader } from './site-files';
import { SiteWriter } from './site-writer';
import { Turns } from './turns';

/** Screens that open one after another share what was loaded. */
const SHARED = 1000;
/** What others have changed is there when a screen opens later than that. */
const FRESH = 30_000;

/**
 * A part of the current club's website: loaded once somebody asks for it, and then again for each other club.
 * Undefined until it is known.
 */
export abstract class SiteData<T> {
  protected readonly clubs = inject(ClubService);
  protected readonly files = inject(SiteFilesReader);
  protected readonly toasts = inject(ToastService);
  protected readonly writer = inject(SiteWriter);
  protected readonly held = this.clubs.createClubState<T>();
  protected readonly turns = new Turns();
  /** What `app-loading-state` says of it while there is nothing to show: false once it could not be had. */
  readonly missing = signal<false | undefined>(undefined);
  /** By their names: the parts as they were saved here last. */
  private readonly written = new Map<string, unknown>();
  /** By what a form began with: as it was saved last. Who changed more meanwhile still holds on to the beginning. */
  private readonly sent = new WeakMap<object, unknown>();
  private following?: Subscription;
  private loading?: { club: string; since: number; done: Promise<boolean>; isOver: boolean };

  /** Brings it to `held`, unless the club was left meanwhile. False when it can't be had now. */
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

  /** Another try after a failure. */
  again(): void {
    this.forget();
    void this.load();
  }

  /** Has it read again, also when that was done just now. */
  protected forget(): void {
    this.loading = undefined;
    this.held.next(undefined);
  }

  protected isCurrent({ club }: Pick<ClubRecord, 'club'>): boolean {
    return this.clubs.getCurrentClub().club === club;
  }

  /** A file as it is now: nothing when the club has none of that name, false when nobody can say. */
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
   * As `mergeChanges`. Who overrules somebody else by that is told, and can have it `save` what the other one wrote; the
   * same person may have saved twice.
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
      void this.toasts.presentToast('website.overruled', undefined, { text: 'website.useTheirs', go });
    }
    this.written.set(part, merged);
    return merged;
  }

  /** For what was merged with that: what is changed back later is a change, too. */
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

  /** Tells the person that what they changed isn't saved. */
  protected notSaved(): false {
    void this.toasts.presentToast('website.notSaved');
    return false;
  }
}
