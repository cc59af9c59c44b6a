import { Component, input } from '@angular/core';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** A menu that leads to the settings and to the waiting room. Returns which of them the person has chosen. */
@Component({
  selector: 'app-club-page-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list lines="full">
      <ion-item button [detail]="false" (click)="close('settings')">
        <ion-label>{{ 'clubPageOptions.settings' | translate }}</ion-label>
      </ion-item>
      @if (showAdmin()) {
        <ion-item button [detail]="false" (click)="close('waitingRoom')">
          <ion-label>{{ 'clubPageOptions.waitingRoom' | translate }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class ClubPageOptionsComponent extends ModalScreen<'settings' | 'waitingRoom'> {
  readonly showAdmin = input(false);
}
