import { Component, effect, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { JobSignsService } from '../data/job-signs.service';

/** Banners above the page that show when a graphic is being created or photos are being uploaded. */
@Component({
  selector: 'app-progress-banners',
  imports: [ionic, TranslatePipe],
  templateUrl: './progress-banners.component.html',
  styleUrl: './progress-banners.component.css',
})
export class ProgressBannersComponent {
  private readonly progress = inject(JobSignsService);

  protected readonly isCreatingGraphics = toSignal(this.progress.isCreatingGraphics, { initialValue: false });
  protected readonly isUploadingMedia = toSignal(this.progress.isUploadingMedia, { initialValue: false });
  /** Whether the person has closed the banner. It appears again with the next upload. */
  protected readonly isUploadBannerClosed = signal(false);

  constructor() {
    effect(() => {
      if (!this.isUploadingMedia()) {
        this.isUploadBannerClosed.set(false);
      }
    });
  }
}
