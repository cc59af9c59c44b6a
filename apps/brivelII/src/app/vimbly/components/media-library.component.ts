import { CdkVirtualScrollViewport, ScrollingModule } from '@angular/cdk/scrolling';
import {
  afterNextRender,
  afterRenderEffect,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  model,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AlertsService } from '@app/platform/data/alerts.service';
import { isUploadCancelled } from '@app/platform/data/background-uploader.service';
import { LanguageService } from '@app/platform/data/language.service';
import { NetworkService } from '@app/platform/data/network.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService } from '@app/session/data/club.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { PlayPauseService } from '@app/shared/data/media/play-pause.service';
import { rowHeight } from '@app/shared/data/row-height';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import { mediaName } from '@common/media';
import type { ClubMedia, ResourceTag } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom, skip } from 'rxjs';
import { EditMediaService } from '../data/edit-media.service';
import { buildMediaCols, isInLibrary, matchesFilter, mediaKindTags } from '../data/media-filter';
import { findMediaProblem, isVideoItem, mediaStorageUrl } from '../data/media-item';
import { isSameTarget, type PickedTag } from '../data/resource-tags';
import { mediaTools, pendingUploads, shownTags, tagPicker } from '../vimbly.screens';
import { ResourceTagComponent } from './resource-tag.component';

const modalStyle = { cssClass: 'mediaModal', backdropDismiss: false };

/** The club's media library, where people choose, add and manage pictures and videos. */
@Component({
  selector: 'app-media-library',
  imports: [DateTimePipe, DndDirective, ionic, ResourceTagComponent, ScrollingModule, TranslatePipe],
  templateUrl: './media-library.component.html',
  styleUrl: './media-library.component.css',
})
export class MediaLibraryComponent {
  private readonly alerts = inject(AlertsService);
  private readonly clubs = inject(ClubService);
  private readonly mediaEditor = inject(EditMediaService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly playPause = inject(PlayPauseService);
  protected readonly nameOf = mediaName;
  protected readonly clubMedia = inject(ClubMediaService);

  private readonly libraryElement = viewChild.required<ElementRef<HTMLElement>>('area');
  private readonly scrollViewport = viewChild(CdkVirtualScrollViewport);
  private readonly injector = inject(Injector);
  private readonly libraryWidth = signal(0);

  /** True if items can be edited here, false if they can only be chosen. */
  readonly editMode = input(true);
  /** The filter: members, teams, events or kinds of media. */
  readonly resourceTags = model<readonly ResourceTag[]>([]);
  /** The item whose details are shown. */
  readonly preview = model<ClubMedia>();
  /** Emits an item to create a graphic from it. */
  readonly createGraphic = output<ClubMedia>();

  /** True for a grid of pictures, false for a list with names. */
  protected readonly displayCols = signal(inject(PlatformService).name !== 'android');
  private readonly allItems = toSignal(this.clubMedia.allMediaSub());
  protected readonly media = computed(() => this.allItems()?.filter(isInLibrary));
  protected readonly selectMultiple = signal(false);
  protected readonly checked = signal<ReadonlySet<number>>(new Set());
  protected readonly failedPictures = linkedSignal<number, ReadonlySet<number>>({
    source: inject(NetworkService).reconnectCount,
    computation: () => new Set(),
  });
  protected readonly isVideo = isVideoItem;

  private readonly currentClub = toSignal(this.clubs.currentClub, { requireSync: true });
  protected readonly sections = computed(() => {
    const isOwnClub = this.currentClub().addressBookId === Environment.BrivelClubAddressBookId;
    return ['personal', 'club', ...(isOwnClub ? ['vimbly'] : [])];
  });

  private readonly columns = computed(() => (this.displayCols() ? (this.libraryWidth() > 490 ? 4 : 3) : 1));
  protected readonly rows = computed(() =>
    buildMediaCols(this.media() ?? [], this.resourceTags(), this.columns()),
  );
  protected readonly hasNoFilteredItems = computed(
    () =>
      this.resourceTags().length > 0 &&
      !(this.media() ?? []).some((item) => matchesFilter(item, this.resourceTags())),
  );
  /** A row has a name and two more lines. */
  private readonly listRowHeight = rowHeight(5, 67);
  protected readonly rowHeight = computed(() =>
    this.displayCols() ? Math.max(60, Math.floor(this.libraryWidth() / this.columns())) : this.listRowHeight,
  );

  protected readonly refresh = new Task(async () => void (await this.clubMedia.refreshMedia()));
  protected readonly deleteMultiple = new Task(async () => {
    const items = (this.media() ?? []).filter(({ clubMediaId }) => this.checked().has(clubMediaId));
    if (!(await this.mediaEditor.deleteItems(items))) return;
    this.preview.set(undefined);
    this.cancelMultiple();
  });

  constructor() {
    let observer: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const area = this.libraryElement().nativeElement;
      observer ??= new ResizeObserver(() => this.libraryWidth.set(area.clientWidth));
      observer.observe(area);
    });
    inject(DestroyRef).onDestroy(() => observer?.disconnect());
    this.clubs.currentClubChanges.pipe(takeUntilDestroyed()).subscribe(() => void this.refresh.runLatest());
    // The filter and the selection belong to the previous club.
    this.clubs.currentClubChanges.pipe(skip(1), takeUntilDestroyed()).subscribe(() => {
      this.preview.set(undefined);
      this.cancelMultiple();
      this.filterBy([]);
    });
    // Close the details of an item that was deleted on another device.
    toObservable(this.media)
      .pipe(takeUntilDestroyed())
      .subscribe((media) => {
        const shown = this.preview()?.clubMediaId;
        if (media && shown) {
          this.preview.set(media.find(({ clubMediaId }) => clubMediaId === shown));
        }
      });
  }

  protected thumbnail({ thumb, thumbsDirectory }: ClubMedia): string {
    return thumb ?? mediaStorageUrl(`${thumbsDirectory}/d.png`);
  }

  /** For example "2.4 MB" or "80 kB" */
  protected formatSize({ originalSize }: ClubMedia): string {
    const [unit, bytes] = originalSize < 100_000 ? ['kB', 1000] : ['MB', 1_000_000];
    const count = originalSize / Number(bytes);
    return `${count.toLocaleString(this.language.locale(), { maximumFractionDigits: unit === 'MB' ? 1 : 0 })} ${unit}`;
  }

  protected getKinds({ tags }: ClubMedia): string[] {
    return mediaKindTags.map(({ kind }) => kind).filter((kind) => tags?.includes(kind));
  }

  protected markThumbLoadFail({ clubMediaId }: ClubMedia): void {
    this.failedPictures.update((failed) => new Set(failed).add(clubMediaId));
  }

  protected segmentChanged(list: unknown): void {
    this.clubMedia.mediaSearch = String(list);
    this.cancelMultiple();
    void this.refresh.runLatest();
  }

  protected async filterOptions(): Promise<void> {
    const inputs = { checkedList: this.resourceTags(), fromVimbly: true, isMediaFilter: true };
    const answer = await this.modals.open(tagPicker, inputs, modalStyle);
    if (answer) {
      this.filterBy(answer.checkedList as ResourceTag[]);
    }
  }

  protected removeTag(tag: PickedTag): void {
    this.filterBy(this.resourceTags().filter((other) => !isSameTarget(other, tag)));
  }

  protected filterBy(tags: readonly ResourceTag[]): void {
    this.resourceTags.set(tags);
    this.scrollViewport()?.scrollToOffset(0);
    // Clear the selection, because it may contain items that are now filtered out.
    this.checked.set(new Set());
  }

  /** Switches between the grid and the list, and keeps the scroll position. */
  protected switchView(): void {
    const row = (this.scrollViewport()?.measureScrollOffset() ?? 0) / this.rowHeight();
    const item = Math.round(row) * this.columns();
    this.displayCols.update((isGrid) => !isGrid);
    const scroll = () => this.scrollViewport()?.scrollToIndex(Math.floor(item / this.columns()));
    afterNextRender(scroll, { injector: this.injector });
  }

  protected toggleSelected(item: ClubMedia): void {
    const { clubMediaId } = item;
    if (!this.selectMultiple()) {
      this.preview.set(this.preview()?.clubMediaId === clubMediaId ? undefined : item);
      return;
    }
    this.checked.update((checked) => {
      const next = new Set(checked);
      if (!next.delete(clubMediaId)) {
        next.add(clubMediaId);
      }
      return next;
    });
  }

  protected startMultiple(): void {
    this.checked.set(new Set());
    this.selectMultiple.set(true);
  }

  protected cancelMultiple(): void {
    this.checked.set(new Set());
    this.selectMultiple.set(false);
  }

  protected async showTags(event: Event, { resourceTags }: ClubMedia): Promise<void> {
    event.stopPropagation();
    await this.modals.open(shownTags, { tags: resourceTags }, { openedBy: event });
  }

  /**
   * Adds files that were picked or dropped. If some can't be used, an alert names them, and the others are still
   * uploaded.
   */
  protected async addMedia(files: FileList | null, field?: HTMLInputElement): Promise<void> {
    const picked = [...(files ?? [])];
    if (field) {
      field.value = '';
    }
    const faults: string[] = [];
    const refuse = ({ name }: File, why: string) => faults.push(`${name}: ${why}`);
    const taken = picked.filter((file) => {
      const fault = findMediaProblem(file);
      if (fault) {
        refuse(file, this.language.text(fault));
      }
      return !fault;
    });
    const [file] = taken;
    if (file && picked.length === 1) return this.uploadOne(file);

    const uploads = Promise.all(
      taken.map((one) =>
        this.clubMedia.uploadMultiple([one]).catch((error: unknown) => {
          if (!isUploadCancelled(error)) {
            refuse(one, (error as Error).message);
          }
        }),
      ),
    );
    // Checking a video takes a moment, and all files may be refused. Open the list of uploads only once one has
    // started.
    const begun = firstValueFrom(this.clubMedia.getPendingUploads().pipe(filter(({ length }) => length > 0)));
    if ((await Promise.race([begun, uploads.then(() => false)])) !== false) {
      void this.openPending();
    }
    await uploads;
    if (!faults.length) return;

    await this.modals.whenAllOpened();
    void this.alerts.showMessage('mediaLibrary.notAdded', faults.join('\n'));
  }

  protected async openPending(): Promise<void> {
    await this.modals.open(pendingUploads, {}, { ...bottomSheet, cssClass: 'bottom-sheet' });
  }

  protected async editMedia(event: Event, item: ClubMedia): Promise<void> {
    event.stopPropagation();
    this.playPause.pauseVideo();
    const result = await this.mediaEditor.editMedia(event, item);
    if (result?.clubMedia) {
      this.createGraphic.emit(result.clubMedia);
    }
  }

  private async uploadOne(file: File): Promise<void> {
    const result = await this.modals.open(mediaTools, { file }, modalStyle);
    await this.refresh.run();
    if (!result || 'without' in result) return;
    if ('clubMedia' in result) {
      this.createGraphic.emit(result.clubMedia);
    } else if (!this.editMode()) {
      this.preview.set(result);
    }
  }
}
