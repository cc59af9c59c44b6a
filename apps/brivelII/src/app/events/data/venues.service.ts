/*
 * Loads the club's venues and saves changes to one of them over the websocket. Before a save, a
 * venue that is already stored is loaded again, so that the changes are applied to its latest
 * state and not to the copy that a form was opened with. A venue of another club isn't changed but
 * saved as a new one of the current club. Both public methods return false instead of a result
 * when they can't finish, so callers have to check for that. A save that others can see also
 * starts a sync of the calendar.
 */
import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { EventVenue } from '@common/wire/events';
import { CalendarSyncService } from './calendar-sync.service';
import { cleanVenue } from './venue-fields';

/** The club's venues, where its events take place. */
@Service()
export class VenuesService {
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly sync = inject(CalendarSyncService);

  /**
   * `changes` should hold only the fields that were edited, as they replace the latest stored
   * values and also decide whether the calendar is synced. The result is the venue as the server
   * returns it, which for a new venue can differ from the one passed in. False means that nothing
   * was confirmed as saved: the app is offline, a request failed, or somebody else has deleted the
   * venue.
   */
  async saveVenue(venue: EventVenue, changes: Partial<EventVenue>): Promise<EventVenue | false> {
    // This comes before any request, so an offline save ends here without loading or changing
    // anything.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    // Read after the wait above, so the club is the one that is current when the save really
    // begins.
    const { addressBookId } = this.clubs.getCurrentClub();
    const isOwnVenue = venue.addressBookId === addressBookId;
    // An `addressId` of -1 belongs to a venue that hasn't been stored yet. There is nothing to
    // load for it, nor for a venue of another club, which is going to be stored as a new one. In
    // both cases the given venue is the base for the changes.
    const isStoredVenue = isOwnVenue && venue.addressId !== -1;
    const latestVenue = isStoredVenue ? await this.loadLatestVenue(venue) : venue;
    // `loadLatestVenue` returns false if its request failed. Saving the older copy in that case
    // could overwrite what others have changed since.
    if (!latestVenue) return false;

    // A missing `deleted` counts as -1, which means not deleted; any greater value means that the
    // venue is gone. If `changes` itself sets `deleted`, the save goes on, so that a venue can
    // still be deleted or brought back on purpose. Otherwise saving an edit would go to a venue
    // that no longer exists for the club.
    const wasDeletedByOthers = (latestVenue.deleted ?? -1) > -1 && changes.deleted === undefined;
    if (wasDeletedByOthers) {
      // The message isn't waited for; the caller gets its false at once.
      void this.toasts.presentToast('event.venueDeleted');
      return false;
    }
    // The order of the two matters: fields in `changes` win, and all others keep their latest
    // stored value. For example, if only the city was edited here while somebody else changed the
    // post code, both survive. Cleaning comes after the merge, so it also covers fields that come
    // from `changes`.
    const address = cleanVenue({ ...latestVenue, ...changes });
    if (!isOwnVenue) {
      // Gives the copy the current club and the id of a venue that isn't stored yet. This happens
      // after the merge, so neither the old ids nor any in `changes` can remain, and the other
      // club's venue isn't addressed by the save.
      Object.assign(address, { addressBookId, addressId: -1 });
    }
    // Sends the whole merged venue, not just the changes.
    const answer = await toastOnError(this.toasts, this.socket.request('saveAddress', { address }));
    if (!answer) return false;

    // Coordinates alone don't change what events show as the address, so `{ latitude, longitude }`
    // leads to no sync, while adding a `city` does. With empty changes, `some` is false, and there
    // is no sync either.
    const hasVisibleChanges = Object.keys(changes).some((name) => !['latitude', 'longitude'].includes(name));
    if (hasVisibleChanges) {
      // Other events at this venue have to show its new address.
      runInBackground(this.sync.syncChanges(), 'The calendar');
    }
    // Returned without waiting for the sync, so the calendar may still be out of date when the
    // caller continues.
    return answer.address;
  }

  /**
   * Finds the stored state of one venue by loading the whole list, with the same request as
   * `loadVenues`. Unlike there, deleted venues aren't filtered out, because `saveVenue` has to
   * notice that somebody else has deleted this one.
   */
  private async loadLatestVenue(venue: EventVenue): Promise<EventVenue | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('eventFixtureAddresses', {}));
    if (!answer) return false;
    // If the list doesn't contain the id, the given venue is used as it is. False therefore means
    // only that the request failed, not that the venue wasn't found.
    return answer.eventAddresses.find(({ addressId }) => addressId === venue.addressId) ?? venue;
  }

  /**
   * The venues to choose from, without the deleted ones. An empty list means that the club has
   * none, whereas false means that they couldn't be loaded, so the two shouldn't be treated alike.
   */
  async loadVenues(): Promise<EventVenue[] | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('eventFixtureAddresses', {}));
    if (!answer) return false;
    // A venue without a `deleted` field counts as not deleted. The default is needed because
    // `cleanVenue` drops the field when its value is -1, so both forms can occur.
    return answer.eventAddresses.filter(({ deleted = -1 }) => deleted === -1);
  }
}
