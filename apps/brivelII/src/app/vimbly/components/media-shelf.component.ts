import {
  booleanAttribute,
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { mediaName } from '@common/media';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { type EditedMedia, EditMediaService } from '../data/edit-media.service';
import { isInLibrary } from '../data/media-filter';
import { isVideoItem, mediaStorageUrl } from '../data/media-item';
import { clubMediaPicker } from '../vimbly.screens';

/** The width of an item with its margin, in pixels. */
const ITEM_WIDTH = 118;
const modalStyle = { cssClass: 'mediaModal', backdropDismiss: false };

/** Two rows with the newest pictures and videos, and a button that opens the media library. */
@Component({
  selector: 'app-media-shelf',
  imports: [DndDirective, ionic, TranslatePipe],
  templateUrl: './media-shelf.component.html',
  styleUrls: ['../posts-parts.css', './media-shelf.component.css'],
})
export class MediaShelfComponent {
  private readonly mediaEditor = inject(EditMediaService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly modals = inject(ModalService);
  protected readonly nameOf = mediaName;
  protected readonly clubMedia = inject(ClubMediaService);

  /** True if the user is choosing an item for a graphic, and not looking through the library. */
  readonly forGraphic = input(false, { transform: booleanAttribute });
  /** Emits an item when the user wants to create a graphic from it. */
  readonly chosen = output<ClubMedia>();

  private readonly shelfWidth = signal(0);
  readonly columns = computed(() => Math.max(1, Math.round(this.shelfWidth() / ITEM_WIDTH)));
  private readonly media = toSignal(this.clubMedia.allMediaSub());
  /** The newest items, which fill two rows. Undefined while they are loading. */
  protected readonly items = computed(() => {
    const media = this.media()?.filter(isInLibrary);
    const newestFirst = media?.sort((first, second) => second.created - first.created);
    return newestFirst?.slice(0, 2 * this.columns());
  });
  protected readonly placeholders = computed(() => Array.from({ length: 2 * this.columns() }));
  protected readonly isVideo = isVideoItem;

  protected readonly refresh = new Task(async () => void (await this.clubMedia.refreshMedia()));

  constructor() {
    const shelf = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    const resizeObserver = new ResizeObserver(() => this.shelfWidth.set(shelf.clientWidth));
    resizeObserver.observe(shelf);
    inject(DestroyRef).onDestroy(() => resizeObserver.disconnect());
    // A link may switch to another club while this component is visible.
    inject(ClubService)
      .currentClubChanges.pipe(takeUntilDestroyed())
      .subscribe(() => {
        // The items are already loaded, but other members may have deleted some of them since then.
        if (this.media()) {
          void this.clubMedia.refreshMedia(true).catch(() => undefined);
        } else {
          void this.refresh.runLatest();
        }
      });
  }

  protected thumbnail({ thumb, thumbsDirectory }: ClubMedia): string {
    return thumb ?? mediaStorageUrl(`${thumbsDirectory}/d.png`);
  }

  /** Shows another part of the library, such as the user's own items. */
  protected segmentChanged(segment: unknown): void {
    if (segment !== this.clubMedia.mediaSearch) {
      this.clubMedia.mediaSearch = String(segment);
      void this.refresh.runLatest();
    }
  }

  protected aboutMediaSegments(event: Event): void {
    void this.moreInfo.moreInfo(event, {
      heading: 'Vimbly.home.mediaSegments',
      message: 'Vimbly.home.mediaSegmentsText',
      cssClass: 'more-info-contact-popover',
    });
  }

  protected async openLibrary(): Promise<void> {
    const item = await this.modals.open(clubMediaPicker, { editMode: true }, modalStyle);
    const isItemChosen = !!item?.clubMediaId && !!item.created;
    if (isItemChosen) {
      this.chosen.emit(item);
    } else {
      void this.refresh.run();
    }
  }

  /**
   * Opens the tools of an item. If the user is choosing an item for a graphic, a menu opens first, in which they can
   * use it.
   */
  protected async openItem(event: Event, item: ClubMedia): Promise<void> {
    if (this.forGraphic()) {
      await this.editMedia(event, item);
      return;
    }
    const result = await this.mediaEditor.editClubMedia(item);
    if (result?.clubMedia) {
      this.chosen.emit(result.clubMedia);
    }
  }

  protected async editMedia(event: Event, item: ClubMedia): Promise<void> {
    const result = await this.mediaEditor.editMedia(event, item);
    this.useInGraphic(result);
  }

  /** Uploads a file that was picked or dropped. */
  protected async addMedia(files: FileList | null, fileField?: HTMLInputElement): Promise<void> {
    const file = files?.[0];
    if (fileField) {
      // Otherwise the user couldn't choose the same file again.
      fileField.value = '';
    }
    if (!file || !this.mediaEditor.acceptsFile(file)) return;

    const result = await this.mediaEditor.uploadFile(file);
    this.useInGraphic(result);
    void this.refresh.run();
  }

  /** Emits the item that the user has chosen for a graphic. With `forGraphic`, an edited item counts as chosen, too. */
  private useInGraphic(result: EditedMedia | undefined): void {
    const editedItem = this.forGraphic() ? result?.editedItem : undefined;
    const itemToUse = result?.clubMedia ?? editedItem;
    if (itemToUse) {
      this.chosen.emit(itemToUse);
    }
  }
}
