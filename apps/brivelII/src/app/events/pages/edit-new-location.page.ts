import {
  Component,
  computed,
  ElementRef,
  inject,
  input,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { localisedCountryName } from '@app/shared/data/country-names';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { chooseCountry } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { GeocodingService } from '@app/sign-up/data/geocoding.service';
import { isExistingEvent } from '@common/events';
import type { EventType, EventVenue, HomeFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { VenueMapComponent } from '../components/venue-map.component';
import { EventFixtureService } from '../data/event-fixture.service';
import { addressFromPlace, type Coordinates, coordinatesOf, venueSearchText } from '../data/venue-address';
import type { ImportedCell } from '../events.screens';

/** The search starts at this length, because shorter names have too many matches. */
const MIN_SEARCH_LENGTH = 3;
/** The id of the message that says why the venue wasn't saved. */
const SAVE_ERROR_ID = 'venue-refused';

/** England, Australia and the United States, which are at the top of the list of countries. */
const TOP_COUNTRY_IDS = [1000, 1015, 1002];

type AddressField = 'address1' | 'address2' | 'address3' | 'city' | 'state' | 'postCode';

/** The form for a venue, with its address and its place on the map. */
@Component({
  selector: 'app-edit-new-location',
  imports: [ionic, ModalHeadComponent, TranslatePipe, VenueMapComponent],
  templateUrl: './edit-new-location.page.html',
  styleUrl: './edit-new-location.page.css',
})
export class EditNewLocationComponent extends FormScreen<{ venue: EventVenue }> implements OnInit {
  private readonly events = inject(EventFixtureService);
  private readonly geocoding = inject(GeocodingService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly rights = inject(RightsService).rights;
  private readonly allEvents = toSignal(this.events.viewEvents);

  readonly location = input.required<EventVenue>();
  readonly suggestNewLocation = input<ImportedCell>();
  readonly isAdminEdit = input(false);

  protected readonly types: EventType[] = ['Fixture', 'Training', 'Social'];
  protected readonly sides: HomeFixture[] = ['Home', 'Away'];
  protected readonly addressFields: AddressField[] = [
    'address1',
    'address2',
    'address3',
    'city',
    'state',
    'postCode',
  ];
  private readonly addressList = viewChild.required<string, ElementRef<HTMLElement>>('addressList', {
    read: ElementRef,
  });
  private readonly changes = signal<Partial<EventVenue>>({});
  protected readonly venue = computed(() => ({ ...this.location(), ...this.changes() }));
  /** Whether the person has changed anything. An address that the search has found doesn't count. */
  private isEdited = false;
  protected readonly hasChanges = () => this.isEdited;
  protected readonly hasAnyChange = computed(() => Object.keys(this.changes()).length > 0);
  protected readonly doneLookup = signal(false);
  protected readonly showOveride = signal(false);
  /** The position that was found for the address. The person can move the marker back to this position. */
  private readonly backupLocation = signal<Coordinates | undefined>(undefined);
  private loopUpOnce = false;

  protected readonly countryName = computed(() =>
    localisedCountryName(this.language, this.venue().country ?? ''),
  );
  protected readonly isNew = computed(() => this.location().addressId === -1);
  protected readonly isValid = computed(() => !!this.venue().venueName.trim() && !!this.venue().addressType);
  protected readonly hasPosition = computed(() => !!this.venue().latitude && !!this.venue().longitude);
  private readonly hasAddress = computed(() => {
    const venue = this.venue();
    return this.hasPosition() || this.addressFields.some((field) => venue[field]?.trim());
  });
  protected readonly isMarkerMoved = computed(() => {
    const foundPosition = this.backupLocation();
    const { latitude, longitude } = this.venue();
    return !!foundPosition && (foundPosition.latitude !== latitude || foundPosition.longitude !== longitude);
  });
  private readonly isAdministrator = computed(() => this.rights().clubAdmin);
  /** The number of events at this venue, or 0 if there is only one. */
  protected readonly locationWarning = computed(() => {
    if (this.isNew()) return 0;

    const { addressId } = this.location();
    const eventsHere = this.allEvents()?.filter(
      (event) => isExistingEvent(event) && event.locationAddress?.addressId === addressId,
    );
    const eventCount = eventsHere?.length ?? 0;
    return eventCount > 1 ? eventCount : 0;
  });
  /** Whether only administrators can change the venue, because several events or the check-in use it. */
  protected readonly isLocked = computed(
    () => !this.isAdministrator() && (!!this.location().kestroUrl || !!this.locationWarning()),
  );

  protected readonly save = new Task(async () => {
    void this.toasts.dismiss(SAVE_ERROR_ID);
    const changes = { ...this.changes() };
    const venueName = this.venue().venueName.trim();
    if (venueName !== this.location().venueName) {
      changes.venueName = venueName;
    }
    const savedVenue = await this.events.saveAddress(this.location(), changes);
    if (!savedVenue) {
      void this.toasts.presentError(SAVE_ERROR_ID, 'events.editEvent.editNewlocation.errorSavingVenue');
      return;
    }

    void this.toasts.presentToast('events.editEvent.editNewlocation.venueSaved');
    await this.close({ venue: savedVenue });
  });

  ngOnInit(): void {
    if (this.hasPosition()) {
      this.rememberPosition();
    } else if (!this.isNew()) {
      void this.findPosition();
    }
    const suggestion = this.suggestNewLocation();
    if (suggestion) {
      this.applySuggestion(suggestion);
    }
  }

  /** Fills the form with a venue from an import, which may have a position on the map. */
  private applySuggestion({ value, srcData }: ImportedCell): void {
    this.setFields({ venueName: value ?? '' });
    const latitude = Number(srcData?.['lat']);
    const longitude = Number(srcData?.['long']);
    if (!latitude || !longitude) {
      void this.lookUp();
      return;
    }
    this.doneLookup.set(true);
    this.setFields({ notes: JSON.stringify(srcData), latitude, longitude });
    this.rememberPosition();
  }

  protected changeVenue(fields: Partial<EventVenue>): void {
    this.isEdited = true;
    this.setFields(fields);
  }

  private setFields(fields: Partial<EventVenue>): void {
    this.changes.update((changes) => ({ ...changes, ...fields }));
  }

  /** Changes the address, and removes the position on the map, because it belonged to the old address. */
  protected changeAddress(field: AddressField, text: string): void {
    this.changeVenue({ [field]: text, latitude: 0, longitude: 0 });
  }

  protected segmentButtonClicked(side: HomeFixture): void {
    const isSelected = this.venue().homeFixture === side;
    this.changeVenue({ homeFixture: isSelected ? 'Unknown' : side });
  }

  protected async chooseCountry(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { topCountryIds: TOP_COUNTRY_IDS });
    if (!country) return;

    this.changeVenue({ country: country.name, latitude: 0, longitude: 0 });
    await this.findPosition();
  }

  /** Searches for the address once, after the person has typed the venue's name. */
  protected async lookUpAddress(): Promise<void> {
    const { venueName, postCode } = this.venue();
    const isNameTooShort = venueName.trim().length < MIN_SEARCH_LENGTH;
    if (this.loopUpOnce || isNameTooShort || postCode?.trim()) return;

    this.loopUpOnce = true;
    await this.lookUp();
  }

  protected async lookUp(isForced = false): Promise<void> {
    // If somebody has already entered an address, that is probably better than the one on the map.
    const isAddressKnown = this.doneLookup() || this.hasAddress();
    if (isAddressKnown && !isForced) {
      this.showOveride.set(true);
      return;
    }

    this.doneLookup.set(true);
    this.showOveride.set(false);
    void this.toasts.presentToast(
      this.language.text('events.editEvent.editNewlocation.searchForIn', { country: this.countryName() }),
    );
    const { venueName, country = '' } = this.venue();
    const addressBefore = this.addressText();
    const place = await this.geocoding.findPlace({ address: `${venueName},${country}` });
    // Keep what somebody has typed in the meantime, or is about to type.
    const hasChangedAddress = this.addressText() !== addressBefore;
    const isInAddressField = this.addressList().nativeElement.contains(document.activeElement);
    if (hasChangedAddress || isInAddressField) {
      this.doneLookup.set(false);
      return;
    }
    if (!place) return;

    this.setFields({ ...addressFromPlace(place), ...coordinatesOf(place) });
    this.rememberPosition();
  }

  private addressText(): string {
    const venue = this.venue();
    return this.addressFields.map((field) => venue[field]).join('\n');
  }

  protected async findPosition(): Promise<void> {
    const address = this.hasPosition() ? undefined : venueSearchText(this.venue(), this.isValid());
    if (!address) return;

    const addressWithCountry = () => `${this.addressText()}\n${this.venue().country ?? ''}`;
    const addressBefore = addressWithCountry();
    const place = await this.geocoding.findPlace({ address });
    const position = place && coordinatesOf(place);
    // If the address was changed in the meantime, this position is wrong.
    const hasChangedAddress = addressWithCountry() !== addressBefore;
    if (!position || this.hasPosition() || hasChangedAddress) return;

    this.setFields(position);
    this.rememberPosition();
  }

  /** Moves the marker to the nearest place with an address. */
  protected async markerMoved(markerPosition: Coordinates): Promise<void> {
    const { latitude, longitude } = markerPosition;
    const place = await this.geocoding.findPlace({ latlng: `${latitude},${longitude}` });
    const nearestPosition = place && coordinatesOf(place);
    this.changeVenue(nearestPosition ?? { latitude, longitude });
  }

  protected reCenter(): void {
    const position = this.backupLocation();
    if (position) {
      this.changeVenue(position);
    }
  }

  private rememberPosition(): void {
    const { latitude = 0, longitude = 0 } = this.venue();
    this.backupLocation.set({ latitude, longitude });
  }
}
