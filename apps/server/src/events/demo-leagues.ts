import { fullName } from '@common/members';
import { DAY_MS } from '@common/time';
import { DateTime } from 'luxon';
import { playCricketId } from '../contacts/state';
import { familyNames, mensNames, womensNames } from '../demo/names';
import { Dice } from '../demo/tools';
import type { Team } from '../world';
import { type PlatformMatch, publishMatch, scorecardOf } from './platform-matches';
import type { Side } from './scorecards';
import type { Calendar, StoredEvent } from './state';

/**
 * Some matches of the demo are different on the league’s website than in the club’s calendar, so that people can try
 * what the app does then. 0 is the team’s next match, 1 the one after it, and -1 the previous one.
 */
const MOVED_MATCH = 1;
const POSTPONED_MATCH = 2;
const REMOVED_MATCH = 3;
/** The league has corrected the score of this past match by one goal. */
const CORRECTED_MATCH = -2;

const PLAYERS_PER_TEAM = 11;

/** Publishes the demo’s matches on the made-up websites of their leagues. */
export class DemoLeagues {
  constructor(private readonly calendar: Calendar) {}

  /** Publishes a match on the website of its league, and returns the fields that link the club’s event with it. */
  publishMatchOf(
    team: Team,
    match: Partial<StoredEvent>,
    matchNumber: number,
    finalScore: [homeGoals: number, awayGoals: number],
  ): Partial<StoredEvent> {
    const { world } = this.calendar;
    const platformMatch = this.createPlatformMatch(team, match, matchNumber, finalScore);
    const fixtureId = publishMatch(world, platformMatch);

    const isCricket = isCricketTeam(team);
    const platformData: NonNullable<StoredEvent['platformData']> = {
      platformName: isCricket ? 'playCricket' : 'fullTime',
      // The league’s website knows no match with the number 404, as if the league had removed the match.
      fixtureId: matchNumber === REMOVED_MATCH ? '404' : fixtureId,
      status: 'New',
    };
    // For the moved match, `lastChecked` stays empty. So the app compares it with the league’s website when a manager
    // opens it, and reports the change.
    if (matchNumber !== MOVED_MATCH) {
      platformData.lastChecked = Date.now() - DAY_MS;
    }
    if (isCricket) {
      platformData.homeClubId = platformMatch.home.clubId;
      platformData.awayClubId = platformMatch.away.clubId;
    }

    const scorecard = isCricket ? scorecardOf(world, fixtureId) : undefined;
    if (!scorecard?.result_description) return { platformData };

    const [homeScore, awayScore] = scorecard.innings.map(({ runs, wickets, overs }) =>
      JSON.stringify({ runs: Number(runs), wickets: Number(wickets), overs }),
    );
    return { platformData, homeScore, awayScore };
  }

  private createPlatformMatch(
    team: Team,
    match: Partial<StoredEvent>,
    matchNumber: number,
    [homeGoals, awayGoals]: [number, number],
  ): PlatformMatch {
    const { world, club } = this.calendar;
    const timezone = world.clubs.get(club)?.timezone;
    const isCricket = isCricketTeam(team);
    const isMoved = matchNumber === MOVED_MATCH;

    const ownSide = this.createOwnSide(team);
    const opponentSide = createOpponentSide(match.opponent ?? '', isCricket);
    const isHome = match.homeFixture === 'Home';

    const plannedStart = DateTime.fromMillis(match.matchTime ?? 0, { zone: timezone });
    const start = isMoved ? plannedStart.plus({ days: 1 }).set({ hour: 11, minute: 30 }) : plannedStart;
    const plannedGround = match.locationAddress?.venueName ?? '';
    const platformMatch: PlatformMatch = {
      start: start.toMillis(),
      timezone: timezone ?? 'Europe/London',
      home: isHome ? ownSide : opponentSide,
      away: isHome ? opponentSide : ownSide,
      league: isCricket ? 'Coast Indoor League' : 'County League',
      ground: isMoved && isCricket ? 'Port Ellery Leisure Centre' : plannedGround,
      isPostponed: matchNumber === POSTPONED_MATCH,
    };
    if (!isCricket) {
      const addedGoals = matchNumber === CORRECTED_MATCH ? 1 : 0;
      platformMatch.goals = [homeGoals + addedGoals, awayGoals];
    }
    return platformMatch;
  }

  private createOwnSide(team: Team): Side {
    const { world, club } = this.calendar;
    const { title = '', dravoVoucherId = 0 } = world.clubs.get(club) ?? {};
    return {
      clubId: 8000 + dravoVoucherId,
      teamId: 80_000 + team.teamId,
      club: title,
      team: team.name,
      players: isCricketTeam(team) ? this.playersOf(team) : [],
    };
  }

  private playersOf({ teamId, club }: Team): Side['players'] {
    const { world } = this.calendar;
    const teamMembers = world
      .members(club)
      .filter(({ roles }) => roles.some((role) => role.teamId === teamId));
    return teamMembers.slice(-PLAYERS_PER_TEAM).map(({ addressId, userAccountId }) => {
      const { firstName = '', lastName = '' } = world.accounts.get(userAccountId) ?? {};
      return { id: playCricketId(addressId), name: fullName({ firstName, lastName }) };
    });
  }
}

const isCricketTeam = ({ name }: Team) => name.includes('Cricket');

/** Makes up another club with its players, the same ones at every start. */
function createOpponentSide(club: string, hasPlayers: boolean): Side {
  const clubId = [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const dice = new Dice(clubId);
  const playerCount = hasPlayers ? PLAYERS_PER_TEAM : 0;
  const players = Array.from({ length: playerCount }, (_, index) => ({
    id: clubId * 100 + index,
    name: `${dice.pick([...mensNames, ...womensNames])} ${dice.pick(familyNames)}`,
  }));
  return { clubId, teamId: clubId * 10, club, team: '1st XI', players };
}
