/*
 * Shows a venue's position on a Google map with a draggable marker, or as a plain image when the
 * environment has no maps key. Once the view is rendered, an effect hands the venue's coordinates
 * to the map: the first pass loads the library and draws, later passes only move what is there.
 * Dragging goes the other way, as the new position is emitted and the venue input stays unchanged.
 */
import {
  afterRenderEffect,
  Component,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { Environment } from '@common/environment';
import type { EventVenue } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureUtilsService } from '../data/event-fixture-utils.service';
import { EventFixtureService } from '../data/event-fixture.service';
import type { GoogleMaps } from '../data/google-maps';
import type { Coordinates } from '../data/venue-address';

interface LatLng {
  lat(): number;
  lng(): number;
}
interface Marker {
  setPosition(place: object): void;
  getPosition(): LatLng | undefined;
  addListener(event: string, listener: () => void): void;
}
interface DrawnMap {
  setCenter(place: object): void;
}

const DROP_ANIMATION = 2;

/** A map with a marker that can be dragged. If Google's maps can't be loaded, it is an image. */
@Component({
  selector: 'app-venue-map',
  imports: [TranslatePipe],
  template: `
    @if (usesGoogleMaps) {
      <div #map></div>
    } @else if (!hasImageFailed()) {
      <img
        [src]="eventUtils.setUpTheMap(venue())"
        [alt]="'events.editEvent.editNewlocation.map' | translate"
        (error)="hasImageFailed.set(true)"
      />
    }
  `,
  styles: `
    :host {
      display: block;
    }
    div,
    img {
      display: block;
      inline-size: 100%;
      aspect-ratio: 2;
      border-radius: var(--radius-card);
      object-fit: cover;
    }
  `,
})
export class VenueMapComponent {
  private readonly events = inject(EventFixtureService);
  protected readonly eventUtils = inject(EventFixtureUtilsService);

  /** The venue to show. It must have coordinates. */
  readonly venue = input.required<EventVenue>();
  readonly moved = output<Coordinates>();

  protected readonly usesGoogleMaps = !!Environment.googleMapsApiKey;
  protected readonly hasImageFailed = signal(false);
  private readonly mapElement = viewChild<ElementRef<HTMLElement>>('map');
  /**
   * Keeps the promise instead of its result, so a venue that changes while the library is still
   * loading waits for the same map and doesn't draw a second one.
   */
  private drawnMap?: Promise<{ map: DrawnMap; marker: Marker }>;

  constructor() {
    // The div exists only after rendering, so the map can't be drawn earlier.
    afterRenderEffect(() => {
      const { latitude = 0, longitude = 0 } = this.venue();
      const element = this.mapElement()?.nativeElement;
      if (element) {
        // Only the venue and the element should run the effect again, not signals that are read
        // while the map is loaded.
        untracked(() => void this.showPosition(element, { lat: latitude, lng: longitude }));
      }
    });
  }

  private async showPosition(element: HTMLElement, center: { lat: number; lng: number }): Promise<void> {
    try {
      if (!this.drawnMap) {
        this.drawnMap = this.events.getGoogleMaps().then((maps) => this.drawMap(maps, element, center));
      }
      const { map, marker } = await this.drawnMap;
      // The map was drawn at the first venue's position. If the venue changed during loading, the
      // calls continue in their order here, so the latest position wins.
      map.setCenter(center);
      marker.setPosition(center);
    } catch {
      console.warn('The map could not be drawn');
    }
  }

  private drawMap(
    { Map: GoogleMap, Marker: GoogleMarker }: GoogleMaps,
    element: HTMLElement,
    center: object,
  ) {
    // The error rejects the shared promise and ends in the catch of `showPosition`, so the
    // component logs a warning and stays usable.
    if (!GoogleMap || !GoogleMarker) throw new Error('The library has no maps');

    const map = new GoogleMap(element, { center, zoom: 14, disableDefaultUI: true }) as DrawnMap;
    const markerOptions = { map, position: center, draggable: true, animation: DROP_ANIMATION };
    const marker = new GoogleMarker(markerOptions) as Marker;
    marker.addListener('dragend', () => {
      const position = marker.getPosition();
      if (position) {
        this.moved.emit({ latitude: position.lat(), longitude: position.lng() });
      }
    });
    return { map, marker };
  }
}
