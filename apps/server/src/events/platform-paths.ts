/*
 * Answers requests for football match pages and for cricket scorecards, players and clubs. Matches
 * come from platformMatches, where the presence of goals decides which handler serves them: the
 * football page needs goals, and scorecardOf returns nothing for a match that has them. The player
 * list instead depends on the clubs of the person who asks.
 */
import { fullName } from '@common/members';
import type { PlayCricketClub } from '@common/wire/scorecards';
import { DateTime } from 'luxon';
import { playCricketId } from '../contacts/state';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { Member, World } from '../world';
import { isFinished, matchStatus, platformMatches, scorecardOf } from './platform-matches';

/** Stands in for the websites of leagues, from which the real server loads matches and players. */
export const platformPaths = (world: World): Paths => ({
  'GET /brivel/data/fulltime.jsp': ({ query }) => {
    const matchUrl = query.get('url') ?? '';
    // The check comes first because the URL constructor throws on malformed input.
    const matchId = URL.canParse(matchUrl) ? new URL(matchUrl).searchParams.get('id') : undefined;
    const match = platformMatches(world).get(matchId ?? '');
    refuseUnless(match?.goals, 'We can’t find this match');

    const start = DateTime.fromMillis(match.start, { zone: match.timezone });
    // Goals may be stored before the match is over, so both cells stay empty until it is finished.
    // A postponed match never counts as finished.
    const [homeGoals, awayGoals] = isFinished(match) ? match.goals : ['', ''];
    return new FileResponse(
      'text/html',
      `<!doctype html><html><head><title>Full-Time</title></head><body>
        <div class="fixture-date-time"><span class="bold">${start.toFormat('dd/MM/yy')}</span>
        <span class="color-dark-grey">${start.toFormat('HH:mm')}</span></div>
        <div class="score-container"><div><p>${homeGoals}</p></div><div><p>${awayGoals}</p></div><p>${matchStatus(match)}</p></div>
      </body></html>`,
    );
  },

  'GET /brivel/data/play-cricket/match-detail.jsp': ({ query }) => {
    const scorecard = scorecardOf(world, query.get('matchId') ?? '');
    // An unknown match, or a football match, gives an empty list and not a refusal.
    return { match_details: scorecard ? [scorecard] : [] };
  },

  /** Returns the players of all clubs that the person administers, whatever `siteId` is requested. */
  'GET /brivel/data/play-cricket/players.jsp': ({ query, userId }) => {
    // An id of 123 or a missing one gives an empty player list.
    const isValidSiteId = /^\d{4,5}$/.test(query.get('siteId') ?? '');
    const players = isValidSiteId ? playersInOwnClubs(world, userId) : [];
    return {
      players: players.map(({ userAccountId, addressId }) => {
        const { firstName = '', lastName = '' } = world.accounts.get(userAccountId) ?? {};
        return { name: fullName({ firstName, lastName }), member_id: playCricketId(addressId) };
      }),
    };
  },

  'GET /brivel/data/play-cricket/clubs.json': () => {
    const sides = [...platformMatches(world).values()].flatMap(({ home, away }) => [home, away]);
    // A club that plays in several matches is listed once, under the name from the last match
    // read.
    const clubNames = new Map(sides.map(({ clubId, club }) => [clubId, club]));
    return [...clubNames].map(([siteId, title]): PlayCricketClub => ({ siteId: String(siteId), title }));
  },
});

function playersInOwnClubs(world: World, userId: number): Member[] {
  const ownClubs = world
    .clubsOf(userId)
    .filter(({ club }) => world.membership(club, userId)?.isAdministrator);
  // Members are not merged across clubs, so somebody who plays in two of them is returned twice.
  return ownClubs
    .flatMap(({ club }) => world.members(club))
    .filter(({ roles }) => roles.some(({ isPlayer }) => isPlayer));
}
