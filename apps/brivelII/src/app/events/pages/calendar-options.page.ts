import { Component, computed, input } from '@angular/core';
import { ModalScreen } from '@app/shared/modal.service';
import { IonContent } from '@ionic/angular/ion-content';
import { IonIcon } from '@ionic/angular/ion-icon';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import {
  addOutline,
  calendarOutline,
  cloudDownloadOutline,
  imageOutline,
  locationOutline,
  peopleOutline,
  syncOutline,
} from 'ionicons/icons';
import type { CalendarChoice } from '../events.screens';

/** What else can be done with a calendar. Closes with the choice. */
@Component({
  selector: 'app-calendar-options',
  imports: [IonContent, IonIcon, IonItem, IonLabel, IonList, TranslatePipe],
  template: `
    <ion-content>
      <ion-list>
        @for (option of options(); track option[0]) {
          <ion-item button [detail]="false" (click)="close(option[0])">
            <ion-icon slot="start" [name]="option[1]" />
            <ion-label>{{ 'events.options.' + option[0] | translate }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class CalendarOptionsComponent extends ModalScreen<CalendarChoice> {
  readonly showAdd = input(false);
  readonly showVimbly = input(false);
  readonly showSectionMenu = input(false);
  readonly showSelectionManager = input(false);
  readonly showLocations = input(false);
  readonly hideRefresh = input(false);

  protected readonly options = computed(() => {
    const all: [CalendarChoice, string, boolean][] = [
      ['addEvent', 'add-outline', this.showAdd()],
      ['changeCalendar', 'calendar-outline', this.showSectionMenu()],
      ['selectionManager', 'people-outline', this.showSelectionManager()],
      ['editLocations', 'location-outline', this.showLocations()],
      ['vimbly', 'image-outline', this.showVimbly()],
      ['sync', 'sync-outline', !this.hideRefresh()],
      ['refresh', 'cloud-download-outline', !this.hideRefresh()],
    ];
    return all.filter(([, , isShown]) => isShown);
  });

  constructor() {
    super();
    addIcons({
      ...{ addOutline, calendarOutline, cloudDownloadOutline, imageOutline },
      ...{ locationOutline, peopleOutline, syncOutline },
    });
  }
}
