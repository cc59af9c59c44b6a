import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { NetworkService } from '@app/platform/data/network.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaPreviewComponent } from '../components/media-preview.component';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { MediaService } from '../data/media.service';
import { emptyCollection, isUploaded } from '../data/post-upload';
import type { PickedTag } from '../data/resource-tags';
import { MediaTagPickerComponent } from './media-tag-picker.page';
import { MediaUploadPage } from './media-upload.page';
import { openUploadPage } from './upload-stack';

/** The number of items that are shown before the button for all items. */
const MAX_SHOWN_ITEMS = 4;

/** The caption, tags and first items of a collection that will become one post. */
@Component({
  selector: 'app-media-collection',
  imports: [
    ionic,
    ModalHeadComponent,
    DndDirective,
    MediaPreviewComponent,
    ResourceTagComponent,
    TranslatePipe,
  ],
  templateUrl: './media-collection.page.html',
  styleUrl: './media-collection.page.css',
  host: { class: 'ion-page' },
})
export class MediaCollectionComponent extends ModalScreen<void> {
  private readonly mediaUploads = inject(MediaService);
  protected readonly connected = toSignal(inject(NetworkService).connected, { requireSync: true });

  private readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  private readonly post = toSignal(this.mediaUploads.currentNewsfeedPost, { requireSync: true });
  protected readonly newsfeedPost = computed(() => this.post()?.data ?? emptyCollection);
  protected readonly items = computed(() => this.newsfeedPost().tempPostItems);
  protected readonly firstItems = computed(() => this.items().slice(0, MAX_SHOWN_ITEMS));
  protected readonly uploadedCount = computed(() => this.items().filter(isUploaded).length);

  /** Leaving needs no confirmation, because the collection is stored and its uploads continue. */
  protected override canLeave(): boolean {
    return true;
  }

  /** Adds the chosen files, and empties the field, so that the user can choose the same files again. */
  protected addMedia(files: FileList | null, fileField?: HTMLInputElement): void {
    const pickedFiles = [...(files ?? [])];
    if (fileField) {
      fileField.value = '';
    }
    if (pickedFiles.length) {
      void this.mediaUploads.addMedia(pickedFiles);
    }
  }

  protected theCaption(caption: string): void {
    this.mediaUploads.theCaption(caption);
  }

  /**
   * Opens the page with all items. On a wide screen, that page is already visible beside this one, and only scrolls to
   * the given item.
   */
  protected async openAll(itemKey?: string): Promise<void> {
    const areAllVisible = this.isLarge();
    if (areAllVisible) {
      const item = document.getElementById(`media-${itemKey}`);
      item?.scrollIntoView({ behavior: 'smooth', block: 'center' });
    } else {
      await openUploadPage(MediaUploadPage);
    }
  }

  protected openTags(): Promise<void> {
    return openUploadPage(MediaTagPickerComponent, { checkedList: this.newsfeedPost().displayTags });
  }

  protected removeTag(removedTag: PickedTag): void {
    const remainingTags = this.newsfeedPost().displayTags.filter((tag) => tag !== removedTag);
    this.mediaUploads.updateCheckedList(remainingTags);
  }
}
