import { isCancelled, isExistingEvent } from '@common/events';
import { DateTime } from 'luxon';
import { Dice } from '../demo/tools';
import { FileResponse, refuseUnless, type Paths } from '../handlers';
import type { World } from '../world';
import { calendarPaths } from './calendar-file';
import { createLeague, type League, type LeagueMatch } from './leagues';
import { platformPaths } from './platform-paths';
import { eventsOf, sharedEventIdsOf } from './state';

/**
 * Stands in for pages of other websites that the real server loads, such as those of leagues, and for its maps and
 * weather.
 */
export const paths = (world: World): Paths => ({
  ...calendarPaths(world),
  'GET /brivel/maps/map.jsp': ({ query }) => new FileResponse('image/svg+xml', map(query)),

  'GET /brivel/weather/5dayFromGeo.jsp': ({ query }) => JSON.stringify({ list: forecast(query) }),

  'GET /brivel/gms/league.jsp': ({ query }) => {
    const league = createLeague(query.get('leagueId') ?? '');
    refuseUnless(league, 'We can’t find this league');
    const { fixtures, results } = league;
    return page(`<div class="page-contents">${games(fixtures)}</div>
      <div>${games(results, 'id="table_2"')}</div>${table(league, 'id="ehLeagueTable"')}`);
  },

  'GET /brivel/flPages/cup.jsp': ({ query }) => {
    const cup = createLeague(query.get('divisionId') ?? '');
    refuseUnless(cup, 'We can’t find this cup');
    return page(`<h1>Next round</h1>${games(cup.fixtures)}<h1>Results</h1>${games(cup.results)}`);
  },

  /** Whatever address is requested, this returns the page of a made-up league. */
  'GET /brivel/gms/domGrab.jsp': ({ query }) => {
    const address = query.get('url') ?? '';
    const league = createLeague(/\d+/.exec(address)?.[0] ?? '7');
    refuseUnless(league, 'We can’t find this league');
    if (query.get('querySelector') === '.js-fixtures-list') {
      return page(`<div class="js-fixtures-list">${games(league.fixtures, '', fixtureHeads)}</div>`);
    }
    return page(`<div class="c-table-container">${table(league, 'class="js-competition-table"')}</div>`);
  },

  ...platformPaths(world),

  'GET /brivel/events/event/': ({ subpath }) => {
    const [club = '', id] = subpath.split('/');
    const event = sharedEventIdsOf(world).has(Number(id)) ? eventsOf(world)(club).get(Number(id)) : undefined;
    refuseUnless(
      event && isExistingEvent(event) && !event.publishOptions?.draftEvent,
      'We can’t find this event',
    );
    const { title, startDate, matchTime, locationAddress } = event;
    const { title: clubTitle = '', timezone } = world.clubs.get(club) ?? {};
    const start = DateTime.fromMillis(matchTime > 0 ? matchTime : startDate, {
      zone: timezone,
      locale: 'en-GB',
    });
    const hasTime = matchTime > 0 || start.hour + start.minute > 0;
    return page(`<h1>${escape(title)}</h1><p>${escape(clubTitle)}</p>
      <p>${start.toFormat(hasTime ? 'cccc d LLLL yyyy, HH:mm' : 'cccc d LLLL yyyy')}${isCancelled(event) ? ' (cancelled)' : ''}</p>
      <p>${escape(locationAddress?.venueName ?? '')}</p>`);
  },
});

const page = (body: string) =>
  new FileResponse(
    'text/html',
    `<!doctype html><html><head><title>League</title></head><body>${body}</body></html>`,
  );

const fixtureHeads = ['Date', 'Home Team', 'Start Time', 'Away Team'];

function games(list: LeagueMatch[], attributes = '', heads: string[] = []): string {
  const head = heads.length ? `<tr>${heads.map((text) => `<th>${text}</th>`).join('')}</tr>` : '';
  const rows = list.map(
    ({ date, home, away, result = date.toFormat('HH:mm') }) =>
      `<tr><td>${date.toFormat('dd/MM/yy')}</td><td>${escape(home)}</td><td>${result}</td><td><a href="#">${escape(away)}</a></td></tr>`,
  );
  return `<table ${attributes}>${head}${rows.join('')}</table>`;
}

function table({ table: standings }: League, attributes: string): string {
  const heads = ['', 'Team', 'P', 'W', 'D', 'L', 'GD', 'Pts'].map((head) => `<th>${head}</th>`);
  const rows = standings.map(({ team, played, won, drawn, lost, goalDifference, points }, index) => {
    const cells = [index + 1, escape(team), played, won, drawn, lost, goalDifference, points];
    return `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`;
  });
  return `<table ${attributes}><tr>${heads.join('')}</tr>${rows.join('')}</table>`;
}

const escape = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`);

/** Draws a made-up map with a pin. The same place always looks the same. */
function map(query: URLSearchParams): string {
  const number = (name: string, most: number) => Math.min(Math.abs(Number(query.get(name))) || most, most);
  const [width, height] = [number('width', 1200), number('height', 1200)];
  const colour = /^[\da-f]{6}$/i.test(query.get('pinColour') ?? '') ? query.get('pinColour') : '7b1e3e';
  const dice = new Dice(
    Math.round(Number(query.get('lat')) * 7919 + Number(query.get('long')) * 104_729) || 1,
  );
  const street = () => {
    const [from, to] = [dice.between(0, height), dice.between(0, height)];
    return `<path d="M0 ${from}Q${width / 2} ${dice.between(0, height)} ${width} ${to}" fill="none" stroke="#fff" stroke-width="${dice.between(6, 14)}"/>`;
  };
  const [x, y] = [width / 2, height / 2];
  const river = dice.between(Math.round(height * 0.7), height);
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${width} ${height}">
    <path fill="#dfe9dc" d="M0 0h${width}v${height}H0z"/>
    <path fill="#b9dcec" d="M0 ${river}Q${x} ${river - 50} ${width} ${river + 20}V${height}H0z"/>
    ${street()}${street()}${street()}
    <path fill="#8fc49b" stroke="#fff" stroke-width="3" d="M${x - 50} ${y - 10}h100v64h-100zM${x} ${y - 10}v64"/>
    <path fill="#${colour}" stroke="#fff" stroke-width="3" d="M${x} ${y + 22}c-26-34-24-62 0-62s26 28 0 62z"/>
    <circle cx="${x}" cy="${y - 17}" r="7" fill="#fff"/></svg>`;
}

const skies = [
  ['10d', 'light rain'],
  ['04d', 'overcast clouds'],
  ['03d', 'scattered clouds'],
  ['01d', 'clear sky'],
  ['09d', 'shower rain'],
] as const;

/** A made-up weather forecast in steps of three hours. It is the same for the same place and day. */
function forecast(query: URLSearchParams) {
  const start = DateTime.utc().startOf('day');
  const dice = new Dice(Math.round(Number(query.get('lat')) * 997) + start.ordinal);
  return Array.from({ length: 48 }, (_, step) => {
    const time = start.plus({ hours: step * 3 });
    const [icon, description] = dice.pick(skies);
    return {
      dt: time.toSeconds(),
      main: { temp: 279.15 + 5 * Math.sin(((time.hour - 8) / 12) * Math.PI) + dice.between(0, 3) },
      wind: { speed: dice.between(2, 14) },
      weather: [{ icon, description }],
    };
  });
}
