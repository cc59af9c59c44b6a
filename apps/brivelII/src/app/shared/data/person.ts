import type { Contact } from '@common/wire/contacts';

/** The fields of a person that are needed to show their photo. */
export type Person = Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'> &
  Partial<
    Pick<
      Contact,
      'portraitSource' | 'localPortraitSource' | 'hasProfileImage' | 'guardians' | 'checkedMembership'
    >
  >;

const PERSON_COLOURS = [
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
const UNKNOWN_PERSON_COLOUR = '#888';

/** Returns a person's colour, which is the same in every list and on every device. */
export function personColour(person: Partial<Person> | undefined): string {
  if (!person?.userAccountId) return UNKNOWN_PERSON_COLOUR;

  const fraction = seededFraction(String(person.userAccountId));
  const index = Math.floor(fraction * PERSON_COLOURS.length);
  return PERSON_COLOURS[index] ?? UNKNOWN_PERSON_COLOUR;
}

/** Returns the first letters of the first and last word, such as "AL" for Ann Lee. */
export function initials(name: string, onlyFirst = false): string {
  const [firstWord = '', ...otherWords] = name.split(/\s+/).filter(Boolean);
  const lastWord = onlyFirst ? '' : (otherWords.at(-1) ?? '');
  return firstLetter(firstWord) + firstLetter(lastWord);
}

/** Returns a person's initials. If there are two surnames, it uses the first one. */
export const personInitials = (firstName = '', lastName = ''): string =>
  initials(firstName, true) + initials(lastName, true);

/** Returns the first letter or number as a capital, or another character if there is none. */
function firstLetter(word: string): string {
  const letterOrNumber = /\p{L}\p{M}*|\p{N}/u.exec(word)?.[0];
  const [firstCharacter = ''] = word;
  return (letterOrNumber ?? firstCharacter).toLocaleUpperCase();
}

/** Returns a pseudo-random number from 0 to 1, which is always the same for the same text. */
function seededFraction(seed: string): number {
  let hash = 2_166_136_261;
  for (const character of seed) {
    hash = Math.imul(hash ^ character.charCodeAt(0), 16_777_619);
  }
  hash = Math.imul(hash ^ (hash >>> 15), 2_246_822_507);
  hash = Math.imul(hash ^ (hash >>> 13), 3_266_489_909);
  hash = hash ^ (hash >>> 16);
  return (hash >>> 0) / 2 ** 32;
}

interface TeamName {
  /** The short name that the team has chosen. */
  initials?: string;
  name: string;
}

/** Returns a team's own short name, or the capitals and numbers of its name, such as "U12O" for "Under 12 Otters". */
export const teamShortName = (team: TeamName): string =>
  team.initials || team.name.replace(/\p{Ll}\p{M}*| /gu, '');

/** Returns a team's short name with three characters at most. */
export function teamInitials(team: TeamName): string {
  const lettersAndNumbers = teamShortName(team).match(/[\p{L}\p{N}]/gu);
  return lettersAndNumbers?.slice(0, 3).join('') ?? initials(team.name);
}
