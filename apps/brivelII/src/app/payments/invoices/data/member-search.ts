import { hasWordStartingWith } from '@app/shared/data/search-text';
import { ageOf, birthdayOrEmpty, guardianIdsOf, hasStoppedEmails, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { TableColumns } from './centre-columns';
import { daysSince } from './centre-member';
import { searchRows, toSearchText, type SearchKeywords } from './row-search';

/** The tags "Waiting" and "ShowDeclined" choose which people are searched. All other tags filter these people. */
export const WAITING_TAG = 'Waiting';
export const DECLINED_TAG = 'ShowDeclined';

/** Data that the search needs in addition to the members. */
export interface SearchContext {
  labels: ReadonlyMap<number, ContactLabel>;
  addressBookId: number;
  seasonId: number;
  /** The ids of members who have signed the registration form. Undefined until this is loaded. */
  signedIds: ReadonlySet<number> | undefined;
  /** The complete text of a member's row, normalised with `toSearchText`. */
  searchTextOf: (member: Contact) => string;
}

type MemberValue<Value> = (member: Contact, context: SearchContext) => Value;

/** Keywords for yes or no, such as "isFirstAider" and "!isFirstAider". */
const yesNoKeywords: Record<string, MemberValue<boolean>> = {
  regFormComplete: ({ userAccountId }, { signedIds }) => !!signedIds?.has(userAccountId),
  admin: ({ voucherAdministrator }) => voucherAdministrator,
  hasMedicalData: ({ address }) => !!address.hasMedicalData,
  isFirstAider: ({ address }) => !!address.isFirstAider,
  photoPermission: ({ address }) => address.photoPermission !== false,
  publicationConsent: ({ address }) => address.publicationConsent !== false,
  seasonOptIn: ({ address }, { seasonId }) => seasonId > 0 && address.requireOptInSeasonId === seasonId,
  contactAccount: ({ address }) => address.contactAccount,
  hasApp: ({ iosApp, androidApp }) => !!iosApp || !!androidApp,
  hasGuardian: (member, { addressBookId }) => guardianIdsOf(member, addressBookId).length > 0,
  brivelmail: (member) => !hasStoppedEmails(member),
  ehParticipation: ({ brivelSettings }) => !!brivelSettings?.ehParticipation,
  pcMatch: ({ address }) => (address.clubData?.playCricket?.memberId ?? 0) > 0,
  ngbRegistration: ({ brivelSettings }) => !!brivelSettings?.ngbRegistration,
};

/** Keywords that compare a number, such as "lastActive: <31", "age: >8 <12" or "age: 12". */
const numberKeywords: Record<string, MemberValue<number | undefined>> = {
  lastActive: ({ lastActiveTimestamp }) => daysSince(lastActiveTimestamp),
  joinedDays: ({ address }) => daysSince(address.createdTimestamp),
  age: ({ dob }) => {
    const age = ageOf(dob);
    return age === 'Unknown' ? undefined : age;
  },
};

/** Keywords that search a single field, such as "city: hull". */
const textKeywords: Record<string, MemberValue<string | undefined>> = {
  ingroup: ({ addressLabels }, { labels }) =>
    addressLabels
      .filter(isLive)
      .flatMap(({ contactLabelId }) => labels.get(contactLabelId)?.name || [])
      .join('\n'),
  email: ({ email }) => email,
  city: ({ address }) => address.city,
  postcode: ({ address }) => address.postCode,
  occupation: ({ occupation }) => occupation,
  gender: ({ gender }) => gender,
  notes: ({ address }) => address.notes,
};

/** The keyword with the right capital letters, as people may write it differently. */
const findKeyword = (keywords: object, word: string) =>
  Object.keys(keywords).find((keyword) => keyword.toLowerCase() === word.trim().toLowerCase());

/** The entry for a keyword, or undefined if the word isn't one. */
function findEntry<Entry>(entries: Record<string, Entry>, word: string): Entry | undefined {
  const keyword = findKeyword(entries, word);
  return keyword === undefined ? undefined : entries[keyword];
}

/** Recognises a phone number in different formats, such as "+44 7700 900 008" and "07700-900008". */
const phoneNumberPattern = /^(\+|00?)?[\d\s()./-]{5,}$/;

/** Recognises a birthday, or a part of one, such as "02/01/2003", "02/01" and "/01/". */
const birthdayPattern = /^(\d{1,2})?\/\d{1,2}(\/(\d{4})?)?$/;

/** The digits of a phone number that are the same in all formats. */
const significantDigits = (text: string) => text.replace('(0)', '').replace(/\D/g, '').replace(/^0+/, '');

/**
 * Creates a function that checks whether a member matches a keyword, such as "age: >8". Returns undefined if the text
 * isn't a keyword.
 */
function createKeywordTest(text: string, context: SearchContext): ((member: Contact) => boolean) | undefined {
  const hasProperty = findEntry(yesNoKeywords, text);
  if (hasProperty) return (member) => hasProperty(member, context);

  if (birthdayPattern.test(text)) return createBirthdayTest(text, context);

  const isPhoneNumber = phoneNumberPattern.test(text) && significantDigits(text).length > 3;
  if (isPhoneNumber) return createPhoneNumberTest(text, context);

  const colonIndex = text.indexOf(':');
  if (colonIndex < 0) return undefined;

  const keyword = text.slice(0, colonIndex);
  const searchedValue = text.slice(colonIndex + 1).trim();
  const numberOf = findEntry(numberKeywords, keyword);
  if (numberOf) return (member) => matchesLimits(numberOf(member, context), searchedValue);

  const textKeyword = findKeyword(textKeywords, keyword);
  return textKeyword === undefined ? undefined : createTextTest(textKeyword, searchedValue, context);
}

/** Searches the text that belongs to a keyword, such as the member's city. */
function createTextTest(
  keyword: string,
  searchedValue: string,
  context: SearchContext,
): (member: Contact) => boolean {
  const searchedText = toSearchText(searchedValue);
  const textOf = textKeywords[keyword];
  return (member) => {
    const memberText = toSearchText(textOf?.(member, context) ?? '');
    return matchesTextKeyword(keyword, memberText, searchedText);
  };
}

/** Finds birthdays with and without zeros, such as "1/2/2015". The text may also be in an address, such as "Flat 2/1". */
function createBirthdayTest(text: string, context: SearchContext): (member: Contact) => boolean {
  const searchedParts = text.split('/');
  return (member) => {
    const birthday = birthdayOrEmpty(member.dob).split('/').map(Number);
    const hasBirthday = searchedParts.every((part, index) => !part || Number(part) === birthday[index]);
    return hasBirthday || hasWordStartingWith(context.searchTextOf(member), text);
  };
}

/** Finds phone numbers in every format. The digits may also be in another text, such as the notes. */
function createPhoneNumberTest(text: string, context: SearchContext): (member: Contact) => boolean {
  const searchedText = toSearchText(text);
  const searchedDigits = significantDigits(text);
  return (member) =>
    context.searchTextOf(member).includes(searchedText) ||
    member.mobiles.some(({ number }) => significantDigits(String(number)).includes(searchedDigits));
}

function matchesTextKeyword(keyword: string, memberText: string, searchedText: string): boolean {
  switch (keyword) {
    case 'ingroup': {
      // A group has to match completely, so that "Under 12" doesn't find "Under 12 Otters".
      const groups = memberText.split('\n');
      return !searchedText || groups.includes(searchedText);
    }
    case 'gender':
      // "female" contains "male", so only the beginning is compared.
      return memberText.startsWith(searchedText);
    default:
      return memberText.includes(searchedText);
  }
}

/**
 * Whether a value is within the limits of a search, such as ">8 <12". All members match as long as the search contains
 * no number, for example because somebody is still typing.
 */
function matchesLimits(value: number | undefined, search: string): boolean {
  const limits = [...search.matchAll(/([<>]?)=?\s*(\d+(?:\.\d+)?)/g)];
  if (!limits.length) return true;
  if (value === undefined) return false;

  return limits.every(([, sign, limit]) => {
    if (sign === '<') return value < Number(limit);
    if (sign === '>') return value > Number(limit);
    return Math.round(value) === Number(limit);
  });
}

/** The parts of a tag such as "!admin|isFirstAider", of which one has to match. */
const alternativesOf = (tag: string) =>
  tag
    .trim()
    .replace(/^!/, '')
    .split('|')
    .map((part) => part.trim())
    .filter(Boolean);

/** Whether a tag chooses which people are searched. */
export const isListTag = (tag: string) => hasTag([WAITING_TAG, DECLINED_TAG], tag.trim());

/** Whether a tag contains a keyword, and not only text to search for. */
export function isKeyword(tag: string): boolean {
  const keywordsWithValue = { ...numberKeywords, ...textKeywords };
  const startsWithKeyword = (text: string) => {
    const [beforeColon = ''] = text.split(':');
    return !!findKeyword(yesNoKeywords, text) || !!findKeyword(keywordsWithValue, beforeColon);
  };
  return isListTag(tag) || alternativesOf(tag).some(startsWithKeyword);
}

/** Whether a tag is in the list, also with other capital letters. */
export const hasTag = (tags: readonly string[], searchedTag: string): boolean =>
  tags.some((tag) => tag.trim().toLowerCase() === searchedTag.toLowerCase());

/** For each keyword in the tags, creates a function that checks whether a member matches it. */
export function createKeywordTests(tags: readonly string[], context: SearchContext): SearchKeywords<Contact> {
  const keywordTests: SearchKeywords<Contact> = {};
  for (const text of tags.flatMap(alternativesOf)) {
    const test = createKeywordTest(text, context);
    if (test) {
      keywordTests[text] = test;
    }
  }
  return keywordTests;
}

/** Whether the search needs to know who has signed the registration form. */
export const searchesForSignedForms = (tags: readonly string[]): boolean =>
  tags.some((tag) => /regformcomplete/i.test(tag));

/** The members who match all tags. */
export function searchMembers(
  members: readonly Contact[],
  tags: readonly string[],
  context: SearchContext,
): Contact[] {
  const filterTags = tags.filter((tag) => !isListTag(tag));
  return searchRows(members, filterTags, context.searchTextOf, createKeywordTests(filterTags, context));
}

export const sortKeywordsFirst = (tags: readonly string[]): string[] => [
  ...tags.filter(isKeyword),
  ...tags.filter((tag) => !isKeyword(tag)),
];

/** A suggested keyword. If it ends with a colon, the person still has to complete it. */
export interface SearchSuggestion {
  value: string;
  /** The translation key of the explanation. Names of groups have none. */
  explanation?: string;
}

/** The keywords that can be suggested. If a keyword has a column, it is only suggested while this column is visible. */
const suggestedKeywords: [keyword: string, column?: string][] = [
  ['ingroup:'],
  ['regFormComplete', 'reFormComplete'],
  ['lastActive:', 'active'],
  ['joinedDays:', 'joined'],
  ['age:', 'dob'],
  ['admin', 'admin'],
  ['hasApp', 'apps'],
  ['seasonOptIn', 'seasonOptIn'],
  ['ehParticipation', 'ehCovid'],
  ['pcMatch', 'pcMatch'],
  ['ngbRegistration', 'ngbReg'],
  ['brivelmail', 'brivelmail'],
  ['hasGuardian', 'family'],
  ['contactAccount'],
  ['hasMedicalData'],
  ['isFirstAider'],
  ['photoPermission'],
  ['publicationConsent'],
  ['city:', 'city'],
  ['postcode:', 'postcode'],
  ['occupation:', 'occupation'],
  [WAITING_TAG],
];

export function suggestKeywords(
  typedText: string,
  columns: TableColumns,
  groups: readonly string[],
  { inWaitingRoom = false } = {},
): SearchSuggestion[] {
  // A keyword can begin with "!", which finds all members who don't match it.
  const negation = typedText.trim().startsWith('!') ? '!' : '';
  const isGroupSearch = /ingr/i.test(typedText);
  if (isGroupSearch) {
    const [, groupStart = ''] = typedText.split(':');
    return suggestGroups(groupStart, groups).map((name) => ({ value: `${negation}ingroup: ${name}` }));
  }

  const typedKeyword = toSearchText(typedText.replace('!', '').trim());
  const keywords = suggestedKeywords
    .filter(([, column]) => !column || columns[column]?.visible)
    .map(([keyword]) => keyword);
  if (inWaitingRoom) {
    keywords.push(DECLINED_TAG);
  }
  return keywords
    .filter((keyword) => toSearchText(keyword).startsWith(typedKeyword))
    .map((keyword) => ({
      value: negation + keyword,
      explanation: `membersCenter.search.words.${keyword.replace(':', '')}`,
    }));
}

/** The names of groups that begin with this text. */
function suggestGroups(groupStart: string, groups: readonly string[]): string[] {
  const searchedStart = toSearchText(groupStart.trim());
  // Groups in different sections can have the same name, such as "Under 12", which is suggested only once.
  const names = [...new Set(groups)];
  return names.filter((name) => toSearchText(name).startsWith(searchedStart));
}
