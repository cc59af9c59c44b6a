import type { EventsMethods } from '@common/wire/events';
import { DateTime } from 'luxon';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import { areaState } from '../world';
import { createLeague, type LeagueMatch } from './leagues';
import { publishMatch } from './platform-matches';
import { calendarOf } from './state';

const sites = { fa: '/outside/full-time/', cricket: '/outside/play-cricket/' };

/**
 * Stands in for the match lists that the real server reads from the leagues’ websites. Only addresses of the local
 * server are accepted.
 */
export const scrapeHandlers: Handlers<EventsMethods> = {
  matchScrape: ({ type, website, teamId }, session) => {
    refuseUnless(session.canPlanEvents, 'Only managers can do this');
    const site = `${session.world.origin}${sites[type]}`;
    const isKnown = URL.canParse(website) && new URL(website).href.startsWith(site);
    refuseUnless(isKnown, 'This page doesn’t belong to that league');
    const league = createLeague(teamId);
    refuseUnless(league, 'We can’t find this team');
    const games = league.fixtures.flatMap((game) => asOwn(game, session.clubRecord.title));
    return { fixtureJSON: type === 'fa' ? fullTime(games, session) : playCricket(games, session) };
  },
};

/** Puts the requesting club in the place of the league’s first team. */
function asOwn(game: LeagueMatch, club: string): LeagueMatch[] {
  const own = (side: string) => (side === 'Saltmarsh Athletic' ? club : side);
  const [home, away] = [own(game.home), own(game.away)];
  return home === club || away === club ? [{ ...game, home, away }] : [];
}

const groundOf = ({ home }: LeagueMatch, { world, club, clubRecord }: Session) =>
  home === clubRecord.title
    ? ([...calendarOf(world, club).venues.values()][0]?.venueName ?? '')
    : `${home} Ground`;

/** Remembers the number of each requested match, so that the match has the same number next time. */
const pages = areaState(() => new Map<string, string>());

function numberOf(game: LeagueMatch, session: Session): string {
  const { world, clubRecord } = session;
  const key = [game.date.toMillis(), game.home, game.away].join();
  const side = (club: string) => ({ clubId: 0, teamId: 0, club, team: club, players: [] });
  const number =
    pages(world).get(key) ??
    publishMatch(world, {
      start: game.date.toMillis(),
      timezone: clubRecord.timezone,
      home: side(game.home),
      away: side(game.away),
      goals: game.finalScore,
      league: 'County League',
      ground: groundOf(game, session),
    });
  pages(world).set(key, number);
  return number;
}

const fullTime = (games: LeagueMatch[], session: Session) =>
  games.map((game) => [
    numberOf(game, session),
    'County League',
    game.date.toFormat('dd/MM/yy'),
    game.date.toFormat('HH:mm'),
    game.home,
    'VS',
    game.away,
    groundOf(game, session),
  ]);

const headings = [
  'id',
  'status',
  'published',
  'last_updated',
  'league_name',
  'league_id',
  'competition_name',
  'competition_id',
  'competition_type',
  'match_type',
  'game_type',
  'season',
  'match_date',
  'match_time',
  'ground_name',
  'ground_id',
  'ground_latitude',
  'ground_longitude',
  'home_club_name',
  'home_team_name',
  'home_team_id',
  'home_club_id',
  'away_club_name',
  'away_team_name',
  'away_team_id',
  'away_club_id',
];

const playCricket = (games: LeagueMatch[], session: Session) => [
  headings,
  ...games.map((game, index) => [
    String(27_000_000 + index),
    'New',
    'Yes',
    DateTime.now().toFormat('dd/MM/yyyy'),
    'Coast Indoor League',
    '71',
    'Division One',
    '7101',
    'League',
    'Limited Overs',
    'Standard',
    String(game.date.year),
    game.date.toFormat('dd/MM/yyyy'),
    game.date.toFormat('HH:mm'),
    groundOf(game, session),
    String(300 + index),
    '50.72',
    '-1.88',
    game.home,
    '1st XI',
    '811',
    '81',
    game.away,
    '1st XI',
    '821',
    '82',
  ]),
];
