import { inject, Injectable } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { Environment } from '@common/environment';
import { isCancelled } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { withTimeout } from '@common/wait';
import type { EventFixture } from '@common/wire/events';
import type { VimblyPost } from '@common/wire/vimbly';
import { map, type Observable, of } from 'rxjs';
import { sectionOf } from './sections';

/** Milliseconds that a post waits for a match which the device doesn't know. */
const PATIENCE = 5000;

/** The match of the calendar that a post tells about. */
@Injectable({ providedIn: 'root' })
export class PostMatchService {
  private readonly events = inject(EventFixtureService);

  /** A post that was saved only knows its id. */
  async match(post: Pick<VimblyPost, 'sections'>): Promise<EventFixture | undefined> {
    const { eventFixture, eventFixtureId = -1 } = sectionOf(post, 'EventInfo')?.data ?? {};
    return eventFixture ?? this.find(eventFixtureId);
  }

  async find(eventFixtureId: number): Promise<EventFixture | undefined> {
    if (eventFixtureId < 1) return undefined;
    return (
      (await withTimeout(firstDefinedValue(this.events.getEvent(eventFixtureId)), PATIENCE)) || undefined
    );
  }

  /** Nobody should be sent to a match that doesn't take place. */
  isCalledOff(eventFixtureId = -1): Observable<boolean> {
    if (eventFixtureId < 1) return of(false);
    return this.events.getEvent(eventFixtureId).pipe(map((match) => !!match && isCancelled(match)));
  }

  /** The address of its public page, which is brought online. Nothing while its managers still plan it. */
  async page(event: EventFixture, club: string): Promise<string | undefined> {
    const { eventFixtureId, publishOptions, startDate } = event;
    const isPlanned = publishOptions?.draftEvent && startDate > Date.now();
    if (eventFixtureId < 1 || isPlanned) return undefined;

    const answer = await this.events.publishFixture(eventFixtureId, { ...event, publishAttempted: 1 });
    // Nobody is sent to a page that isn't there.
    if (!answer) return undefined;

    const page = typeof answer === 'object' ? answer.htmlUrl : undefined;
    return page?.includes('events/event')
      ? page
      : `${Environment.webHost}/club/${club}/event/${eventFixtureId}`;
  }
}
