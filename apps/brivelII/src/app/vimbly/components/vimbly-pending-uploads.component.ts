/*
 * Shows a cell for each upload that ClubMediaService reports as pending, with its progress, a
 * preview and, where it can be started by hand, a button. The list comes as a signal, while the
 * progress of each upload comes separately through a pipe. Rows are tracked by the upload object
 * itself, so an object that is replaced gets a new row.
 */
import { AsyncPipe } from '@angular/common';
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { ClubMediaUpload } from '@app/shared/data/media/club-media-upload';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { UploadProgressPipe } from '../pages/upload-progress.pipe';

/** The progress of all current uploads, side by side. */
@Component({
  selector: 'app-vimbly-pending-uploads',
  imports: [AsyncPipe, ionic, TranslatePipe, UploadProgressPipe],
  template: `
    @for (upload of uploads(); track upload) {
      <div>
        <ion-progress-bar
          [value]="((upload | uploadProgress | async) ?? 0) / 100"
          [attr.aria-label]="upload.originalFileName"
        />
        @if (upload.isVideo) {
          <video playsinline [poster]="upload.preview" [attr.aria-label]="upload.originalFileName"></video>
        } @else if (upload.preview) {
          <img [src]="upload.preview" [alt]="upload.originalFileName" />
        }
        @if (upload.status === 'init' && upload.hasUploadAddress) {
          <ion-button size="small" (click)="startUpload(upload)">{{
            'filmCutter.upload' | translate
          }}</ion-button>
        }
      </div>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: repeat(6, 1fr);
      gap: var(--space-2);
    }
    img,
    video {
      inline-size: 100%;
      max-block-size: 150px;
      object-fit: cover;
    }
  `,
})
export class VimblyPendingUploadsComponent {
  /**
   * The service must emit a list on subscription, if only an empty one, otherwise `toSignal`
   * throws. The progress bar expects 0 to 1, so the template divides by 100: 45 becomes 0.45, and
   * 0 is shown until the first value arrives.
   */
  protected readonly uploads = toSignal(inject(ClubMediaService).getPendingUploads(), { requireSync: true });

  /**
   * Doesn't check the state of the upload itself. The template offers the button only while the
   * status is 'init' and there is an upload address, so another caller would have to check both.
   */
  protected startUpload(upload: ClubMediaUpload): void {
    upload.upload();
  }
}
