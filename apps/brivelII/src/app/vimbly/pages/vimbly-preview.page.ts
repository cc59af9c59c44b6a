import { Component, computed, inject, input } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { VimblyPost } from '@common/wire/vimbly';
import { TranslatePipe } from '@ngx-translate/core';

/** What was made of a post. */
@Component({
  selector: 'app-vimbly-preview',
  imports: [ionic, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header titleString="preview" [swipeClose]="false" />
    <div class="stage">
      @if (isVideo()) {
        <video
          class="poster"
          [class.reel]="vimblyPost().format === 'Reel'"
          [src]="source()"
          controls
          autoplay
          muted
          loop
          playsinline
        ></video>
      } @else {
        <img class="poster" [class.reel]="vimblyPost().format === 'Reel'" [src]="source()" alt="" />
      }
    </div>
    <footer class="ledge">
      <ion-button fill="outline" (click)="close('edit')">{{ 'Vimbly.preview.edit' | translate }}</ion-button>
    </footer>
  `,
  styleUrl: '../posts-parts.css',
})
export class VimblyPreviewPage extends ModalScreen<'edit'> {
  private readonly media = inject(ClubMediaService);

  readonly vimblyPost = input.required<VimblyPost>();

  private readonly item = computed(() => this.vimblyPost().generatedClubMedia);
  protected readonly isVideo = computed(() => !!this.item()?.mimeType.includes('video'));
  protected readonly source = computed(() => {
    const item = this.item();
    return item && `${Environment.mediaStorage}/${this.media.isSafariSwapper(true, item)}`;
  });
}
