import { unescapeMarkup } from '@app/platform/data/markup';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ageGroupOf, fullName, isLive } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ContactsFilter } from '@common/wire/contacts';

const collator = new Intl.Collator();
/** How many members are prepared at once, without a visible delay. */
const MEMBERS_PER_SLICE = 500;

/** Returns for how many days somebody has been in the club. On the first day, this is a fraction. */
export function joinedDays({ address }: Pick<Contact, 'address'>, now = Date.now()): number | undefined {
  if (address.createdTimestamp <= 0) return undefined;

  const days = (now - address.createdTimestamp) / DAY_MS;
  const wholeDays = Math.round(days);
  return wholeDays >= 1 ? wholeDays : Math.round(days * 100) / 100;
}

/** The last result for each list of members, with the settings that led to it. */
const filteredLists = new WeakMap<readonly Contact[], { settingsKey: string; members: Contact[] }>();

/**
 * Filters and sorts members by the person's settings. The result is cached, because sorting thousands of names takes
 * longer than showing them.
 */
export function filterMembers(contacts: readonly Contact[], filter: ContactsFilter): Contact[] {
  // The result also depends on the date, because somebody may turn 18 overnight.
  const settingsKey = JSON.stringify([filter, new Date().toDateString()]);
  const lastResult = filteredLists.get(contacts);
  if (lastResult?.settingsKey === settingsKey) return lastResult.members;

  const members = filterAndSort(contacts, filter);
  filteredLists.set(contacts, { settingsKey, members });
  return members;
}

function filterAndSort(contacts: readonly Contact[], filter: ContactsFilter): Contact[] {
  const matchingContacts = contacts.filter((contact) => matchesFilter(contact, filter));
  // The names are prepared first, because sorting compares each of them many times.
  const contactsWithName = matchingContacts.map((contact) => ({ contact, name: sortName(contact, filter) }));
  // Comparing names by the rules of the language takes long, so they are almost in order before that.
  contactsWithName.sort((a, b) => (a.name < b.name ? -1 : Number(a.name > b.name)));
  contactsWithName.sort((a, b) => collator.compare(a.name, b.name));
  const sortedContacts = contactsWithName.map(({ contact }) => contact);
  if (filter.sortBy === 'Name') return sortedContacts;
  return sortedContacts.sort((a, b) => (joinedDays(a) ?? 0) - (joinedDays(b) ?? 0));
}

function sortName({ firstName, lastName }: Contact, filter: ContactsFilter): string {
  const startsWithFirstName = filter.defaultSort === 'firstLast';
  const name = startsWithFirstName ? fullName({ firstName, lastName }) : `${lastName} ${firstName}`;
  return name.toLowerCase();
}

function matchesFilter(contact: Contact, filter: ContactsFilter): boolean {
  const isUnder18 = () => ageGroupOf(contact) === 'under18';
  if (filter.filterAge === 'Under18' && !isUnder18()) return false;
  if (filter.filterAge === 'Over18' && isUnder18()) return false;

  const hasNeverOpenedClub = contact.address.contactAccount;
  if (!filter.showInvited && hasNeverOpenedClub) return false;

  const currentRoles = contact.addressLabels.filter(isLive);
  const isOnlyGuardian =
    currentRoles.length > 0 && currentRoles.every(({ clubRole }) => clubRole.name === 'Guardian');
  return filter.showGuardians || !isOnlyGuardian;
}

/** Returns the digits of a phone number without leading zeros, to compare numbers with and without the country code. */
const digitsOf = (number: string) => number.replace(/\D/g, '').replace(/^0+/, '');

export type SupportSort = 'clubCreated' | 'lastActive';

/** Sorts people for support staff: by the newest club, or by the latest activity. */
export function sortForSupport(contacts: readonly Contact[], sortBy: SupportSort): Contact[] {
  const sortTime = (contact: Contact) => {
    if (sortBy === 'lastActive') return contact.lastActiveTimestamp;
    const [firstClub] = contact.dravoVouchers ?? [];
    return firstClub?.createdDateTimestamp ?? -1;
  };
  return [...contacts].sort((a, b) => sortTime(b) - sortTime(a));
}

/** With fewer digits, a search for a phone number would find too many members. */
const MIN_PHONE_DIGITS = 6;

/**
 * Creates a search for members by name, team, email address, phone number or id. The text of each member is cached,
 * because the search runs after every typed letter.
 */
export function createMemberSearch(formatTeams: (contact: Contact) => string) {
  const cachedTexts = new WeakMap<Contact, string>();
  const searchTextOf = (contact: Contact) => {
    const cachedText = cachedTexts.get(contact);
    if (cachedText !== undefined) return cachedText;
    const text = createSearchText(contact, formatTeams(contact));
    cachedTexts.set(contact, text);
    return text;
  };

  const find = (contacts: Contact[], term: string): Contact[] => {
    if (!term.trim()) return contacts;

    const words = normaliseForSearch(term).split(/\s+/).filter(Boolean);
    const id = Number(term);
    const isPhoneNumber = /^[+\d\s()-]+$/.test(term);
    const digits = isPhoneNumber ? digitsOf(term) : '';
    return contacts.filter(
      (contact) =>
        contact.userAccountId === id ||
        words.every((word) => searchTextOf(contact).includes(word)) ||
        (digits.length >= MIN_PHONE_DIGITS && hasPhoneNumber(contact, digits)),
    );
  };

  /** Prepares the texts of all members before the first letter is typed. */
  const prepare = async (contacts: readonly Contact[]): Promise<void> => {
    for (let start = 0; start < contacts.length; start += MEMBERS_PER_SLICE) {
      await yieldToBrowser();
      contacts.slice(start, start + MEMBERS_PER_SLICE).forEach(searchTextOf);
    }
  };

  return { find, prepare };
}

/** Returns the text in which the search looks for a member. */
function createSearchText(contact: Contact, teamsHtml: string): string {
  const { firstName, lastName, email, dravoVouchers = [] } = contact;
  const clubTitles = dravoVouchers.map(({ title = '' }) => title);
  // Some languages write the surname first, without a space.
  const surnameFirst = `${lastName}${firstName}`;
  const texts = [
    fullName({ firstName, lastName }),
    surnameFirst,
    unescapeMarkup(teamsHtml),
    email ?? '',
    ...clubTitles,
  ];
  return normaliseForSearch(texts.join('\n'));
}

const hasPhoneNumber = (contact: Contact, digits: string) =>
  contact.mobiles?.some(({ number }) => digitsOf(number).includes(digits));
