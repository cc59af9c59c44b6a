import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { isDemoVenue } from '@app/events/data/demo-fixture';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { eventStart, isPublicEvent, isUpcoming } from '@common/events';
import { isInCurrentSeason } from '@common/members';
import { hasScore } from '@common/scores';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import { createLoadingError, waitForData } from './loaded';

export const WEEK_MS = 7 * DAY_MS;

export interface Matches {
  /** Upcoming matches, with the next one first. */
  fixtures: EventFixture[];
  /** Past matches, with the latest first. */
  results: EventFixture[];
}

/** Finds the club's public events. */
@Injectable({ providedIn: 'root' })
export class SiteEventsService {
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  /** Loads the public events of these teams, or of all teams if the list is empty. Throws if they can't be loaded. */
  async loadPublicEvents(
    start: number,
    end: number,
    types: EventType[],
    contactLabelIds: number[],
  ): Promise<EventFixture[]> {
    const found = await this.events.getClubEvents(start, end, types, contactLabelIds);
    if (!found) throw createLoadingError('The events');
    // Leave out the sample match that each new club gets.
    const isReal = ({ locationAddress }: EventFixture) => !isDemoVenue(locationAddress);
    return this.eventUtils.eventSort(found.filter((event) => isPublicEvent(event) && isReal(event)));
  }

  /** The matches of the last twelve weeks and of the coming weeks. */
  async loadMatches(contactLabelIds: number[], weeksAhead = 5, now = Date.now()): Promise<Matches> {
    const [start, end] = [now - 12 * WEEK_MS, now + weeksAhead * WEEK_MS];
    return splitMatches(await this.loadPublicEvents(start, end, ['Fixture'], contactLabelIds), now);
  }

  /**
   * Returns the ids of a team and the teams below it. Each season has its own record of a team, and all of them are
   * included.
   */
  async loadRelatedTeamIds(contactLabelId: number): Promise<number[]> {
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const below = this.labels.findSubLabels(contactLabelId).map((label) => label.contactLabelId);
    if (below.length) {
      const all = below.flatMap((id) => this.labels.allSeasonMatchingContactLabelsIds(id, true));
      const own = this.labels.allSeasonMatchingContactLabelsIds(contactLabelId, true);
      return [...new Set([...all, ...own, contactLabelId])];
    }

    const team = labels.find((label) => label.contactLabelId === contactLabelId);
    const next = team && !isInCurrentSeason(team) ? (team.newSeasonId ?? 0) : 0;
    const before =
      labels.find(({ newSeasonId }) => newSeasonId === contactLabelId) ??
      labels.find((label) => !isInCurrentSeason(label) && label.name === team?.name);
    const other = next > 0 ? next : before?.contactLabelId;
    return other && other !== contactLabelId ? [other, contactLabelId] : [contactLabelId];
  }
}

/**
 * Splits matches into upcoming and past ones. A match stays in both lists for an hour after its start. A match without
 * a time is past once it has a score or its day is over.
 */
export function splitMatches(events: readonly EventFixture[], now: number): Matches {
  const isTimed = ({ matchTime }: EventFixture) => matchTime > 0;
  const isOver = (event: EventFixture) =>
    eventStart(event) < now && (isTimed(event) || hasScore(event) || !isUpcoming(event, now));
  const isNext = (event: EventFixture) =>
    isTimed(event) ? event.matchTime >= now - HOUR_MS : !isOver(event);
  return { fixtures: events.filter(isNext), results: events.filter(isOver).reverse() };
}

/** Whether the club's events have their own pages. */
export const hasEventPages = ({ sitesData }: Pick<ClubRecord, 'sitesData'>): boolean =>
  !!sitesData?.sitesContent?.publishedEvents;
