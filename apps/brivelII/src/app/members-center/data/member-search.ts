import type { CentreColumns } from '@app/payments/invoices/data/centre-columns';
import { daysSince } from '@app/payments/invoices/data/centre-member';
import { plain, searchRows, type SearchWords } from '@app/payments/invoices/data/row-search';
import { ageOf, guardianIdsOf, isLive } from '@common/members';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { hasStoppedMail } from './member-order';

/** These two say where to look; all others what to look for. */
export const WAITING = 'Waiting';
export const DECLINED = 'ShowDeclined';

/** What a search knows besides the members' records. */
export interface SearchFacts {
  labels: ReadonlyMap<number, ContactLabel>;
  addressBookId: number;
  seasonId: number;
  /** Who has signed the club's registration form; undefined while nobody asked. */
  signed: ReadonlySet<number> | undefined;
  /** All that is written in a member's row, as `plain` has it. */
  textOf: (member: Contact) => string;
}

type Fact<Value> = (member: Contact, facts: SearchFacts) => Value;

/** Yes or no: "isFirstAider", "!isFirstAider". */
const marks: Record<string, Fact<boolean>> = {
  regFormComplete: ({ userAccountId }, { signed }) => !!signed?.has(userAccountId),
  admin: ({ voucherAdministrator }) => voucherAdministrator,
  hasMedicalData: ({ address }) => !!address.hasMedicalData,
  isFirstAider: ({ address }) => !!address.isFirstAider,
  photoPermission: ({ address }) => address.photoPermission !== false,
  publicationConsent: ({ address }) => address.publicationConsent !== false,
  seasonOptIn: ({ address }, { seasonId }) => seasonId > 0 && address.requireOptInSeasonId === seasonId,
  contactAccount: ({ address }) => address.contactAccount,
  hasApp: ({ iosApp, androidApp }) => !!iosApp || !!androidApp,
  hasGuardian: (member, { addressBookId }) => guardianIdsOf(member, addressBookId).length > 0,
  brivelmail: (member) => !hasStoppedMail(member),
  ehParticipation: ({ brivelSettings }) => !!brivelSettings?.ehParticipation,
  pcMatch: ({ address }) => (address.clubData?.playCricket?.memberId ?? 0) > 0,
  ngbRegistration: ({ brivelSettings }) => !!brivelSettings?.ngbRegistration,
};

/** Numbers to compare: "lastActive: <31", "age: >8 <12", "age: 12". */
const numbers: Record<string, Fact<number | undefined>> = {
  lastActive: ({ lastActiveTimestamp }) => daysSince(lastActiveTimestamp),
  joinedDays: ({ address }) => daysSince(address.createdTimestamp),
  age: ({ dob }) => {
    const age = ageOf(dob);
    return age === 'Unknown' ? undefined : age;
  },
};

/** Texts that are looked for in one place: "city: hull". */
const texts: Record<string, Fact<string | undefined>> = {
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

const nameIn = (names: object, word: string) =>
  Object.keys(names).find((name) => name.toLowerCase() === word.trim().toLowerCase());

/** As people write down who called: "+44 7700 900 008", "07700-900008". */
const phoneNumber = /^(\+|00?)?[\d\s()./-]{5,}$/;

/** The digits of a number that stand in it however it is written. */
const digitsOf = (text: string) => text.replace('(0)', '').replace(/\D/g, '').replace(/^0+/, '');

/** What a part of a tag asks, if it is more than a phrase. */
function testOf(part: string, facts: SearchFacts): ((member: Contact) => boolean) | undefined {
  const mark = marks[nameIn(marks, part) ?? ''];
  if (mark) return (member) => mark(member, facts);
  if (phoneNumber.test(part) && digitsOf(part).length > 3) {
    const [text, digits] = [plain(part), digitsOf(part)];
    return (member) =>
      facts.textOf(member).includes(text) ||
      member.mobiles.some(({ number }) => digitsOf(String(number)).includes(digits));
  }

  const colon = part.indexOf(':');
  if (colon < 0) return undefined;

  const [field, wanted] = [part.slice(0, colon), part.slice(colon + 1).trim()];
  const number = numbers[nameIn(numbers, field) ?? ''];
  if (number) return (member) => isWithin(number(member, facts), wanted);

  const name = nameIn(texts, field) ?? '';
  const text = texts[name];
  if (!text) return undefined;

  const looked = plain(wanted);
  const fits = (found: string) => {
    // "Under 12" is another group than "Under 12 Otters", and "male" stands in "female".
    if (name === 'ingroup') return !looked || found.split('\n').includes(looked);
    return name === 'gender' ? found.startsWith(looked) : found.includes(looked);
  };
  return (member) => fits(plain(text(member, facts) ?? ''));
}

/** Whoever still writes the number sees everybody. */
function isWithin(value: number | undefined, wanted: string): boolean {
  const limits = [...wanted.matchAll(/([<>]?)=?\s*(\d+(?:\.\d+)?)/g)];
  if (!limits.length) return true;
  if (value === undefined) return false;
  return limits.every(([, sign, limit]) => {
    if (sign === '<') return value < Number(limit);
    return sign === '>' ? value > Number(limit) : Math.round(value) === Number(limit);
  });
}

const partsOf = (tag: string) =>
  tag
    .trim()
    .replace(/^!/, '')
    .split('|')
    .map((part) => part.trim())
    .filter(Boolean);

const isPlace = (tag: string) =>
  [WAITING, DECLINED].some((word) => word.toLowerCase() === tag.trim().toLowerCase());

/** Whether a tag is more than a phrase that is looked for in the rows. */
export const isKeyword = (tag: string): boolean =>
  isPlace(tag) ||
  partsOf(tag).some(
    (part) => nameIn(marks, part) || nameIn({ ...numbers, ...texts }, part.split(':')[0] ?? ''),
  );

export const has = (tags: readonly string[], word: string): boolean =>
  tags.some((tag) => tag.trim().toLowerCase() === word.toLowerCase());

/** What tags ask that is more than a phrase. */
export function keywordsOf(tags: readonly string[], facts: SearchFacts): SearchWords<Contact> {
  const words: SearchWords<Contact> = {};
  for (const part of tags.flatMap(partsOf)) {
    const test = testOf(part, facts);
    if (test) {
      words[part] = test;
    }
  }
  return words;
}

/** Whether somebody wants to know who has signed the registration form. */
export const asksForForms = (tags: readonly string[]): boolean =>
  tags.some((tag) => /regformcomplete/i.test(tag));

/** Who matches all tags. */
export function searchMembers(
  members: readonly Contact[],
  tags: readonly string[],
  facts: SearchFacts,
): Contact[] {
  const looked = tags.filter((tag) => !isPlace(tag));
  return searchRows(members, looked, facts.textOf, keywordsOf(looked, facts));
}

/** Keywords stand before phrases, and keep their order otherwise. */
export const sortedTags = (tags: readonly string[]): string[] => [
  ...tags.filter(isKeyword),
  ...tags.filter((tag) => !isKeyword(tag)),
];

/** A keyword that is offered; those with a colon are still to be completed. */
export interface SearchSuggestion {
  value: string;
  /** Key of what it finds; none for the name of a group. */
  explain?: string;
}

/** Which column has to be there for a keyword to be offered. */
const ofColumns: [keyword: string, column?: string][] = [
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
  [WAITING],
];

/** What fits what a person has typed so far. */
export function suggestionsFor(
  typed: string,
  columns: CentreColumns,
  groups: readonly string[],
  { inWaitingRoom = false } = {},
): SearchSuggestion[] {
  if (/ingr/i.test(typed)) {
    const begun = plain(typed.split(':')[1]?.trim() ?? '');
    // Two sections may each have an "Under 12".
    return [...new Set(groups)]
      .filter((name) => plain(name).startsWith(begun))
      .map((name) => ({ value: `${typed.trim().startsWith('!') ? '!' : ''}ingroup: ${name}` }));
  }
  const word = plain(typed.replace('!', '').trim());
  const offered = ofColumns
    .filter(([, column]) => !column || columns[column]?.visible)
    .map(([value]) => value);
  return [...offered, ...(inWaitingRoom ? [DECLINED] : [])]
    .filter((value) => plain(value).startsWith(word))
    .map((value) => ({
      value: typed.trim().startsWith('!') ? `!${value}` : value,
      explain: `membersCenter.search.words.${value.replace(':', '')}`,
    }));
}
