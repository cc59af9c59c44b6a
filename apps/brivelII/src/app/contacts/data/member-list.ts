import { unescapeMarkup } from '@app/platform/data/markup';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { normaliseForSearch } from '@app/shared/data/search-text';
import { ageGroupOf, fullName, isLive } from '@common/members';
import { DAY_MS } from '@common/time';
import type { Contact, ContactsFilter } from '@common/wire/contacts';

const collator = new Intl.Collator();
/** How many members are prepared at once, without a visible delay. */
const SLICE = 500;

/** How many days somebody has been in the club, as a whole number, or as a fraction on the first day. */
export function joinedDays({ address }: Pick<Contact, 'address'>, now = Date.now()): number | undefined {
  if (address.createdTimestamp <= 0) return undefined;
  const days = (now - address.createdTimestamp) / DAY_MS;
  return Math.round(days) >= 1 ? Math.round(days) : Math.round(days * 100) / 100;
}

/** The last result for each list of members, with the settings that led to it. */
const lastLists = new WeakMap<readonly Contact[], { how: string; listed: Contact[] }>();

/**
 * Filters and sorts members by the person's settings. The result is cached, because sorting thousands of names takes
 * longer than showing them.
 */
export function filterMembers(contacts: readonly Contact[], filter: ContactsFilter): Contact[] {
  // The result also depends on the date, because somebody may turn 18 overnight.
  const how = JSON.stringify([filter, new Date().toDateString()]);
  const last = lastLists.get(contacts);
  if (last?.how === how) return last.listed;

  const listed = filterAndSort(contacts, filter);
  lastLists.set(contacts, { how, listed });
  return listed;
}

function filterAndSort(contacts: readonly Contact[], filter: ContactsFilter): Contact[] {
  const name = ({ firstName, lastName }: Contact) =>
    (filter.defaultSort === 'firstLast'
      ? fullName({ firstName, lastName })
      : `${lastName} ${firstName}`
    ).toLowerCase();
  const kept = contacts
    .filter((contact) => passes(contact, filter))
    .map((contact) => ({ contact, name: name(contact) }))
    .sort((a, b) => collator.compare(a.name, b.name))
    .map(({ contact }) => contact);
  if (filter.sortBy === 'Name') return kept;
  return kept.sort((a, b) => (joinedDays(a) ?? 0) - (joinedDays(b) ?? 0));
}

function passes(contact: Contact, { filterAge, showInvited, showGuardians }: ContactsFilter): boolean {
  if (filterAge !== 'All' && (ageGroupOf(contact) !== 'under18') !== (filterAge === 'Over18')) return false;
  if (!showInvited && contact.address.contactAccount) return false;
  const places = contact.addressLabels.filter(isLive);
  // Without `showGuardians`, people who are only guardians are left out.
  return showGuardians || !places.length || places.some(({ clubRole }) => clubRole.name !== 'Guardian');
}

/** The digits of a phone number without leading zeros, to compare numbers with and without the country code. */
const digitsOf = (number: string) => number.replace(/\D/g, '').replace(/^0+/, '');

export type SupportSort = 'clubCreated' | 'lastActive';

/** Sorts people for support staff: by the newest club, or by the latest activity. */
export function sortForSupport(contacts: readonly Contact[], by: SupportSort): Contact[] {
  const time = ({ dravoVouchers, lastActiveTimestamp }: Contact) =>
    by === 'clubCreated' ? (dravoVouchers?.[0]?.createdDateTimestamp ?? -1) : lastActiveTimestamp;
  return [...contacts].sort((a, b) => time(b) - time(a));
}

/**
 * Finds members by the words of their name, team or email address in any order, by their phone number, or by their id.
 * Support staff also find them by their clubs. `teams` returns a member's teams as HTML. The text of each member is
 * cached, because every typed letter searches through thousands.
 */
export function memberSearch(teams: (contact: Contact) => string) {
  const texts = new WeakMap<Contact, string>();
  const textOf = (contact: Contact) => {
    let text = texts.get(contact);
    if (text === undefined) {
      const { firstName, lastName, email, dravoVouchers = [] } = contact;
      const titles = dravoVouchers.map(({ title = '' }) => title);
      text = normaliseForSearch(
        [
          fullName({ firstName, lastName }),
          // Some languages write the surname first, without a space.
          `${lastName}${firstName}`,
          unescapeMarkup(teams(contact)),
          email ?? '',
          ...titles,
        ].join('\n'),
      );
      texts.set(contact, text);
    }
    return text;
  };
  return {
    find: (contacts: Contact[], term: string): Contact[] => {
      if (!term.trim()) return contacts;
      const words = normaliseForSearch(term).split(/\s+/).filter(Boolean);
      const id = Number(term);
      const digits = /^[+\d\s()-]+$/.test(term) ? digitsOf(term) : '';
      return contacts.filter(
        (contact) =>
          contact.userAccountId === id ||
          words.every((word) => textOf(contact).includes(word)) ||
          (digits.length > 5 && contact.mobiles?.some(({ number }) => digitsOf(number).includes(digits))),
      );
    },
    /** Prepares the texts of all members before the first letter is typed. */
    prepare: async (contacts: readonly Contact[]): Promise<void> => {
      for (let start = 0; start < contacts.length; start += SLICE) {
        await yieldToBrowser();
        for (const contact of contacts.slice(start, start + SLICE)) {
          textOf(contact);
        }
      }
    },
  };
}
