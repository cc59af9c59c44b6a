import { Component } from '@angular/core';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Presents the walk-on camera. Closes with "walkOn" when the person wants to use it. */
@Component({
  selector: 'app-explain-vimbly-tools',
  imports: [ionic, TranslatePipe, VimblyHeaderComponent],
  template: `
    <app-vimbly-header titleString="tools" [swipeClose]="false" />
    <ion-icon class="camera" name="body-outline" aria-hidden="true" />
    <h2>{{ 'Vimbly.home.walkonCam' | translate }}</h2>
    <p>{{ 'Vimbly.home.explainWalkOn' | translate }}</p>
    <ion-button expand="block" (click)="close('walkOn')">
      {{ 'Vimbly.home.walkonCam' | translate }}
      <ion-icon slot="end" name="arrow-forward" />
    </ion-button>
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-3);
      padding: 0 var(--space-4) var(--space-4);
    }
    app-vimbly-header {
      margin-inline: calc(-1 * var(--space-4));
    }
    .camera {
      justify-self: center;
      padding: var(--space-4);
      border-radius: 50%;
      background: var(--first-tint);
      color: var(--first-text);
      font-size: 64px;
    }
    h2 {
      font: var(--kit-title);
    }
  `,
})
export class ExplainVimblyToolsComponent extends ModalScreen<'walkOn'> {}
