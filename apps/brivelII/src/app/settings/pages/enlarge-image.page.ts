import { Component, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Shows an image from a web search, before the person chooses it. A cover image fills the screen. A logo is never cut
 * off.
 */
@Component({
  selector: 'app-enlarge-image',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'branding.previewEnlarge' | translate" />
    <img [class]="type()" [src]="image()" [alt]="'branding.' + type() | translate" />
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" (click)="close(image())">{{
          'branding.selectCrop' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    img {
      flex: 1;
      min-block-size: 0;
      inline-size: 100%;
      object-fit: cover;
    }
    .logo {
      padding-inline: 16px;
      object-fit: contain;
    }
  `,
})
export class EnlargeImageComponent extends ModalScreen<string> {
  readonly type = input.required<'logo' | 'cover'>();
  readonly image = input.required<string>();
}
