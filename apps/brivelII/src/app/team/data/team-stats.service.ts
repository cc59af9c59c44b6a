import { computed, inject, linkedSignal, resource, Service, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import type { CricketPlayerStats } from '@app/events/data/cricket-stats';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { PlayCricketService, type Scorecards } from '@app/events/data/play-cricket.service';
import { ClubService } from '@app/session/data/club.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { calcSportCode, isSelected } from '@common/events';
import { isWaiting } from '@common/members';
import { isDeepEqual } from '@common/merge-changes';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture, EventUser } from '@common/wire/events';
import { changeableFieldsOf } from './latest-result';
import { SeasonPeriodService } from './season-period.service';
import {
  columnKeys,
  type CompType,
  countResults,
  createCricketCells,
  createMemberRows,
  filterMatches,
  findHiddenColumns,
  hasCompetitionMatches,
  incompleteScorecardCounts,
  isCricket,
  type MemberRow,
  type StatType,
  type VisibleMatches,
} from './season-stats';
import { rolesInTeam } from './team-people';

interface MemberTable {
  columns: string[];
  rows: MemberRow[];
  /** Whether the rows contain figures from scorecards. Only used for cricket. */
  isScored?: boolean;
  scorecards?: Scorecards;
}

interface TableRequest {
  team: ContactLabel;
  matches: EventFixture[];
  sportCodeId: number;
  statType: StatType;
  /** The ids of the matches that the signed-in person manages. */
  managedIds: number[];
  canSeeMembers: boolean;
}

/** People who aren't invited to a match see its answers without names. Such answers have negative ids. */
const isAnonymous = ({ userAccountId }: EventUser) => userAccountId < 0;

/** The columns that don't depend on scorecards. */
const COLUMNS_WITHOUT_SCORECARDS = ['available', 'selected'];

function hasNonZeroFigure(figures: object): boolean {
  return Object.values(figures).some(Boolean);
}

/**
 * Finds the matches for which the signed-in person may see the answers and the selected team. Managers see everything.
 * For other people, it depends on the settings of the match.
 */
function findVisibleMatches(
  matches: readonly EventFixture[],
  invitedByMatch: ReadonlyMap<number, readonly EventUser[]>,
  managedIds: readonly number[],
): VisibleMatches {
  const isManaged = ({ eventFixtureId }: EventFixture) => managedIds.includes(eventFixtureId);
  const showsAnswers = ({ eventFixtureId, publishOptions }: EventFixture) => {
    const invitedUsers = invitedByMatch.get(eventFixtureId) ?? [];
    const areAnswersPublic = publishOptions?.availabilityVisible !== false;
    return areAnswersPublic && !invitedUsers.some(isAnonymous);
  };
  const showsTeam = ({ publishOptions }: EventFixture) => !!publishOptions?.teamsheetVisible;
  return {
    withVisibleAnswers: matches.filter((match) => isManaged(match) || showsAnswers(match)),
    withVisibleTeam: matches.filter((match) => isManaged(match) || showsTeam(match)),
  };
}

/** Loads the matches of a team in a season, and the figures of its members. Each screen provides its own instance. */
@Service({ autoProvided: false })
export class TeamStatsService {
  private readonly addressBook = inject(AddressBookService);
  private readonly clubs = inject(ClubService);
  private readonly leagues = inject(PlayCricketService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly eventRights = inject(EventRightsService);
  private readonly season = inject(SeasonPeriodService);

  /**
   * The team whose figures are shown. Only another id counts as a change, so that a new version of the same record
   * doesn't load everything again.
   */
  readonly team = signal<ContactLabel | undefined>(undefined, {
    equal: (one, other) => one?.contactLabelId === other?.contactLabelId,
  });
  /**
   * Which matches to include: all, those in competitions, or friendlies. Another team or season resets this to all
   * matches, because the page may not offer the filter then.
   */
  readonly compType = linkedSignal<unknown, CompType>({
    source: () => [this.team(), this.season.period()],
    computation: () => 'all',
  });
  readonly statType = signal<StatType>('batting');
  /** Whether the page also shows the figures of each member, so that they have to be loaded. */
  readonly playerDetail = signal(false);
  /** Whether the person may see who is in the team. Other people only see the players of published team sheets. */
  readonly canSeeMembers = signal(false);

  readonly sportCodeId = computed(() => {
    const team = this.team();
    return calcSportCode(this.clubs.getCurrentClub(), team && [team]);
  });

  /** The team's matches in the season. */
  private readonly matchesResource = resource({
    params: shallowEqualComputed(() => {
      const team = this.team();
      const period = this.season.period();
      return team && period ? { teamId: team.contactLabelId, ...period } : undefined;
    }),
    loader: ({ params: { teamId, start, end } }) => {
      const idsInAllSeasons = this.labels.allSeasonMatchingContactLabelsIds(teamId);
      return this.events.getClubEvents(start, end, ['Fixture'], idsInAllSeasons);
    },
  });
  /** The matches, or false if the server has refused. */
  private readonly loadedMatches = computed(() =>
    this.matchesResource.hasValue() ? this.matchesResource.value() : undefined,
  );
  readonly hasFailed = computed(() => this.loadedMatches() === false);
  private readonly currentEvents = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  /** The latest results of the loaded matches. A manager may have entered a result after the matches were loaded. */
  private readonly currentResults = computed(
    () => {
      const matches = this.loadedMatches() || [];
      return matches.map(({ eventFixtureId }) => {
        const currentEvent = this.currentEvents()?.get(eventFixtureId);
        return currentEvent && changeableFieldsOf(currentEvent);
      });
    },
    { equal: isDeepEqual },
  );
  readonly clubEvents = computed(() => {
    const matches = this.loadedMatches();
    if (!matches) return undefined;

    return matches.map((match, index) => ({ ...match, ...this.currentResults()[index] }));
  });
  readonly showFilter = computed(() => hasCompetitionMatches(this.clubEvents() ?? []));
  private readonly matches = computed(() => {
    const events = this.clubEvents();
    return events && filterMatches(events, this.compType());
  });
  readonly resultCounts = computed(() => {
    const matches = this.matches();
    return matches && countResults(matches);
  });

  private readonly memberTableResource = resource({
    params: shallowEqualComputed(() => {
      const team = this.team();
      const matches = this.matches();
      if (!team || !matches || !this.playerDetail()) return undefined;

      const managedMatches = matches.filter((match) => this.eventRights.canManage(match));
      const managedIds = managedMatches.map(({ eventFixtureId }) => eventFixtureId);
      return {
        team,
        matches,
        sportCodeId: this.sportCodeId(),
        statType: this.statType(),
        managedIds,
        canSeeMembers: this.canSeeMembers(),
      };
    }),
    loader: ({ params }) => this.loadMemberTable(params),
  });

  private async loadMemberTable(request: TableRequest): Promise<MemberTable> {
    const { team, matches, sportCodeId, statType, managedIds, canSeeMembers } = request;
    const matchIds = matches.map(({ eventFixtureId }) => eventFixtureId);
    const invitedByMatch = matchIds.length
      ? await this.events.getEventFixturesUsers(matchIds)
      : new Map<number, EventUser[]>();
    const selectedUsers = [...invitedByMatch.values()].flat().filter(isSelected);
    const members = await this.loadPlayers(canSeeMembers ? team : undefined, selectedUsers);
    const visibleMatches = findVisibleMatches(matches, invitedByMatch, managedIds);
    const rows = createMemberRows(members, matches, invitedByMatch, sportCodeId, visibleMatches);
    const table = { columns: columnKeys(sportCodeId, statType), rows };
    const columnsToHide = matches.length ? findHiddenColumns(visibleMatches) : [];
    if (!isCricket(sportCodeId)) return withoutColumns(table, columnsToHide);

    const cricketTable = await this.addCricketFigures(table, members, request);
    return withoutColumns(cricketTable, columnsToHide);
  }

  /** Adds the figures from the scorecards of the matches. */
  private async addCricketFigures(
    { columns, rows }: MemberTable,
    members: Contact[],
    { matches, statType }: TableRequest,
  ): Promise<MemberTable> {
    const club = this.clubs.getCurrentClub();
    const scorecards = await this.leagues.loadScorecards(matches, club);
    void this.reloadWithLateScorecards(scorecards);
    const scoredMembers = await this.leagues.totalPlayerStatsWithOrginal(matches, members, club, scorecards);
    const statsOfMembers = scoredMembers.map(({ stats }) => stats);
    const isScored = statsOfMembers.some((stats) => Object.values(stats).some(hasNonZeroFigure));
    if (!isScored) return { columns: COLUMNS_WITHOUT_SCORECARDS, rows, scorecards };

    return { columns, rows: addCricketCells(rows, statsOfMembers, statType), isScored, scorecards };
  }

  private async reloadWithLateScorecards({ remainingLoad }: Scorecards): Promise<void> {
    const hasMoreScorecards = await remainingLoad;
    if (hasMoreScorecards) {
      this.memberTableResource.reload();
    }
  }
  private readonly memberTable = computed(() =>
    this.memberTableResource.hasValue() ? this.memberTableResource.value() : undefined,
  );
  readonly isScored = computed(() => !!this.memberTable()?.isScored);
  readonly missingScorecards = computed(() => incompleteScorecardCounts(this.memberTable()?.scorecards));
  /** The translation keys of the table's headings. */
  readonly columns = computed(() => this.memberTable()?.columns ?? []);
  /** The table's rows. Undefined while they are loading, and false if loading has failed. */
  readonly teamMembers = computed(
    () => this.memberTable()?.rows ?? (!this.memberTableResource.error() && undefined),
  );

  reload(): void {
    this.matchesResource.reload();
  }

  reloadMembers(): void {
    this.memberTableResource.reload();
  }

  /** Loads the players of a team, if one is given, and the members who were selected for its matches. */
  private async loadPlayers(
    team: ContactLabel | undefined,
    selectedUsers: readonly EventUser[],
  ): Promise<Contact[]> {
    await this.addressBook.waitForAllMembers();
    const selectedIds = new Set(selectedUsers.map(({ userAccountId }) => userAccountId));
    const isPlayer = (contact: Contact) =>
      !!team && !isWaiting(contact) && rolesInTeam(contact, team).some(({ clubRole }) => clubRole.isPlayer);
    const players = this.addressBook
      .getViewAddressBook()
      .filter((contact) => selectedIds.has(contact.userAccountId) || isPlayer(contact));
    return this.contactUtils.sortContacts(players);
  }
}

/** Adds each member's cricket figures to their row. Both lists are in the same order. */
function addCricketCells(
  rows: readonly MemberRow[],
  statsOfMembers: readonly CricketPlayerStats[],
  statType: StatType,
): MemberRow[] {
  return rows.map((row, index) => {
    const stats = statsOfMembers[index];
    const cricketCells = stats ? createCricketCells(stats, statType) : [];
    return { ...row, cells: [...row.cells, ...cricketCells] };
  });
}

function withoutColumns(table: MemberTable, columnsToHide: readonly string[]): MemberTable {
  const isVisible = (_: unknown, index: number) => !columnsToHide.includes(table.columns[index] ?? '');
  return {
    ...table,
    columns: table.columns.filter(isVisible),
    rows: table.rows.map((row) => ({ ...row, cells: row.cells.filter(isVisible) })),
  };
}
