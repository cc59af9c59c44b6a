import { fullName } from '@common/members';
import { DAY_MS } from '@common/time';
import { DateTime } from 'luxon';
import { playCricketId } from '../contacts/state';
import { familyNames, mensNames, womensNames } from '../demo/names';
import { Dice } from '../demo/tools';
import type { Team } from '../world';
import { publishMatch, scorecardOf } from './platform-matches';
import type { Side } from './scorecards';
import type { Calendar, StoredEvent } from './state';

/** Puts matches of the demo on the platforms of their leagues. Some of them have changed there. */
export class DemoLeagues {
  constructor(private readonly calendar: Calendar) {}

  /**
   * Publishes a match and returns its data from the platform. `ahead` is 0 for the next match, and the goals are the
   * final score.
   */
  publishMatchOf(
    team: Team,
    match: Partial<StoredEvent>,
    ahead: number,
    [homeGoals, awayGoals]: [number, number],
  ): Partial<StoredEvent> {
    const { world, club } = this.calendar;
    const { timezone, title = '', dravoVoucherId = 0 } = world.clubs.get(club) ?? {};
    const { opponent = '', homeFixture, locationAddress } = match;
    const isCricket = team.name.includes('Cricket');
    const our: Side = {
      clubId: 8000 + dravoVoucherId,
      teamId: 80_000 + team.teamId,
      club: title,
      team: team.name,
      players: isCricket ? this.players(team) : [],
    };
    const their = opponents(opponent, isCricket);
    const [home, away] = homeFixture === 'Home' ? [our, their] : [their, our];
    const start = DateTime.fromMillis(match.matchTime ?? 0, { zone: timezone });
    // Three matches differ from the club’s calendar: the league moved one, postponed another, and corrected a score by
    // one goal.
    const moved = ahead === 1 ? start.plus({ days: 1 }).set({ hour: 11, minute: 30 }) : start;
    const corrected = ahead === -2 ? 1 : 0;
    const fixtureId = publishMatch(world, {
      start: moved.toMillis(),
      timezone: timezone ?? 'Europe/London',
      home,
      away,
      league: isCricket ? 'Coast Indoor League' : 'County League',
      ground: ahead === 1 && isCricket ? 'Port Ellery Leisure Centre' : (locationAddress?.venueName ?? ''),
      isPostponed: ahead === 2,
      ...(!isCricket && { goals: [homeGoals + corrected, awayGoals] }),
    });
    const platformData: StoredEvent['platformData'] = {
      platformName: isCricket ? 'playCricket' : 'fullTime',
      // The platform doesn’t know the number of this match, as if the league had removed the match.
      fixtureId: ahead === 3 ? '404' : fixtureId,
      status: 'New',
      // The club hasn’t checked the moved match yet, so its manager learns about the change on opening it.
      ...(ahead !== 1 && { lastChecked: Date.now() - DAY_MS }),
      ...(isCricket && { homeClubId: home.clubId, awayClubId: away.clubId }),
    };
    const card = isCricket ? scorecardOf(world, fixtureId) : undefined;
    if (!card?.result_description) return { platformData };

    const [first, second] = card.innings.map(({ runs, wickets, overs }) =>
      JSON.stringify({ runs: Number(runs), wickets: Number(wickets), overs }),
    );
    return { platformData, homeScore: first, awayScore: second };
  }

  private players({ teamId, club }: Team): Side['players'] {
    const { world } = this.calendar;
    const own = world.members(club).filter(({ roles }) => roles.some((role) => role.teamId === teamId));
    return own.slice(-11).map(({ addressId, userAccountId }) => {
      const { firstName = '', lastName = '' } = world.accounts.get(userAccountId) ?? {};
      return { id: playCricketId(addressId), name: fullName({ firstName, lastName }) };
    });
  }
}

/** Makes up another club with its players, the same ones at every start. */
function opponents(club: string, withPlayers: boolean): Side {
  const number = [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const dice = new Dice(number);
  const players = Array.from({ length: withPlayers ? 11 : 0 }, (_, index) => ({
    id: number * 100 + index,
    name: `${dice.pick([...mensNames, ...womensNames])} ${dice.pick(familyNames)}`,
  }));
  return { clubId: number, teamId: number * 10, club, team: '1st XI', players };
}
