import { Component } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { createOutline, unlinkOutline } from 'ionicons/icons';

/** What can be done with a family link. */
@Component({
  selector: 'app-family-link-options',
  imports: [IonContent, IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        <ion-item button [detail]="false" (click)="close('editRelationshipType')">
          <ion-icon slot="start" name="create-outline" aria-hidden="true" />
          <ion-label>{{ 'familyLinks.edit' | translate }}</ion-label>
        </ion-item>
        <ion-item button [detail]="false" (click)="close('remove')">
          <ion-icon slot="start" name="unlink-outline" aria-hidden="true" />
          <ion-label>{{ 'familyLinks.remove' | translate }}</ion-label>
        </ion-item>
      </ion-list>
    </ion-content>
  `,
})
export class FamilyLinkOptionsComponent extends ModalScreen<'editRelationshipType' | 'remove'> {
  constructor() {
    super();
    addIcons({ createOutline, unlinkOutline });
  }
}
