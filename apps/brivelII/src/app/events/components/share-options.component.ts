import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { ShareChoice } from '../data/open-event-options';

/** Asks whether to share the result of a match or the match itself. */
@Component({
  selector: 'app-share-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-item button [detail]="false" (click)="close('shareResult')">
        <ion-icon slot="start" name="newspaper-outline" />
        <ion-label>{{ 'event.share.result' | translate }}</ion-label>
      </ion-item>
      <ion-item button [detail]="false" (click)="close('shareFixture')">
        <ion-icon slot="start" name="share-outline" />
        <ion-label>{{ 'event.share.fixture' | translate }}</ion-label>
      </ion-item>
    </ion-list>
  `,
})
export class ShareOptionsComponent extends ModalScreen<ShareChoice> {}
