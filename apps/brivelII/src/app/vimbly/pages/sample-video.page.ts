/*
 * Plays one sample video, muted and in a loop, and closes with `'go'` if the user taps the button
 * to make their own. The caller chooses the sample by its index and can tell from the result
 * whether the button was used.
 */
import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { sampleVideos } from '@common/posts/samples';
import { TranslatePipe } from '@ngx-translate/core';
import { mediaStorageUrl } from '../data/media-item';

/** Plays a video that was made with Vimbly. */
@Component({
  selector: 'app-vimbly-sample-video',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head />
    <div class="stage">
      <video
        class="poster reel"
        [src]="source()"
        [muted]="true"
        [poster]="'/assets/vimbly/samples/' + sampleIndex() + '.webp'"
        autoplay
        loop
        playsinline
      ></video>
    </div>
    <footer class="ledge">
      <ion-button expand="block" (click)="close('go')">{{ 'Vimbly.home.makeOwn' | translate }}</ion-button>
    </footer>
  `,
  styleUrl: '../posts-parts.css',
  styles: `
    .stage {
      margin: 0 var(--space-4);
    }
    ion-button {
      flex: 1;
    }
  `,
})
export class VimblySampleVideoComponent extends ModalScreen<'go'> {
  readonly sampleIndex = input(0);

  protected source(): string {
    // An index without a sample falls back to the first video, so the player gets a source as long
    // as the list isn't empty.
    return mediaStorageUrl(sampleVideos[this.sampleIndex()] ?? sampleVideos[0]);
  }
}
