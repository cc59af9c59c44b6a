/*
 * Turns one change from the selection manager into the server requests it needs, and reduces their
 * outcome to true or false. `saveUpdate` first looks up the person's record among the event's
 * invited people, and for most actions that record decides the path: without one, a person is
 * invited before being selected or answered for. The requests of one change run one after another,
 * and the first refusal ends it with false while earlier steps stay saved. `saveUpdate` doesn't
 * call `refreshOtherDevices`, so the caller passes the changed events' ids there itself.
 */
import { inject, Service } from '@angular/core';
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import { isDraftSelected, isSelected, isUpcoming } from '@common/events';
import type { EventUser } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventUserMapService } from './event-user-map.service';

/** Saves the changes of the selection manager. If the server refuses one, the person is told. */
@Service()
export class SelectionSavingService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUserMap = inject(EventUserMapService);

  /** Sends one change to the server. Returns true once it is saved. */
  async saveUpdate(update: SelectionUpdate): Promise<boolean> {
    const { eventFixtureId, userAccountId, action, newPosition = '' } = update;
    const invited = this.eventUserMap.getEventUserMap(eventFixtureId);
    // This record is read once, before any request. The steps below decide by it even after one of
    // their own requests has changed the person's state.
    const eventUser = invited.find((user) => user.userAccountId === userAccountId);
    switch (action) {
      case 'selected':
        return this.select(update, eventUser);
      case 'added':
        // Somebody who is already invited counts as added, without a request or a second
        // notification.
        return !!eventUser || this.invite(update);
      case 'makeAvailable':
        return this.answerYes(update, eventUser);
      case 'unselected':
        return this.removeFromTeam(update, eventUser);
      case 'removeFrom':
        return !eventUser || isSaved(this.events.removeEventFixtureUser(eventFixtureId, userAccountId));
      case 'positionChange':
        return isSaved(this.events.userPosition(eventFixtureId, userAccountId, newPosition));
    }
  }

  private async select(update: SelectionUpdate, eventUser: EventUser | undefined): Promise<boolean> {
    if (!eventUser) {
      // Invites with the notification turned off, because the selection request below carries its
      // own flag. If that request is refused, the invitation remains.
      const isInvited = await this.inviteSilently(update);
      if (!isInvited) return false;
    }

    const { eventFixtureId, userAccountId } = update;
    const notifies = this.notifiesPlayers(eventFixtureId);
    const position = eventUser?.position;
    return isSaved(this.events.selectForEvent(eventFixtureId, userAccountId, notifies, position));
  }

  private invite({ eventFixtureId, userAccountId }: SelectionUpdate): Promise<boolean> {
    const notifies = this.notifiesPlayers(eventFixtureId);
    return isSaved(this.events.addEventFixtureUser(eventFixtureId, userAccountId, notifies));
  }

  private inviteSilently({ eventFixtureId, userAccountId }: SelectionUpdate): Promise<EventUser | false> {
    return this.events.addEventFixtureUser(eventFixtureId, userAccountId, false);
  }

  private async answerYes(update: SelectionUpdate, eventUser: EventUser | undefined): Promise<boolean> {
    const invitedUser = eventUser ?? (await this.inviteSilently(update));
    if (!invitedUser) return false;

    // The record is copied, so the one in the map stays unchanged if the server refuses. Clearing
    // the message keeps words from an earlier answer from standing beside the "Yes".
    const answer: EventUser = { ...invitedUser, responseType: 'Yes', responseMessage: '' };
    return isSaved(this.events.saveResponseToEvent(answer));
  }

  private async removeFromTeam(
    { eventFixtureId, userAccountId }: SelectionUpdate,
    eventUser: EventUser | undefined,
  ): Promise<boolean> {
    // A person can be in the draft and selected at once, so these are two separate checks. In that
    // case both requests run, and a refused second one returns false although the draft place is
    // already gone. For somebody who is neither, the result is true without a request.
    if (isDraftSelected(eventUser)) {
      const isRemoved = await this.events.removeFromDraft(eventFixtureId, userAccountId);
      if (!isRemoved) return false;
    }
    if (isSelected(eventUser)) {
      const notifies = this.notifiesPlayers(eventFixtureId);
      const isRemoved = await this.events.dropFromEvent(eventFixtureId, userAccountId, notifies);
      if (!isRemoved) return false;
    }
    return true;
  }

  /** Makes the other members' devices load the changed events again. */
  refreshOtherDevices(eventFixtureIds: Iterable<number>): void {
    // The set drops repeated ids: for 7, 7 and 9, two updates are pushed.
    for (const id of new Set(eventFixtureIds)) {
      this.events.pushEventUpdate(id);
    }
  }

  /** Players are notified of their selection only until the event begins. */
  private notifiesPlayers(eventFixtureId: number): boolean {
    const event = this.events.findEvent(eventFixtureId);
    // An event that can't be found is treated as upcoming, so its players are notified.
    return !event || isUpcoming(event);
  }
}

/**
 * Both false and null count as not saved. A rejected request isn't caught here, so it also rejects
 * `saveUpdate`.
 */
async function isSaved(request: Promise<EventUser | false | null>): Promise<boolean> {
  const savedUser = await request;
  return !!savedUser;
}
