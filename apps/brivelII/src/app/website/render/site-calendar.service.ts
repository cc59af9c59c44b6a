import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { sanitiseToNodes } from '@app/platform/data/markup';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { calcEvContactLabels, eventStart, isCancelled, isForGroupsOnly } from '@common/events';
import { isLive } from '@common/members';
import { hasScore, scoreText } from '@common/scores';
import type { ContactLabel, TeamSiteData } from '@common/wire/contacts';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { PublishFile, SitePage } from '@common/wire/website';
import { waitForData } from './loaded';
import { hasEventPages, SiteEventsService, WEEK_MS } from './site-events.service';
import { SiteLanguageService } from './site-language.service';
import { eventPagePath } from './site-match.component';
import { finalOutcomeOf } from './site-outcome';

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

const WEEKS_BACK = 12;
const WEEKS_AHEAD = 40;

type TeamCalendarSettings = NonNullable<TeamSiteData['teamCalendar']>;

export interface CalendarFilter {
  /** An empty list means all teams. */
  teamIds: number[];
  types: EventType[];
  /** Returns false for events to leave out. */
  isShown?: (event: EventFixture) => boolean;
}

/** Loads the events for the calendars on the website. */
@Service()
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
    from = Date.now() - WEEKS_BACK * WEEK_MS,
    to = Date.now() + WEEKS_AHEAD * WEEK_MS,
  ): Promise<CalendarEvents> {
    const { fixtures, training, socials: social, teamIds = [] } = data;
    const types = selectedEventTypes({ fixtures, training, social });
    return this.loadEvents({ teamIds, types }, club, from, to);
  }

  /** The events from the given time until the end of that day. */
  dayCal(from: number, club: ClubRecord): Promise<CalendarEvents> {
    const endOfDay = +this.dates.fromMillis(from).endOf('day');
    const allEvents: CalendarFilter = { teamIds: [], types: ['Fixture', 'Training', 'Social'] };
    return this.loadEvents(allEvents, club, from, endOfDay);
  }

  /** The events of a team's own calendar. */
  async teamCalendar({ contactLabelId, sitesData }: ContactLabel, club: ClubRecord): Promise<CalendarEvents> {
    const settings = sitesData?.teamCalendar ?? {};
    const showsMatches = settings.fixtures || settings.results;
    const types = selectedEventTypes({ ...settings, fixtures: showsMatches });
    const teamIds = await this.events.loadRelatedTeamIds(contactLabelId);
    const now = Date.now();
    const startOfToday = +this.dates.getLocal().startOf('day');
    const isShown = (event: EventFixture) => isInTeamCalendar(event, settings, now, startOfToday);
    const from = now - WEEKS_BACK * WEEK_MS;
    const to = now + WEEKS_AHEAD * WEEK_MS;
    return this.loadEvents({ teamIds, types, isShown }, club, from, to);
  }

  private async loadEvents(
    filter: CalendarFilter,
    club: ClubRecord,
    from: number,
    to: number,
  ): Promise<CalendarEvents> {
    const labels = await waitForData(this.labels.allContactLabels, 'The teams');
    const events = await this.loadFilteredEvents(filter, labels, from, to);
    const startOfToday = +this.dates.getLocal().startOf('day');
    const eventsWithTeams = events.map((event) => ({ event, team: this.teamNames(event, labels) }));
    return {
      entries: eventsWithTeams.map(({ event, team }) => this.toCalendarEntry(event, team, club)),
      upcoming: eventsWithTeams.filter(({ event }) => eventStart(event) >= startOfToday),
      months: [this.dates.toFormat(from, 'yyyy-MM'), this.dates.toFormat(to, 'yyyy-MM')],
    };
  }

  private async loadFilteredEvents(
    { teamIds, types, isShown = () => true }: CalendarFilter,
    labels: readonly ContactLabel[],
    from: number,
    to: number,
  ): Promise<EventFixture[]> {
    const isForAllTeams = !teamIds.length;
    const wantedTeamIds = findCalendarTeamIds(teamIds, labels);
    const hiddenTeams = labels.filter(({ sitesData }) => sitesData?.excludeFromClubFixtures);
    const hiddenTeamIds = new Set(hiddenTeams.map(({ contactLabelId }) => contactLabelId));

    // If no type or no team is left, don't send a request, because the server would return all events.
    const canHaveEvents = types.length > 0 && (isForAllTeams || wantedTeamIds.size > 0);
    if (!canHaveEvents) return [];

    const events = await this.events.loadPublicEvents(from, to, types, [...wantedTeamIds]);
    const isForShownTeam = ({ contactLabelIds }: EventFixture) =>
      isForAllTeams
        ? !contactLabelIds.some((id) => hiddenTeamIds.has(id))
        : contactLabelIds.some((id) => wantedTeamIds.has(id));
    return events.filter(
      (event) => isShown(event) && !isForGroupsOnly(event, labels) && isForShownTeam(event),
    );
  }

  /** The names of the teams that an event is for, such as "Under 12 Otters", or "Everyone". */
  private teamNames(event: EventFixture, labels: readonly ContactLabel[]): string {
    const teams = calcEvContactLabels(event, labels);
    const isForEveryone = !teams.length || this.generalUtils.isForWholeClub(event, labels);
    if (isForEveryone) return this.siteLanguage.translate('Everyone');

    const names = this.generalUtils.getTeamsSentence(teams, event.eventType);
    return names || this.siteLanguage.translate('Several teams');
  }

  private toCalendarEntry(event: EventFixture, team: string, club: ClubRecord): CalendarEntry {
    const { eventType, homeFixture, matchTime, opponent, title } = event;
    const isMatch = eventType === 'Fixture';
    const entry: CalendarEntry = {
      day: this.dates.toFormat(eventStart(event), 'yyyy-MM-dd'),
      time: matchTime > 0 ? this.dates.toFormat(matchTime, 'HH:mm') : '',
      kind: eventType.toLowerCase() as CalendarEntry['kind'],
      at: isMatch && homeFixture !== 'Unknown' ? homeFixture : '',
      team: toPlainText(team),
      title: isMatch && opponent ? opponent : toPlainText(title),
    };
    if (isMatch && !opponent) {
      entry.isOpen = true;
    }
    if (isCancelled(event)) {
      entry.isCancelled = true;
    } else if (isMatch && hasScore(event)) {
      entry.score = `${scoreText(event.homeScore)} - ${scoreText(event.awayScore)}`;
      entry.outcome = finalOutcomeOf(event);
    }
    if (hasEventPages(club)) {
      entry.page = eventPagePath(event.eventFixtureId);
    }
    return entry;
  }
}

type LabelWithParent = Pick<ContactLabel, 'contactLabelId' | 'parentContactLabelId' | 'deletedDate'>;

/**
 * Returns the ids of all teams whose events a calendar shows: the given teams, the teams below them, and the sections
 * above them.
 */
export function findCalendarTeamIds(
  teamIds: readonly number[],
  labels: readonly LabelWithParent[],
): Set<number> {
  const existingLabels = new Map(labels.filter(isLive).map((label) => [label.contactLabelId, label]));
  const foundIds = new Set(teamIds.filter((id) => existingLabels.has(id)));
  // The loop also visits the ids that are added while it runs, so it finds all levels.
  for (const id of foundIds) {
    const labelsBelow = [...existingLabels.values()].filter((label) => label.parentContactLabelId === id);
    for (const { contactLabelId } of labelsBelow) {
      foundIds.add(contactLabelId);
    }
  }

  const parentOf = (label: LabelWithParent | undefined) =>
    existingLabels.get(label?.parentContactLabelId ?? 0);
  for (const id of teamIds) {
    let parent = parentOf(existingLabels.get(id));
    while (parent && !foundIds.has(parent.contactLabelId)) {
      foundIds.add(parent.contactLabelId);
      parent = parentOf(parent);
    }
  }
  return foundIds;
}

/** Whether a calendar shows the event. For matches, a team can choose to show only future or only past ones. */
export function isInTeamCalendar(
  event: EventFixture,
  { fixtures: showsFutureMatches, results: showsPastMatches }: TeamCalendarSettings,
  now: number,
  startOfToday: number,
): boolean {
  const isMatch = event.eventType === 'Fixture';
  if (!isMatch) return true;

  const start = eventStart(event);
  const isFuture = start >= startOfToday;
  const isPast = start < now;
  return (!!showsFutureMatches && isFuture) || (!!showsPastMatches && isPast);
}

/** The name of the file with the events of a page's calendar. The page's script loads this file. */
export const calendarFileName = (directory: string, url: string): string =>
  `${directory}/${url.replace('/', '')}-data`;

export const createCalendarFile = (name: string, entries: readonly CalendarEntry[]): PublishFile => ({
  outputFilename: `${name}.json`,
  content: JSON.stringify(entries),
  isPublic: false,
});

const toPlainText = (text: string) => sanitiseToNodes(text).textContent ?? '';

function selectedEventTypes(
  settings: Pick<TeamCalendarSettings, 'fixtures' | 'training' | 'social'>,
): EventType[] {
  const types: EventType[] = [];
  if (settings.fixtures) {
    types.push('Fixture');
  }
  if (settings.training) {
    types.push('Training');
  }
  if (settings.social) {
    types.push('Social');
  }
  return types;
}
