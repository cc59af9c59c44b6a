import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { normaliseForSearch } from '@app/shared/data/search-text';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { EventVenue } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { EventFixtureService } from '../data/event-fixture.service';
import type { VenueChoice } from '../events.screens';

/** The club's venues, to choose one or to edit them. */
@Component({
  selector: 'app-select-location',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, TranslatePipe],
  templateUrl: './select-location.page.html',
  styleUrl: './select-location.page.css',
})
export class SelectLocationComponent extends ModalScreen<VenueChoice> {
  private readonly events = inject(EventFixtureService);
  private readonly alerts = inject(AlertsService);

  /** Whether to show only venues where visitors can check in. */
  readonly kestro = input(false);
  readonly isAdminEdit = input(false);
  /** The name of the missing venue in an import or a league. */
  readonly missing = input('');

  protected readonly searchTerm = signal('');
  protected readonly editing = linkedSignal(() => this.isAdminEdit());
  protected readonly venues = resource({ loader: () => this.events.getEventFixtureAddresses() });
  private readonly all = computed(() => (this.venues.hasValue() && this.venues.value()) || []);
  /** Without any venues, there is nothing to edit. */
  protected readonly hasVenues = computed(() => this.all().length > 0);
  private readonly found = computed(() => {
    const term = normaliseForSearch(this.searchTerm().trim());
    return this.all()
      .filter(
        ({ venueName, city = '', postCode = '', kestroUrl }) =>
          (!this.kestro() || kestroUrl) &&
          [venueName, city, postCode].some((text) => normaliseForSearch(text).includes(term)),
      )
      .sort((a, b) => a.venueName.localeCompare(b.venueName));
  });
  protected readonly lists = computed(() =>
    [
      { heading: 'homeVenues', venues: this.found().filter(({ homeFixture }) => homeFixture === 'Home') },
      { heading: 'awayVenues', venues: this.found().filter(({ homeFixture }) => homeFixture !== 'Home') },
    ].filter(({ venues }) => venues.length),
  );

  protected readonly remove = new Task(async (venue: EventVenue) => {
    const isDeleted = this.isDeleted(venue);
    const text = 'events.editEvent.selectLocation.deleteText';
    if (
      !isDeleted &&
      !(await this.alerts.confirm(venue.venueName, text, 'events.editEvent.selectLocation.delete'))
    )
      return;

    const saved = await this.events.saveAddress(venue, { deleted: isDeleted ? -1 : Date.now() });
    if (!saved) return;
    this.venues.update((all) => all && all.map((one) => (one.addressId === saved.addressId ? saved : one)));
  });

  protected isDeleted({ deleted = -1 }: EventVenue): boolean {
    return deleted > -1;
  }

  protected async addNew(): Promise<void> {
    await this.close({ new: true });
  }

  protected async edit(venue: EventVenue): Promise<void> {
    await this.close({ venue, edit: true });
  }

  protected async selectVenue(venue: EventVenue): Promise<void> {
    if (this.editing()) {
      await this.edit(venue);
    } else if (!this.isDeleted(venue)) {
      await this.close({ venue });
    }
  }
}
