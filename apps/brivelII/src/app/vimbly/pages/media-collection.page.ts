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

  protected addMedia(files: FileList | null, field?: HTMLInputElement): void {
    const picked = [...(files ?? [])];
    if (field) {
      field.value = '';
    }
    if (picked.length) {
      void this.mediaUploads.addMedia(picked);
    }
  }

  protected theCaption(caption: string): void {
    this.mediaUploads.theCaption(caption);
  }

  /** Opens the page with all items. On a wide screen they are already visible, so it only scrolls to the item. */
  protected async openAll(key?: string): Promise<void> {
    if (!this.isLarge()) return openUploadPage(MediaUploadPage);
    document.getElementById(`media-${key}`)?.scrollIntoView({ behavior: 'smooth', block: 'center' });
  }

  protected openTags(): Promise<void> {
    return openUploadPage(MediaTagPickerComponent, { checkedList: this.newsfeedPost().displayTags });
  }

  protected removeTag(tag: PickedTag): void {
    this.mediaUploads.updateCheckedList(this.newsfeedPost().displayTags.filter((other) => other !== tag));
  }
}
