import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { isDemoVenue } from '@app/events/data/demo-fixture';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { eventStart, isPublicEvent, isUpcoming } from '@common/events';
import { isInCurrentSeason } from '@common/members';
import { hasScore } from '@common/scores';
import { DAY_MS, HOUR_MS } from '@common/time';
import type { ContactLabel } from '@common/wire/contacts';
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
@Service()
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
    const events = await this.events.getClubEvents(start, end, types, contactLabelIds);
    if (!events) throw createLoadingError('The events');

    // Leave out the sample match that each new club gets.
    const isSampleMatch = (event: EventFixture) => isDemoVenue(event.locationAddress);
    const publicEvents = events.filter((event) => isPublicEvent(event) && !isSampleMatch(event));
    return this.eventUtils.eventSort(publicEvents);
  }

  /** The matches of the last twelve weeks and of the coming weeks. */
  async loadMatches(contactLabelIds: number[], weeksAhead = 5, now = Date.now()): Promise<Matches> {
    const start = now - 12 * WEEK_MS;
    const end = now + weeksAhead * WEEK_MS;
    const events = await this.loadPublicEvents(start, end, ['Fixture'], contactLabelIds);
    return splitMatches(events, now);
  }

  /**
   * Returns the ids of a team and of the teams below it. Each season has its own record of a team, so the ids of other
   * seasons are included.
   */
  async loadRelatedTeamIds(contactLabelId: number): Promise<number[]> {
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const teamsBelow = this.labels.findSubLabels(contactLabelId);
    if (teamsBelow.length) {
      const sectionAndTeamIds = [contactLabelId, ...teamsBelow.map((team) => team.contactLabelId)];
      const currentOnly = true;
      const matchingIds = sectionAndTeamIds.flatMap((id) =>
        this.labels.allSeasonMatchingContactLabelsIds(id, currentOnly),
      );
      return [...new Set([...matchingIds, contactLabelId])];
    }

    const otherSeasonId = otherSeasonIdOf(contactLabelId, labels);
    const hasOtherSeason = !!otherSeasonId && otherSeasonId !== contactLabelId;
    return hasOtherSeason ? [otherSeasonId, contactLabelId] : [contactLabelId];
  }
}

/** The id of the same team in the next season, or else in the previous one. */
function otherSeasonIdOf(contactLabelId: number, labels: readonly ContactLabel[]): number | undefined {
  const team = labels.find((label) => label.contactLabelId === contactLabelId);
  const isFormerTeam = !!team && !isInCurrentSeason(team);
  const nextSeasonId = isFormerTeam ? (team.newSeasonId ?? 0) : 0;
  if (nextSeasonId > 0) return nextSeasonId;

  const previousTeam =
    labels.find(({ newSeasonId }) => newSeasonId === contactLabelId) ??
    labels.find((label) => !isInCurrentSeason(label) && label.name === team?.name);
  return previousTeam?.contactLabelId;
}

/**
 * Splits matches into upcoming and past ones. A match stays in both lists for an hour after its start. A match without
 * a time is past once it has a score or its day is over.
 */
export function splitMatches(events: readonly EventFixture[], now: number): Matches {
  const fixtures = events.filter((event) => isFixture(event, now));
  const results = events.filter((event) => isResult(event, now));
  return { fixtures, results: results.reverse() };
}

function isFixture(event: EventFixture, now: number): boolean {
  const hasTime = event.matchTime > 0;
  const oneHourAgo = now - HOUR_MS;
  return hasTime ? event.matchTime >= oneHourAgo : !isResult(event, now);
}

function isResult(event: EventFixture, now: number): boolean {
  const hasBegun = eventStart(event) < now;
  if (!hasBegun) return false;

  // A match without a time begins at midnight, but may still be played later on that day.
  const hasTime = event.matchTime > 0;
  const isDayOver = !isUpcoming(event, now);
  return hasTime || hasScore(event) || isDayOver;
}

/** Whether the club's events have their own pages. */
export const hasEventPages = ({ sitesData }: Pick<ClubRecord, 'sitesData'>): boolean =>
  !!sitesData?.sitesContent?.publishedEvents;
