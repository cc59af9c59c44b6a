import { ageOf, fullName } from './members';

/** What a club has typed about somebody, or what they say themselves. */
export interface Described {
  firstName?: string;
  lastName?: string;
  dob?: string | null;
}

/**
 * Whether two descriptions may be of the same person. A part of the name is enough, because clubs often leave out a
 * second surname. A father and son with the same name were born in different years.
 */
export function mayBeSamePerson(person: Described, other: Described): boolean {
  const [shortName = [], longName = []] = [wordsOf(person), wordsOf(other)].sort(
    (words, otherWords) => words.length - otherWords.length,
  );
  const hasSameName = shortName.length > 0 && shortName.every((word) => longName.includes(word));
  const [yearOfBirth, otherYear] = [yearOfBirthOf(person), yearOfBirthOf(other)];
  return hasSameName && (!yearOfBirth || !otherYear || yearOfBirth === otherYear);
}

/** Whether two first names may belong to the same person, such as "Dan" and "Daniel", or a name with a typing error. */
export function hasSimilarFirstName({ firstName = '' }: Described, other: Described): boolean {
  const firstLetters = (text: string) => text.trim().toLocaleLowerCase().slice(0, 3);
  return firstLetters(firstName) === firstLetters(other.firstName ?? '');
}

/** Whether one first name begins with the other, such as "Dan" and "Daniel", but not "Marta" and "Marcos". */
export function isShortForm({ firstName = '' }: Described, other: Described): boolean {
  const names = [firstName, other.firstName ?? ''].map((name) => name.trim().toLocaleLowerCase());
  const [shortName = '', longName = ''] = names.sort((name, otherName) => name.length - otherName.length);
  return longName.startsWith(shortName);
}

/** Whether two people share a last name. Words such as "de" don't count. */
export function haveCommonLastName({ lastName = '' }: Described, other: Described): boolean {
  const otherNames = wordsOf({ lastName: other.lastName ?? '' });
  const names = lastName.split(/[\s-]+/).filter((word) => /^\p{Lu}/u.test(word));
  return names.some((name) => wordsOf({ lastName: name }).every((word) => otherNames.includes(word)));
}

/** The words of a name in lower case, without accents and punctuation. */
const wordsOf = (person: Described): string[] =>
  fullName(person)
    .normalize('NFD')
    .replace(/[\p{M}'’.]/gu, '')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);

const yearOfBirthOf = ({ dob }: Described): string => (ageOf(dob) === 'Unknown' ? '' : (dob ?? '').slice(-4));
