/*
 * Shows the media items of the current post and passes each change on to the shared services. The
 * items come from the post stream of `MediaService`, so this page keeps no copy of its own:
 * additions and tag changes go to that service, and the list follows the stream. Upload errors are
 * looked up by item key in `CollectionUploadsService`. The tag picker opens on the upload page
 * stack, which also closes this page.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { DndDirective } from '@app/shared/directives/dnd.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaPreviewComponent } from '../components/media-preview.component';
import { ResourceTagComponent } from '../components/resource-tag.component';
import { CollectionUploadsService } from '../data/collection-uploads.service';
import { MediaService } from '../data/media.service';
import { emptyCollection, isUploaded, type TempPostItem } from '../data/post-upload';
import type { PickedTag } from '../data/resource-tags';
import { MediaTagPickerComponent } from './media-tag-picker.page';
import { closeUploadPage, openUploadPage } from './upload-stack';

/** Lists each photo and video of a collection, with its own caption and tags. */
@Component({
  selector: 'app-media-upload',
  imports: [ionic, DndDirective, MediaPreviewComponent, ResourceTagComponent, TranslatePipe],
  templateUrl: './media-upload.page.html',
  styleUrl: './media-upload.page.css',
  host: { class: 'ion-page' },
})
export class MediaUploadPage {
  protected readonly mediaUploads = inject(MediaService);
  protected readonly collectionUploads = inject(CollectionUploadsService);

  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  /**
   * With `requireSync`, the stream has to emit as soon as it is subscribed to; otherwise
   * `toSignal` throws while the page is created.
   */
  private readonly post = toSignal(this.mediaUploads.currentNewsfeedPost, { requireSync: true });
  protected readonly files = computed(() => (this.post()?.data ?? emptyCollection).tempPostItems);
  protected readonly hasArrived = isUploaded;

  /** Adds the chosen files, and empties the field, so that the user can choose the same files again. */
  protected addMedia(files: FileList | null, fileField?: HTMLInputElement): void {
    // The copy has to be made before the field is emptied, because emptying the field also clears
    // its own file list.
    const pickedFiles = [...(files ?? [])];
    if (fileField) {
      fileField.value = '';
    }
    if (pickedFiles.length) {
      void this.mediaUploads.addMedia(pickedFiles);
    }
  }

  /** The reason why an upload failed, or an empty text. */
  protected getUploadError({ key, error }: TempPostItem): string {
    // An error stored on the item wins over the state of the upload. A failed upload without a
    // message still gives "Failed", so the result is only empty if there is nothing to report.
    if (error !== undefined) return error;
    const upload = this.collectionUploads.uploadOf(key);
    return upload?.status === 'FAILED' ? upload.error() || 'Failed' : '';
  }

  protected openTags({ key, displayTags }: TempPostItem): Promise<void> {
    return openUploadPage(MediaTagPickerComponent, { newsfeedItem: key, checkedList: displayTags });
  }

  protected removeTag({ key, displayTags }: TempPostItem, removedTag: PickedTag): void {
    // Tags are compared by reference, so `removedTag` has to be the same object as the one in
    // `displayTags`. An equal copy would remove nothing.
    const remainingTags = displayTags.filter((tag) => tag !== removedTag);
    this.mediaUploads.updateCheckedList(remainingTags, key);
  }

  protected back(): Promise<void> {
    return closeUploadPage();
  }
}
