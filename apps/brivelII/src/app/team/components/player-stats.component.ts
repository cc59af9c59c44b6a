import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
import { EventUserMapService } from '@app/events/data/event-user-map.service';
import { PlayCricketService, type Scorecards } from '@app/events/data/play-cricket.service';
import { ClubService } from '@app/session/data/club.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { eventStart } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { isLive, relativeIds } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { withLatestResults } from '../data/latest-result';
import { playerDetail } from '../data/player-detail';
import { SeasonPeriodService } from '../data/season-period.service';
import {
  type CompType,
  filterMatches,
  findHeadlines,
  hasCompetitionMatches,
  incompleteScorecardCounts,
  isCricket,
  type StatType,
} from '../data/season-stats';

interface SeasonRequest {
  userAccountId: number;
  start: number;
  end: number;
}

interface PlayerSeason {
  labels: ContactLabel[];
  /** The ids of the matches for which the member was selected. */
  selectedIds: ReadonlySet<number>;
  /** All matches of the teams in which the member has played. */
  matches: EventFixture[];
  /** The matches for which the signed-in person may see who has played. */
  visibleMatches: EventFixture[];
  scorecards: Scorecards | undefined;
}

/** A member's season in each of their teams. For cricketers, it includes figures from the scorecards. */
@Component({
  selector: 'app-player-stats',
  imports: [ionic, ContactLabelIconComponent, LoadingStateComponent, TranslatePipe],
  templateUrl: './player-stats.component.html',
  styleUrl: './player-stats.component.css',
  providers: [SeasonPeriodService],
})
export class PlayerStatsComponent {
  private readonly clubs = inject(ClubService);
  private readonly leagues = inject(PlayCricketService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly eventRights = inject(EventRightsService);
  protected readonly season = inject(SeasonPeriodService);

  readonly contact = input.required<Contact>();

  protected readonly isCricket = isCricket(this.clubs.getCurrentClub().sportCodeId);
  /**
   * Which matches to include: all, those in competitions, or friendlies. Another season resets this to all matches,
   * because the page may not offer the filter then.
   */
  protected readonly compType = linkedSignal<unknown, CompType>({
    source: this.season.period,
    computation: () => 'all',
  });
  protected readonly compTypes: CompType[] = ['all', 'comps', 'friendlies'];
  protected readonly statTypes: StatType[] = ['batting', 'bowling', 'fielding'];
  protected readonly cricketType = signal<StatType>('batting');
  private readonly userAccountId = linkedSignal(() => this.contact().userAccountId);

  /** The matches of the member's teams, and their scorecards. */
  protected readonly matchesResource = resource({
    params: shallowEqualComputed(() => {
      const userAccountId = this.userAccountId();
      const period = this.season.period();
      return period ? { userAccountId, ...period } : undefined;
    }),
    loader: ({ params }) => this.loadSeason(params),
  });

  private async loadSeason(request: SeasonRequest): Promise<PlayerSeason> {
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const { selectedIds, matches } = await this.loadMatches(request);
    const visibleMatches = this.isInFamily() ? matches : matches.filter((match) => this.canSeeTeam(match));
    const mayHavePlayed = (match: EventFixture) => {
      const wasSelected = selectedIds.has(match.eventFixtureId);
      const isPast = eventStart(match) < Date.now();
      const isTeamHidden = !visibleMatches.includes(match);
      return wasSelected || (isPast && isTeamHidden);
    };
    const scorecards = await this.loadScorecards(matches.filter(mayHavePlayed));
    void this.reloadWithLateScorecards(scorecards);
    return { labels, selectedIds, matches, visibleMatches, scorecards };
  }

  /** Loads all matches of the member's teams, and of other teams for which they have played. */
  private async loadMatches({
    userAccountId,
    start,
    end,
  }: SeasonRequest): Promise<Pick<PlayerSeason, 'selectedIds' | 'matches'>> {
    const [selectedEvents, ownTeamMatches] = await Promise.all([
      this.events.getUsersSelectedEvents(start, end, userAccountId),
      this.loadMatchesOf(this.ownTeamIds(), start, end),
    ]);
    if (!selectedEvents) throw new Error('The matches are not known');

    const selectedIds = new Set(selectedEvents.map(({ eventFixtureId }) => eventFixtureId));
    const guestMatches = await this.loadGuestMatches(selectedIds, ownTeamMatches);
    // The percentage of matches played refers to a team's whole season, so load all matches of these teams.
    const guestTeamIds = new Set(guestMatches.flatMap(({ contactLabelIds }) => contactLabelIds));
    const allGuestTeamMatches = await this.loadMatchesOf([...guestTeamIds], start, end);
    const matches = withoutDuplicates([...ownTeamMatches, ...guestMatches, ...allGuestTeamMatches]);
    return { selectedIds, matches };
  }

  /** Whether this is the signed-in person or one of their children. */
  private isInFamily(): boolean {
    const { userAccountId, dependants } = this.eventRights.currentUser();
    const childIds = relativeIds(dependants, this.clubs.getCurrentClub().addressBookId);
    return [userAccountId, ...childIds].includes(this.userAccountId());
  }

  private canSeeTeam(match: EventFixture): boolean {
    return !!match.publishOptions?.teamsheetVisible || this.eventRights.canManage(match);
  }

  /** Loads the scorecards of the league matches. Other matches have none. */
  private async loadScorecards(matches: readonly EventFixture[]): Promise<Scorecards | undefined> {
    const hasScorecards = this.isCricket && this.memberId() > 0;
    if (!hasScorecards) return undefined;

    const leagueMatches = filterMatches(matches, 'comps');
    return this.leagues.loadScorecards(leagueMatches, this.clubs.getCurrentClub());
  }

  /** The ids of the member's teams, in this season and in earlier ones. */
  private ownTeamIds(): number[] {
    const currentRoles = this.contact().addressLabels.filter(isLive);
    return currentRoles.flatMap(({ contactLabelId }) =>
      this.labels.allSeasonMatchingContactLabelsIds(contactLabelId),
    );
  }

  private async loadMatchesOf(teamIds: number[], start: number, end: number): Promise<EventFixture[]> {
    // Without any team, the server would return the matches of the whole club.
    if (!teamIds.length) return [];

    const matches = await this.events.getClubEvents(start, end, ['Fixture'], teamIds);
    if (!matches) throw new Error('The matches are not known');
    return matches;
  }

  /** Loads the matches that the member has played for teams to which they don't belong. */
  private async loadGuestMatches(
    selectedIds: ReadonlySet<number>,
    ownTeamMatches: readonly EventFixture[],
  ): Promise<EventFixture[]> {
    const knownIds = new Set(ownTeamMatches.map(({ eventFixtureId }) => eventFixtureId));
    // The member can also have been selected for trainings. These are already in the calendar, so don't load them.
    const isTraining = (id: number) => this.events.findEvent(id)?.eventType === 'Training';
    const otherIds = [...selectedIds].filter((id) => !knownIds.has(id) && !isTraining(id));
    const otherEvents = await Promise.all(otherIds.map((id) => this.events.getEventFixture(id)));
    return otherEvents.filter((event): event is EventFixture => !!event && event.eventType === 'Fixture');
  }

  private async reloadWithLateScorecards(scorecards: Scorecards | undefined): Promise<void> {
    const hasMoreScorecards = await scorecards?.remainingLoad;
    if (hasMoreScorecards) {
      this.matchesResource.reload();
    }
  }
  private readonly currentEvents = toSignal(inject(EventUserMapService).getClubCalendarEvents());
  private readonly matchData = computed(() => {
    if (!this.matchesResource.hasValue()) return undefined;

    const season = this.matchesResource.value();
    const currentEvents = this.currentEvents();
    return {
      ...season,
      matches: withLatestResults(season.matches, currentEvents),
      visibleMatches: withLatestResults(season.visibleMatches, currentEvents),
    };
  });
  protected readonly showFilter = computed(() => hasCompetitionMatches(this.matchData()?.matches ?? []));
  protected readonly detail = computed(() => {
    const data = this.matchData();
    if (!data) return undefined;

    const matches = filterMatches(data.matches, this.compType());
    const visibleMatches = filterMatches(data.visibleMatches, this.compType());
    const club = this.clubs.getCurrentClub();
    return playerDetail(matches, data.selectedIds, this.userAccountId(), data.labels, club, visibleMatches);
  });
  /** Whether the figures are incomplete, because the signed-in person can't see who has played in some matches. */
  protected readonly hasHiddenTeams = computed(() => {
    const { matches = [], visibleMatches = [] } = this.matchData() ?? {};
    const isOnTeam = this.contact().addressLabels.some(isLive);
    if (!isOnTeam) return false;

    const pastMatches = filterMatches(matches, 'all').filter((match) => eventStart(match) < Date.now());
    return pastMatches.some((match) => !visibleMatches.includes(match));
  });
  protected readonly cricketDetails = computed(() => {
    const scorecards = [...(this.matchData()?.scorecards?.cards.values() ?? [])];
    if (!scorecards.length) return undefined;

    return this.leagues.getIndividualStats(this.memberId(), scorecards);
  });
  protected readonly missingScorecards = computed(() =>
    incompleteScorecardCounts(this.matchData()?.scorecards),
  );
  protected readonly headlines = computed(() => {
    const stats = this.cricketDetails();
    if (!stats) return [];

    return findHeadlines(stats, this.cricketType()).filter(({ count }) => count > 0);
  });
  protected readonly cricketRows = computed(() => {
    const figures = Object.entries(this.cricketDetails()?.[this.cricketType()] ?? {});
    figures.sort(([name], [otherName]) => name.localeCompare(otherName));
    return figures.map(([name, value]) => ({ name: name === 'no_balls' ? 'noBalls' : name, value }));
  });

  protected setCompType(type: unknown): void {
    this.compType.set(type as CompType);
  }

  protected setCricketType(type: unknown): void {
    this.cricketType.set(type as StatType);
  }

  protected async statsOptions(tap: Event): Promise<void> {
    const choice = await this.season.openMenu(tap);
    if (choice === 'changeSeason') {
      await this.season.chooseSeason();
    }
  }

  /** The member's id on the website Play-Cricket. It is 0 if the member has none. */
  private memberId(): number {
    return Number(this.contact().address.clubData?.playCricket?.memberId) || 0;
  }
}

function withoutDuplicates(matches: readonly EventFixture[]): EventFixture[] {
  const matchesById = new Map(matches.map((match) => [match.eventFixtureId, match]));
  return [...matchesById.values()];
}
