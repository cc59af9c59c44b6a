/*
 * Requests events over the websocket and returns `false` when a request fails, so that callers can
 * tell a failure from an empty list. A search by dates, types and teams also writes its reply to
 * the shared map in `EventUserMapService`. In the background, it then compares that map with the
 * reply and drops events that can't be loaded individually any more. Loading a batch leaves the
 * map alone.
 */
import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ToastService } from '@app/platform/data/toast.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isExistingEvent } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { isWaiting, labelsById, withDescendantLabels } from '@common/members';
import type { EventFixture, EventType } from '@common/wire/events';
import type { Request } from '@common/wire/wire';
import { filter, firstValueFrom } from 'rxjs';
import { EventUserMapService } from './event-user-map.service';
import { SingleEventService } from './single-event.service';

/** Loads events of the whole club, also those of other teams. */
@Service()
export class ClubEventsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);
  private readonly eventUserMap = inject(EventUserMapService);
  private readonly labels = inject(ContactLabelService);
  private readonly singleEvents = inject(SingleEventService);

  /**
   * The result doesn't wait for the background check, so events dropped later disappear from the
   * map only.
   */
  async loadClubEvents(
    startDate: number,
    endDate: number,
    eventTypes: EventType[],
    contactLabelIds: number[],
  ): Promise<EventFixture[] | false> {
    await firstValueFrom(this.addressBook.fullAddressBookReady.pipe(filter(Boolean)));
    // People whom the club has yet to accept don't see its events.
    if (isWaiting(this.account.getCurrentUser())) return [];

    const fields = { startDate, endDate, eventTypes, contactLabelIds };
    const answer = await toastOnError(this.toasts, this.socket.request('clubEvents', fields));
    if (!answer) return false;

    // The map and the check get the unfiltered reply. An event that `isExistingEvent` rejects thus
    // still counts as returned and isn't requested again.
    this.eventUserMap.updateClubEventMap(answer.eventFixtures);
    runInBackground(this.checkMissingEvents(answer.eventFixtures, fields), 'The calendar');
    return answer.eventFixtures.filter(isExistingEvent);
  }

  /**
   * Checks events that the device knows, but the server didn't return. They may have been moved, given to another team,
   * or hidden from the person.
   */
  private async checkMissingEvents(
    returnedEvents: readonly EventFixture[],
    { startDate, endDate, eventTypes, contactLabelIds }: Request<'clubEvents'>,
  ): Promise<void> {
    const returnedIds = new Set(returnedEvents.map(({ eventFixtureId }) => eventFixtureId));
    const labels = labelsById(await firstDefinedValue(this.labels.allContactLabels));
    const teamIds = withDescendantLabels(contactLabelIds, labels);
    // Both dates are inclusive, and an empty list of types or teams doesn't restrict anything. For
    // example, if label 7 is below label 5, a request for [5] gives the team ids 5 and 7, so an
    // event with the labels [7, 9] matches.
    const wasRequested = (event: EventFixture) =>
      event.startDate >= startDate &&
      event.startDate <= endDate &&
      (!eventTypes.length || eventTypes.includes(event.eventType)) &&
      (!teamIds.size || event.contactLabelIds.some((id) => teamIds.has(id)));
    // The map can also hold events outside this request. Without `wasRequested`, each of those
    // would be loaded separately.
    const missingEvents = [...this.eventUserMap.clubCalendarEvents.values()].filter(
      (event) => !returnedIds.has(event.eventFixtureId) && isExistingEvent(event) && wasRequested(event),
    );

    const removedIds = new Set<number>();
    const checkEvent = async ({ eventFixtureId }: EventFixture) => {
      const event = await this.singleEvents.loadEvent(eventFixtureId);
      if (!event) {
        removedIds.add(eventFixtureId);
      }
    };
    // If one of these loads throws, the next line isn't reached and no event is dropped.
    await Promise.all(missingEvents.map(checkEvent));
    this.eventUserMap.dropClubEvents(removedIds);
  }

  /**
   * Unlike `loadClubEvents`, this returns the reply unfiltered.
   */
  async loadEventsOfBatch(batchId: number): Promise<EventFixture[] | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('batchEvents', { batchId }));
    return answer ? answer.eventFixtures : false;
  }
}
