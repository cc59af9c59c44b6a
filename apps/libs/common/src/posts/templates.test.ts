import { describe, expect, it } from 'vitest';
import { distinctColour } from './basics';
import {
  drawTemplate,
  sceneTime,
  templateSounds,
  templates,
  type Kind,
  type Modifications,
} from './templates';

const rows = (list: Record<string, string>[]) =>
  list.map((row, index) => ({
    elements: Object.entries(row).map(([name, text]) => ({ name: name + index, text })),
  }));
const people = (...names: string[]) => rows(names.map((PlayerName) => ({ PlayerName })));
const match = (opponent: string) => ({
  EventDay: 'Sat 13',
  EventTime: '14:00',
  EventTeam: 'Falcons',
  EventOpponent: opponent,
  EventHomeAway: 'Home',
});
const post: Modifications = {
  'clubName.text': 'Saltmarsh',
  'teamName.text': 'Falcons',
  'opponent.text': 'Rovers',
  'headline.text': 'Full Time',
  'homeScore.text': '3',
  'awayScore.text': '1',
  'lastName.text': 'Haddad',
  'Players.elements': people('Haddad', 'Okafor'),
  'SubsStaff.elements': people('Prys'),
  'Events.elements': rows([match('Rovers'), match('Albion')]),
};
const photo = 'http://127.0.0.1/storage/photo.jpg';
const inFront = { 'Media.source': photo };
const behind = { 'BackgroundImage.source': photo };
const designs = (kind: Kind) => templates.filter((template) => template.kind === kind);

describe('every design reacts to', () => {
  const lists: Kind[] = ['fixtures', 'results'];
  it.each<[string, Kind[], Modifications, Modifications?]>([
    ['a photo behind', ['teamsheet', 'result', ...lists], behind],
    ['a photo in front', ['teamsheet', 'result', 'results', 'profile'], inFront],
    ['whether it is in front or behind', ['teamsheet', 'result', 'results'], inFront, behind],
    ['stripes', ['teamsheet', 'result', 'profile', 'squad', ...lists], { 'Stripes.visible': 'false' }],
    ['left or right', ['teamsheet', 'result', 'squad'], { 'headline.x_alignment': '100%' }],
    ['the headline', ['teamsheet', 'result', 'squad', 'profile', ...lists], { 'headline.text': 'Derby' }],
    ['the colour of a squad', ['squad'], { 'Background.fill_color': '#c8102e' }],
    ['the heading of the others', ['teamsheet'], { 'staffHeading.text': 'Bench' }],
    ['where a match is', ['teamsheet'], { 'location.text': 'Marsh Lane' }],
    ['the date line', lists, { 'date.text': '13 – 14 Jun' }],
    ['the day beside the time', lists, { 'Events.showDay': 'false' }],
    ['a sponsor without a logo', ['teamsheet', 'result', 'squad', ...lists], { 'Sponsor1.text': 'Bakery' }],
  ])('%s', (_, kinds, changed, otherwise = {}) => {
    const [layer = ''] = Object.keys(changed);
    const dead = kinds
      .flatMap(designs)
      .filter(({ layers }) => layers.includes(layer))
      .filter(
        (one) => drawTemplate(one, { ...post, ...changed }) === drawTemplate(one, { ...post, ...otherwise }),
      );
    expect(dead.map(({ kind, theme, format }) => [kind, theme, format].join(' '))).toEqual([]);
  });
});

it('shows a long place and opponent in readable letters', () => {
  const long = {
    'opponent.text': 'Club Deportivo Universitario de Villanueva de la Cañada',
    'location.text': 'Polideportivo Municipal Príncipes de Asturias, Pista 3',
  };
  for (const design of designs('teamsheet')) {
    const drawn = drawTemplate(design, { ...post, ...long });
    const [, size] = /font-size="([\d.]+)"[^>]*>[^<]*Pista 3</.exec(drawn) ?? [];
    expect(Number(size), design.theme).toBeGreaterThan(20);
    // The second line doesn't overlap the name above.
    const [, foot] = /y="([\d.]+)"[^>]*>FALCONS</.exec(drawn) ?? [];
    const [, line, high] = /y="([\d.]+)" font-size="([\d.]+)"[^>]*>Full Time/.exec(drawn) ?? [];
    expect(Number(line) - Number(high) * 0.75, design.theme).toBeGreaterThan(Number(foot));
  }
});

it('shows the loser’s score no larger than the winner’s', () => {
  for (const design of designs('result')) {
    const drawn = drawTemplate(design, { ...post, 'homeScore.text': '102', 'awayScore.text': '98' });
    const size = (text: string) => Number(new RegExp(`font-size="([\\d.]+)"[^>]*>${text}<`).exec(drawn)?.[1]);
    expect(size('98'), `${design.theme} ${design.format}`).toBeLessThanOrEqual(size('102'));
  }
});

it('keeps scores above the sponsors', () => {
  const sponsor = { 'Sponsor1.text': 'Bakery' };
  for (const design of designs('result')) {
    const drawing = drawTemplate(design, { ...post, ...sponsor });
    const foot = (text: string) => Number(new RegExp(`y="([\\d.]+)"[^>]*>${text}<`).exec(drawing)?.[1]);
    const strip = [...drawing.matchAll(/<rect [^>]*y="([\d.]+)"[^>]*fill="#ffffff"/g)].at(-1)?.[1];
    expect(Math.max(foot('3'), foot('1')), `${design.theme} ${design.format}`).toBeLessThan(Number(strip));
  }
});

it('separates the second list of a squad from the first', () => {
  for (const design of designs('squad')) {
    const [all, three] = [people('Haddad', 'Okafor', 'Lee', 'Prys'), people('Haddad', 'Okafor', 'Lee')];
    const together = drawTemplate(design, { ...post, 'Players.elements': all, 'SubsStaff.elements': [] });
    expect(drawTemplate(design, { ...post, 'Players.elements': three })).not.toBe(together);
  }
});

const shown = (drawing: string, text: string) => drawing.split(`>${text}<`).length - 1;

it('shows a heading between matches once, above its matches', () => {
  const events = rows([match('Rovers'), { EventSubtitle: 'Juniors' }, match('Albion'), match('Town')]);
  for (const design of [...designs('fixtures'), ...designs('results')]) {
    const drawing = drawTemplate(design, { ...post, 'Events.elements': events });
    expect(shown(drawing, 'JUNIORS')).toBe(1);
    const places = ['ROVERS', 'JUNIORS', 'ALBION'].map((text) => {
      const [, y] = new RegExp(`y="([\\d.]+)"[^>]*>${text}<`).exec(drawing) ?? [];
      return Number(y);
    });
    expect(places).toEqual([...places].sort((one, other) => one - other));
  }
});

it('shows where each match is, even if there are many', () => {
  const away = { ...match('Albion'), EventHomeAway: 'Away', EventPlace: 'Fuera' };
  for (const count of [3, 10]) {
    const events = rows([...Array.from({ length: count }, () => match('Rovers')), away]);
    for (const design of designs('fixtures')) {
      const drawing = drawTemplate(design, { ...post, 'Events.elements': events });
      expect(drawing, `${design.theme} ${design.format} ${count}`).toContain('Fuera');
    }
  }
});

it('keeps the names of a team sheet large even if one of them is long', () => {
  const names = [
    'Haddad',
    'Okafor',
    'Smith',
    'Jones',
    'Lee',
    'Fox',
    'Ng',
    'Brown',
    'White',
    'Green',
    'Black',
  ];
  const size = (last: string) => {
    const [design] = designs('teamsheet').filter(({ theme }) => theme === 'shirt');
    const drawing = drawTemplate(design!, { ...post, 'Players.elements': people(...names, last) });
    return Number(/font-size="([\d.]+)"[^>]*>HADDAD</.exec(drawing)?.[1]);
  };
  expect(size('Featherstonehaugh-Abercrombie')).toBe(size('Marsh'));
});

it('freezes a player’s video after its duration, and stops its sound', () => {
  const film = {
    'Media.source': 'http://127.0.0.1/storage/walk.mp4',
    'Media.duration': '6 s',
    'Media.trim_start': '2 s',
  };
  for (const design of designs('profile')) {
    const at = (time: number) => /#t=([\d.]+)/.exec(drawTemplate(design, { ...post, ...film }, time))?.[1];
    expect([at(3), at(7), at(9)]).toEqual(['5.00', '8.00', '8.00']);
    expect(templateSounds(design, { ...film, 'Media.volume': '50%' })).toMatchObject([
      { from: 2, length: 6 },
    ]);
  }
});

it('shows each player of a squad with their video, its position and sound, and their note', () => {
  const film = { source: 'http://127.0.0.1/storage/walk.mp4', trim_start: '2 s', volume: '40%', x: '0%' };
  const elements = [
    { name: 'PlayerName0', text: 'Haddad' },
    { name: 'PlayerNote0', text: 'Top scorer' },
    { name: 'PlayerPhoto0', ...film },
  ];
  const squad = { 'Players.elements': [{ elements }], 'Players.duration': 3 };
  for (const design of designs('squad')) {
    const alone = drawTemplate(design, squad, 5.5);
    expect(alone).toContain('walk.mp4#t=3.50');
    expect(alone.toLowerCase()).toContain('top scorer');
    const middle = [{ elements: [{ ...elements[2], x: '50%' }, elements[0], elements[1]] }];
    expect(drawTemplate(design, { ...squad, 'Players.elements': middle }, 5.5)).not.toBe(alone);
    expect(templateSounds(design, squad)).toMatchObject([{ at: 4, from: 2, length: 3, volume: 0.4 }]);
  }
});

it('finds the time at which a video shows a photo', () => {
  const photos = [0, 2].map((place) => ({ name: `Photo${place}`, source: photo, duration: 4 }));
  for (const { id } of designs('photo')) {
    const reel = { 'title.text': 'Derby', 'Photos.elements': photos };
    const times = ['title', 'Photo0', 'Photo2', 'Photo1'].map((element) => sceneTime(id, reel, element));
    expect(times).toEqual([1, 3.5, 7.5, undefined]);
  }
});

it.each([
  ['the same green', '#14503f', '#14503f', '#ffffff'],
  ['nearly the same yellow', '#ffe27a', '#ffe07a', '#0d100e'],
  ['a red as dark as the green', '#a51d24', '#14503f', '#a51d24'],
])('makes %s visible on the colour behind it', (_, colour, below, seen) =>
  expect(distinctColour(colour, below)).toBe(seen),
);

it('never begins a line with the dot between two notes', () => {
  const notes = { 'firstName.text': 'Oluwaseun', 'tagLine.text': 'Player of the match, and of the season' };
  for (const design of designs('profile')) {
    expect(drawTemplate(design, { ...post, ...notes })).not.toMatch(/>\s*·/);
  }
});

it('keeps a long caption readable beside its picture', () => {
  const caption =
    'What a day it was at Oxley Recreation Ground, where the Under 12 Otters came back from three goals down ' +
    'at half time to win in the very last minute of the match, in pouring rain';
  const photos = [{ source: photo, duration: 4, elements: [{ text: caption }] }];
  for (const design of designs('photo')) {
    const drawing = drawTemplate(design, { 'Photos.elements': photos }, 3);
    const sizes = [...drawing.matchAll(/font-size="([\d.]+)"/g)].map(([, size]) => Number(size));
    expect(Math.min(...sizes), `${design.theme} ${design.format}`).toBeGreaterThan(40);
  }
});
