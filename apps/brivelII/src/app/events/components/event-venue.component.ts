/*
 * Derives a map URL, an address line and a directions link from the venue, and copies the address
 * on request. The three values are computed from the `venue` input, so a new venue recalculates
 * each of them, and each can end up as an empty string when the venue offers too little to work
 * with. Copying goes its own way: it builds a separate text from the venue and confirms with a
 * toast.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { EventVenue } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';

/** The venue of an event: a map, the address to copy, and a link to directions. */
@Component({
  selector: 'app-event-venue',
  imports: [ionic, TranslatePipe],
  templateUrl: './event-venue.component.html',
  styles: `
    img {
      display: block;
      inline-size: 100%;
      block-size: 150px;
      object-fit: cover;
    }
  `,
})
export class EventVenueComponent {
  private readonly eventUtils = inject(EventFixtureUtilsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly toasts = inject(ToastService);
  private readonly language = inject(LanguageService);

  readonly venue = input.required<EventVenue>();

  protected readonly mapUrl = computed(() => {
    const { latitude, longitude } = this.venue();
    // One coordinate without the other doesn't count as a position.
    const hasPosition = !!latitude && !!longitude;
    // Google's maps can also find a venue by its address.
    const canShowMap = hasPosition || !!Environment.googleMapsApiKey;
    return canShowMap ? this.eventUtils.setUpTheMap(this.venue()) : '';
  });
  /** The URL of a map that couldn't be loaded, for example without a network. The map is then hidden. */
  protected readonly failedMap = signal('');
  protected readonly addressLine = computed(() => {
    const { address1, address2, address3, city, state, postCode } = this.venue();
    const parts = [address1, address2, city, state, postCode, address3];
    // Blank parts are dropped, so "1 Mill Lane", " " and "Leeds" give "1 Mill Lane, Leeds".
    return parts.filter((part) => part?.trim()).join(', ');
  });
  protected readonly directionsUrl = computed(() => {
    const { venueName, address1, postCode, city } = this.venue();
    const destination = [venueName, address1, postCode, city].filter(Boolean).join(',');
    if (!destination) return '';

    // Encoding keeps a character such as "&" in a venue name from starting a new query parameter.
    return `${Environment.mapsSearch}&query=${encodeURIComponent(destination)}&views=traffic`;
  });

  protected async copyToClipboard(): Promise<void> {
    const { venueName, address1, address2, city, state, postCode, country } = this.venue();
    const parts = [venueName, address1, address2, city, state, postCode, country];
    const address = parts.map((part) => part?.trim() ?? '').join(',');
    // The toast has to wait for this: if writing fails, nothing is reported as copied.
    await this.clipboard.write({ string: address });
    const copiedText = this.language.text('event.copiedToClipboard');
    void this.toasts.presentToast(`${copiedText} ${this.language.text('event.address')}`);
  }
}
