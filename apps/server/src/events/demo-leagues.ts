import { fullName } from '@common/members';
import { DAY_MS } from '@common/time';
import { DateTime } from 'luxon';
import { playCricketId } from '../contacts/state';
import { families, men, women } from '../demo/names';
import { Dice } from '../demo/tools';
import type { Team } from '../world';
import { publishMatch, scorecardOf } from './platform-matches';
import type { Side } from './scorecards';
import type { Calendar, KeptEvent } from './state';

/** Puts matches of the demo on their leagues' platforms, where some of them have changed. */
export class Leagues {
  constructor(private readonly calendar: Calendar) {}

  /** What the match learns from there. `ahead` counts from the next match on; the goals are those it will have. */
  link(
    team: Team,
    match: Partial<KeptEvent>,
    ahead: number,
    [homeGoals, awayGoals]: [number, number],
  ): Partial<KeptEvent> {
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
    // The league moved one, its pitch can't be played on, and somebody reported a goal more.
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
    const platformData: KeptEvent['platformData'] = {
      platformName: isCricket ? 'playCricket' : 'fullTime',
      // One whose page is gone.
      fixtureId: ahead === 3 ? '404' : fixtureId,
      status: 'New',
      // Of the one that was moved, its manager hears on opening it.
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

/** Another club: the same people each time. */
function opponents(club: string, withPlayers: boolean): Side {
  const number = [...club].reduce((sum, letter) => sum + letter.charCodeAt(0), 0);
  const dice = new Dice(number);
  const players = Array.from({ length: withPlayers ? 11 : 0 }, (_, index) => ({
    id: number * 100 + index,
    name: `${dice.pick([...men, ...women])} ${dice.pick(families)}`,
  }));
  return { clubId: number, teamId: number * 10, club, team: '1st XI', players };
}
