import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** The menu of a family link. */
@Component({
  selector: 'app-family-link-options',
  imports: [ionic, TranslatePipe],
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
export class FamilyLinkOptionsComponent extends ModalScreen<'editRelationshipType' | 'remove'> {}
