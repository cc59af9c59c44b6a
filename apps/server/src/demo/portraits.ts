/*
 * Builds a portrait as SVG text from an account. Dice seeded with the account's id choose the
 * looks, and fixed looks for some full names then replace these choices. The shapes are finally
 * stacked from the wall to the glasses. Because all choices come from one series of rolls, their
 * order is part of the result.
 */
import { fullName } from '@common/members';
import type { Account } from '../world';
import { Dice } from './tools';

/**
 * The order matters: `mainCharacterLooks` refers to these colours by index, and
 * `possibleHairColours` treats the last three as dark.
 */
const skins = ['#f3cfb8', '#f1c9a0', '#dba47a', '#b97a50', '#8a5433', '#5c3826'];
const darkHair = ['#1c1a1d', '#2f2019', '#3a2a20'];
const hair = [...darkHair, '#5a3a22', '#8c5a2b', '#b5532a', '#d8a54a'];
const grey = ['#c9ccd1', '#a9adb3', '#e4e2dd'];
const walls = ['#e7dcf3', '#d8dff5', '#fadfb0', '#cfe5e0', '#f7d0c0', '#dcecc8', '#f3d6e6'];
const shirts = ['#7b1e3e', '#8fcbec', '#4a6e5c', '#0a6b70', '#2d4a7c'];

/**
 * Shared front part for the styles that differ only behind the head.
 */
const cap = 'M28 37c-2-22 34-22 32 0-4-8-10-9-16-9s-12 1-16 9z';
/** The drawings of hair styles. The first part of each is behind the head, and the second is in front of it. */
const hairStyles = {
  short: ['', 'M28 36c0-20 32-20 32 0-5-7-27-7-32 0z'],
  swept: ['', 'M27 41c-6-30 40-30 34 0-1-8-4-12-8-14-8 3-16 3-21 2-3 3-4 7-5 12z'],
  full: ['', 'M26 40c-4-10-1-18 4-19 8-9 22-7 27 1 5 2 7 8 5 18-1-6-3-10-6-12-7 2-16 1-24-1-4 3-5 7-6 13z'],
  round: ['M22 38a22 21 0 1 1 44 0 12 12 0 0 1-6 11H28a12 12 0 0 1-6-11z', cap],
  long: ['M25 74c-4-14-3-54 19-54s23 40 19 54z', cap],
  bun: ['M44 8a7 7 0 1 0 .1 0z', cap],
  scarf: ['M22 78c-3-14-1-58 22-58s25 44 22 58z', 'M27 46c-4-30 38-30 34 0-2-12-8-17-17-17s-15 5-17 17z'],
} as const;

interface Looks {
  /**
   * An index into `skins`, whereas `hair` and `shirt` are colours themselves.
   */
  skin: number;
  /**
   * Fills both parts of the hair style, so with `scarf` it is the colour of the cloth.
   */
  hair: string;
  hairStyle: keyof typeof hairStyles;
  glasses: boolean;
  shirt: string;
}

/** What the demo’s main characters look like. The designs of the app show the same people. */
const mainCharacterLooks: Record<string, Partial<Looks>> = {
  'Noor Haddad': { skin: 2, hairStyle: 'scarf', hair: '#1f5066', shirt: '#7b1e3e', glasses: false },
  'Sami Haddad': { skin: 2, hairStyle: 'short', hair: '#1c1a1d', shirt: '#8fcbec', glasses: false },
  'Laila Haddad': { skin: 2, hairStyle: 'long', hair: '#1c1a1d', glasses: false },
  'Oluwaseun Adébáyò-Fairweather': { skin: 4, hairStyle: 'round', hair: '#1c1a1d', shirt: '#8fcbec' },
  'Maëlle Kowalczyk': { skin: 0, hairStyle: 'long', hair: '#b5532a', shirt: '#7b1e3e', glasses: false },
  'Gwenllian Prys-Abercrombie': {
    skin: 0,
    hairStyle: 'full',
    hair: '#c9ccd1',
    shirt: '#4a6e5c',
    glasses: false,
  },
  'Bo Li': { skin: 1, hairStyle: 'swept', hair: '#1c1a1d', shirt: '#7b1e3e', glasses: true },
  'Wren Ito': { skin: 1, hairStyle: 'bun', hair: '#2f2019', shirt: '#8fcbec', glasses: false },
};

/**
 * `scarf` is in neither list, so only `mainCharacterLooks` can assign it.
 */
const womensHairStyles: Looks['hairStyle'][] = ['long', 'bun', 'round', 'full'];
/**
 * Used for every gender value other than `Female`. `short` fills two of the four places.
 */
const mensHairStyles: Looks['hairStyle'][] = ['short', 'swept', 'full', 'short'];

function possibleHairColours(age: number, skinIndex: number): string[] {
  const isOld = age > 55;
  if (isOld) return grey;

  const hasDarkSkin = skinIndex > 2;
  return hasDarkSkin ? darkHair : hair;
}

/** Draws a portrait. The same person always looks the same. */
export function drawPortrait({ userAccountId, firstName, lastName, gender, dob }: Account): string {
  const dice = new Dice(userAccountId * 7919);
  // Only the last four characters of `dob` count, as the year; without a date it is 2000. A birth
  // year of 1969 gives 56 throughout 2025, and so grey hair, while 1970 gives 55 and does not.
  const age = new Date().getFullYear() - Number(dob?.slice(-4) || 2000);
  const skinIndex = dice.between(0, skins.length - 1);
  // The spread must stay last to override the rolled values. The dice are rolled for everyone, and
  // fields that a main character lacks keep their rolled value.
  const looks: Looks = {
    skin: skinIndex,
    hair: dice.pick(possibleHairColours(age, skinIndex)),
    hairStyle: dice.pick(gender === 'Female' ? womensHairStyles : mensHairStyles),
    glasses: dice.chance(0.2),
    shirt: dice.pick(shirts),
    ...mainCharacterLooks[fullName({ firstName, lastName })],
  };
  const skin = skins[looks.skin];
  const [behind, front] = hairStyles[looks.hairStyle];
  const smile =
    '<path d="M36 50c4 5 12 5 16 0" fill="none" stroke="#2b1d18" stroke-width="2.2" stroke-linecap="round"/>';
  const glasses =
    '<path d="M31 42a6.5 6.5 0 1 0 13 0 6.5 6.5 0 1 0-13 0zm13 0a6.5 6.5 0 1 0 13 0 6.5 6.5 0 1 0-13 0z" fill="none" stroke="#333" stroke-width="1.8"/>';
  // Later shapes cover earlier ones, so the back hair comes before the head and the front hair
  // after it. The filter drops `false`, which `join` would otherwise write as text when there are
  // no glasses.
  return [
    '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 88 88">',
    `<path fill="${dice.pick(walls)}" d="M0 0h88v88H0z"/>`,
    behind && `<path d="${behind}" fill="${looks.hair}"/>`,
    `<path d="M8 90c2-18 14-23 36-23s34 5 36 23z" fill="${looks.shirt}"/>`,
    `<path d="M36 54h16v13c-4 6-12 6-16 0z" fill="${skin}"/>`,
    `<ellipse cx="44" cy="42" rx="16" ry="19" fill="${skin}"/>`,
    `<path d="${front}" fill="${looks.hair}"/>`,
    smile,
    '<circle cx="37.5" cy="42" r="2" fill="#2b1d18"/><circle cx="50.5" cy="42" r="2" fill="#2b1d18"/>',
    looks.glasses && glasses,
    '</svg>',
  ]
    .filter(Boolean)
    .join('');
}
