import type { EventsMethods } from '@common/wire/events';
import { DateTime } from 'luxon';
import { areaState } from '../area-state';
import { type Handlers, refuseUnless, type Session } from '../handlers';
import { createLeague, type LeagueMatch } from './leagues';
import { publishMatch } from './platform-matches';
import type { Side } from './scorecards';
import { calendarOf } from './state';

/** The pages of the local server that stand for the websites of leagues. */
const leagueSites = { fa: '/outside/full-time/', cricket: '/outside/play-cricket/' };

/**
 * Stands in for the match lists that the real server reads from the leagues’ websites. Only addresses of the local
 * server are accepted.
 */
export const scrapeHandlers: Handlers<EventsMethods> = {
  matchScrape: ({ type, website, teamId }, session) => {
    refuseUnless(session.canPlanEvents, 'Only managers can do this');
    const siteUrl = `${session.world.origin}${leagueSites[type]}`;
    const isPageOfSite = URL.canParse(website) && new URL(website).href.startsWith(siteUrl);
    refuseUnless(isPageOfSite, 'This page doesn’t belong to that league');
    const league = createLeague(teamId);
    refuseUnless(league, 'We can’t find this team');

    const ownMatches = matchesOfClub(league.fixtures, session.clubRecord.title);
    return {
      fixtureJSON: type === 'fa' ? fullTimeRows(ownMatches, session) : playCricketRows(ownMatches, session),
    };
  },
};

/** Returns the matches of the league’s first team, and gives this team the name of the club. */
function matchesOfClub(matches: LeagueMatch[], clubTitle: string): LeagueMatch[] {
  const withClubTitle = (team: string) => (team === 'Saltmarsh Athletic' ? clubTitle : team);
  return matches
    .map((match) => ({ ...match, home: withClubTitle(match.home), away: withClubTitle(match.away) }))
    .filter(({ home, away }) => home === clubTitle || away === clubTitle);
}

function groundOf({ home }: LeagueMatch, { world, club, clubRecord }: Session): string {
  const isHomeMatch = home === clubRecord.title;
  if (!isHomeMatch) return `${home} Ground`;

  const [firstVenue] = calendarOf(world, club).venues.values();
  return firstVenue?.venueName ?? '';
}

/**
 * The number of each match on the league’s website. It is stored, so that the match has the same number in the next
 * request.
 */
const fixtureIdsOf = areaState(() => new Map<string, string>());

function fixtureIdOf(match: LeagueMatch, session: Session): string {
  const { world, clubRecord } = session;
  const { date, home, away, finalScore } = match;
  const fixtureIds = fixtureIdsOf(world);
  const key = [date.toMillis(), home, away].join();
  const knownId = fixtureIds.get(key);
  if (knownId) return knownId;

  const fixtureId = publishMatch(world, {
    start: date.toMillis(),
    timezone: clubRecord.timezone,
    home: createSide(home),
    away: createSide(away),
    goals: finalScore,
    league: 'County League',
    ground: groundOf(match, session),
  });
  fixtureIds.set(key, fixtureId);
  return fixtureId;
}

const createSide = (club: string): Side => ({ clubId: 0, teamId: 0, club, team: club, players: [] });

/** The rows of a match list as Full-Time publishes it, without headings. */
const fullTimeRows = (matches: LeagueMatch[], session: Session) =>
  matches.map((match) => [
    fixtureIdOf(match, session),
    'County League',
    match.date.toFormat('dd/MM/yy'),
    match.date.toFormat('HH:mm'),
    match.home,
    'VS',
    match.away,
    groundOf(match, session),
  ]);

const playCricketHeadings = [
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

/** The rows of a match list as Play-Cricket publishes it, with the headings first. */
const playCricketRows = (matches: LeagueMatch[], session: Session) => [
  playCricketHeadings,
  ...matches.map((match, index) => [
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
    String(match.date.year),
    match.date.toFormat('dd/MM/yyyy'),
    match.date.toFormat('HH:mm'),
    groundOf(match, session),
    String(300 + index),
    '50.72',
    '-1.88',
    match.home,
    '1st XI',
    '811',
    '81',
    match.away,
    '1st XI',
    '821',
    '82',
  ]),
];
