import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';
import { SafePipe } from '../pipes/safe.pipe';

@Component({
  selector: 'app-video-preview',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <iframe
      [src]="playerUrl() | safe: 'resourceUrl'"
      [title]="'shared.video' | translate"
      allow="autoplay; fullscreen"
    ></iframe>
    <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
      <ion-icon slot="icon-only" name="close" />
    </ion-button>
  `,
  styles: `
    :host {
      background: black;
    }
    iframe {
      inline-size: 100%;
      aspect-ratio: 16 / 9;
      margin: auto;
      border: 0;
    }
    ion-button {
      --color: white;
      position: absolute;
      inset: calc(var(--ion-safe-area-top, 0px) + var(--space-2)) var(--space-2) auto auto;
      border-radius: 50%;
      background: rgb(0 0 0 / 0.5);
    }
  `,
})
export class VideoPreviewPage extends ModalScreen<void> {
  readonly videoId = input.required<string>();
  readonly type = input.required<'vimeo' | 'youtube'>();

  protected readonly playerUrl = computed(() => {
    const player = this.type() === 'vimeo' ? Environment.vimeoPlayer : Environment.youtubePlayer;
    return `${player}/${encodeURIComponent(this.videoId())}?autoplay=1`;
  });
}
