import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { sanitiseToNodes } from '@app/platform/data/markup';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { calcEvContactLabels, eventStart, isCancelled, isForGroupsOnly } from '@common/events';
import { isLive } from '@common/members';
import { hasScore, outcomeOf, scoreText } from '@common/scores';
import type { ContactLabel, TeamSiteData } from '@common/wire/contacts';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PublishFile, SitePage } from '@common/wire/website';
import { waitForData } from './loaded';
import { hasEventPages, SiteEventsService, WEEK_MS } from './site-events.service';
import { SiteLanguageService } from './site-language.service';
import { eventPagePath } from './site-match.component';

/** An event in the file for the month view. All texts are plain text. */
export interface CalendarEntry {
  /** For example "2026-06-13", in the club's time zone */
  day: string;
  /** For example "14:00", or empty if it isn't known. */
  time: string;
  kind: 'fixture' | 'training' | 'social';
  at: '' | 'Home' | 'Away';
  team: string;
  /** The opponent, or the title of the event. */
  title: string;
  /** True if the opponent isn't known yet. */
  isOpen?: true;
  isCancelled?: true;
  /** For example "2 - 1" */
  score?: string;
  outcome?: string;
  /** The address of the event's page. Undefined if the club doesn't publish events. */
  page?: string;
}

/** The events of a calendar. */
export interface CalendarEvents {
  entries: CalendarEntry[];
  /** The events from today on, for the list beside the month view. */
  upcoming: { event: EventFixture; team: string }[];
  /** The first and the last month that visitors can open, such as "2026-06". */
  months: [string, string];
}

export interface CalendarFilter {
  /** An empty list means all teams. */
  teamIds: number[];
  types: EventType[];
  /** Returns false for events to leave out. */
  isShown?: (event: EventFixture) => boolean;
}

/** Loads the events for the calendars on the website. */
@Injectable({ providedIn: 'root' })
export class SiteCalendarService {
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly siteLanguage = inject(SiteLanguageService);
  private readonly generalUtils = inject(GeneralUtilsService);

  /** The events of a calendar page. By default, it covers the last 12 weeks and the next 40. */
  calendarData(
    { data }: Pick<SitePage, 'data'>,
    club: ClubRecord,
    from = Date.now() - 12 * WEEK_MS,
    to = Date.now() + 40 * WEEK_MS,
  ): Promise<CalendarEvents> {
    const types = selectedEventTypes({
      fixtures: data.fixtures,
      training: data.training,
      social: data.socials,
    });
    return this.loadEvents({ teamIds: data.teamIds ?? [], types }, club, from, to);
  }

  /** The events from the given time until the end of that day. */
  dayCal(from: number, club: ClubRecord): Promise<CalendarEvents> {
    const to = +this.dates.fromMillis(from).endOf('day');
    return this.loadEvents({ teamIds: [], types: ['Fixture', 'Training', 'Social'] }, club, from, to);
  }

  /** The events of a team's own calendar. */
  async teamCalendar({ contactLabelId, sitesData }: ContactLabel, club: ClubRecord): Promise<CalendarEvents> {
    const chosen = sitesData?.teamCalendar ?? {};
    const types = selectedEventTypes({ ...chosen, fixtures: chosen.fixtures || chosen.results });
    const teamIds = await this.events.loadRelatedTeamIds(contactLabelId);
    const [now, today] = [Date.now(), +this.dates.getLocal().startOf('day')];
    const shows = (event: EventFixture) => isInTeamCalendar(event, chosen, now, today);
    return this.loadEvents({ teamIds, types, isShown: shows }, club, now - 12 * WEEK_MS, now + 40 * WEEK_MS);
  }

  private async loadEvents(
    { teamIds, types, isShown = () => true }: CalendarFilter,
    club: ClubRecord,
    from: number,
    to: number,
  ): Promise<CalendarEvents> {
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const hidden = new Set(
      labels.flatMap(({ contactLabelId, sitesData }) =>
        sitesData?.excludeFromClubFixtures ? [contactLabelId] : [],
      ),
    );
    const asked = findCalendarTeamIds(teamIds, labels);
    // If no type or no team is left, don't send a request, because the server would return all events.
    const isAny = types.length > 0 && (!teamIds.length || asked.size > 0);
    const found = isAny ? await this.events.loadPublicEvents(from, to, types, [...asked]) : [];
    const shown = found.filter(
      (event) =>
        isShown(event) &&
        !isForGroupsOnly(event, labels) &&
        (teamIds.length
          ? event.contactLabelIds.some((id) => asked.has(id))
          : !event.contactLabelIds.some((id) => hidden.has(id))),
    );
    const today = +this.dates.getLocal().startOf('day');
    const named = shown.map((event) => {
      const teams = calcEvContactLabels(event, labels);
      const isForAll = !teams.length || this.generalUtils.isForWholeClub(event, labels);
      const team = isForAll
        ? this.siteLanguage.translate('Everyone')
        : this.generalUtils.getTeamsSentence(teams, event.eventType) ||
          this.siteLanguage.translate('Several teams');
      return { event, team };
    });
    return {
      entries: named.map(({ event, team }) => this.toCalendarEntry(event, team, club)),
      upcoming: named.filter(({ event }) => eventStart(event) >= today),
      months: [this.dates.toFormat(from, 'yyyy-MM'), this.dates.toFormat(to, 'yyyy-MM')],
    };
  }

  private toCalendarEntry(event: EventFixture, team: string, club: ClubRecord): CalendarEntry {
    const { eventType, homeFixture, matchTime, opponent, title, homeScore, awayScore } = event;
    const isMatch = eventType === 'Fixture';
    const isOver = isMatch && hasScore(event) && !isCancelled(event);
    return {
      day: this.dates.toFormat(eventStart(event), 'yyyy-MM-dd'),
      time: matchTime > 0 ? this.dates.toFormat(matchTime, 'HH:mm') : '',
      kind: eventType.toLowerCase() as CalendarEntry['kind'],
      at: isMatch && homeFixture !== 'Unknown' ? homeFixture : '',
      team: toPlainText(team),
      title: isMatch && opponent ? opponent : toPlainText(title),
      ...(isMatch && !opponent && { isOpen: true as const }),
      ...(isCancelled(event) && { isCancelled: true as const }),
      ...(isOver && {
        score: `${scoreText(homeScore)} - ${scoreText(awayScore)}`,
        outcome: outcomeOf(event),
      }),
      ...(hasEventPages(club) && { page: eventPagePath(event.eventFixtureId) }),
    };
  }
}

/**
 * Returns the ids of all teams whose events a calendar shows: the given teams, the teams below them, and the sections
 * above them.
 */
export function findCalendarTeamIds(
  teamIds: readonly number[],
  labels: readonly Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId' | 'deletedDate'>[],
): Set<number> {
  const live = new Map(labels.filter(isLive).map((label) => [label.contactLabelId, label]));
  const found = new Set(teamIds.filter((id) => live.has(id)));
  // The loop also visits the ids that are added while it runs, so it finds all levels.
  for (const id of found) {
    for (const label of live.values()) {
      if (label.parentContactLabelId === id) {
        found.add(label.contactLabelId);
      }
    }
  }
  for (const id of teamIds) {
    let above = live.get(live.get(id)?.parentContactLabelId ?? 0);
    while (above && !found.has(above.contactLabelId)) {
      found.add(above.contactLabelId);
      above = live.get(above.parentContactLabelId);
    }
  }
  return found;
}

/** Whether a calendar shows the event. For matches, a team can choose to show only future or only past ones. */
export function isInTeamCalendar(
  event: EventFixture,
  { fixtures, results }: NonNullable<TeamSiteData['teamCalendar']>,
  now: number,
  today: number,
): boolean {
  const start = eventStart(event);
  return event.eventType !== 'Fixture' || (!!fixtures && start >= today) || (!!results && start < now);
}

/** The name of the page's calendar file, which its script uses to load the events. */
export const calendarFileName = (directory: string, url: string): string =>
  `${directory}/${url.replace('/', '')}-data`;

export const createCalendarFile = (name: string, entries: readonly CalendarEntry[]): PublishFile => ({
  outputFilename: `${name}.json`,
  content: JSON.stringify(entries),
  isPublic: false,
});

const toPlainText = (text: string) => sanitiseToNodes(text).textContent ?? '';

function selectedEventTypes(
  chosen: Pick<NonNullable<TeamSiteData['teamCalendar']>, 'fixtures' | 'training' | 'social'>,
) {
  return [
    ...(chosen.fixtures ? (['Fixture'] as const) : []),
    ...(chosen.training ? (['Training'] as const) : []),
    ...(chosen.social ? (['Social'] as const) : []),
  ];
}
