import { inject, Injectable } from '@angular/core';
import type { SelectionUpdate } from '@app/shared/data/selection-changes';
import { isDraftSelected, isSelected, isUpcoming } from '@common/events';
import type { EventUser } from '@common/wire/events';
import { EventFixtureService } from './event-fixture.service';
import { EventUserMapService } from './event-user-map.service';

type StepResult = EventUser | false | null;

/** Saves the changes of the selection manager. If the server refuses one, the person is told. */
@Injectable({ providedIn: 'root' })
export class SelectionSavingService {
  private readonly events = inject(EventFixtureService);
  private readonly eventUserMap = inject(EventUserMapService);

  /** Sends one change to the server. Returns true once it is saved. */
  async saveUpdate(update: SelectionUpdate): Promise<boolean> {
    const { eventFixtureId: id, userAccountId: who, action, newPosition = '' } = update;
    const place = this.eventUserMap.getEventUserMap(id).find(({ userAccountId }) => userAccountId === who);
    switch (action) {
      case 'selected':
        return this.runSteps(
          () => place ?? this.events.addEventFixtureUser(id, who, false),
          () => this.events.selectForEvent(id, who, this.notifiesPlayers(id), place?.position),
        );
      case 'added':
        return this.runSteps(
          () => place ?? this.events.addEventFixtureUser(id, who, this.notifiesPlayers(id)),
        );
      case 'makeAvailable':
        return this.runSteps(
          () => place ?? this.events.addEventFixtureUser(id, who, false),
          (invited) =>
            this.events.saveResponseToEvent({ ...invited, responseType: 'Yes', responseMessage: '' }),
        );
      case 'unselected':
        return this.runSteps(
          () => (!isDraftSelected(place) ? place : this.events.draftForEvent(id, who, true, false)),
          () => (!isSelected(place) ? place : this.events.dropFromEvent(id, who, this.notifiesPlayers(id))),
        );
      case 'removeFrom':
        return this.runSteps(() => (place ? this.events.removeEventFixtureUser(id, who) : undefined));
      case 'positionChange':
        return this.runSteps(() => this.events.userPosition(id, who, newPosition));
    }
  }

  /** Makes the other members' devices load the changed events again. */
  refreshOtherDevices(eventFixtureIds: Iterable<number>): void {
    for (const id of new Set(eventFixtureIds)) {
      this.events.pushEventUpdate(id);
    }
  }

  /** Runs the steps one after another, until one is refused. Steps without a request count as done. */
  private async runSteps(
    ...steps: ((before: EventUser) => Promise<StepResult> | EventUser | undefined)[]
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
  private notifiesPlayers(eventFixtureId: number): boolean {
    const event = this.events.findEvent(eventFixtureId);
    return !event || isUpcoming(event);
  }
}
