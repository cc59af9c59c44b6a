import { Component } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { helpBuoyOutline, shieldOutline } from 'ionicons/icons';

/** Who helps an administrator. */
@Component({
  selector: 'app-manage-club-options',
  imports: [IonContent, IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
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
export class ManageClubOptionsComponent extends ModalScreen<'admins' | 'support'> {
  constructor() {
    super();
    addIcons({ helpBuoyOutline, shieldOutline });
  }
}
