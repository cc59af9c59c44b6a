import type { TableColumns } from '@app/payments/invoices/data/centre-columns';
import { daysSince } from '@app/payments/invoices/data/centre-member';
import { searchRows, toSearchText, type SearchKeywords } from '@app/payments/invoices/data/row-search';
import { ageOf, guardianIdsOf, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { hasStoppedEmails } from './member-order';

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

type MemberValue<Value> = (member: Contact, facts: SearchContext) => Value;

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
      .flatMap((place) => (isLive(place) && labels.get(place.contactLabelId)?.name) || [])
      .join('\n'),
  email: ({ email }) => email,
  city: ({ address }) => address.city,
  postcode: ({ address }) => address.postCode,
  occupation: ({ occupation }) => occupation,
  gender: ({ gender }) => gender,
  notes: ({ address }) => address.notes,
};

const findKeyword = (names: object, word: string) =>
  Object.keys(names).find((name) => name.toLowerCase() === word.trim().toLowerCase());

/** Recognises a phone number in different formats, such as "+44 7700 900 008" and "07700-900008". */
const phoneNumberPattern = /^(\+|00?)?[\d\s()./-]{5,}$/;

/** The digits of a phone number that are the same in all formats. */
const significantDigits = (text: string) => text.replace('(0)', '').replace(/\D/g, '').replace(/^0+/, '');

/**
 * Creates a function that checks whether a member matches a keyword, such as "age: >8". Returns undefined if the text
 * isn't a keyword.
 */
function createKeywordTest(part: string, facts: SearchContext): ((member: Contact) => boolean) | undefined {
  const mark = yesNoKeywords[findKeyword(yesNoKeywords, part) ?? ''];
  if (mark) return (member) => mark(member, facts);
  if (phoneNumberPattern.test(part) && significantDigits(part).length > 3) {
    const [text, digits] = [toSearchText(part), significantDigits(part)];
    return (member) =>
      facts.searchTextOf(member).includes(text) ||
      member.mobiles.some(({ number }) => significantDigits(String(number)).includes(digits));
  }

  const colon = part.indexOf(':');
  if (colon < 0) return undefined;

  const [field, wanted] = [part.slice(0, colon), part.slice(colon + 1).trim()];
  const number = numberKeywords[findKeyword(numberKeywords, field) ?? ''];
  if (number) return (member) => matchesLimits(number(member, facts), wanted);

  const name = findKeyword(textKeywords, field) ?? '';
  const text = textKeywords[name];
  if (!text) return undefined;

  const looked = toSearchText(wanted);
  const fits = (found: string) => {
    // A group has to match completely, so that "Under 12" doesn't find "Under 12 Otters". A gender has to match from
    // the beginning, because "female" contains "male".
    if (name === 'ingroup') return !looked || found.split('\n').includes(looked);
    return name === 'gender' ? found.startsWith(looked) : found.includes(looked);
  };
  return (member) => fits(toSearchText(text(member, facts) ?? ''));
}

/**
 * Whether a value is within the limits of a search, such as ">8 <12". All members match as long as the search contains
 * no number, for example because somebody is still typing.
 */
function matchesLimits(value: number | undefined, wanted: string): boolean {
  const limits = [...wanted.matchAll(/([<>]?)=?\s*(\d+(?:\.\d+)?)/g)];
  if (!limits.length) return true;
  if (value === undefined) return false;
  return limits.every(([, sign, limit]) => {
    if (sign === '<') return value < Number(limit);
    return sign === '>' ? value > Number(limit) : Math.round(value) === Number(limit);
  });
}

const alternativesOf = (tag: string) =>
  tag
    .trim()
    .replace(/^!/, '')
    .split('|')
    .map((part) => part.trim())
    .filter(Boolean);

const isListTag = (tag: string) =>
  [WAITING_TAG, DECLINED_TAG].some((word) => word.toLowerCase() === tag.trim().toLowerCase());

/** Whether a tag contains a keyword, and not only text to search for. */
export const isKeyword = (tag: string): boolean =>
  isListTag(tag) ||
  alternativesOf(tag).some(
    (part) =>
      findKeyword(yesNoKeywords, part) ||
      findKeyword({ ...numberKeywords, ...textKeywords }, part.split(':')[0] ?? ''),
  );

export const hasTag = (tags: readonly string[], word: string): boolean =>
  tags.some((tag) => tag.trim().toLowerCase() === word.toLowerCase());

/** For each keyword in the tags, creates a function that checks whether a member matches it. */
export function createKeywordTests(tags: readonly string[], facts: SearchContext): SearchKeywords<Contact> {
  const words: SearchKeywords<Contact> = {};
  for (const part of tags.flatMap(alternativesOf)) {
    const test = createKeywordTest(part, facts);
    if (test) {
      words[part] = test;
    }
  }
  return words;
}

/** Whether the search needs to know who has signed the registration form. */
export const searchesForSignedForms = (tags: readonly string[]): boolean =>
  tags.some((tag) => /regformcomplete/i.test(tag));

/** The members who match all tags. */
export function searchMembers(
  members: readonly Contact[],
  tags: readonly string[],
  facts: SearchContext,
): Contact[] {
  const looked = tags.filter((tag) => !isListTag(tag));
  return searchRows(members, looked, facts.searchTextOf, createKeywordTests(looked, facts));
}

export const sortKeywordsFirst = (tags: readonly string[]): string[] => [
  ...tags.filter(isKeyword),
  ...tags.filter((tag) => !isKeyword(tag)),
];

/** A suggested keyword. If it ends with a colon, the person still has to complete it. */
export interface SearchSuggestion {
  value: string;
  /** The translation key of the explanation. Names of groups have none. */
  explain?: string;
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
  typed: string,
  columns: TableColumns,
  groups: readonly string[],
  { inWaitingRoom = false } = {},
): SearchSuggestion[] {
  if (/ingr/i.test(typed)) {
    const begun = toSearchText(typed.split(':')[1]?.trim() ?? '');
    // Groups in different sections can have the same name, such as "Under 12", which is suggested only once.
    return [...new Set(groups)]
      .filter((name) => toSearchText(name).startsWith(begun))
      .map((name) => ({ value: `${typed.trim().startsWith('!') ? '!' : ''}ingroup: ${name}` }));
  }
  const word = toSearchText(typed.replace('!', '').trim());
  const offered = suggestedKeywords
    .filter(([, column]) => !column || columns[column]?.visible)
    .map(([value]) => value);
  return [...offered, ...(inWaitingRoom ? [DECLINED_TAG] : [])]
    .filter((value) => toSearchText(value).startsWith(word))
    .map((value) => ({
      value: typed.trim().startsWith('!') ? `!${value}` : value,
      explain: `membersCenter.search.words.${value.replace(':', '')}`,
    }));
}
