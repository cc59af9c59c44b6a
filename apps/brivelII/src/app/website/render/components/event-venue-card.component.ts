/*
 * Shows where an event takes place: a name, the lines of the address, and optionally a map picture
 * and a link to directions. Everything is derived from the inputs, and parts without data are left
 * out of the card. The venue may be incomplete, so each value copes with missing fields.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import type { EventFixture, EventVenue } from '@common/wire/events';
import { SiteLanguageService } from '../site-language.service';
import { SiteWordPipe } from '../site-word.pipe';

/** The venue of an event, with a map. */
@Component({
  selector: 'app-event-venue-card',
  imports: [SiteWordPipe],
  template: `
    <div class="venue bg-white">
      @if (mapAddress(); as map) {
        <div>
          <img
            [attr.src]="map"
            [attr.alt]="'Map: {place}' | siteWord: { place: placeName() }"
            loading="lazy"
          />
        </div>
      }
      <div class="venue-text">
        <h3>{{ placeName() }}</h3>
        <p class="address">
          @for (line of addressLines(); track $index) {
            <span>{{ line }}</span>
          }
        </p>
      </div>
      @if (directionsUrl(); as href) {
        <a
          class="directions"
          [attr.href]="href"
          [attr.aria-label]="'Directions to {place}' | siteWord: { place: placeName() }"
          target="_blank"
          rel="noopener"
          ><i class="icon-pin"></i>
          <div></div
        ></a>
      }
    </div>
  `,
})
export class EventVenueCardComponent {
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly venue = input.required<Partial<EventVenue>>();
  readonly event = input.required<EventFixture>();
  /**
   * Optional: without an address for the map, the picture is left out and the rest of the card
   * stays the same.
   */
  readonly mapUrl = input<string>();

  protected readonly placeName = computed(() => {
    const name = this.venue().venueName || this.siteLanguage.translate('Venue to be confirmed');
    return [name, this.event().matchLocation].filter(Boolean).join(', ');
  });
  protected readonly mapAddress = computed(() => {
    const address = this.mapUrl();
    return address && toMediaUrl(address);
  });
  protected readonly addressLines = computed(() => {
    const { address1, address2, city, state, postCode } = this.venue();
    // Lines of only spaces are dropped too, because each line would otherwise get its own empty
    // span.
    return [address1, address2, city, state, postCode].filter((line) => line?.trim());
  });
  protected readonly directionsUrl = computed(() => {
    const { venueName, address1, postCode, city } = this.venue();
    // An empty destination hides the link. A venue with only the name "Saltmarsh Ground" and the
    // city "Ternhaven" gives "Saltmarsh Ground,Ternhaven", and encoding turns the space into %20
    // and the comma into %2C.
    const destination = [venueName, address1, postCode, city].filter(Boolean).join(',');
    if (!destination) return '';
    // The parameters are appended with "&", so the configured address must already contain a "?"
    // with a first parameter.
    return `${Environment.mapsSearch}&query=${encodeURIComponent(destination)}&views=traffic`;
  });
}
