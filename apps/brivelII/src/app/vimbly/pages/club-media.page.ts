import { Component, inject, signal } from '@angular/core';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { imagePreview, videoPlayer } from '@app/shared/shared.screens';
import { mediaName } from '@common/media';
import type { ClubMedia } from '@common/wire/media';
import { TranslatePipe } from '@ngx-translate/core';
import { MediaLibraryComponent } from '../components/media-library.component';
import { isVideoItem, mediaStorageUrl, pictureUrlOf } from '../data/media-item';
import { VimblyService } from '../data/vimbly.service';

/** The media library as a page. A tap opens an item on the whole screen. */
@Component({
  selector: 'app-club-media',
  imports: [ionic, MediaLibraryComponent, StandardHeaderComponent, TranslatePipe],
  template: `
    <ion-header>
      <app-standard-header [title]="'mediaLibrary.title' | translate" [backButton]="true" />
    </ion-header>
    <ion-content [scrollY]="false">
      <app-media-library
        [preview]="preview()"
        (previewChange)="showItem($event)"
        (createGraphic)="makeGraphic($event)"
      />
    </ion-content>
  `,
  // The list continues to the bottom edge of the screen.
  styles: 'ion-content { --padding-bottom: 0; }',
})
export class ClubMediaPage {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly modals = inject(ModalService);
  private readonly vimbly = inject(VimblyService);

  /** The item that fills the screen. */
  protected readonly preview = signal<ClubMedia | undefined>(undefined);

  /**
   * Opens an item on the whole screen. If an item is already open, it has only changed, for example after an edit, so
   * no second viewer is opened.
   */
  protected async showItem(item: ClubMedia | undefined): Promise<void> {
    const isAlreadyOpen = !!this.preview();
    this.preview.set(item);
    if (!item || isAlreadyOpen) return;

    try {
      await this.openViewer(item);
    } finally {
      this.preview.set(undefined);
    }
  }

  private openViewer(item: ClubMedia): Promise<void> {
    const title = mediaName(item);
    if (isVideoItem(item)) {
      const videoPath = this.clubMedia.getPreviewPath(item);
      const source = mediaStorageUrl(videoPath);
      return this.modals.open(videoPlayer, { source, poster: pictureUrlOf(item), title });
    }
    const imageSource = item.thumb ?? mediaStorageUrl(`${item.thumbsDirectory}/original.png`);
    const modalStyle = { cssClass: 'image-preview-modal' };
    return this.modals.open(imagePreview, { imageSource, description: title }, modalStyle);
  }

  protected makeGraphic(clubMedia: ClubMedia): void {
    void this.vimbly.doChooseTemplate(undefined, clubMedia);
  }
}
