import { AsyncPipe } from '@angular/common';
import { Component, inject } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap, timer } from 'rxjs';
import { CollectionUploadsService } from '../data/collection-uploads.service';
import { hideUploadIndicator, showUploadIndicator } from './upload-indicator';
import { UploadProgressPipe } from './upload-progress.pipe';

/** How long the page stays open after the last upload is complete. */
const CLOSE_DELAY_MS = 2000;

/** Lists the current uploads to the club's media library, with their errors. */
@Component({
  selector: 'app-pending-uploads',
  imports: [ionic, ModalHeadComponent, AsyncPipe, TranslatePipe, UploadProgressPipe],
  templateUrl: './pending-uploads.page.html',
  styleUrl: './pending-uploads.page.css',
})
export class PendingUploadsComponent extends ModalScreen<void> {
  private readonly clubMedia = inject(ClubMediaService);
  private readonly collectionUploads = inject(CollectionUploadsService);

  protected readonly penders = toSignal(this.clubMedia.getPendingUploads(), { requireSync: true });

  constructor() {
    super();
    this.clubMedia
      .getPendingUploads()
      .pipe(
        switchMap((uploads, index) => {
          if (uploads.length) return [];
          // If there are no uploads when the page opens, wait longer: a large video may still be in preparation.
          const wasJustOpened = index === 0;
          return timer(wasJustOpened ? 3 * CLOSE_DELAY_MS : CLOSE_DELAY_MS);
        }),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.close());
  }

  protected ionViewDidEnter(): void {
    hideUploadIndicator();
  }

  protected ionViewWillLeave(): void {
    showUploadIndicator();
  }

  protected canRetry(upload: ClubMediaUpload): boolean {
    const { status, uploadUri, filePath, file, originalFileLocation } = upload;
    const isStopped = status === 'init' || status === 'FAILED';
    const hasTarget = !!uploadUri && !!originalFileLocation;
    // The upload can be repeated with the copy of the file on the device. If the storage was full, there is no copy,
    // but the original file is available until the app is closed.
    const hasFile = !!filePath || !!file;
    return isStopped && hasTarget && hasFile;
  }

  protected async retry(upload: ClubMediaUpload): Promise<void> {
    await this.clubMedia.reTryUpload(upload).catch((error: unknown) => upload.fail(error));
  }

  protected cancel(upload: ClubMediaUpload): void {
    void this.clubMedia.cancelUpload(upload);
    this.collectionUploads.removeUpload(upload);
  }

  protected clear(): void {
    for (const upload of this.penders()) {
      this.cancel(upload);
    }
  }
}
