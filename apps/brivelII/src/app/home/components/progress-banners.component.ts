import { Component, effect, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { JobSignsService } from '../data/job-signs.service';

/** Above the page: a graphic is being made, or pictures are on their way. */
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
  /** Closed by hand it stays away until the next upload. */
  protected readonly hidden = signal(false);

  constructor() {
    effect(() => {
      if (!this.media()) {
        this.hidden.set(false);
      }
    });
  }
}
