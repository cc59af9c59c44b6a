import { inject, Injectable } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { markupNodes } from '@app/platform/data/markup';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { calcEvContactLabels, calcSportCode, isCancelled, startOf } from '@common/events';
import { hasScore, outcomeOf, scoreText } from '@common/scores';
import type { ContactLabel, TeamSiteData } from '@common/wire/contacts';
import type { EventFixture, EventType } from '@common/wire/events';
import type { ClubRecord } from '@common/wire/session';
import type { SitePage } from '@common/wire/website';
import type { PublishFile } from '../data/site-files.service';
import { loaded } from './loaded';
import { hasEventPages, SiteEventsService, WEEK } from './site-events.service';
import { SiteLanguageService } from './site-language.service';
import { eventPath } from './site-match.component';

/** An event in the file from which the site's script draws the months. All of it is text. */
export interface CalendarEntry {
  /** "2026-06-13", in the club's zone */
  day: string;
  /** "14:00"; empty while nobody knows it. */
  time: string;
  kind: 'fixture' | 'training' | 'social';
  at: '' | 'Home' | 'Away';
  team: string;
  /** Against whom, or what it is. */
  title: string;
  isCancelled?: true;
  /** "2 - 1" */
  score?: string;
  outcome?: string;
  /** Its page on the site, where it has one. */
  page?: string;
}

/** What a calendar shows. */
export interface CalendarEvents {
  entries: CalendarEntry[];
  /** What is still to come, for the list. */
  upcoming: { event: EventFixture; team: string }[];
}

export interface CalendarChoice {
  /** Empty for all teams that belong into the club's calendars. */
  teamIds: number[];
  types: EventType[];
  /** Also what was played. */
  withPast: boolean;
}

/** What the visitors' calendars show. */
@Injectable({ providedIn: 'root' })
export class SiteCalendarService {
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(SiteEventsService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(SiteLanguageService);
  private readonly texts = inject(GeneralUtilsService);

  /** The events of a page's calendar, from a quarter of a year back to most of a year ahead. */
  calendarData(
    { data }: Pick<SitePage, 'data'>,
    club: ClubRecord,
    from = Date.now() - 12 * WEEK,
    to = Date.now() + 40 * WEEK,
  ): Promise<CalendarEvents> {
    const types = typesOf({ fixtures: data.fixtures, training: data.training, social: data.socials });
    return this.find({ teamIds: data.teamIds ?? [], types, withPast: true }, club, from, to);
  }

  /** Those that are left of a day. */
  dayCal(from: number, club: ClubRecord): Promise<CalendarEvents> {
    const to = +this.dates.fromMillis(from).endOf('day');
    return this.find({ teamIds: [], types: [], withPast: true }, club, from, to);
  }

  /** The same for a team's own calendar. */
  async teamCalendar({ contactLabelId, sitesData }: ContactLabel, club: ClubRecord): Promise<CalendarEvents> {
    const { fixtures, results, training, social } = sitesData?.teamCalendar ?? {};
    const types = typesOf({ fixtures: fixtures || results, training, social });
    const teamIds = await this.events.teamIds(contactLabelId);
    const from = results ? Date.now() - 12 * WEEK : +this.dates.getLocal().startOf('day');
    return this.find({ teamIds, types, withPast: !!results }, club, from, Date.now() + 40 * WEEK);
  }

  private async find(
    { teamIds, types, withPast }: CalendarChoice,
    club: ClubRecord,
    from: number,
    to: number,
  ): Promise<CalendarEvents> {
    const labels = await loaded(this.labels.allContactLabels, 'The teams');
    const hidden = new Set(
      labels.flatMap(({ contactLabelId, sitesData }) =>
        sitesData?.excludeFromClubFixtures ? [contactLabelId] : [],
      ),
    );
    const all = types.length || !withPast ? await this.events.between(from, to, types, teamIds) : [];
    const shown = teamIds.length
      ? all
      : all.filter(({ contactLabelIds }) => !contactLabelIds.some((id) => hidden.has(id)));
    const today = +this.dates.getLocal().startOf('day');
    const named = shown.map((event) => {
      const teams = calcEvContactLabels(event, labels);
      const isForAll = !teams.length || this.texts.isForAll(event, labels);
      const team = isForAll
        ? this.language.word('Everyone')
        : this.texts.getTeamsSentence(teams, event.eventType) || this.language.word('Several teams');
      return { event, team, sportCodeId: calcSportCode(club, teams) };
    });
    return {
      entries: named.map(({ event, team, sportCodeId }) => this.entry(event, team, sportCodeId, club)),
      upcoming: named.filter(({ event }) => startOf(event) >= today),
    };
  }

  private entry(event: EventFixture, team: string, sportCodeId: number, club: ClubRecord): CalendarEntry {
    const { eventType, homeFixture, matchTime, opponent, title, homeScore, awayScore } = event;
    const isMatch = eventType === 'Fixture';
    const isOver = isMatch && hasScore(event) && !isCancelled(event);
    return {
      day: this.dates.toFormat(startOf(event), 'yyyy-MM-dd'),
      time: matchTime > 0 ? this.dates.toFormat(matchTime, 'HH:mm') : '',
      kind: eventType.toLowerCase() as CalendarEntry['kind'],
      at: isMatch && homeFixture !== 'Unknown' ? homeFixture : '',
      team: plain(team),
      title: isMatch ? opponent : plain(title),
      ...(isCancelled(event) && { isCancelled: true as const }),
      ...(isOver && {
        score: `${scoreText(homeScore)} - ${scoreText(awayScore)}`,
        outcome: outcomeOf(event, sportCodeId),
      }),
      ...(hasEventPages(club) && { page: eventPath(event.eventFixtureId) }),
    };
  }
}

/** What stands in the attribute by which the page's script finds its events: the club's folder, and the page. */
export const calendarName = (directory: string, url: string): string =>
  `${directory}/${url.replace('/', '')}-data`;

export const calendarFile = (name: string, entries: readonly CalendarEntry[]): PublishFile => ({
  outputFilename: `${name}.json`,
  content: JSON.stringify(entries),
  isPublic: false,
});

const plain = (text: string) => markupNodes(text).textContent ?? '';

function typesOf(
  chosen: Pick<NonNullable<TeamSiteData['teamCalendar']>, 'fixtures' | 'training' | 'social'>,
) {
  return [
    ...(chosen.fixtures ? (['Fixture'] as const) : []),
    ...(chosen.training ? (['Training'] as const) : []),
    ...(chosen.social ? (['Social'] as const) : []),
  ];
}
