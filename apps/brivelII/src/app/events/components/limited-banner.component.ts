import { Component, computed, input } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { freePlacesLeft } from '@common/events';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';

/** How many free places are left, where there is only so much room. */
@Component({
  selector: 'app-limited-banner',
  imports: [ionic, TranslatePipe],
  template: `
    @if (left() !== undefined) {
      <span class="chip" [class.overdue]="!left()">
        <ion-icon name="ticket-outline" />{{ 'event.placesLeft' | translate: { count: left() } }}
      </span>
    } @else {
      <!-- It keeps its place until the answers are known. -->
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

  protected readonly left = computed(() => freePlacesLeft(this.event()));
}
