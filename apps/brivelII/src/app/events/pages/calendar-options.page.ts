/*
 * Builds a menu from a fixed table of choices, of which the inputs decide the visible ones. A tap
 * closes the menu with the first element of its row, and carrying out the choice is left to the
 * opener.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import type { CalendarChoice } from '../events.screens';

/** The menu of a calendar. Closes with the choice. */
@Component({
  selector: 'app-calendar-options',
  imports: [ionic, TranslatePipe],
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
  /**
   * Works the other way round from the show inputs: sync and refresh are there unless this is set,
   * while the other choices are absent unless asked for.
   */
  readonly hideRefresh = input(false);

  /**
   * The order here is the order on screen. The first element is the result, the track key and the
   * end of the translation key, so it must be unique and have a text under "events.options.". With
   * just showAdd set, the menu has addEvent, sync and refresh.
   */
  protected readonly options = computed(() => {
    const options: [choice: CalendarChoice, icon: string, isShown: boolean][] = [
      ['addEvent', 'add-outline', this.showAdd()],
      ['changeCalendar', 'calendar-outline', this.showSectionMenu()],
      ['selectionManager', 'people-outline', this.showSelectionManager()],
      ['editLocations', 'location-outline', this.showLocations()],
      ['vimbly', 'image-outline', this.showVimbly()],
      ['sync', 'sync-outline', !this.hideRefresh()],
      ['refresh', 'cloud-download-outline', !this.hideRefresh()],
    ];
    return options.filter(([, , isShown]) => isShown);
  });
}
