/*
 * Searches the club's venues and closes with the person's choice: a venue to use, a venue to edit
 * or a request for a new one. The venues are loaded into a resource, and a chain of computed
 * signals filters them by the search text, sorts them and splits them into home and away groups.
 * Deleting a venue saves a time on it and can be reversed. The saved venue then replaces the old
 * one in the resource, so the groups follow without another load.
 */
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
  /**
   * Starts from isAdminEdit and can be changed on its own, but goes back to the input's value when
   * the input changes.
   */
  protected readonly editing = linkedSignal(() => this.isAdminEdit());
  protected readonly venues = resource({ loader: () => this.events.getEventFixtureAddresses() });
  /**
   * The check with hasValue() must come first, because reading value() of a failed resource
   * throws. While loading or after a failure, the list is empty.
   */
  private readonly allVenues = computed(() => (this.venues.hasValue() && this.venues.value()) || []);
  protected readonly hasVenues = computed(() => this.allVenues().length > 0);
  private readonly matchingVenues = computed(() => {
    const searchTerm = normaliseForSearch(this.searchTerm().trim());
    const isFound = ({ venueName, city = '', postCode = '' }: EventVenue) =>
      [venueName, city, postCode].some((text) => normaliseForSearch(text).includes(searchTerm));
    const offeredVenues = this.kestro()
      ? this.allVenues().filter(({ kestroUrl }) => kestroUrl)
      : this.allVenues();
    // filter() returns a new array, so the in-place sort doesn't reorder the array that the
    // resource holds.
    return offeredVenues
      .filter(isFound)
      .sort((first, second) => first.venueName.localeCompare(second.venueName));
  });
  protected readonly venueLists = computed(() => {
    const venues = this.matchingVenues();
    // A venue whose homeFixture is missing counts as away, so no venue is lost between the two
    // groups.
    const lists = [
      { heading: 'homeVenues', venues: venues.filter(({ homeFixture }) => homeFixture === 'Home') },
      { heading: 'awayVenues', venues: venues.filter(({ homeFixture }) => homeFixture !== 'Home') },
    ];
    return lists.filter((list) => list.venues.length);
  });

  protected readonly deleteOrRestore = new Task(async (venue: EventVenue) => {
    const isDeleted = this.isDeleted(venue);
    // Deleting needs a confirmation, but restoring goes ahead at once.
    if (!isDeleted && !(await this.confirmDeletion(venue))) return;

    // A deleted venue holds the time of its deletion, and -1 means that it isn't deleted.
    // Restoring therefore writes -1 instead of removing the field.
    const savedVenue = await this.events.saveAddress(venue, { deleted: isDeleted ? -1 : Date.now() });
    if (!savedVenue) return;
    this.venues.update(
      (venues) =>
        venues && venues.map((other) => (other.addressId === savedVenue.addressId ? savedVenue : other)),
    );
  });

  private confirmDeletion({ venueName }: EventVenue): Promise<boolean> {
    return this.alerts.confirm(
      venueName,
      'events.editEvent.selectLocation.deleteText',
      'events.editEvent.selectLocation.delete',
    );
  }

  protected isDeleted({ deleted = -1 }: EventVenue): boolean {
    // A venue without the field gets -1 and isn't deleted. Any time from 0 upwards counts as
    // deleted.
    return deleted > -1;
  }

  protected async addVenue(): Promise<void> {
    await this.close({ new: true });
  }

  protected async editVenue(venue: EventVenue): Promise<void> {
    await this.close({ venue, edit: true });
  }

  protected async selectVenue(venue: EventVenue): Promise<void> {
    // While editing, a deleted venue can still be opened. When choosing, a tap on a deleted venue
    // does nothing.
    if (this.editing()) {
      await this.editVenue(venue);
    } else if (!this.isDeleted(venue)) {
      await this.close({ venue });
    }
  }
}
