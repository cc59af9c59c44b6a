import { inject, Injectable } from '@angular/core';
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
  /** In calendar order. */
  fixtures: VimblyFixture[];
  /** The sections of the club whose teams play, and the section's id for each match. */
  sections: ContactLabel[];
  sectionIdByMatch: Map<number, number>;
}

/** How many days before or after today are searched for a match. */
const SEARCH_DAYS = 35;
/** How long to wait for the person's teams, in milliseconds. */
const TEAMS_TIMEOUT_MS = 3000;

/** Matches that the public can visit: no drafts, no cancelled matches, and not the sample match of a new club. */
const isOpenToPublic = (event: EventFixture) =>
  isPublicEvent(event) && !isCancelled(event) && !isDemoVenue(event.locationAddress);

/** Finds the club's matches for graphics. */
@Injectable({ providedIn: 'root' })
export class GraphicFixturesService {
  private readonly account = inject(UserAccountService);
  private readonly dates = inject(DateTimeService);
  private readonly events = inject(EventFixtureService);
  private readonly labels = inject(ContactLabelService);
  private readonly eventUtils = inject(EventFixtureUtilsService);

  /** The matches between two days, such as "2026-06-13". Returns false if the server refused. */
  async getMatchesBetween(startDate: string, endDate: string): Promise<FoundFixtures | false> {
    const [from, to] = [this.getDayBoundary(startDate), this.getDayBoundary(endDate, true)];
    const found = await this.events.getClubEvents(from, to, ['Fixture'], []);
    return found && this.prepareForGraphic(found.filter(isOpenToPublic));
  }

  /** The time at which a day begins or ends in the club's time zone. */
  getDayBoundary(day: string, end = false): number {
    const date = this.dates.fromISO(day);
    return Number(end ? date.endOf('day') : date.startOf('day'));
  }

  /** The matches of the coming weeks, or of the past weeks. */
  getNearbyMatches(past: boolean): Promise<FoundFixtures | false> {
    const day = (days: number) => this.dates.getLocal().plus({ days }).toFormat('yyyy-MM-dd');
    return past
      ? this.getMatchesBetween(day(-SEARCH_DAYS), day(0))
      : this.getMatchesBetween(day(0), day(SEARCH_DAYS));
  }

  /** The Saturday of this week, or of last week if `past` is true. */
  getSaturday(past: boolean): string {
    const monday = this.dates.getLocal().startOf('week');
    return monday.plus({ days: past ? -2 : 5 }).toFormat('yyyy-MM-dd');
  }

  /** The next weekend, or the latest one that has begun if `past` is true. */
  getWeekend(past: boolean): { startDate: string; endDate: string } {
    const today = this.dates.getLocal();
    const saturday = past
      ? today.minus({ days: (today.weekday + 1) % 7 })
      : today.plus({ days: (13 - today.weekday) % 7 });
    const day = (days: number) => saturday.plus({ days }).toFormat('yyyy-MM-dd');
    return { startDate: day(0), endDate: day(1) };
  }

  /** The same weekend with the days from Monday on. Without `past`, it starts today. */
  getWeek(past: boolean): { startDate: string; endDate: string } {
    const { startDate, endDate } = this.getWeekend(past);
    const monday = this.dates.fromISO(startDate).minus({ days: 5 });
    const start = past ? monday : this.dates.getLocal();
    return { startDate: start.toFormat('yyyy-MM-dd'), endDate };
  }

  /** For example "Sat 13 Jun" or "13 – 14 Jun" */
  formatDateRange(startDate: string, endDate: string): string {
    const [from, to] = [startDate, endDate || startDate].map((day) => this.dates.fromISO(day).toMillis());
    if (!from || !to) return '';
    if (startDate === endDate || !endDate) return this.dates.toFormat(from, 'ccc d LLL');

    const isSameMonth = startDate.slice(0, 7) === endDate.slice(0, 7);
    const start = this.dates.toFormat(from, isSameMonth ? 'd' : 'd LLL');
    return `${start} – ${this.dates.toFormat(to, 'd LLL')}`;
  }

  /** The last or the next match of the teams that the person manages, or else of the team that they play in. */
  async getOwnMatch(isPlayed: boolean): Promise<EventFixture | undefined> {
    const { addressLabels } = await this.waitForCurrentUser();
    const managed = await firstDefinedValue(this.labels.getTeamsIManage(addressLabels));
    const teams = managed.length ? managed : [await this.getOwnTeam()];
    const ids = new Set(teams.map((team) => team?.contactLabelId));
    const events = (await firstDefinedValue(this.events.viewEvents)).filter(
      (event) =>
        event.eventType === 'Fixture' &&
        isOpenToPublic(event) &&
        event.contactLabelIds.some((id) => ids.has(id)) &&
        (isPlayed ? eventStart(event) < Date.now() : eventStart(event) > Date.now()),
    );
    return this.eventUtils.eventSort(events, isPlayed)[0];
  }

  /** A team that the person manages, or else one that they play in. */
  async getOwnTeam(): Promise<ContactLabel | undefined> {
    const { addressLabels = [] } = await this.waitForCurrentUser();
    const [managed] = await firstDefinedValue(this.labels.getTeamsIManage(addressLabels));
    if (managed) return managed;

    const places = new Set(addressLabels.filter(isLive).map(({ contactLabelId }) => contactLabelId));
    const labels = await firstDefinedValue(this.labels.allContactLabels);
    return labels.find(
      (label) =>
        label.displayTeam && isLive(label) && isInCurrentSeason(label) && places.has(label.contactLabelId),
    );
  }

  /**
   * Waits for the person's teams, which load shortly after the start. Brivel's staff aren't members of the club, so
   * this can time out.
   */
  private async waitForCurrentUser(): Promise<CurrentUser> {
    await withTimeout(firstDefinedValue(this.account.member), TEAMS_TIMEOUT_MS);
    return this.account.getCurrentUser();
  }

  async prepareForGraphic(found: EventFixture[]): Promise<FoundFixtures> {
    const byId = labelsById(await firstDefinedValue(this.labels.allContactLabels));
    const club = this.account.clubService.getCurrentClub();
    const sections = new Map<number, ContactLabel>();
    const sectionOf = new Map<number, number>();
    const fixtures = found.map((event): VimblyFixture => {
      const last = byId.get(event.contactLabelIds[0] ?? -1);
      // In a new season, a team continues as a copy. Use the copy.
      const team = (last?.newSeasonId && byId.get(last.newSeasonId)) || last;
      const section = team && byId.get(team.parentSectionContactLabelId);
      if (section) {
        sections.set(section.contactLabelId, section);
        sectionOf.set(event.eventFixtureId, section.contactLabelId);
      }
      const isCricket = isCricketMatch(event, calcSportCode(club, team && [team]));
      const hasResult = hasMatchResult(event);
      const sentence = hasResult ? this.eventUtils.calcFixtureResult(event) : '';
      const outcome = { won: 'win', drawn: '', lost: 'loss' }[outcomeOf(event) ?? 'drawn'];
      return {
        ...event,
        eventUsersData: undefined,
        opponent: opponentOf(event),
        showScore: hasResult && !isCricket,
        hasScore: hasResult && !isCricket,
        result: sentence ? (isCricket ? outcome : sentence) : null,
        ...(isCricket && {
          homeScore: parseCricketScore(event.homeScore) ?? event.homeScore,
          awayScore: parseCricketScore(event.awayScore) ?? event.awayScore,
        }),
        contactLabels: team ? [{ contactLabelId: team.contactLabelId, name: team.name }] : [],
        ...(team && { teamName: team.name }),
      };
    });
    return {
      fixtures: this.eventUtils.eventSort(fixtures),
      sections: [...sections.values()],
      sectionIdByMatch: sectionOf,
    };
  }
}
