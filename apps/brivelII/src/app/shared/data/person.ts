import type { Contact } from '@common/wire/contacts';

/** The fields of a person that are needed to show their photo. */
export type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> &
  Partial<
    Pick<
      Contact,
      'portraitSource' | 'localPortraitSource' | 'hasProfileImage' | 'guardians' | 'checkedMembership'
    >
  >;

const palette = [
  '#4DCAB1',
  '#69C3EE',
  '#F875C0',
  '#D79EFF',
  '#5471D8',
  '#FFDE67',
  '#FF976D',
  '#DD4040',
  '#C6C6C6',
] as const;
const nobody = '#888';

/** Returns a person's colour, which is the same in every list and on every device. */
export function personColour(person: Partial<Person> | undefined): string {
  if (!person?.userAccountId) return nobody;
  return palette[Math.floor(firstFraction(String(person.userAccountId)) * palette.length)] ?? nobody;
}

/** Returns the first letters of the first and last word, such as "AL" for Ann Lee. */
export function initials(name: string, single = false): string {
  const words = name.split(/\s+/).filter(Boolean);
  const ends = single || words.length < 2 ? words.slice(0, 1) : [words[0], words[words.length - 1]];
  return ends.map((word) => firstLetter(word ?? '')).join('');
}

/** Returns a person's initials. If there are two surnames, it uses the first one. */
export const personInitials = (firstName = '', lastName = ''): string =>
  initials(firstName, true) + initials(lastName, true);

function firstLetter(word: string): string {
  const letter = /\p{L}\p{M}*|\p{N}/u.exec(word)?.[0] ?? [...word][0] ?? '';
  return letter.toLocaleUpperCase();
}

/** Returns a pseudo-random number from 0 to 1, which is always the same for the same text. */
function firstFraction(seed: string): number {
  let mixed = 2_166_136_261;
  for (const letter of seed) {
    mixed = Math.imul(mixed ^ letter.charCodeAt(0), 16_777_619);
  }
  mixed = Math.imul(mixed ^ (mixed >>> 15), 2_246_822_507);
  mixed = Math.imul(mixed ^ (mixed >>> 13), 3_266_489_909);
  return ((mixed ^ (mixed >>> 16)) >>> 0) / 2 ** 32;
}

/** Returns a team's own short name, or the capitals and numbers of its name, such as "U12O" for "Under 12 Otters". */
export const shortName = ({ initials: own, name }: { initials?: string; name: string }): string =>
  own || name.replace(/\p{Ll}\p{M}*| /gu, '');

/** Like `shortName`, but with three characters at most. */
export function teamInitials(team: { initials?: string; name: string }): string {
  const signs = shortName(team).match(/[\p{L}\p{N}]/gu);
  return signs?.slice(0, 3).join('') ?? initials(team.name);
}
