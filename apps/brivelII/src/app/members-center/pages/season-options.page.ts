import { Component, computed, input } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import type { SeasonOption } from '../members-center.screens';

/** What can be done with the club's season. */
@Component({
  selector: 'app-season-options',
  imports: [IonContent, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option) {
          <ion-item button [detail]="false" (click)="close(option)">
            <ion-label>{{ 'membersCenter.season.' + option | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class SeasonOptionsPage extends ModalScreen<SeasonOption> {
  readonly hasSeason = input.required<boolean>();

  protected readonly options = computed<SeasonOption[]>(() =>
    this.hasSeason() ? ['create', 'edit', 'editOptIn', 'archive'] : ['create'],
  );
}
