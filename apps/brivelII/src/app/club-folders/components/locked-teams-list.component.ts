import { Component, input } from '@angular/core';
import { TooltipDirective } from '@app/shared/directives/tooltip.directive';
import type { ContactLabel } from '@common/wire/contacts';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonListHeader } from '@ionic/angular/ion-list-header';
import { TranslatePipe } from '@ngx-translate/core';

/** The teams and groups that may open a folder. */
@Component({
  selector: 'app-locked-teams-list',
  imports: [IonItem, IonLabel, IonList, IonListHeader, TooltipDirective, TranslatePipe],
  template: `
    <ion-list>
      <ion-list-header>{{ 'clubFolders.visibleTo' | translate }}</ion-list-header>
      @for (label of teamList(); track label.contactLabelId) {
        <ion-item [tooltip]="label.name">
          <ion-label class="clip">{{ label.name }}</ion-label>
        </ion-item>
      }
    </ion-list>
  `,
})
export class LockedTeamsListComponent {
  readonly teamList = input.required<ContactLabel[]>();
}
