/*
 * Offers two sort orders, by date or by name, and closes with the chosen key as soon as an item is
 * clicked. It sorts nothing itself and doesn't mark a current order, so applying the key is left
 * to whoever opened it.
 */
import { Component } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-sort-by-menu',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-list>
      <ion-item button lines="none" [detail]="false" (click)="close('date')">
        <ion-icon slot="start" name="calendar-outline" />
        <ion-label>{{ 'Vimbly.builder.components.events.dateStartTime' | translate }}</ion-label>
      </ion-item>
      <ion-item button lines="none" [detail]="false" (click)="close('name')">
        <ion-icon slot="start" name="text-outline" />
        <ion-label>{{ 'Vimbly.builder.components.events.name' | translate }}</ion-label>
      </ion-item>
    </ion-list>
  `,
})
export class SortByMenuComponent extends ModalScreen<'date' | 'name'> {}
