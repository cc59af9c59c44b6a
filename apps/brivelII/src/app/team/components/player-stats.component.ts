import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { EventRightsService } from '@app/events/data/event-rights.service';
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
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { TranslatePipe } from '@ngx-translate/core';
import { playerDetail } from '../data/player-detail';
import { SeasonPeriodService } from '../data/season-period.service';
import {
  type CompType,
  filterMatches,
  hasCompetitionMatches,
  headlines,
  incompleteScorecardCounts,
  isCricket,
  type StatType,
} from '../data/season-stats';

/** A member's season, team by team. Cricketers also see the figures from their scorecards. */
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
   * The filter by competitions. It is reset for each season, because a season without competitions hides the filter.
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
      const [userAccountId, period] = [this.userAccountId(), this.season.period()];
      return period ? { userAccountId, ...period } : undefined;
    }),
    loader: async ({ params: { userAccountId, start, end } }) => {
      const labels = await firstDefinedValue(this.labels.allContactLabels);
      const own = this.contact().addressLabels.filter(isLive);
      const ids = own.flatMap(({ contactLabelId }) =>
        this.labels.allSeasonMatchingContactLabelsIds(contactLabelId),
      );
      // Without any team, the server would return the matches of the whole club.
      const matchesOfTeams = (teams: number[]) =>
        teams.length ? this.events.getClubEvents(start, end, ['Fixture'], teams) : [];
      const [picked, events] = await Promise.all([
        this.events.getUsersSelectedEvents(start, end, userAccountId),
        matchesOfTeams(ids),
      ]);
      if (!events || !picked) throw new Error('The matches are not known');

      const selected = new Set(picked.map(({ eventFixtureId }) => eventFixtureId));
      // The member may have played for another team, too, so load these matches. Trainings are left out.
      const known = new Set(events.map(({ eventFixtureId }) => eventFixtureId));
      const isOther = (id: number) => !known.has(id) && this.events.findEvent(id)?.eventType !== 'Training';
      const others = await Promise.all(
        [...selected].filter(isOther).map((id) => this.events.getEventFixture(id)),
      );
      const helped = others.filter(
        (event): event is EventFixture => !!event && event.eventType === 'Fixture',
      );
      // Load all matches of these other teams, because the percentage refers to their whole season.
      const theirs = await matchesOfTeams([
        ...new Set(helped.flatMap(({ contactLabelIds }) => contactLabelIds)),
      ]);
      if (!theirs) throw new Error('The matches are not known');

      const all = [...events, ...helped, ...theirs];
      const matches = [...new Map(all.map((event) => [event.eventFixtureId, event])).values()];
      const told = this.isInFamily() ? matches : matches.filter((match) => this.canSeeTeam(match));
      const mayHavePlayed = (match: EventFixture) =>
        selected.has(match.eventFixtureId) || (!told.includes(match) && eventStart(match) < Date.now());
      const scorecards = await this.loadScorecards(matches.filter(mayHavePlayed));
      void scorecards?.remainingLoad?.then((hasMore) => hasMore && this.matchesResource.reload());
      return { labels, selected, matches, told, scorecards };
    },
  });
  private readonly matchData = computed(() =>
    this.matchesResource.hasValue() ? this.matchesResource.value() : undefined,
  );
  protected readonly showFilter = computed(() => hasCompetitionMatches(this.matchData()?.matches ?? []));
  protected readonly detail = computed(() => {
    const data = this.matchData();
    if (!data) return undefined;
    const [matches, told] = [data.matches, data.told].map((all) => filterMatches(all, this.compType()));
    const club = this.clubs.getCurrentClub();
    return playerDetail(matches ?? [], data.selected, this.userAccountId(), data.labels, club, told);
  });
  /** Whether there were matches for which this person can't see who has played. */
  protected readonly hasHiddenTeams = computed(() => {
    const { matches = [], told = [] } = this.matchData() ?? {};
    if (!this.contact().addressLabels.some(isLive)) return false;
    return filterMatches(matches, 'all').some(
      (match) => eventStart(match) < Date.now() && !told.includes(match),
    );
  });
  protected readonly cricketDetails = computed(() => {
    const cards = [...(this.matchData()?.scorecards?.cards.values() ?? [])];
    return cards.length ? this.leagues.getIndividualStats(this.memberId(), cards) : undefined;
  });
  protected readonly missingScorecards = computed(() =>
    incompleteScorecardCounts(this.matchData()?.scorecards),
  );
  protected readonly headlines = computed(() => {
    const stats = this.cricketDetails();
    return stats ? headlines(stats, this.cricketType()).filter(({ count }) => count) : [];
  });
  protected readonly cricketRows = computed(() => {
    const figures = Object.entries(this.cricketDetails()?.[this.cricketType()] ?? {});
    return figures
      .sort(([one], [other]) => one.localeCompare(other))
      .map(([name, value]) => ({ name: name === 'no_balls' ? 'noBalls' : name, value }));
  });

  protected setCompType(type: unknown): void {
    this.compType.set(type as CompType);
  }

  protected setCricketType(type: unknown): void {
    this.cricketType.set(type as StatType);
  }

  protected async statsOptions(tap: Event): Promise<void> {
    if ((await this.season.openMenu(tap)) === 'changeSeason') {
      await this.season.chooseSeason();
    }
  }

  private isInFamily(): boolean {
    const { userAccountId, dependants } = this.eventRights.currentUser();
    const children = relativeIds(dependants, this.clubs.getCurrentClub().addressBookId);
    return [userAccountId, ...children].includes(this.userAccountId());
  }

  private canSeeTeam(match: EventFixture): boolean {
    return !!match.publishOptions?.teamsheetVisible || this.eventRights.canManage(match);
  }

  /** The member's id on the website Play-Cricket, or 0. */
  private memberId(): number {
    return Number(this.contact().address.clubData?.playCricket?.memberId) || 0;
  }

  /** Only league matches have scorecards. */
  private async loadScorecards(matches: readonly EventFixture[]): Promise<Scorecards | undefined> {
    if (!this.isCricket || !this.memberId()) return undefined;
    return this.leagues.loadScorecards(filterMatches(matches, 'comps'), this.clubs.getCurrentClub());
  }
}
