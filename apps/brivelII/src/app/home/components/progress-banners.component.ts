import { Component, effect, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { IonIcon } from '@ionic/angular/ion-icon';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { cloudUploadOutline, closeOutline, colorPaletteOutline } from 'ionicons/icons';
import { ProgressService } from '../data/progress.service';

/** Above the page: a graphic is being made, or pictures are on their way. */
@Component({
  selector: 'app-progress-banners',
  imports: [IonIcon, TranslatePipe],
  templateUrl: './progress-banners.component.html',
  styleUrl: './progress-banners.component.css',
})
export class ProgressBannersComponent {
  private readonly progress = inject(ProgressService);

  protected readonly renders = toSignal(this.progress.renders, { initialValue: false });
  protected readonly media = toSignal(this.progress.media, { initialValue: false });
  /** Closed by hand it stays away until the next upload. */
  protected readonly hidden = signal(false);

  constructor() {
    addIcons({ cloudUploadOutline, closeOutline, colorPaletteOutline });
    effect(() => {
      if (!this.media()) this.hidden.set(false);
    });
  }
}
