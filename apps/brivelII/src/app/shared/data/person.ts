import type { Contact } from '@common/wire/contacts';

/** What a portrait needs to know of a member or of the signed-in person. */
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

/** One colour for each person, the same in every list and on every device. */
export function personColour(person: Partial<Person> | undefined): string {
  if (!person?.userAccountId) return nobody;
  return palette[Math.floor(firstFraction(String(person.userAccountId)) * palette.length)] ?? nobody;
}

/** "AL" for Ann Lee: the first letters of the first and the last word. */
export function initials(name: string, single = false): string {
  const words = name.split(/\s+/).filter(Boolean);
  const ends = single || words.length < 2 ? words.slice(0, 1) : [words[0], words[words.length - 1]];
  return ends.map((word) => firstLetter(word ?? '')).join('');
}

/** Of two surnames people go by the first one. */
export const personInitials = (firstName = '', lastName = ''): string =>
  initials(firstName, true) + initials(lastName, true);

function firstLetter(word: string): string {
  const letter = /\p{L}\p{M}*|\p{N}/u.exec(word)?.[0] ?? [...word][0] ?? '';
  return letter.toLocaleUpperCase();
}

/** The first number that a generator draws with this seed: 0 or more, less than 1. */
function firstFraction(seed: string): number {
  let mixed = 2_166_136_261;
  for (const letter of seed) {
    mixed = Math.imul(mixed ^ letter.charCodeAt(0), 16_777_619);
  }
  mixed = Math.imul(mixed ^ (mixed >>> 15), 2_246_822_507);
  mixed = Math.imul(mixed ^ (mixed >>> 13), 3_266_489_909);
  return ((mixed ^ (mixed >>> 16)) >>> 0) / 2 ** 32;
}

/** A team's own short name, or the capitals and numbers of its name: "Under 12 Otters" is "U12O", "Alevín B" is "AB". */
export const shortName = ({ initials: own, name }: { initials?: string; name: string }): string =>
  own || name.replace(/\p{Ll}\p{M}*| /gu, '');

/** The same with three signs at most, for a small place. */
export function teamInitials(team: { initials?: string; name: string }): string {
  const signs = shortName(team).match(/[\p{L}\p{N}]/gu);
  return signs?.slice(0, 3).join('') ?? initials(team.name);
}
