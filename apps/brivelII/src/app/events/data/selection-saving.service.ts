import { inject, Injectable } from '@angular/core';
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import { isDraftSelected, isSelected, isUpcoming } from '@common/events';
import type { EventUser } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventUserMapService } from './event-user-map.service';

type Saved = EventUser | false | null;

/** Saves the changes of the selection manager. If the server refuses one, the person is told. */
@Injectable({ providedIn: 'root' })
export class SelectionSavingService {
  private readonly events = inject(EventFixtureService);
  private readonly eums = inject(EventUserMapService);

  /** Sends one change to the server. Returns true once it is saved. */
  async save(update: SelectionUpdate): Promise<boolean> {
    const { eventFixtureId: id, userAccountId: who, action, newPosition = '' } = update;
    const place = this.eums.getEventUserMap(id).find(({ userAccountId }) => userAccountId === who);
    switch (action) {
      case 'selected':
        return this.each(
          () => place ?? this.events.addEventFixtureUser(id, who, false),
          () => this.events.selectForEvent(id, who, this.notifies(id), place?.position),
        );
      case 'added':
        return this.each(() => place ?? this.events.addEventFixtureUser(id, who, this.notifies(id)));
      case 'makeAvailable':
        return this.each(
          () => place ?? this.events.addEventFixtureUser(id, who, false),
          (invited) =>
            this.events.saveResponseToEvent({ ...invited, responseType: 'Yes', responseMessage: '' }),
        );
      case 'unselected':
        return this.each(
          () => (!isDraftSelected(place) ? place : this.events.draftForEvent(id, who, true, false)),
          () => (!isSelected(place) ? place : this.events.dropFromEvent(id, who, this.notifies(id))),
        );
      case 'removeFrom':
        return this.each(() => (place ? this.events.removeEventFixtureUser(id, who) : undefined));
      case 'positionChange':
        return this.each(() => this.events.userPosition(id, who, newPosition));
    }
  }

  /** Makes the other members' devices load the changed events again. */
  tellOthers(eventFixtureIds: Iterable<number>): void {
    for (const id of new Set(eventFixtureIds)) {
      this.events.pushEventUpdate(id);
    }
  }

  /** Runs the steps one after another, until one is refused. Steps without a request count as done. */
  private async each(
    ...steps: ((before: EventUser) => Promise<Saved> | EventUser | undefined)[]
  ): Promise<boolean> {
    let place = {} as EventUser;
    for (const step of steps) {
      const answer = await step(place);
      if (answer === false || answer === null) return false;
      place = answer ?? place;
    }
    return true;
  }

  /** Players are notified of their selection only until the event begins. */
  private notifies(eventFixtureId: number): boolean {
    const event = this.events.findEvent(eventFixtureId);
    return !event || isUpcoming(event);
  }
}
