import { fullName, normalisedBirthday } from './members';

/** What a club has typed about somebody, or what they say themselves. */
export interface Described {
  firstName?: string;
  lastName?: string;
  dob?: string | null;
  /** The birthday in a registration form. */
  dateOfBirth?: string;
}

/** Whether two descriptions are of the same person: with the same name, and the same birthday if both are known. */
export function isSamePerson(person: Described, other: Described): boolean {
  if (simplifiedName(person) !== simplifiedName(other)) return false;

  const [birthday, otherBirthday] = [person, other].map((one) => normalisedBirthday(birthdayOf(one)));
  return !birthday || !otherBirthday || birthday === otherBirthday;
}

/**
 * Whether two descriptions may be of the same person. A part of the name is enough, because clubs often leave out a
 * second surname. A father and son with the same name were born in different years.
 */
export function mayBeSamePerson(person: Described, other: Described): boolean {
  const [shortName = [], longName = []] = [fullName(person), fullName(other)]
    .map(wordsOf)
    .sort((words, otherWords) => words.length - otherWords.length);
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
  const otherNames = wordsOf(other.lastName ?? '');
  // On a phone, many people type their name in small letters.
  const isName = (word: string) => /^\p{Lu}/u.test(word) || word.length > 3;
  const names = lastName.split(/[\s-]+/).filter(isName);
  return names.some((name) => wordsOf(name).every((word) => otherNames.includes(word)));
}

export const simplifiedName = (person: Described): string => simplifiedText(fullName(person));

/** Returns a name in lower case, without accents, spaces and punctuation, to compare it. */
export const simplifiedText = (text: string): string => wordsOf(text).join('');

/** The words of a name in lower case, without accents and punctuation. */
const wordsOf = (text: string): string[] =>
  text
    .normalize('NFD')
    .replace(/[\p{M}'’.]/gu, '')
    .toLowerCase()
    .split(/[^\p{L}\p{N}]+/u)
    .filter(Boolean);

const yearOfBirthOf = (person: Described): string => normalisedBirthday(birthdayOf(person)).slice(-4);

const birthdayOf = ({ dob, dateOfBirth }: Described): string | null | undefined => dob ?? dateOfBirth;
