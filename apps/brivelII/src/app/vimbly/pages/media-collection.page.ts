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
import { emptyData, hasArrived } from '../data/post-upload';
import type { PickedTag } from '../data/resource-tags';
import { MediaTagPickerComponent } from './media-tag-picker.page';
import { MediaUploadPage } from './media-upload.page';
import { pushToUploads } from './upload-stack';

/** Shown of a collection; the rest is a tap away. */
const SHOWN = 4;

/** A person's collection of photos and videos, as the post that it becomes: its caption and its tags. */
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
  private readonly media = inject(MediaService);
  protected readonly connected = toSignal(inject(NetworkService).connected, { requireSync: true });

  private readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  private readonly post = toSignal(this.media.currentNewsfeedPost, { requireSync: true });
  protected readonly newsfeedPost = computed(() => this.post()?.data ?? emptyData);
  protected readonly items = computed(() => this.newsfeedPost().tempPostItems);
  protected readonly shown = computed(() => this.items().slice(0, SHOWN));
  protected readonly there = computed(() => this.items().filter(hasArrived).length);

  /** All of it is kept, and goes on arriving. */
  protected override canLeave(): boolean {
    return true;
  }

  protected addMedia(files: FileList | null, field?: HTMLInputElement): void {
    const picked = [...(files ?? [])];
    if (field) {
      field.value = '';
    }
    if (picked.length) {
      void this.media.addMedia(picked);
    }
  }

  protected theCaption(caption: string): void {
    this.media.theCaption(caption);
  }

  /** Beside the collection they are all in sight already. */
  protected async openAll(key?: string): Promise<void> {
    if (!this.isLarge()) return pushToUploads(MediaUploadPage);
    document.getElementById(`media-${key}`)?.scrollIntoView({ behavior: 'smooth', block: 'center' });
  }

  protected openTags(): Promise<void> {
    return pushToUploads(MediaTagPickerComponent, { checkedList: this.newsfeedPost().displayTags });
  }

  protected removeTag(tag: PickedTag): void {
    this.media.updateCheckedList(this.newsfeedPost().displayTags.filter((other) => other !== tag));
  }
}
