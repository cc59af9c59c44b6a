import { Component, input, output } from '@angular/core';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonListHeader } from '@ionic/angular/ion-list-header';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { checkmark } from 'ionicons/icons';
import type { SortKey } from '../data/folder-view';

/** Which order a folder's things stand in. Only files have a date. */
@Component({
  selector: 'app-sort-popover',
  imports: [IonIcon, IonItem, IonLabel, IonList, IonListHeader, TranslatePipe],
  template: `
    <ion-list>
      <ion-list-header>{{ 'clubFolders.sort.heading' | translate }}</ion-list-header>
      @for (key of hasFiles() ? keys : keys.slice(0, 1); track key) {
        <ion-item button [detail]="false" [attr.aria-current]="key === sortedBy()" (click)="sort.emit(key)">
          <ion-label>{{ 'clubFolders.sort.' + key | translate }}</ion-label>
          @if (key === sortedBy()) {
            <ion-icon slot="end" name="checkmark" />
          }
        </ion-item>
      }
    </ion-list>
  `,
})
export class SortPopoverComponent {
  readonly hasFiles = input(false);
  readonly sortedBy = input<SortKey>();
  readonly sort = output<SortKey>();

  protected readonly keys = ['name', 'date'] as const;

  constructor() {
    addIcons({ checkmark });
  }
}
