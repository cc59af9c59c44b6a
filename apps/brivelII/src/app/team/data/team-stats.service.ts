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
  columnsOf,
  type CompType,
  cricketCells,
  hasComps,
  isCricket,
  matchesOf,
  type MemberRow,
  memberRows,
  missingOf,
  performanceOf,
  type StatType,
  type Told,
  untold,
} from './season-stats';
import { placesOn } from './team-people';

interface MemberTable {
  columns: string[];
  rows: MemberRow[];
  /** Whether there are figures from scorecards. Only for cricket. */
  isScored?: boolean;
  scorecards?: Scorecards;
}

const hasFigures = (figures: object) => Object.values(figures).some(Boolean);

/** What the reader may see of each match. Managers see everything, and others what the match shows its players. */
function toldOf(
  matches: readonly EventFixture[],
  invited: ReadonlyMap<number, readonly EventUser[]>,
  managed: ReadonlySet<number>,
): Told {
  const shows = (isShown: (match: EventFixture) => boolean) =>
    matches.filter((match) => managed.has(match.eventFixtureId) || isShown(match));
  // People who aren't invited get the answers without names.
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

  /** A new record of the same team doesn't load anything again. */
  readonly team = signal<ContactLabel | undefined>(undefined, {
    equal: (one, other) => one?.contactLabelId === other?.contactLabelId,
  });
  /** Reset for each team and season, because another one may have no competitions, and then the filter is hidden. */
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

  /** After several quick changes, only the last one is used. */
  private readonly found = resource({
    params: shallowEqualComputed(() => {
      const [team, period] = [this.team(), this.season.period()];
      return team && period ? { team: team.contactLabelId, ...period } : undefined;
    }),
    loader: ({ params: { team, start, end } }) =>
      this.events.getClubEvents(start, end, ['Fixture'], this.labels.allSeasonMatchingContactLabelsIds(team)),
  });
  /** The matches, or false if the server has refused. */
  private readonly known = computed(() => (this.found.hasValue() ? this.found.value() : undefined));
  readonly hasFailed = computed(() => this.known() === false);
  private readonly latest = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  /** The current results of these matches, because a manager may enter one and then return to this page. */
  private readonly results = computed(
    () =>
      (this.known() || []).map(({ eventFixtureId }) => {
        const event = this.latest()?.get(eventFixtureId);
        return (
          event && { ...resultOf(event), cancelledDate: event.cancelledDate, deletedDate: event.deletedDate }
        );
      }),
    { equal: isDeepEqual },
  );
  readonly clubEvents = computed(() => {
    const events = this.known();
    return events ? events.map((event, at) => ({ ...event, ...this.results()[at] })) : undefined;
  });
  readonly showFilter = computed(() => hasComps(this.clubEvents() ?? []));
  private readonly matches = computed(() => {
    const events = this.clubEvents();
    return events && matchesOf(events, this.compType());
  });
  readonly performance = computed(() => {
    const matches = this.matches();
    return matches && performanceOf(matches);
  });

  private readonly table = resource({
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
      const members = await this.players(team, [...invited.values()].flat());
      const told = toldOf(matches, invited, new Set(managed));
      const rows = memberRows(members, matches, invited, sportCodeId, told);
      const columns = columnsOf(sportCodeId, statType);
      const hidden = matches.length ? untold(told) : [];
      const isShown = (_: unknown, at: number) => !hidden.includes(columns[at] ?? '');
      const table = (all: MemberRow[]) => ({
        columns: columns.filter(isShown),
        rows: all.map((row) => ({ ...row, cells: row.cells.filter(isShown) })),
      });
      if (!isCricket(sportCodeId)) return table(rows);

      const club = this.clubs.getCurrentClub();
      const scorecards = await this.leagues.scorecardsOf(matches, club);
      void scorecards.late?.then((hasMore) => hasMore && this.table.reload());
      const scored = await this.leagues.totalPlayerStatsWithOrginal(matches, members, club, scorecards);
      // Without scorecards, there are no cricket figures to show.
      const isScored = scored.some(({ stats }) => Object.values(stats).some(hasFigures));
      if (!isScored) return { ...table(rows), columns: columns.slice(0, 2).filter(isShown), scorecards };

      const withFigures = rows.map((row, at) => {
        const stats = scored[at]?.stats;
        return { ...row, cells: [...row.cells, ...(stats ? cricketCells(stats, statType) : [])] };
      });
      return { ...table(withFigures), isScored, scorecards };
    },
  });
  private readonly shown = computed(() => (this.table.hasValue() ? this.table.value() : undefined));
  readonly isScored = computed(() => !!this.shown()?.isScored);
  readonly missing = computed(() => missingOf(this.shown()?.scorecards));
  /** The keys of the headings. */
  readonly columns = computed(() => this.shown()?.columns ?? []);
  /** The members with their figures. False if the answers and selections couldn't be loaded. */
  readonly teamMembers = computed(() => this.shown()?.rows ?? (!this.table.error() && undefined));

  lookAgain(): void {
    this.found.reload();
  }

  lookForMembers(): void {
    this.table.reload();
  }

  /** The players of the team, and others who were selected for one of its matches. */
  private async players(team: ContactLabel, invited: readonly EventUser[]): Promise<Contact[]> {
    await this.addressBook.waitForAllMembers();
    const contacts = this.addressBook.getViewAddressBook();
    const picked = new Set(invited.filter(isSelected).map(({ userAccountId }) => userAccountId));
    return this.contactUtils.sortContacts(
      contacts.filter(
        (contact) =>
          picked.has(contact.userAccountId) ||
          (!isWaiting(contact) && placesOn(contact, team).some(({ clubRole }) => clubRole.isPlayer)),
      ),
    );
  }
}
