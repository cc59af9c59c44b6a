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
import { isVideoItem, mediaStorageUrl, separateRefusedFiles } from '../data/media-item';
import { isSameTarget, type PickedTag } from '../data/resource-tags';
import { withToggled } from '../data/with-toggled';
import { pendingUploads, shownTags, tagPicker } from '../vimbly.screens';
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
  /** Emits an item when the user wants to create a graphic from it. */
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
    const isBrivelClub = this.currentClub().addressBookId === Environment.BrivelClubAddressBookId;
    return isBrivelClub ? ['personal', 'club', 'vimbly'] : ['personal', 'club'];
  });

  private readonly columns = computed(() => {
    const isGrid = this.displayCols();
    if (!isGrid) return 1;
    return this.libraryWidth() > 490 ? 4 : 3;
  });
  protected readonly rows = computed(() =>
    buildMediaCols(this.media() ?? [], this.resourceTags(), this.columns()),
  );
  /** In the grid, a new item moves all others by one place. Most of them stay in their row and aren't drawn again. */
  protected readonly trackByRowNumber = (rowNumber: number) => rowNumber;
  /** True if the filter hides all items. */
  protected readonly hasNoFilteredItems = computed(() => {
    const filterTags = this.resourceTags();
    const items = this.media() ?? [];
    return filterTags.length > 0 && !items.some((item) => matchesFilter(item, filterTags));
  });
  /** The height of a row in the list view, which shows a name and two lines of details. */
  private readonly listRowHeight = rowHeight(5, 67);
  protected readonly rowHeight = computed(() =>
    this.displayCols() ? Math.max(60, Math.floor(this.libraryWidth() / this.columns())) : this.listRowHeight,
  );

  protected readonly refresh = new Task(async () => void (await this.clubMedia.refreshMedia()));
  protected readonly deleteMultiple = new Task(async () => {
    const items = (this.media() ?? []).filter(({ clubMediaId }) => this.checked().has(clubMediaId));
    const isDeleted = await this.mediaEditor.deleteItems(items);
    if (isDeleted) {
      this.preview.set(undefined);
      this.cancelMultiple();
    }
  });

  constructor() {
    this.watchWidth();
    this.clubs.currentClubChanges.pipe(takeUntilDestroyed()).subscribe(() => void this.refresh.runLatest());
    // The filter and the selection are only valid for one club, so clear them when the user switches to another club.
    this.clubs.currentClubChanges.pipe(skip(1), takeUntilDestroyed()).subscribe(() => {
      this.preview.set(undefined);
      this.cancelMultiple();
      this.filterBy([]);
    });
    // Close the details of an item that was deleted on another device.
    toObservable(this.media)
      .pipe(takeUntilDestroyed())
      .subscribe((media) => {
        const openItemId = this.preview()?.clubMediaId;
        if (media && openItemId) {
          this.preview.set(media.find(({ clubMediaId }) => clubMediaId === openItemId));
        }
      });
  }

  private watchWidth(): void {
    let resizeObserver: ResizeObserver | undefined;
    afterRenderEffect(() => {
      const library = this.libraryElement().nativeElement;
      resizeObserver ??= new ResizeObserver(() => this.libraryWidth.set(library.clientWidth));
      resizeObserver.observe(library);
    });
    inject(DestroyRef).onDestroy(() => resizeObserver?.disconnect());
  }

  protected thumbnail({ thumb, thumbsDirectory }: ClubMedia): string {
    return thumb ?? mediaStorageUrl(`${thumbsDirectory}/d.png`);
  }

  /** For example "2.4 MB" or "80 kB" */
  protected formatSize({ originalSize }: ClubMedia): string {
    const locale = this.language.locale();
    const isSmall = originalSize < 100_000;
    if (isSmall) {
      const kilobytes = (originalSize / 1000).toLocaleString(locale, { maximumFractionDigits: 0 });
      return `${kilobytes} kB`;
    }
    const megabytes = (originalSize / 1_000_000).toLocaleString(locale, { maximumFractionDigits: 1 });
    return `${megabytes} MB`;
  }

  protected getKinds({ tags }: ClubMedia): string[] {
    return mediaKindTags.map(({ kind }) => kind).filter((kind) => tags?.includes(kind));
  }

  protected markThumbLoadFail({ clubMediaId }: ClubMedia): void {
    this.failedPictures.update((failed) => new Set(failed).add(clubMediaId));
  }

  /** Switches to another part of the library, for example to the user's own items. */
  protected segmentChanged(segment: unknown): void {
    this.clubMedia.mediaSearch = String(segment);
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

  protected removeTag(removedTag: PickedTag): void {
    this.filterBy(this.resourceTags().filter((tag) => !isSameTarget(tag, removedTag)));
  }

  protected filterBy(tags: readonly ResourceTag[]): void {
    this.resourceTags.set(tags);
    this.scrollViewport()?.scrollToOffset(0);
    // Clear the selection, because it may contain items that are now filtered out.
    this.checked.set(new Set());
  }

  /** Switches between the grid and the list, and keeps the scroll position. */
  protected switchView(): void {
    const scrollOffset = this.scrollViewport()?.measureScrollOffset() ?? 0;
    const firstVisibleRow = Math.round(scrollOffset / this.rowHeight());
    const firstVisibleItem = firstVisibleRow * this.columns();
    this.displayCols.update((isGrid) => !isGrid);
    const restorePosition = () => {
      const newRow = Math.floor(firstVisibleItem / this.columns());
      this.scrollViewport()?.scrollToIndex(newRow);
    };
    afterNextRender(restorePosition, { injector: this.injector });
  }

  /** Selects an item, or shows its details if the user isn't selecting several items. */
  protected toggleSelected(item: ClubMedia): void {
    const { clubMediaId } = item;
    if (this.selectMultiple()) {
      this.checked.update((selectedIds) => withToggled(selectedIds, clubMediaId));
    } else {
      const isOpen = this.preview()?.clubMediaId === clubMediaId;
      this.preview.set(isOpen ? undefined : item);
    }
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

  /** Uploads files that were picked or dropped. An alert names the files that can't be used. */
  protected async addMedia(files: FileList | null, fileField?: HTMLInputElement): Promise<void> {
    const pickedFiles = [...(files ?? [])];
    if (fileField) {
      // Otherwise the user couldn't choose the same files again.
      fileField.value = '';
    }
    const { acceptedFiles, refusals } = separateRefusedFiles(pickedFiles, (key) => this.language.text(key));
    const [firstFile] = acceptedFiles;
    const isSingleFile = pickedFiles.length === 1;
    if (firstFile && isSingleFile) {
      await this.uploadOne(firstFile);
      return;
    }

    const uploadRefusals = await this.uploadSeveral(acceptedFiles);
    const allRefusals = [...refusals, ...uploadRefusals];
    if (allRefusals.length) {
      await this.modals.whenAllOpened();
      void this.alerts.showMessage('mediaLibrary.notAdded', allRefusals.join('\n'));
    }
  }

  /** Uploads files and shows their progress. For each refused file, returns its name and the reason. */
  private async uploadSeveral(files: readonly File[]): Promise<string[]> {
    const refusals: string[] = [];
    const uploadFile = async (file: File) => {
      try {
        await this.clubMedia.uploadMultiple([file]);
      } catch (error) {
        if (!isUploadCancelled(error)) {
          refusals.push(`${file.name}: ${(error as Error).message}`);
        }
      }
    };
    const allUploads = Promise.all(files.map(uploadFile));
    // Checking a video takes a moment, and all files may be refused. So only open the list of uploads when an upload
    // has started.
    const hasStarted = await Promise.race([this.waitForRunningUpload(), allUploads.then(() => false)]);
    if (hasStarted) {
      void this.openPending();
    }
    await allUploads;
    return refusals;
  }

  private async waitForRunningUpload(): Promise<true> {
    const runningUploads = this.clubMedia.getPendingUploads();
    await firstValueFrom(runningUploads.pipe(filter(({ length }) => length > 0)));
    return true;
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
    const result = await this.mediaEditor.uploadFile(file);
    await this.refresh.run();
    if (result?.clubMedia) {
      this.createGraphic.emit(result.clubMedia);
    }
    if (result?.editedItem && !this.editMode()) {
      this.preview.set(result.editedItem);
    }
  }
}
