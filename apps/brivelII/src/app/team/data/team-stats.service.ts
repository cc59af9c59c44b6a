import { computed, inject, Injectable, linkedSignal, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { resultOf } from '@app/events/data/match-result';
import { PlayCricketService, type Scorecards } from '@app/events/data/play-cricket.service';
import { ClubService } from '@app/session/data/club.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { calcSportCode, isSelected } from '@common/events';
import { isWaiting } from '@common/members';
import { isDeepEqual } from '@common/merge-changes';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { SeasonPeriodService } from './season-period.service';
import {
  columnKeys,
  type CompType,
  countResults,
  cricketCells,
  filterMatches,
  hasCompetitionMatches,
  hiddenColumns,
  incompleteScorecardCounts,
  isCricket,
  type MemberRow,
  memberRows,
  type StatType,
  type VisibleMatches,
} from './season-stats';
import { rolesInTeam } from './team-people';

interface MemberTable {
  columns: string[];
  rows: MemberRow[];
  /** Whether there are figures from scorecards. Only for cricket. */
  isScored?: boolean;
  scorecards?: Scorecards;
}

const hasNonZeroFigure = (figures: object) => Object.values(figures).some(Boolean);

/**
 * The matches for which the signed-in person may see the answers and the selected team. Managers see everything, and
 * other people what the match shows to its players.
 */
function findVisibleMatches(
  matches: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  managed: ReadonlySet<number>,
): VisibleMatches {
  const shows = (isShown: (match: EventFixture) => boolean) =>
    matches.filter((match) => managed.has(match.eventFixtureId) || isShown(match));
  // People who aren't invited get the answers without names. Such answers have negative ids.
  const isNamed = ({ eventFixtureId }: EventFixture) =>
    !invited.get(eventFixtureId)?.some(({ userAccountId }) => userAccountId < 0);
  return {
    answers: shows((match) => match.publishOptions?.availabilityVisible !== false && isNamed(match)),
    teams: shows(({ publishOptions }) => !!publishOptions?.teamsheetVisible),
  };
}

/** The matches of a team in a season, and what its members did in them. Each screen provides its own instance. */
@Injectable()
export class TeamStatsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly leagues = inject(PlayCricketService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly season = inject(SeasonPeriodService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  /** The shown team. A new record of the same team isn't a change, so it doesn't load everything again. */
  readonly team = signal<ContactLabel | undefined>(undefined, {
    equal: (one, other) => one?.contactLabelId === other?.contactLabelId,
  });
  /**
   * The filter by competitions. It is reset for each team and season, because a season without competitions hides the
   * filter.
   */
  readonly compType = linkedSignal<unknown, CompType>({
    source: () => [this.team(), this.season.period()],
    computation: () => 'all',
  });
  readonly statType = signal<StatType>('batting');
  /** Whether to load the figures of the members, too. */
  readonly playerDetail = signal(false);

  readonly sportCodeId = computed(() => {
    const team = this.team();
    return calcSportCode(this.clubs.getCurrentClub(), team && [team]);
  });

  /** The team's matches in the season. */
  private readonly matchesResource = resource({
    params: shallowEqualComputed(() => {
      const [team, period] = [this.team(), this.season.period()];
      return team && period ? { team: team.contactLabelId, ...period } : undefined;
    }),
    loader: ({ params: { team, start, end } }) =>
      this.events.getClubEvents(start, end, ['Fixture'], this.labels.allSeasonMatchingContactLabelsIds(team)),
  });
  /** The matches, or false if the server has refused. */
  private readonly loadedMatches = computed(() =>
    this.matchesResource.hasValue() ? this.matchesResource.value() : undefined,
  );
  readonly hasFailed = computed(() => this.loadedMatches() === false);
  private readonly currentEvents = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  /** The current results of the loaded matches, because a manager may have entered one since then. */
  private readonly currentResults = computed(
    () =>
      (this.loadedMatches() || []).map(({ eventFixtureId }) => {
        const event = this.currentEvents()?.get(eventFixtureId);
        return (
          event && { ...resultOf(event), cancelledDate: event.cancelledDate, deletedDate: event.deletedDate }
        );
      }),
    { equal: isDeepEqual },
  );
  readonly clubEvents = computed(() => {
    const events = this.loadedMatches();
    return events ? events.map((event, at) => ({ ...event, ...this.currentResults()[at] })) : undefined;
  });
  readonly showFilter = computed(() => hasCompetitionMatches(this.clubEvents() ?? []));
  private readonly matches = computed(() => {
    const events = this.clubEvents();
    return events && filterMatches(events, this.compType());
  });
  readonly performance = computed(() => {
    const matches = this.matches();
    return matches && countResults(matches);
  });

  private readonly memberTableResource = resource({
    params: shallowEqualComputed(() => {
      const [team, matches] = [this.team(), this.matches()];
      if (!team || !matches || !this.playerDetail()) return undefined;

      const [sportCodeId, statType] = [this.sportCodeId(), this.statType()];
      const managed = matches.filter((match) => this.eventRights.canManage(match));
      const ids = managed.map(({ eventFixtureId }) => eventFixtureId);
      return { team, matches, sportCodeId, statType, managed: ids };
    }),
    loader: async ({ params: { team, matches, sportCodeId, statType, managed } }): Promise<MemberTable> => {
      const ids = matches.map(({ eventFixtureId }) => eventFixtureId);
      const none = new Map<number, EventUser[]>();
      const invited = ids.length ? await this.events.getEventFixturesUsers(ids) : none;
      const members = await this.loadPlayers(team, [...invited.values()].flat());
      const told = findVisibleMatches(matches, invited, new Set(managed));
      const rows = memberRows(members, matches, invited, sportCodeId, told);
      const columns = columnKeys(sportCodeId, statType);
      const hidden = matches.length ? hiddenColumns(told) : [];
      const isShown = (_: unknown, at: number) => !hidden.includes(columns[at] ?? '');
      const table = (all: MemberRow[]) => ({
        columns: columns.filter(isShown),
        rows: all.map((row) => ({ ...row, cells: row.cells.filter(isShown) })),
      });
      if (!isCricket(sportCodeId)) return table(rows);

      const club = this.clubs.getCurrentClub();
      const scorecards = await this.leagues.loadScorecards(matches, club);
      void scorecards.remainingLoad?.then((hasMore) => hasMore && this.memberTableResource.reload());
      const scored = await this.leagues.totalPlayerStatsWithOrginal(matches, members, club, scorecards);
      // Without scorecards, there are no cricket figures to show.
      const isScored = scored.some(({ stats }) => Object.values(stats).some(hasNonZeroFigure));
      if (!isScored) return { ...table(rows), columns: columns.slice(0, 2).filter(isShown), scorecards };

      const withFigures = rows.map((row, at) => {
        const stats = scored[at]?.stats;
        return { ...row, cells: [...row.cells, ...(stats ? cricketCells(stats, statType) : [])] };
      });
      return { ...table(withFigures), isScored, scorecards };
    },
  });
  private readonly memberTable = computed(() =>
    this.memberTableResource.hasValue() ? this.memberTableResource.value() : undefined,
  );
  readonly isScored = computed(() => !!this.memberTable()?.isScored);
  readonly missingScorecards = computed(() => incompleteScorecardCounts(this.memberTable()?.scorecards));
  /** The keys of the table's headings. */
  readonly columns = computed(() => this.memberTable()?.columns ?? []);
  /** The members with their figures. False if the answers and selections couldn't be loaded. */
  readonly teamMembers = computed(
    () => this.memberTable()?.rows ?? (!this.memberTableResource.error() && undefined),
  );

  reload(): void {
    this.matchesResource.reload();
  }

  reloadMembers(): void {
    this.memberTableResource.reload();
  }

  /** The players of the team, and others who were selected for one of its matches. */
  private async loadPlayers(team: ContactLabel, invited: readonly EventUser[]): Promise<Contact[]> {
    await this.addressBook.waitForAllMembers();
    const contacts = this.addressBook.getViewAddressBook();
    const picked = new Set(invited.filter(isSelected).map(({ userAccountId }) => userAccountId));
    return this.contactUtils.sortContacts(
      contacts.filter(
        (contact) =>
          picked.has(contact.userAccountId) ||
          (!isWaiting(contact) && rolesInTeam(contact, team).some(({ clubRole }) => clubRole.isPlayer)),
      ),
    );
  }
}
