import { Component, computed, DestroyRef, ElementRef, inject, signal, viewChild } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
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
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { liveAdvert } from '@common/adverts';
import type { ClubAdvert } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, skip } from 'rxjs';
import { ClubAdvertCardComponent } from '../components/club-advert-card.component';
import { ManageService } from '../data/manage.service';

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
    TranslatePipe,
  ],
  templateUrl: './club-adverts.page.html',
  styleUrl: './club-adverts.page.css',
})
export class ClubAdvertsPage {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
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
  /** How many days the advert is shown. 0 means without an end, and `asBefore` keeps the current end. */
  protected readonly days = signal(14);
  protected readonly keepCurrentEnd = -1;
  protected readonly steps = [1, 2, 3, 4];
  protected readonly durations = computed(() => [
    ...(this.currentAdvert().expiry > Date.now() ? [this.keepCurrentEnd] : []),
    ...[7, 14, 30, 0],
  ]);
  private hasUnsavedChanges = false;
  private readonly fileInput = viewChild<ElementRef<HTMLInputElement>>('file');

  protected readonly link = computed(() => webAddress(this.currentAdvert().targetUrl));
  protected readonly isLinkInvalid = computed(() => !!this.currentAdvert().targetUrl.trim() && !this.link());
  protected readonly canPublish = computed(() => {
    const { clubMedia, caption, cta } = this.currentAdvert();
    // Members would see a gap if the advert were published while the server is still processing the file.
    const isOnItsWay = this.uploading() !== undefined || clubMedia?.totalStorageSize === 0;
    return (
      (!!clubMedia || !!caption.trim()) && !this.isLinkInvalid() && !(cta && !this.link()) && !isOnItsWay
    );
  });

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

  canDeactivate(): boolean | Promise<boolean> {
    if (!this.editingAdvert() || !this.hasUnsavedChanges) return true;
    return this.alerts.confirm('clubAdverts.unsaved', 'clubAdverts.unsavedText', 'clubAdverts.leave');
  }

  protected editAdvert(known?: ClubAdvert): void {
    this.currentAdvert.set(known ?? newAdvert());
    // If the advert hasn't ended yet, suggest keeping its end.
    const [first = 14] = this.durations();
    const daysOfNewAdvert = first < 0 ? first : 14;
    const isWithoutEnd = !!known && known.expiry < 0;
    this.days.set(isWithoutEnd ? 0 : daysOfNewAdvert);
    this.progress.set(1);
    this.uploading.set(undefined);
    this.hasUnsavedChanges = false;
    this.editingAdvert.set(true);
  }

  protected async stopEditing(): Promise<void> {
    if (await this.canDeactivate()) {
      this.editingAdvert.set(false);
    }
  }

  protected changeAdvert(fields: Partial<ClubAdvert>): void {
    this.hasUnsavedChanges = true;
    this.currentAdvert.update((advert) => ({ ...advert, ...fields }));
  }

  protected chooseFile(): void {
    this.fileInput()?.nativeElement.click();
  }

  protected async addMedia(files: FileList | null | undefined): Promise<void> {
    const file = files?.[0];
    if (!file) return;
    if (!/^(image|video)\//.test(file.type)) return this.toasts.presentToast('clubAdverts.notTaken');

    const { id } = this.currentAdvert();
    const isStillIt = () => this.currentAdvert().id === id;
    this.uploading.set(0);
    try {
      const upload = file.type.startsWith('image')
        ? await this.clubMedia.uploadImgSelected(file)
        : await this.clubMedia.uploadVideoSelected(file);
      const watching = upload
        ?.getUploadProgress()
        .pipe(filter(isStillIt), takeUntilDestroyed(this.destroyRef))
        .subscribe((fraction) => this.uploading.set(Math.round(fraction * 100)));
      const clubMedia = upload && (await this.clubMedia.whenAddedOrCancelled(upload));
      watching?.unsubscribe();
      if (!clubMedia) {
        void this.toasts.presentToast(upload?.error() || 'clubAdverts.notTaken');
      } else if (isStillIt()) {
        this.changeAdvert({ clubMedia });
      }
    } catch (error) {
      console.warn('No picture for the advert', error);
      void this.toasts.presentToast(
        error instanceof UserFacingError ? error.message : 'clubAdverts.notTaken',
      );
    } finally {
      if (isStillIt()) {
        this.uploading.set(undefined);
      }
    }
  }

  /** Removes the file from the advert, but not from the club's library. */
  protected removeMedia(clubMediaId: number | undefined): void {
    if (this.currentAdvert().clubMedia?.clubMediaId === clubMediaId) {
      this.changeAdvert({ clubMedia: undefined });
    }
  }

  protected changeStep(step: number): void {
    this.progress.update((now) => now + step);
  }

  protected readonly saveAdvert = new Task(async (live: boolean) => {
    const [days, before] = [this.days(), this.currentAdvert()];
    const end = days ? this.dates.getLocal().plus({ days }).endOf('day').toMillis() : -1;
    const expiry = days === this.keepCurrentEnd ? before.expiry : end;
    const advert = { ...before, targetUrl: this.link() ?? '', live, expiry };
    const saved = await this.changeAdverts((adverts) => [
      ...adverts
        .filter(({ id }) => id !== advert.id)
        .map((other) => (live ? { ...other, live: false } : other)),
      advert,
    ]);
    if (!saved) return;

    this.hasUnsavedChanges = false;
    this.editingAdvert.set(false);
    this.tab.set(live ? 'live' : 'library');
  });

  protected readonly stopAdvert = new Task((advert: ClubAdvert) =>
    this.changeAdverts((adverts) =>
      adverts.map((one) => (one.id === advert.id ? { ...one, live: false } : one)),
    ),
  );

  protected readonly deleteAdvert = new Task(async ({ id }: ClubAdvert) => {
    const isSure = await this.alerts.confirm('clubAdverts.delete', 'clubAdverts.deleteText', 'Delete');
    if (isSure) {
      await this.changeAdverts((adverts) => adverts.filter((one) => one.id !== id));
    }
  });

  /** Saves the adverts without overwriting other changes to the club. */
  private async changeAdverts(change: (adverts: ClubAdvert[]) => ClubAdvert[]): Promise<boolean> {
    const { club } = this.currentClub();
    return !!(await this.account.editClub(club, ({ partnerData }) => ({
      partnerData: { ...partnerData, clubAdverts: change(partnerData?.clubAdverts ?? []) },
    })));
  }
}

const newAdvert = (): ClubAdvert => ({
  id: Date.now(),
  cta: '',
  caption: '',
  targetUrl: '',
  live: false,
  expiry: -1,
});

/** Adds "https://" if a person has left it out. */
function webAddress(text: string): string | undefined {
  const address = text.trim();
  if (!address) return undefined;
  const url = /^[a-z][a-z\d+.-]*:/i.test(address) ? address : `https://${address}`;
  return /^https?:\/\/[^/\s]+\.[^/\s]+/i.test(url) ? toExternalUrl(url) : undefined;
}
