/*
 * Draws the card of one venue, with everything derived from the `venue` input. `SiteVenuesService`
 * has already put the address of the map into `mapUrl`, and this component decides whether to use
 * it. The second address line and the line with town and postcode are left out when empty, so that
 * they leave no blank lines.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toMediaUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { SiteHtmlPipe } from './site-html.pipe';
import { SiteLanguageService } from './site-language.service';
import { directionsUrl, type SiteVenue } from './site-venues.service';
import { SiteWordPipe } from './site-word.pipe';

/** A venue of the club, with its map, address and directions. */
@Component({
  selector: 'app-site-venue',
  imports: [SiteHtmlPipe, SiteWordPipe],
  template: `
    @let place = venue();
    <div class="venue bg-white">
      @if (mapAddress(); as map) {
        <div>
          <img
            [attr.src]="map"
            [attr.alt]="'Map: {place}' | siteWord: { place: place.venueName }"
            loading="lazy"
          />
        </div>
      }
      <div class="venue-text">
        <h3 [innerHTML]="place.venueName | siteHtml"></h3>
        <p>
          {{ place.address1 }}
          @if (place.address2) {
            <br />{{ place.address2 }}
          }
          @if (townAndPostcode()) {
            <br />{{ townAndPostcode() }}
          }
        </p>
      </div>
      <a
        class="directions"
        [attr.href]="directions()"
        [attr.aria-label]="'Directions to {place}' | siteWord: { place: place.venueName }"
        target="_blank"
        rel="noopener"
        ><i class="icon-pin"></i>
        <div></div
      ></a>
    </div>
  `,
})
export class SiteVenueComponent {
  private readonly siteLanguage = inject(SiteLanguageService);

  readonly venue = input.required<SiteVenue>();
  /** The address of the map. Without a key for Google Maps, venues without coordinates have no map. */
  protected readonly mapAddress = computed(() => {
    const { latitude, longitude, mapUrl } = this.venue();
    // One coordinate alone counts as none.
    const hasCoordinates = !!latitude && !!longitude;
    // With an empty string, the template leaves out the image together with the element around it.
    return hasCoordinates || Environment.googleMapsApiKey ? toMediaUrl(mapUrl) : '';
  });
  /**
   * The link is made from the venue's name and address rather than its coordinates, so venues
   * without a map have directions as well.
   */
  protected readonly directions = computed(() => directionsUrl(this.venue()));
  /**
   * The template reads this twice, for its condition and for the text, and the computed value is
   * worked out once for both.
   */
  protected readonly townAndPostcode = computed(() => this.siteLanguage.townAndPostcode(this.venue()));
}
