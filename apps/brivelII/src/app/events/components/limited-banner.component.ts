import { Component, computed, input } from '@angular/core';
import type { EventFixture } from '@common/wire/events';
import { IonIcon } from '@ionic/angular/ion-icon';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { ticketOutline } from 'ionicons/icons';
import { freePlacesLeft } from '../data/attendance-counts';

/** How many free places are left, where there is only so much room. */
@Component({
  selector: 'app-limited-banner',
  imports: [IonIcon, TranslatePipe],
  template: `
    @if (left() !== undefined) {
      <span class="chip" [class.overdue]="!left()">
        <ion-icon name="ticket-outline" />{{ 'event.placesLeft' | translate: { count: left() } }}
      </span>
    }
  `,
})
export class LimitedBannerComponent {
  readonly event = input.required<EventFixture>();

  protected readonly left = computed(() => freePlacesLeft(this.event()));

  constructor() {
    addIcons({ ticketOutline });
  }
}
