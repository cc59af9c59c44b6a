/*
 * Two observables of the job signs service become signals, and each one decides whether its corner
 * is in the page at all. The conditions are independent, so both corners can show at once. The
 * health corner only reports, whereas the upload corner is a button that calls back into the same
 * service.
 */
import { Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { JobSignsService } from '../data/job-signs.service';

/** Small icons in the corners of the screen that show when health data is being read or files are being uploaded. */
@Component({
  selector: 'app-progress-corners',
  imports: [ionic, TranslatePipe],
  template: `
    @if (isReadingHealthData()) {
      <div class="corner health" role="status" [attr.aria-label]="'progress.health' | translate">
        <ion-spinner name="crescent" /><ion-icon name="pulse-outline" size="small" />
      </div>
    }
    @if (hasPendingUploads()) {
      <button
        type="button"
        class="corner uploads"
        [attr.aria-label]="'progress.uploads' | translate"
        (click)="openPendingUploads()"
      >
        <ion-spinner name="crescent" /><ion-icon name="cloud-upload-outline" size="small" />
      </button>
    }
  `,
  styleUrl: './progress-corners.component.css',
})
export class ProgressCornersComponent {
  private readonly progress = inject(JobSignsService);

  /**
   * The field initialiser runs in an injection context, so toSignal can end its subscription when
   * the component is destroyed. Until the first value arrives, false keeps the corner hidden.
   */
  protected readonly isReadingHealthData = toSignal(this.progress.isReadingHealthData, {
    initialValue: false,
  });
  protected readonly hasPendingUploads = toSignal(this.progress.hasPendingUploads, { initialValue: false });

  protected openPendingUploads(): void {
    // The click handler doesn't wait for the uploads to open.
    void this.progress.openUploads();
  }
}
