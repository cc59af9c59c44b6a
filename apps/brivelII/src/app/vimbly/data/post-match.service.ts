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

/** How long to wait for a match that isn't on the device, in milliseconds. */
const MATCH_TIMEOUT_MS = 5000;

/** Finds the match in the calendar that a post is about. */
@Injectable({ providedIn: 'root' })
export class PostMatchService {
  private readonly events = inject(EventFixtureService);

  /** Returns the match. Saved posts only contain its id. */
  async getMatch(post: Pick<VimblyPost, 'sections'>): Promise<EventFixture | undefined> {
    const { eventFixture, eventFixtureId = -1 } = sectionOf(post, 'EventInfo')?.data ?? {};
    return eventFixture ?? this.findMatch(eventFixtureId);
  }

  async findMatch(eventFixtureId: number): Promise<EventFixture | undefined> {
    if (eventFixtureId < 1) return undefined;
    return (
      (await withTimeout(firstDefinedValue(this.events.getEvent(eventFixtureId)), MATCH_TIMEOUT_MS)) ||
      undefined
    );
  }

  /** Whether the match has been cancelled. Posts shouldn't invite people to it then. */
  watchIsCancelled(eventFixtureId = -1): Observable<boolean> {
    if (eventFixtureId < 1) return of(false);
    return this.events.getEvent(eventFixtureId).pipe(map((match) => !!match && isCancelled(match)));
  }

  /** Publishes the match's page and returns its address. Returns undefined while the match is still a draft. */
  async publishMatchPage(event: EventFixture, club: string): Promise<string | undefined> {
    const { eventFixtureId, publishOptions, startDate } = event;
    const isPlanned = publishOptions?.draftEvent && startDate > Date.now();
    if (eventFixtureId < 1 || isPlanned) return undefined;

    const answer = await this.events.publishFixture(eventFixtureId, { ...event, publishAttempted: 1 });
    // The page couldn't be published, so there is no address.
    if (!answer) return undefined;

    const page = typeof answer === 'object' ? answer.htmlUrl : undefined;
    return page?.includes('events/event')
      ? page
      : `${Environment.webHost}/club/${club}/event/${eventFixtureId}`;
  }
}
