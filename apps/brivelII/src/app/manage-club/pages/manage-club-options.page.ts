import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks whether an administrator needs the club's other administrators or the support. */
@Component({
  selector: 'app-manage-club-options',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        <ion-item button [detail]="false" (click)="close('admins')">
          <ion-icon slot="start" name="shield-outline" />
          <ion-label>{{ 'clubTools.admins' | translate }}</ion-label>
        </ion-item>
        <ion-item button [detail]="false" (click)="close('support')">
          <ion-icon slot="start" name="help-buoy-outline" />
          <ion-label>{{ 'clubTools.support' | translate }}</ion-label>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
})
export class ManageClubOptionsComponent extends ModalScreen<'admins' | 'support'> {}
