import { inject, Service } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { isDemoVenue } from '@app/events/data/demo-fixture';
import { EventFixtureUtilsService } from '@app/events/data/event-fixture-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { calcSportCode, eventStart, isCancelled, isPublicEvent } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { isInCurrentSeason, isLive, labelsById } from '@common/members';
import { hasMatchResult, isCricketMatch, outcomeOf, parseCricketScore } from '@common/scores';
import { withTimeout } from '@common/wait';
import type { ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { CurrentUser } from '@common/wire/session';
import type { VimblyFixture } from '@common/wire/vimbly';
import { opponentOf } from './event-modifications.service';

export interface FoundFixtures {
  /** The matches, in the order of the calendar. */
  fixtures: VimblyFixture[];
  /** The sections of the club whose teams play in these matches. */
  sections: ContactLabel[];
  /** For the id of each match, the id of its section. */
  sectionIdByMatch: Map<number, number>;
}

/** How many days before or after today are searched for a match. */
const SEARCH_DAYS = 35;
/** How long to wait for the user's teams. */
const TEAMS_TIMEOUT_MS = 3000;

const DAY_FORMAT = 'yyyy-MM-dd';
/** The number of the weekday. Monday is 1. */
const SATURDAY = 6;

/** Whether the public can visit a match: no draft, not cancelled, and not the sample match of a new club. */
const isOpenToPublic = (event: EventFixture) =>
  isPublicEvent(event) && !isCancelled(event) && !isDemoVenue(event.locationAddress);

/** The team that plays a match. If the team was copied for a new season, this is the copy. */
function findCurrentTeam(
  { contactLabelIds }: EventFixture,
  labelById: ReadonlyMap<number, ContactLabel>,
): ContactLabel | undefined {
  const originalTeam = labelById.get(contactLabelIds[0] ?? -1);
  const copyForNewSeason = originalTeam?.newSeasonId ? labelById.get(originalTeam.newSeasonId) : undefined;
  return copyForNewSeason ?? originalTeam;
}

/** Finds the club's matches for graphics. */
@Service()
export class GraphicFixturesService {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  /** The matches between two days, such as "2026-06-13". Returns false if the server refused. */
  async getMatchesBetween(startDate: string, endDate: string): Promise<FoundFixtures | false> {
    const startTime = this.getStartOfDay(startDate);
    const endTime = this.getEndOfDay(endDate);
    const matches = await this.events.getClubEvents(startTime, endTime, ['Fixture'], []);
    if (!matches) return false;
    return this.prepareForGraphic(matches.filter(isOpenToPublic));
  }

  /** The time at which a day begins in the club's time zone. */
  getStartOfDay(day: string): number {
    return this.dates.fromISO(day).startOf('day').toMillis();
  }

  getEndOfDay(day: string): number {
    return this.dates.fromISO(day).endOf('day').toMillis();
  }

  /** The matches of the coming weeks, or of the past weeks. */
  getNearbyMatches(isPast: boolean): Promise<FoundFixtures | false> {
    const now = this.dates.getLocal();
    const today = now.toFormat(DAY_FORMAT);
    if (isPast) {
      const firstDay = now.minus({ days: SEARCH_DAYS }).toFormat(DAY_FORMAT);
      return this.getMatchesBetween(firstDay, today);
    }
    const lastDay = now.plus({ days: SEARCH_DAYS }).toFormat(DAY_FORMAT);
    return this.getMatchesBetween(today, lastDay);
  }

  /** The Saturday of this week, or of last week if `isPast` is true. */
  getSaturday(isPast: boolean): string {
    const monday = this.dates.getLocal().startOf('week');
    const saturday = isPast ? monday.minus({ days: 2 }) : monday.plus({ days: 5 });
    return saturday.toFormat(DAY_FORMAT);
  }

  /** The next weekend, or the latest one that has begun if `isPast` is true. */
  getWeekend(isPast: boolean): { startDate: string; endDate: string } {
    const today = this.dates.getLocal();
    const daysSinceSaturday = (today.weekday - SATURDAY + 7) % 7;
    const daysUntilSaturday = (SATURDAY - today.weekday + 7) % 7;
    const saturday = isPast
      ? today.minus({ days: daysSinceSaturday })
      : today.plus({ days: daysUntilSaturday });
    const sunday = saturday.plus({ days: 1 });
    return { startDate: saturday.toFormat(DAY_FORMAT), endDate: sunday.toFormat(DAY_FORMAT) };
  }

  /** The week that ends on the Sunday of `getWeekend()`. It starts on Monday, or today if `isPast` is false. */
  getWeek(isPast: boolean): { startDate: string; endDate: string } {
    const weekend = this.getWeekend(isPast);
    const monday = this.dates.fromISO(weekend.startDate).minus({ days: 5 });
    const firstDay = isPast ? monday : this.dates.getLocal();
    return { startDate: firstDay.toFormat(DAY_FORMAT), endDate: weekend.endDate };
  }

  /** For example "Sat 13 Jun" or "13 – 14 Jun" */
  formatDateRange(startDate: string, endDate: string): string {
    const startTime = this.dates.fromISO(startDate).toMillis();
    const endTime = this.dates.fromISO(endDate || startDate).toMillis();
    if (!startTime || !endTime) return '';

    const isOneDay = startDate === endDate || !endDate;
    if (isOneDay) return this.dates.toFormat(startTime, 'ccc d LLL');

    const isSameMonth = startDate.slice(0, 7) === endDate.slice(0, 7);
    const firstDay = this.dates.toFormat(startTime, isSameMonth ? 'd' : 'd LLL');
    return `${firstDay} – ${this.dates.toFormat(endTime, 'd LLL')}`;
  }

  /** The last or the next match of the teams that the user manages, or else of the team that they play in. */
  async getOwnMatch(isPlayed: boolean): Promise<EventFixture | undefined> {
    const ownTeamIds = await this.getOwnTeamIds();
    const events = await firstDefinedValue(this.events.viewEvents);
    const publicMatches = events.filter((event) => event.eventType === 'Fixture' && isOpenToPublic(event));
    const ownMatches = publicMatches.filter(({ contactLabelIds }) =>
      contactLabelIds.some((teamId) => ownTeamIds.includes(teamId)),
    );
    const now = Date.now();
    const playedOrComingMatches = ownMatches.filter((match) =>
      isPlayed ? eventStart(match) < now : eventStart(match) > now,
    );
    return this.eventUtils.eventSort(playedOrComingMatches, isPlayed)[0];
  }

  /** The ids of the teams that the user manages, or else of the team that they play in. */
  private async getOwnTeamIds(): Promise<number[]> {
    const { addressLabels } = await this.waitForCurrentUser();
    const managedTeams = await firstDefinedValue(this.labels.getTeamsIManage(addressLabels));
    if (managedTeams.length) return managedTeams.map(({ contactLabelId }) => contactLabelId);

    const ownTeam = await this.getOwnTeam();
    return ownTeam ? [ownTeam.contactLabelId] : [];
  }

  /** A team that the user manages, or else one that they play in. */
  async getOwnTeam(): Promise<ContactLabel | undefined> {
    const { addressLabels = [] } = await this.waitForCurrentUser();
    const [managedTeam] = await firstDefinedValue(this.labels.getTeamsIManage(addressLabels));
    if (managedTeam) return managedTeam;

    const joinedIds = new Set(addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    const currentTeams = labels.filter(
      (label) => label.displayTeam && isLive(label) && isInCurrentSeason(label),
    );
    return currentTeams.find(({ contactLabelId }) => joinedIds.has(contactLabelId));
  }

  /**
   * Waits for the user's teams, which load shortly after the start. Brivel's staff aren't members of the club, so
   * this can time out.
   */
  private async waitForCurrentUser(): Promise<CurrentUser> {
    await withTimeout(firstDefinedValue(this.account.member), TEAMS_TIMEOUT_MS);
    return this.account.getCurrentUser();
  }

  /** Adds what a graphic shows about each match, such as the name of its team. */
  async prepareForGraphic(events: EventFixture[]): Promise<FoundFixtures> {
    const allLabels = await firstDefinedValue(this.labels.allContactLabels);
    const labelById = labelsById(allLabels);
    const fixtures: VimblyFixture[] = [];
    const sections = new Map<number, ContactLabel>();
    const sectionIdByMatch = new Map<number, number>();
    for (const event of events) {
      const team = findCurrentTeam(event, labelById);
      fixtures.push(this.toGraphicFixture(event, team));
      const section = team && labelById.get(team.parentSectionContactLabelId);
      if (section) {
        sections.set(section.contactLabelId, section);
        sectionIdByMatch.set(event.eventFixtureId, section.contactLabelId);
      }
    }
    return {
      fixtures: this.eventUtils.eventSort(fixtures),
      sections: [...sections.values()],
      sectionIdByMatch,
    };
  }

  private toGraphicFixture(event: EventFixture, team?: ContactLabel): VimblyFixture {
    const club = this.account.clubService.getCurrentClub();
    const sportCodeId = calcSportCode(club, team && [team]);
    const isCricket = isCricketMatch(event, sportCodeId);
    const hasResult = hasMatchResult(event);
    const hasSimpleScore = hasResult && !isCricket;
    const fixture: VimblyFixture = {
      ...event,
      eventUsersData: undefined,
      opponent: opponentOf(event),
      showScore: hasSimpleScore,
      hasScore: hasSimpleScore,
      result: hasResult ? this.getResultText(event, isCricket) : null,
      contactLabels: team ? [{ contactLabelId: team.contactLabelId, name: team.name }] : [],
    };
    if (isCricket) {
      fixture.homeScore = parseCricketScore(event.homeScore) ?? event.homeScore;
      fixture.awayScore = parseCricketScore(event.awayScore) ?? event.awayScore;
    }
    if (team) {
      fixture.teamName = team.name;
    }
    return fixture;
  }

  /** A sentence about the result. For cricket, it only says whether the club's team has won. */
  private getResultText(event: EventFixture, isCricket: boolean): string | null {
    const sentence = this.eventUtils.calcFixtureResult(event);
    if (!sentence) return null;
    if (!isCricket) return sentence;
    const outcome = outcomeOf(event);
    if (outcome === 'won') return 'win';
    return outcome === 'lost' ? 'loss' : '';
  }
}
