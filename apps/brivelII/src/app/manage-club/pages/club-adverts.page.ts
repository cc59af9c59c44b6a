/*
 * Shows a club's live advert and its other adverts, and edits one of them as a local copy in a
 * form. Opening the form loads the copy into a signal, and edits made through `changeAdvert`
 * replace that copy and mark it as unsaved. A chosen file is uploaded at once, whereas the rest of
 * the advert stays on the page until it is saved. Saving, stopping and deleting all end in
 * `changeAdverts`, which rewrites the advert list in the club's `partnerData`. The lists on the
 * page are derived from the current club, so they change when that club does.
 */
import { Component, computed, DestroyRef, ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ManageService } from '@app/home/data/manage.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { CameraService } from '@app/platform/data/camera.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { toExternalUrl } from '@app/platform/data/urls';
import { UserFacingError } from '@app/platform/data/user-facing-error';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { StepDirective } from '@app/shared/directives/step.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { liveAdvert } from '@common/adverts';
import type { ClubAdvert } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, skip } from 'rxjs';
import { ClubAdvertCardComponent } from '../components/club-advert-card.component';

const DEFAULT_DAYS = 14;
/**
 * An `expiry` value, not a number of days. `keepCurrentEnd` is also -1 but belongs to `days`, so
 * the two must not be exchanged: -1 day means "keep the end", while an expiry of -1 means "no
 * end".
 */
const WITHOUT_END = -1;

/** The club's current and previous adverts, and a form with four steps for a new one. */
@Component({
  selector: 'app-club-adverts',
  imports: [
    ionic,
    ClubAdvertCardComponent,
    DateTimePipe,
    DndDirective,
    InvalidDirective,
    StandardHeaderComponent,
    StepDirective,
    TranslatePipe,
  ],
  templateUrl: './club-adverts.page.html',
  styleUrl: './club-adverts.page.css',
})
export class ClubAdvertsPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly dates = inject(DateTimeService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly manage = inject(ManageService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly toasts = inject(ToastService);

  protected readonly isMobile = toSignal(inject(ResolutionService).isMobileResolutionObs, {
    requireSync: true,
  });
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly tab = signal<'live' | 'library'>('live');
  protected readonly liveAdvert = computed(() => liveAdvert(this.currentClub()));
  /**
   * Compares object references, so `liveAdvert` has to return an element of this same list; a copy
   * would appear in both tabs. Ids of new adverts are creation times in milliseconds, so sorting
   * them downwards puts the newest first.
   */
  protected readonly library = computed(() =>
    [...(this.currentClub().partnerData?.clubAdverts ?? [])]
      .filter((advert) => advert !== this.liveAdvert())
      .sort((a, b) => b.id - a.id),
  );

  /** The advert that is being edited. */
  protected readonly currentAdvert = signal<ClubAdvert>(newAdvert());
  protected readonly editingAdvert = signal(false);
  /** The current one of the four steps. */
  protected readonly progress = signal(1);
  /** The progress of the upload in percent. Undefined if there is none. */
  protected readonly uploading = signal<number | undefined>(undefined);
  /** How many days the advert is shown. 0 means without an end, and `keepCurrentEnd` doesn't change the end. */
  protected readonly days = signal(DEFAULT_DAYS);
  protected readonly keepCurrentEnd = -1;
  protected readonly steps = [1, 2, 3, 4];
  /**
   * Offers to keep the end only if it lies in the future. An advert without an end has a negative
   * expiry and one that is over has a past one, so both get just 7, 14, 30 and 0. The clock isn't
   * a signal: the list is computed again when `currentAdvert` changes, not when time passes.
   */
  protected readonly durations = computed(() => {
    const hasEnd = this.currentAdvert().expiry > Date.now();
    return hasEnd ? [this.keepCurrentEnd, 7, DEFAULT_DAYS, 30, 0] : [7, DEFAULT_DAYS, 30, 0];
  });
  private hasUnsavedChanges = false;
  private readonly fileInput = viewChild<ElementRef<HTMLInputElement>>('file');

  protected readonly link = computed(() => webAddress(this.currentAdvert().targetUrl));
  /**
   * An empty link is allowed, so only text that `webAddress` rejects counts as invalid.
   */
  protected readonly isLinkInvalid = computed(() => !!this.currentAdvert().targetUrl.trim() && !this.link());
  /**
   * A caption or a file is enough as content, but a button also needs a valid link. Without a
   * file, `totalStorageSize` is undefined rather than 0, so an advert with only a caption doesn't
   * count as processing.
   */
  protected readonly canPublish = computed(() => {
    const { clubMedia, caption, cta: buttonText } = this.currentAdvert();
    const hasContent = !!clubMedia || !!caption.trim();
    const isButtonWithoutLink = !!buttonText && !this.link();
    // Members would see a gap if the advert were published while the server is still processing the file.
    const isProcessing = this.uploading() !== undefined || clubMedia?.totalStorageSize === 0;
    return hasContent && !this.isLinkInvalid() && !isButtonWithoutLink && !isProcessing;
  });

  /**
   * The first club is skipped because it isn't a change. A later one closes the form without
   * asking, and the leftover `hasUnsavedChanges` does no harm because the guard also requires an
   * open form. The media update writes to `currentAdvert` directly instead of calling
   * `changeAdvert`, because a result from the server isn't an edit by the person and must not
   * cause a warning about unsaved changes.
   */
  constructor() {
    guardUnsavedChanges(() => this.editingAdvert() && this.hasUnsavedChanges, this);
    // Close the form after a change of club, because the advert was written for the previous one.
    this.account.clubService.currentClubChanges
      .pipe(skip(1), takeUntilDestroyed())
      .subscribe(() => this.editingAdvert.set(false));
    // The server processes the file after the upload, then sends the result here.
    this.clubMedia
      .getMediaUpdater()
      .pipe(
        filter((item) => !!item && item.clubMediaId === this.currentAdvert().clubMedia?.clubMediaId),
        takeUntilDestroyed(),
      )
      .subscribe((clubMedia) => this.currentAdvert.update((advert) => ({ ...advert, clubMedia })));
  }

  ionViewWillEnter(): void {
    this.manage.setChildOpen('adverts');
  }

  ionViewWillLeave(): void {
    this.manage.setChildOpen('');
  }

  /**
   * Asks only if the form is open and has edits. `stopEditing` uses the same question for closing
   * the form without leaving the page.
   */
  canDeactivate(): boolean | Promise<boolean> {
    if (!this.editingAdvert() || !this.hasUnsavedChanges) return true;
    return this.alerts.confirm('clubAdverts.unsaved', 'clubAdverts.unsavedText', 'clubAdverts.leave');
  }

  /** Opens the form for an existing advert, or for a new one. */
  protected editAdvert(existingAdvert?: ClubAdvert): void {
    this.currentAdvert.set(existingAdvert ?? newAdvert());
    // Must come after `currentAdvert` is set, because `suggestDays` reads `durations`, which
    // depends on the expiry of that advert. In the other order, the suggestion would be based on
    // the advert that was open before.
    this.days.set(this.suggestDays(existingAdvert));
    this.progress.set(1);
    this.uploading.set(undefined);
    this.hasUnsavedChanges = false;
    this.editingAdvert.set(true);
  }

  /** Suggests the current end of the advert, unless it is already over. */
  private suggestDays(existingAdvert: ClubAdvert | undefined): number {
    const isWithoutEnd = !!existingAdvert && existingAdvert.expiry < 0;
    if (isWithoutEnd) return 0;
    const canKeepEnd = this.durations().includes(this.keepCurrentEnd);
    return canKeepEnd ? this.keepCurrentEnd : DEFAULT_DAYS;
  }

  protected async stopEditing(): Promise<void> {
    const canClose = await this.canDeactivate();
    if (canClose) {
      this.editingAdvert.set(false);
    }
  }

  /**
   * Replaces the advert with a new object instead of altering it, so that the signal notifies its
   * dependents and the object in the club's own list stays untouched until it is saved.
   */
  protected changeAdvert(fields: Partial<ClubAdvert>): void {
    this.hasUnsavedChanges = true;
    this.currentAdvert.update((advert) => ({ ...advert, ...fields }));
  }

  protected async chooseFile(): Promise<void> {
    const fileInput = this.fileInput();
    if (fileInput) {
      await this.camera.chooseFilesIn(fileInput.nativeElement);
    }
  }

  protected async addMedia(files: FileList | null | undefined): Promise<void> {
    const file = files?.[0];
    if (!file) return;

    // Files whose type the browser doesn't know have an empty `type` and are refused as well.
    const isPictureOrVideo = /^(image|video)\//.test(file.type);
    if (!isPictureOrVideo) {
      await this.toasts.presentToast('clubAdverts.notTaken');
      return;
    }

    // The upload can outlast the advert it was started for. Remembering the id keeps a late result
    // or progress value out of another advert that has been opened meanwhile.
    const advertId = this.currentAdvert().id;
    const isStillOpen = () => this.currentAdvert().id === advertId;
    // Zero rather than undefined, so that `canPublish` is already false before the first progress
    // value arrives.
    this.uploading.set(0);
    try {
      const clubMedia = await this.uploadFile(file, isStillOpen);
      if (clubMedia && isStillOpen()) {
        this.changeAdvert({ clubMedia });
      }
    } catch (error) {
      console.warn('No picture for the advert', error);
      const message = error instanceof UserFacingError ? error.message : 'clubAdverts.notTaken';
      void this.toasts.presentToast(message);
    } finally {
      // If another advert is open now, `uploading` belongs to that one and must not be cleared
      // here.
      if (isStillOpen()) {
        this.uploading.set(undefined);
      }
    }
  }

  /** Uploads a file and shows the progress. If that fails, shows a toast and returns nothing. */
  private async uploadFile(file: File, isStillOpen: () => boolean): Promise<ClubAdvert['clubMedia']> {
    const isImage = file.type.startsWith('image');
    const startedUpload = isImage
      ? this.clubMedia.uploadImgSelected(file)
      : this.clubMedia.uploadVideoSelected(file);
    // An error thrown here or below isn't caught in this method; it reaches the `catch` in
    // `addMedia`, which shows the toast. An upload that didn't start or was cancelled is reported
    // here instead.
    const upload = await startedUpload;
    if (!upload) {
      void this.toasts.presentToast('clubAdverts.notTaken');
      return undefined;
    }

    // Turns a fraction into whole percent, for example 0.426 into 43. Even 100 still blocks
    // publishing, because only undefined means that no upload is running.
    const progress = upload
      .getUploadProgress()
      .pipe(filter(isStillOpen), takeUntilDestroyed(this.destroyRef))
      .subscribe((fraction) => this.uploading.set(Math.round(fraction * 100)));
    const clubMedia = await this.clubMedia.whenAddedOrCancelled(upload);
    progress.unsubscribe();
    if (!clubMedia) {
      // `||` instead of `??`, so that an empty error text also falls back to the general message.
      void this.toasts.presentToast(upload.error() || 'clubAdverts.notTaken');
    }
    return clubMedia || undefined;
  }

  /** Removes the file from the advert, but not from the club's library. */
  protected removeMedia(clubMediaId: number | undefined): void {
    const isInAdvert = this.currentAdvert().clubMedia?.clubMediaId === clubMediaId;
    if (isInAdvert) {
      this.changeAdvert({ clubMedia: undefined });
    }
  }

  /**
   * Doesn't limit the result, so the caller must keep it between 1 and 4.
   */
  protected changeStep(difference: number): void {
    this.progress.update((step) => step + difference);
  }

  /** Saves the advert. If it is published, the previous one ends, because only one is shown at a time. */
  protected readonly saveAdvert = new Task(async (live: boolean) => {
    const expiry = this.chosenExpiry();
    const advert = { ...this.currentAdvert(), targetUrl: this.link() ?? '', live, expiry };
    const isSaved = await this.changeAdverts((adverts) => {
      const otherAdverts = adverts.filter(({ id }) => id !== advert.id);
      const endedAdverts = otherAdverts.map((otherAdvert) => ({ ...otherAdvert, live: false }));
      return [...(live ? endedAdverts : otherAdverts), advert];
    });
    if (!isSaved) return;

    this.hasUnsavedChanges = false;
    this.editingAdvert.set(false);
    this.tab.set(live ? 'live' : 'library');
  });

  /**
   * The special values must be handled before the calculation, since -1 would otherwise be
   * yesterday and 0 the end of today. With 7 days chosen at noon on 3 May, the advert runs until
   * the last millisecond of 10 May.
   */
  private chosenExpiry(): number {
    const days = this.days();
    if (days === this.keepCurrentEnd) return this.currentAdvert().expiry;
    if (days === 0) return WITHOUT_END;
    return this.dates.getLocal().plus({ days }).endOf('day').toMillis();
  }

  /**
   * Only `live` changes. The text, file and expiry stay, so the advert can be edited and published
   * again from the library.
   */
  protected readonly stopAdvert = new Task(({ id }: ClubAdvert) =>
    this.changeAdverts((adverts) =>
      adverts.map((advert) => (advert.id === id ? { ...advert, live: false } : advert)),
    ),
  );

  protected readonly deleteAdvert = new Task(async ({ id }: ClubAdvert) => {
    const isConfirmed = await this.alerts.confirm('clubAdverts.delete', 'clubAdverts.deleteText', 'Delete');
    if (isConfirmed) {
      await this.changeAdverts((adverts) => adverts.filter((advert) => advert.id !== id));
    }
  });

  /** Saves the adverts without overwriting other changes to the club. */
  private async changeAdverts(change: (adverts: ClubAdvert[]) => ClubAdvert[]): Promise<boolean> {
    const { club } = this.currentClub();
    const savedClub = await this.account.editClub(club, ({ partnerData }) => {
      const clubAdverts = change(partnerData?.clubAdverts ?? []);
      return { partnerData: { ...partnerData, clubAdverts } };
    });
    return !!savedClub;
  }
}

/**
 * The id is the time of creation, which also gives the library its order. The constant stands
 * below the class that uses it; that works because the field initializers run only when a page is
 * created, after this module has been evaluated.
 */
const newAdvert = (): ClubAdvert => ({
  id: Date.now(),
  cta: '',
  caption: '',
  targetUrl: '',
  live: false,
  expiry: WITHOUT_END,
});

/** Returns the complete address of a web page, or undefined if the text isn't one. Adds "https://" if it is missing. */
function webAddress(text: string): string | undefined {
  const address = text.trim();
  if (!address) return undefined;

  // Text that already names another protocol, such as "mailto:", gets no prefix and then fails the
  // test for http or https. The host also needs a dot, so a single word like "shop" is refused
  // although the prefix would make it look like an address.
  const hasProtocol = /^[a-z][a-z\d+.-]*:/i.test(address);
  const url = hasProtocol ? address : `https://${address}`;
  const isWebPage = /^https?:\/\/[^/\s]+\.[^/\s]+/i.test(url);
  return isWebPage ? toExternalUrl(url) : undefined;
}
