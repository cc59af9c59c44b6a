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

  protected readonly renders = toSignal(this.progress.renders, { initialValue: false });
  protected readonly media = toSignal(this.progress.media, { initialValue: false });
  /** Whether the person has closed the banner. It appears again with the next upload. */
  protected readonly hidden = signal(false);

  constructor() {
    effect(() => {
      if (!this.media()) {
        this.hidden.set(false);
      }
    });
  }
}
