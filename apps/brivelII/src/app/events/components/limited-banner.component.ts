/*
 * Shows a chip with the number of free places that `freePlacesLeft` works out from the event, and
 * recalculates it whenever the event input changes.
 */
import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { freePlacesLeft } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/** The number of free places, if an event has a limited number. */
@Component({
  selector: 'app-limited-banner',
  imports: [ionic, TranslatePipe],
  template: `
    @if (freePlaces() !== undefined) {
      <span class="chip" [class.overdue]="!freePlaces()">
        <ion-icon name="ticket-outline" />{{ 'event.placesLeft' | translate: { count: freePlaces() } }}
      </span>
    } @else {
      <!-- Keeps the place for the text until the answers are loaded. -->
      <span class="chip unknown" aria-hidden="true"><ion-icon name="ticket-outline" />&nbsp;</span>
    }
  `,
  styles: `
    .unknown {
      visibility: hidden;
    }
  `,
})
export class LimitedBannerComponent {
  readonly event = input.required<EventFixture>();

  /**
   * Zero and undefined mean different things to the template: 0 still shows the chip, marked as
   * overdue, while undefined leaves an invisible chip that holds the space.
   */
  protected readonly freePlaces = computed(() => freePlacesLeft(this.event()));
}
