import { Component, inject, output } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { VimblyService } from '../data/vimbly.service';

/** Three short videos that show what clubs have made with Vimbly. */
@Component({
  selector: 'app-sample-gallery',
  imports: [ionic, TranslatePipe],
  template: `
    <h2 class="head"><ion-icon name="sparkles-outline" />{{ 'Vimbly.home.gallery' | translate }}</h2>
    <div class="samples">
      @for (sample of samples; track sample) {
        <button
          type="button"
          [attr.aria-label]="'Vimbly.home.sample' | translate: { number: $index + 1 }"
          (click)="playSample(sample)"
        >
          <img class="poster reel" [src]="'/assets/vimbly/samples/' + sample + '.webp'" alt="" />
          <ion-icon name="play" />
        </button>
      }
    </div>
  `,
  styleUrls: ['../posts-parts.css', './sample-gallery.component.css'],
})
export class SampleGalleryComponent {
  private readonly vimbly = inject(VimblyService);

  /** The samples' indexes, in the order in which they are shown. */
  protected readonly samples = [1, 0, 2];

  /** Emits if the user wants to create something similar after watching a sample. */
  readonly makeOwn = output();

  protected async playSample(sampleIndex: number): Promise<void> {
    const wantsToMakeOwn = await this.vimbly.showPreview(sampleIndex);
    if (wantsToMakeOwn) {
      this.makeOwn.emit();
    }
  }
}
