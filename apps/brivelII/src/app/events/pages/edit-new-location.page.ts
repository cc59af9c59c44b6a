import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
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
const SHORTEST = 3;
/** The id of the message that says why the venue wasn't saved. */
const refusal = 'venue-refused';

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
  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly all = toSignal(this.events.viewEvents);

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
  private readonly changes = signal<Partial<EventVenue>>({});
  protected readonly venue = computed(() => ({ ...this.location(), ...this.changes() }));
  /** Whether the person has changed anything. What the map has found doesn't count. */
  private isEdited = false;
  protected readonly hasChanges = () => this.isEdited;
  protected readonly changed = computed(() => Object.keys(this.changes()).length > 0);
  protected readonly doneLookup = signal(false);
  protected readonly showOveride = signal(false);
  /** The first position on the map. */
  private readonly backupLocation = signal<Coordinates | undefined>(undefined);
  private loopUpOnce = false;

  protected readonly countryName = computed(() =>
    localisedCountryName(this.language, this.venue().country ?? ''),
  );
  protected readonly isNew = computed(() => this.location().addressId === -1);
  protected readonly isValid = computed(() => !!this.venue().venueName.trim() && !!this.venue().addressType);
  protected readonly hasPosition = computed(() => !!this.venue().latitude && !!this.venue().longitude);
  private readonly hasAddress = computed(
    () => this.hasPosition() || this.addressFields.some((field) => this.venue()[field]?.trim()),
  );
  protected readonly wasMoved = computed(() => {
    const [from, to] = [this.backupLocation(), this.venue()];
    return !!from && (from.latitude !== to.latitude || from.longitude !== to.longitude);
  });
  private readonly isAdministrator = computed(() => this.rights().clubAdmin);
  /** The number of events at this venue, if there are several. */
  protected readonly locationWarning = computed(() => {
    const { addressId } = this.location();
    if (addressId === -1) return 0;
    const count = this.all()?.filter(
      (event) => isExistingEvent(event) && event.locationAddress?.addressId === addressId,
    ).length;
    return count && count > 1 ? count : 0;
  });
  /** Whether only administrators can change the venue, because others rely on it. */
  protected readonly isLocked = computed(
    () => !this.isAdministrator() && (!!this.location().kestroUrl || !!this.locationWarning()),
  );

  protected readonly save = new Task(async () => {
    void this.toasts.dismiss(refusal);
    const venueName = this.venue().venueName.trim();
    const saved = await this.events.saveAddress(this.location(), {
      ...this.changes(),
      ...(venueName !== this.location().venueName && { venueName }),
    });
    if (!saved) {
      return void this.toasts.presentError(refusal, 'events.editEvent.editNewlocation.errorSavingVenue');
    }

    void this.toasts.presentToast('events.editEvent.editNewlocation.venueSaved');
    await this.close({ venue: saved });
  });

  ngOnInit(): void {
    if (this.hasPosition()) {
      this.keepPosition();
    } else if (!this.isNew()) {
      void this.findPosition();
    }
    const suggested = this.suggestNewLocation();
    if (!suggested) return;

    this.fill({ venueName: suggested.value ?? '' });
    const { lat, long } = suggested.srcData ?? {};
    if (Number(lat) && Number(long)) {
      this.doneLookup.set(true);
      this.fill({
        notes: JSON.stringify(suggested.srcData),
        latitude: Number(lat),
        longitude: Number(long),
      });
      this.keepPosition();
    } else {
      void this.lookUp();
    }
  }

  protected change(fields: Partial<EventVenue>): void {
    this.isEdited = true;
    this.fill(fields);
  }

  private fill(fields: Partial<EventVenue>): void {
    this.changes.update((changes) => ({ ...changes, ...fields }));
  }

  /** A change of the address makes the position on the map wrong. */
  protected changeAddress(field: AddressField, text: string): void {
    this.change({ [field]: text, latitude: 0, longitude: 0 });
  }

  protected segmentButtonClicked(side: HomeFixture): void {
    this.change({ homeFixture: this.venue().homeFixture === side ? 'Unknown' : side });
  }

  protected async chooseCountry(): Promise<void> {
    const country = await this.modals.open(chooseCountry, { topCountryIds: [1000, 1015, 1002] });
    if (!country) return;
    this.change({ country: country.name, latitude: 0, longitude: 0 });
    await this.findPosition();
  }

  /** Searches for the address once, after the name was typed. */
  protected async lookUpAddress(): Promise<void> {
    const { venueName, postCode } = this.venue();
    if (this.loopUpOnce || venueName.trim().length < SHORTEST || postCode?.trim()) return;
    this.loopUpOnce = true;
    await this.lookUp();
  }

  protected async lookUp(isForced = false): Promise<void> {
    // If somebody has already entered an address, that is probably better than the one on the map.
    if ((this.doneLookup() || this.hasAddress()) && !isForced) return this.showOveride.set(true);

    this.doneLookup.set(true);
    this.showOveride.set(false);
    const { venueName, country = '' } = this.venue();
    const searching = this.language.text('events.editEvent.editNewlocation.searchForIn', {
      country: this.countryName(),
    });
    void this.toasts.presentToast(searching);
    const typed = () => this.addressFields.map((field) => this.venue()[field]).join('\n');
    const before = typed();
    const place = await this.geocoding.find({ address: `${venueName},${country}` });
    // Keep what somebody has typed in the meantime.
    if (!place || typed() !== before) return;

    this.fill({ ...addressFromPlace(place), ...coordinatesOf(place) });
    this.keepPosition();
  }

  protected async findPosition(): Promise<void> {
    const typed = () =>
      [...this.addressFields, 'country' as const].map((field) => this.venue()[field]).join('\n');
    const before = typed();
    const address = this.hasPosition() ? undefined : venueSearchText(this.venue(), this.isValid());
    const place = address && (await this.geocoding.find({ address }));
    const position = place && coordinatesOf(place);
    // If the address was changed in the meantime, this position is wrong.
    if (!position || this.hasPosition() || typed() !== before) return;

    this.fill(position);
    this.keepPosition();
  }

  /** Moves the marker to the nearest place with an address. */
  protected async markerMoved({ latitude, longitude }: Coordinates): Promise<void> {
    const place = await this.geocoding.find({ latlng: `${latitude},${longitude}` });
    this.change((place && coordinatesOf(place)) ?? { latitude, longitude });
  }

  protected reCenter(): void {
    const position = this.backupLocation();
    if (position) {
      this.change(position);
    }
  }

  private keepPosition(): void {
    const { latitude = 0, longitude = 0 } = this.venue();
    this.backupLocation.set({ latitude, longitude });
  }
}
