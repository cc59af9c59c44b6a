import { Component, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { ModalScreen } from '../modal.service';

@Component({
  selector: 'app-image-preview',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content [scrollY]="false">
      <img [src]="imageSource()" [alt]="description()" />
      <ion-button fill="clear" [attr.aria-label]="'Close' | translate" (click)="close()">
        <ion-icon slot="icon-only" name="close" />
      </ion-button>
    </ion-content>
  `,
  styles: `
    ion-content {
      --background: black;
      --padding-start: 0;
      --padding-end: 0;
      --padding-top: 0;
      --padding-bottom: 0;
    }
    img {
      position: absolute;
      inset: 0;
      inline-size: 100%;
      block-size: 100%;
      object-fit: contain;
      /* Allow people to zoom with two fingers. */
      touch-action: pinch-zoom;
    }
    ion-button {
      --color: white;
      position: absolute;
      inset: calc(var(--ion-safe-area-top, 0px) + var(--space-2)) var(--space-2) auto auto;
      margin: 0;
      border-radius: 50%;
      background: rgb(0 0 0 / 0.5);
    }
  `,
})
export class ImagePreviewPage extends ModalScreen<void> {
  readonly imageSource = input.required<string>();
  readonly description = input.required<string>();
}
