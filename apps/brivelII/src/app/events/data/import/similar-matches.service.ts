import { computed, inject, resource, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { DAY_MS } from '@common/time';
import type { EventFixture } from '@common/wire/events';
import { EventFixtureService } from '../event-fixture.service';
import { FixtureTableService } from './fixture-table.service';
import { type ImportRow } from './import-table';
import {
  areSidesSwapped,
  findMovedMatches,
  fixtureFromRow,
  groupByKeys,
  hasUnknownPlace,
  type ImportSettings,
  isSameMatch,
  matchKey,
  placeText,
  platformKey,
} from './imported-fixture';
import { MatchTemplateService } from './match-template.service';

/** The maximum distance between a match's old and new day. */
const MAX_MOVE_MS = 120 * DAY_MS;
/** The maximum number of matches that a question names. */
const MAX_QUESTION_LINES = 5;

/** The days and teams of the club's matches that have to be loaded. */
interface CalendarRange {
  from: number;
  to: number;
  /** The ids of the teams, separated by spaces. */
  teams: string;
}

/** A match of the table that isn't in the calendar yet, with its row. */
export interface MatchDraft {
  row: ImportRow;
  event: EventFixture;
}

/** Finds imported matches that seem to be in the calendar already, for example on another day. */
@Service({ autoProvided: false })
export class SimilarMatchesService {
  private readonly matchTemplate = inject(MatchTemplateService);
  private readonly table = inject(FixtureTableService);
  private readonly events = inject(EventFixtureService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly alerts = inject(AlertsService);

  private readonly drafts = computed(() => {
    const settings = this.matchTemplate.settings();
    return settings ? this.draftMatches(this.table.readyRows(), settings) : [];
  });
  /** All matches of the table, including those that are already saved. */
  readonly listedMatches = computed(() => [
    ...this.drafts().map(({ event }) => event),
    ...this.table.fixsData().flatMap(({ event }) => event ?? []),
  ]);
  /** The club's matches around the days of the table. */
  private readonly clubMatches = resource({
    params: shallowEqualComputed(() => {
      const events = this.drafts().map(({ event }) => event);
      return events.length && !events.every(platformKey) ? calendarRangeFor(events) : undefined;
    }),
    loader: ({ params }) => this.loadClubMatches(params),
  });
  /**
   * For each row, a match in the calendar that may be the same one, but on another day, at another time or place, or
   * with home and away swapped.
   */
  private readonly similarMatchesByRow = computed(() => {
    const drafts = this.drafts();
    const clubMatches = this.clubMatches.hasValue() ? this.clubMatches.value() : [];
    const similarMatches = findMovedMatches(this.listedMatches(), clubMatches, this.table.readingSettings());
    return new Map(drafts.map(({ row, event }) => [row.key, similarMatches.get(event)]));
  });
  readonly similarMatchCount = computed(
    () => [...this.similarMatchesByRow().values()].filter((similarMatch) => !!similarMatch).length,
  );

  draftMatches(rows: readonly ImportRow[], settings: ImportSettings): MatchDraft[] {
    return rows.flatMap((row) => {
      const event = fixtureFromRow(row, this.table.columns(), settings);
      return event ? { row, event } : [];
    });
  }

  /** The club's matches on these days. Undefined if they can't be loaded. */
  async loadClubMatches({ from, to, teams }: CalendarRange): Promise<EventFixture[] | undefined> {
    const teamIds = teams.split(' ').filter(Boolean).map(Number);
    const matches = await this.events.getClubEvents(from, to, ['Fixture'], teamIds);
    return matches || undefined;
  }

  findSimilarMatch({ key, event }: ImportRow): EventFixture | undefined {
    return event ? undefined : this.similarMatchesByRow().get(key);
  }

  /**
   * Describes when a match takes place. If the other match is at another venue, or home and away are swapped, the text
   * also says where.
   */
  describeMatch(event: EventFixture, otherEvent?: EventFixture): string {
    const details = [this.dates.toFormat(event.startDate, 'ccc d LLL')];
    if (event.matchTime > 0) {
      details.push(this.dates.toFormat(event.matchTime, 'HH:mm'));
    }
    if (!otherEvent) return details.join(', ');

    if (areSidesSwapped(event, otherEvent)) {
      details.push(this.language.text(`event.${event.homeFixture}`));
    }
    const isInCalendar = event.eventFixtureId > 0;
    const [storedMatch, importedMatch] = isInCalendar ? [event, otherEvent] : [otherEvent, event];
    if (hasUnknownPlace(storedMatch, importedMatch)) {
      details.push(placeText(event));
    }
    return details.filter(Boolean).join(', ');
  }

  /**
   * Asks what to do with matches that seem to be in the calendar already: keep these, move them, or create new ones.
   * Returns undefined if the person cancels.
   */
  async askAboutSimilarMatches(
    events: readonly EventFixture[],
    clubMatches: readonly EventFixture[],
  ): Promise<Record<'moved' | 'kept', ReadonlyMap<EventFixture, EventFixture>> | undefined> {
    const similarMatches = this.findSimilarMatches(events, clubMatches);
    const none = new Map<EventFixture, EventFixture>();
    if (!similarMatches.size) return { moved: none, kept: none };

    // Only offer to create matches on another day, because there is already one on the same day.
    const dayOf = ({ startDate }: EventFixture) => this.dates.toFormat(startDate, 'ccc d LLL');
    const isOnOtherDay = [...similarMatches].some(
      ([event, similarMatch]) => dayOf(event) !== dayOf(similarMatch),
    );
    const choice = await this.alerts.ask(
      'fixtures.twins.title',
      this.describeSimilarMatches(similarMatches),
      {
        keep: 'fixtures.twins.keep',
        move: 'fixtures.twins.move',
        add: isOnOtherDay ? 'fixtures.twins.add' : undefined,
      },
    );
    if (!choice) return undefined;
    return {
      moved: choice === 'move' ? similarMatches : none,
      kept: choice === 'keep' ? similarMatches : none,
    };
  }

  /** Returns the matches that seem to be in the calendar already, each with the one in the calendar. */
  private findSimilarMatches(
    events: readonly EventFixture[],
    clubMatches: readonly EventFixture[],
  ): ReadonlyMap<EventFixture, EventFixture> {
    const reading = this.table.readingSettings();
    const eventsByKey = groupByKeys(events, (event) => [matchKey(event, reading)]);
    const isIncluded = (match: EventFixture) =>
      eventsByKey.get(matchKey(match, reading))?.some((event) => isSameMatch(event, match));
    // Compare all rows of the table, even if only one of them is saved.
    const otherMatches = this.listedMatches().filter((match) => !isIncluded(match));
    const similarMatches = findMovedMatches([...events, ...otherMatches], clubMatches, reading);
    return new Map([...similarMatches].filter(([event]) => events.includes(event)));
  }

  private describeSimilarMatches(similarMatches: ReadonlyMap<EventFixture, EventFixture>): string {
    const changes = [...similarMatches].map(([event, similarMatch]) => {
      const before = this.describeMatch(similarMatch, event);
      const after = this.describeMatch(event, similarMatch);
      return `${event.opponent}: ${before} → ${after}`;
    });
    const lines = [
      this.language.text('fixtures.twins.text', { count: similarMatches.size }),
      ...changes.slice(0, MAX_QUESTION_LINES),
    ];
    if (changes.length > MAX_QUESTION_LINES) {
      lines.push('…');
    }
    return lines.join('\n');
  }
}

/**
 * Returns the days and teams in whose calendar the imported matches may already be. The range is wider than the
 * imported list, because matches may have been moved.
 */
export function calendarRangeFor(events: readonly EventFixture[]): CalendarRange {
  const days = events.map(({ startDate }) => startDate);
  const teamIds = new Set(events.flatMap(({ contactLabelIds }) => contactLabelIds));
  return {
    from: Math.min(...days) - MAX_MOVE_MS,
    to: Math.max(...days) + MAX_MOVE_MS + DAY_MS,
    teams: [...teamIds].join(' '),
  };
}
