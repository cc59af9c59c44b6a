import { inject, Service } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { Environment } from '@common/environment';
import { isCancelled } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { withTimeout } from '@common/wait';
import type { EventFixture } from '@common/wire/events';
import type { VimblyPost } from '@common/wire/vimbly';
import { map, type Observable, of } from 'rxjs';
import { sectionOf } from './sections';

/** How long to wait for a match that isn't on the device. */
const MATCH_TIMEOUT_MS = 5000;

/** Finds the match in the calendar that a post is about. */
@Service()
export class PostMatchService {
  private readonly events = inject(EventFixtureService);

  /** The match that a post is about. Saved posts only contain its id, so it is looked up in the calendar. */
  async getMatch(post: Pick<VimblyPost, 'sections'>): Promise<EventFixture | undefined> {
    const { eventFixture, eventFixtureId = -1 } = sectionOf(post, 'EventInfo')?.data ?? {};
    return eventFixture ?? this.findMatch(eventFixtureId);
  }

  async findMatch(eventFixtureId: number): Promise<EventFixture | undefined> {
    if (eventFixtureId < 1) return undefined;
    const loading = firstDefinedValue(this.events.getEvent(eventFixtureId));
    const match = await withTimeout(loading, MATCH_TIMEOUT_MS);
    return match || undefined;
  }

  /** Emits whether the match is cancelled, so that posts don't invite people to a cancelled match. */
  watchIsCancelled(eventFixtureId = -1): Observable<boolean> {
    if (eventFixtureId < 1) return of(false);
    return this.events.getEvent(eventFixtureId).pipe(map((match) => !!match && isCancelled(match)));
  }

  /** Publishes the match's page and returns its address. Returns undefined while the match is still a draft. */
  async publishMatchPage(match: EventFixture, club: string): Promise<string | undefined> {
    const { eventFixtureId, publishOptions, startDate } = match;
    const isDraft = publishOptions?.draftEvent && startDate > Date.now();
    if (eventFixtureId < 1 || isDraft) return undefined;

    const answer = await this.events.publishFixture(eventFixtureId, { ...match, publishAttempted: 1 });
    const isPublished = !!answer;
    if (!isPublished) return undefined;

    const pageUrl = typeof answer === 'object' ? answer.htmlUrl : undefined;
    if (pageUrl?.includes('events/event')) return pageUrl;
    return `${Environment.webHost}/club/${club}/event/${eventFixtureId}`;
  }
}
