/*
 * Builds the table of GET handlers for league, cup, map, weather and event pages. The handlers
 * written here read their query or subpath, gather or make up data, and pass it to small helpers
 * that return HTML, SVG or JSON text. Of these handlers, only the event page reads the world; the
 * league pages get their data from createLeague, and maps and forecasts come from seeded dice.
 * Calendar and platform handlers are spread into the same object, so if two keys are equal, the
 * later one wins.
 */
import { isCancelled, isExistingEvent } from '@common/events';
import { DateTime } from 'luxon';
import { Dice } from '../demo/tools';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';
import { calendarPaths } from './calendar-file';
import { createLeague, type LeagueMatch, type Standing } from './leagues';
import { platformPaths } from './platform-paths';
import { eventsOf, sharedEventIdsOf, type StoredEvent } from './state';

/**
 * Stands in for pages of other websites that the real server loads, such as those of leagues, and for its maps and
 * weather.
 */
export const paths = (world: World): Paths => ({
  ...calendarPaths(world),
  'GET /brivel/maps/map.jsp': ({ query }) => new FileResponse('image/svg+xml', drawMap(query)),

  'GET /brivel/weather/5dayFromGeo.jsp': ({ query }) => JSON.stringify({ list: makeUpForecast(query) }),

  'GET /brivel/gms/league.jsp': ({ query }) => {
    const league = createLeague(query.get('leagueId') ?? '');
    // This must come before the tables are built, because the lines below read the league without
    // another check.
    refuseUnless(league, 'We can’t find this league');

    const fixtures = `<div class="page-contents">${matchTable(league.fixtures)}</div>`;
    const results = `<div>${matchTable(league.results, 'id="table_2"')}</div>`;
    const standings = standingsTable(league.standings, 'id="ehLeagueTable"');
    return htmlPage(`${fixtures}\n${results}${standings}`);
  },

  'GET /brivel/flPages/cup.jsp': ({ query }) => {
    const cup = createLeague(query.get('divisionId') ?? '');
    refuseUnless(cup, 'We can’t find this cup');
    return htmlPage(
      `<h1>Next round</h1>${matchTable(cup.fixtures)}<h1>Results</h1>${matchTable(cup.results)}`,
    );
  },

  /** Always returns the page of a made-up league, whatever address the app requests. */
  'GET /brivel/gms/domGrab.jsp': ({ query }) => {
    const requestedUrl = query.get('url') ?? '';
    // The first run of digits counts, so an address with /2024/table/55 gives 2024 and not 55. An
    // address without digits gives league 7.
    const leagueId = /\d+/.exec(requestedUrl)?.[0] ?? '7';
    const league = createLeague(leagueId);
    refuseUnless(league, 'We can’t find this league');

    // Only this exact selector gets the fixtures. Another selector, or none, gets the standings.
    const needsFixtures = query.get('querySelector') === '.js-fixtures-list';
    if (needsFixtures) {
      const table = matchTable(league.fixtures, '', ['Date', 'Home Team', 'Start Time', 'Away Team']);
      return htmlPage(`<div class="js-fixtures-list">${table}</div>`);
    }
    const table = standingsTable(league.standings, 'class="js-competition-table"');
    return htmlPage(`<div class="c-table-container">${table}</div>`);
  },

  ...platformPaths(world),

  'GET /brivel/events/event/': ({ subpath }) => {
    const [club = '', id] = subpath.split('/');
    // Without a second part in the subpath, id is undefined and this becomes NaN.
    const eventFixtureId = Number(id);
    const isShared = sharedEventIdsOf(world).has(eventFixtureId);
    const event = isShared ? eventsOf(world)(club).get(eventFixtureId) : undefined;
    const isPublished = event && isExistingEvent(event) && !event.publishOptions?.draftEvent;
    // An event that isn’t shared, isn’t found in this club or is still a draft gets the same
    // refusal, so the reply doesn’t tell which it was.
    refuseUnless(isPublished, 'We can’t find this event');

    const { title: clubTitle = '', timezone } = world.clubs.get(club) ?? {};
    return htmlPage(`<h1>${escapeHtml(event.title)}</h1><p>${escapeHtml(clubTitle)}</p>
      <p>${formatStart(event, timezone)}${isCancelled(event) ? ' (cancelled)' : ''}</p>
      <p>${escapeHtml(event.locationAddress?.venueName ?? '')}</p>`);
  },
});

function formatStart({ startDate, matchTime }: StoredEvent, timezone: string | undefined): string {
  const startMs = matchTime > 0 ? matchTime : startDate;
  const start = DateTime.fromMillis(startMs, { zone: timezone, locale: 'en-GB' });
  // Midnight in the given zone means that startDate holds only a day. A startDate at 19:30 is
  // shown with its time, and one at 00:00 without, but a matchTime at 00:00 still shows 00:00.
  const isMidnight = start.hour === 0 && start.minute === 0;
  const hasTime = matchTime > 0 || !isMidnight;
  return start.toFormat(hasTime ? 'cccc d LLLL yyyy, HH:mm' : 'cccc d LLLL yyyy');
}

/**
 * The body goes into the page as it is, so callers have to escape text from events and clubs
 * first.
 */
const htmlPage = (body: string) =>
  new FileResponse(
    'text/html',
    `<!doctype html><html><head><title>League</title></head><body>${body}</body></html>`,
  );

const headerRow = (headings: string[]) =>
  `<tr>${headings.map((heading) => `<th>${heading}</th>`).join('')}</tr>`;

/** A table of matches with their results, or with their times if they are still to come. */
function matchTable(matches: LeagueMatch[], attributes = '', headings: string[] = []): string {
  const rows = matches.map((match) => {
    const date = match.date.toFormat('dd/MM/yy');
    // Only a null or undefined result falls back to the time.
    const resultOrTime = match.result ?? match.date.toFormat('HH:mm');
    const away = `<a href="#">${escapeHtml(match.away)}</a>`;
    // The order of these cells has to fit the headings that callers pass, such as Date, Home Team,
    // Start Time, Away Team.
    return `<tr><td>${date}</td><td>${escapeHtml(match.home)}</td><td>${resultOrTime}</td><td>${away}</td></tr>`;
  });
  const header = headings.length ? headerRow(headings) : '';
  return `<table ${attributes}>${header}${rows.join('')}</table>`;
}

function standingsTable(standings: Standing[], attributes: string): string {
  const rows = standings.map(({ team, played, won, drawn, lost, goalDifference, points }, index) => {
    // The position is just the index plus one, so the standings must arrive already sorted. The
    // eight cells match the eight headings below, of which the first is blank.
    const cells = [index + 1, escapeHtml(team), played, won, drawn, lost, goalDifference, points];
    return `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`;
  });
  const header = headerRow(['', 'Team', 'P', 'W', 'D', 'L', 'GD', 'Pts']);
  return `<table ${attributes}>${header}${rows.join('')}</table>`;
}

/**
 * Writes decimal references, such as &#60; for a less-than sign. A single pass keeps the
 * ampersands of new references from being escaped again.
 */
const escapeHtml = (text: string) => text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);

const MAX_MAP_SIZE = 1200;

/** Draws a made-up map with a pin. The same place always looks the same. */
function drawMap(query: URLSearchParams): string {
  const width = readMapSize(query, 'width');
  const height = readMapSize(query, 'height');
  const requestedColour = query.get('pinColour') ?? '';
  // The value ends up inside an SVG attribute, so only six hex digits are accepted. They come
  // without a hash, which the pin’s path adds.
  const isColour = /^[\da-f]{6}$/i.test(requestedColour);
  const pinColour = isColour ? requestedColour : '7b1e3e';

  // For latitude 51.5 and longitude -0.1, this is 407828.5 - 10472.9, rounded to 397356. Missing
  // coordinates count as 0, and a seed of 0 or NaN is replaced by 1 below.
  const seed = Math.round(Number(query.get('lat')) * 7919 + Number(query.get('long')) * 104_729);
  const dice = new Dice(seed || 1);
  // The river is rolled before the streets. Another order of rolls would give the same place a
  // different map.
  const riverY = dice.between(Math.round(height * 0.7), height);
  const drawStreet = () => {
    const [startY, endY] = [dice.between(0, height), dice.between(0, height)];
    return `<path d="M0 ${startY}Q${width / 2} ${dice.between(0, height)} ${width} ${endY}" fill="none" stroke="#fff" stroke-width="${dice.between(6, 14)}"/>`;
  };
  const [x, y] = [width / 2, height / 2];
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">
    <path fill="#dfe9dc" d="M0 0h${width}v${height}H0z"/>
    <path fill="#b9dcec" d="M0 ${riverY}Q${x} ${riverY - 50} ${width} ${riverY + 20}V${height}H0z"/>
    ${drawStreet()}${drawStreet()}${drawStreet()}
    <path fill="#8fc49b" stroke="#fff" stroke-width="3" d="M${x - 50} ${y - 10}h100v64h-100zM${x} ${y - 10}v64"/>
    <path fill="#${pinColour}" stroke="#fff" stroke-width="3" d="M${x} ${y + 22}c-26-34-24-62 0-62s26 28 0 62z"/>
    <circle cx="${x}" cy="${y - 17}" r="7" fill="#fff"/></svg>`;
}

function readMapSize(query: URLSearchParams, name: 'width' | 'height'): number {
  // A missing, zero or unreadable size becomes 1200. A size of -300 becomes 300, and 5000 is cut
  // to 1200.
  const size = Math.abs(Number(query.get(name))) || MAX_MAP_SIZE;
  return Math.min(size, MAX_MAP_SIZE);
}

const skies = [
  ['10d', 'light rain'],
  ['04d', 'overcast clouds'],
  ['03d', 'scattered clouds'],
  ['01d', 'clear sky'],
  ['09d', 'shower rain'],
] as const;

/** Makes up a weather forecast in steps of three hours. It is the same for the same place and day. */
function makeUpForecast(query: URLSearchParams) {
  const today = DateTime.utc().startOf('day');
  // The longitude plays no part. Latitude 51.5 on day 100 of the year gives 51346 + 100 = 51446.
  const dice = new Dice(Math.round(Number(query.get('lat')) * 997) + today.ordinal);
  // 48 steps of three hours cover six days, starting at midnight UTC.
  return Array.from({ length: 48 }, (_, step) => {
    const time = today.plus({ hours: step * 3 });
    const [icon, description] = dice.pick(skies);
    // Days are warmer than nights. The temperature is in kelvins.
    const dailyCurve = Math.sin(((time.hour - 8) / 12) * Math.PI);
    return {
      dt: time.toSeconds(),
      main: { temp: 279.15 + 5 * dailyCurve + dice.between(0, 3) },
      wind: { speed: dice.between(2, 14) },
      weather: [{ icon, description }],
    };
  });
}
