import { Dice } from './tools';

const skins = ['#f3cfb8', '#f1c9a0', '#dba47a', '#b97a50', '#8a5433', '#5c3826'];
const hairs = ['#1c1a1d', '#2f2019', '#5a3a22', '#8c5a2b', '#b5532a', '#d8a54a', '#c9ccd1'];
const walls = ['#e7dcf3', '#d8dff5', '#fadfb0', '#cfe5e0', '#f7d0c0', '#dcecc8', '#f3d6e6'];
const shirts = ['#7b1e3e', '#8fcbec', '#4a6e5c', '#0a6b70', '#2d4a7c'];

/** Hair behind the head and in front of it. */
const cuts: [behind: string, front: string][] = [
  ['', 'M27 41c-6-30 40-30 34 0-1-8-4-12-8-14-8 3-16 3-21 2-3 3-4 7-5 12z'],
  ['', 'M26 40c-4-10-1-18 4-19 8-9 22-7 27 1 5 2 7 8 5 18-1-6-3-10-6-12-7 2-16 1-24-1-4 3-5 7-6 13z'],
  ['M25 74c-4-14-3-52 19-52s23 38 19 52z', 'M28 40c0-22 32-22 32 0-3-8-8-11-13-12-5 4-14 5-19 12z'],
  ['M44 8a7 7 0 1 0 .1 0z', 'M28 40c-3-26 35-26 32 0-2-7-6-12-16-12s-14 5-16 12z'],
  ['M22 38a22 21 0 1 1 44 0 12 12 0 0 1-6 11H28a12 12 0 0 1-6-11z', 'M28 38c2-15 30-15 32 0-7-7-25-7-32 0z'],
  ['', 'M28 36c0-20 32-20 32 0-5-7-27-7-32 0z'],
];
const scarf: [string, string] = [
  'M22 78c-3-14-1-58 22-58s25 44 22 58z',
  'M27 46c-4-30 38-30 34 0-2-12-8-17-17-17s-15 5-17 17z',
];

export interface Looks {
  skin: number;
  hair: string;
  cut: [string, string];
  glasses: boolean;
  shirt: string;
  wall: string;
}

/** A face that belongs to the seed; what is named stays. */
export function portrait(seed: number, { scarf: covered = false, ...looks }: Partial<Looks> & Scarf = {}) {
  const dice = new Dice(seed * 7919);
  const skin = skins[looks.skin ?? dice.between(0, skins.length - 1)];
  const { hair, cut, glasses, shirt, wall } = {
    hair: dice.pick(hairs),
    cut: dice.pick(cuts),
    glasses: dice.chance(0.2),
    shirt: dice.pick(shirts),
    wall: dice.pick(walls),
    ...(covered && { cut: scarf, hair: '#1f5066' }),
    ...looks,
  };
  const lenses = 'M31 42a6.5 6.5 0 1 0 13 0 6.5 6.5 0 1 0-13 0zm13 0a6.5 6.5 0 1 0 13 0 6.5 6.5 0 1 0-13 0z';
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 88 88">',
    `<path fill="${wall}" d="M0 0h88v88H0z"/>`,
    cut[0] && `<path d="${cut[0]}" fill="${hair}"/>`,
    `<path d="M8 90c2-18 14-23 36-23s34 5 36 23z" fill="${shirt}"/>`,
    `<path d="M36 54h16v13c-4 6-12 6-16 0z" fill="${skin}"/>`,
    `<ellipse cx="44" cy="42" rx="16" ry="19" fill="${skin}"/>`,
    `<path d="${cut[1]}" fill="${hair}"/>`,
    '<path d="M36 50c4 5 12 5 16 0" fill="none" stroke="#2b1d18" stroke-width="2.2" stroke-linecap="round"/>',
    '<circle cx="37.5" cy="42" r="2" fill="#2b1d18"/><circle cx="50.5" cy="42" r="2" fill="#2b1d18"/>',
    glasses && `<path d="${lenses}" fill="none" stroke="#333" stroke-width="1.8"/>`,
    '</svg>',
  ]
    .filter(Boolean)
    .join('');
}

interface Scarf {
  scarf?: boolean;
}
