import { inject, Injectable } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { ageOf, fullName, isInCurrentSeason, isLive, labelsById } from '@common/members';
import type { AddressLabel, Age, Contact, ContactLabel, ContactsFilter } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { AddressBookService } from './address-book.service';
import { defaultContactsFilter } from './contacts-filter';

const collator = new Intl.Collator();

/** Small questions about members that many screens ask. */
@Injectable({ providedIn: 'root' })
export class ContactUtilsService {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly roles = inject(RoleNamesService);

  /** In whole years, today or on the club's day that decides who is a junior. */
  calculatedAge(dob: string | null | undefined, cutOffDate?: number): Age {
    return ageOf(dob, cutOffDate);
  }

  /** Copies of the members with their `teams`, as markup: "Under 12 Otters (M), Men’s 1sts". */
  calcAllTeams(contacts: Contact[], labels: ContactLabel[], addressBookId: number): Contact[] {
    const shown = shownLabels(labels, addressBookId);
    return contacts.map((contact) => ({ ...contact, teams: this.teamsText(contact, shown) }));
  }

  /** The same for one member at a time, each worked out once: a long list shows only a few. */
  teamsNamer(
    labels: ContactLabel[],
    addressBookId: number,
    { byPost = false } = {},
  ): (contact: Contact) => Contact {
    const shown = shownLabels(labels, addressBookId);
    const known = new WeakMap<Contact, Contact>();
    // Whoever computes with it gets another one when the person changes the language, in which roles stand.
    this.language.current();
    return (contact) => {
      const named = known.get(contact) ?? {
        ...contact,
        teams: (byPost && this.postOf(contact)) || this.teamsText(contact, shown),
      };
      known.set(contact, named);
      return named;
    };
  }

  /** The teams alone, for a search through thousands. */
  teamsTeller(labels: ContactLabel[], addressBookId: number): (contact: Contact) => string {
    const shown = shownLabels(labels, addressBookId);
    return (contact) => this.teamsText(contact, shown);
  }

  calcTeams(contact: Contact, labels: ContactLabel[], addressBookId: number): string {
    return this.teamsText(contact, shownLabels(labels, addressBookId));
  }

  /** What they are for the whole club. */
  private postOf({ address }: Contact): string {
    const { title = '', roleRef } = address.clubAccesses ?? {};
    return escapeMarkup(roleRef ? this.language.text(`clubTools.roles.refs.${roleRef}.title`) : title);
  }

  private teamsText(contact: Contact, shown: ReadonlyMap<number, Shown>): string {
    return teamsText(contact, shown, (role) => this.roles.nameOf(role));
  }

  /** The member's live places, each with its label. */
  getUserContactLabels(
    { addressLabels = [] }: Pick<CurrentUser, 'addressLabels'>,
    labels: ContactLabel[],
  ): { addressLabel: AddressLabel; contactLabel: ContactLabel }[] {
    const byId = labelsById(labels);
    return addressLabels.filter(isLive).flatMap((addressLabel) => {
      const contactLabel = byId.get(addressLabel.contactLabelId);
      return contactLabel ? [{ addressLabel, contactLabel }] : [];
    });
  }

  /** As the signed-in person likes lists of people. */
  sortContacts<Person extends Pick<Contact, 'firstName' | 'lastName'>>(
    contacts: readonly Person[],
  ): Person[] {
    const { defaultSort } = this.setFirstContactsFilter(this.account.getCurrentUser());
    const name = ({ firstName, lastName }: Person) =>
      defaultSort === 'firstLast' ? fullName({ firstName, lastName }) : `${lastName} ${firstName}`;
    return contacts
      .map((contact) => ({ contact, name: name(contact) }))
      .sort((a, b) => collator.compare(a.name, b.name))
      .map(({ contact }) => contact);
  }

  /** Managers first, then players, then everybody else on the team. */
  sortPlayers(contacts: readonly Contact[], contactLabelId: number): Contact[] {
    const rank = ({ addressLabels }: Contact) => {
      const roles = addressLabels
        .filter((place) => isLive(place) && place.contactLabelId === contactLabelId)
        .map(({ clubRole }) => clubRole);
      return roles.some(({ isManager }) => isManager) ? 0 : roles.some(({ isPlayer }) => isPlayer) ? 1 : 2;
    };
    return this.sortContacts(contacts).sort((a, b) => rank(a) - rank(b));
  }

  /** By name, with people whom the address book does not know at the end. */
  sortConversationUsers<Person extends { userAccountId: number }>(users: readonly Person[]): Person[] {
    const known = users.flatMap((user) => {
      const contact = this.book.getContactSync(user.userAccountId);
      return contact ? [{ user, firstName: contact.firstName, lastName: contact.lastName }] : [];
    });
    const named = new Set(known.map(({ user }) => user));
    return [...this.sortContacts(known).map(({ user }) => user), ...users.filter((user) => !named.has(user))];
  }

  /** How a member likes lists of people, or the usual way. */
  setFirstContactsFilter({ brivelSettings }: Pick<CurrentUser, 'brivelSettings'>): ContactsFilter {
    return { ...defaultContactsFilter, ...brivelSettings?.contactsFilter };
  }

  /** The country of an address that was looked up on the map, as two letters. */
  getCountry(
    components: { short_name: string; long_name: string; types: string[] }[],
    form: 'SHORT' | 'LONG',
  ) {
    const country = components.find(({ types }) => types.includes('country'));
    return form === 'SHORT' ? country?.short_name : country?.long_name;
  }

  /** How long ago that was. A clock that runs ahead says now. */
  notFutureDate(time: number): string {
    return this.dates.toRelative(time);
  }
}

interface Shown {
  name: string;
  /** People join the club there. It says where somebody is who has no team yet. */
  isEntry: boolean;
  /** In the club's order. */
  place: number;
}

/** The labels that people are shown by. */
function shownLabels(labels: ContactLabel[], addressBookId: number): Map<number, Shown> {
  const shown = labels.filter(
    (label) => label.addressBookId === addressBookId && isLive(label) && isInCurrentSeason(label),
  );
  return new Map(
    shown.map(({ contactLabelId, name, displayTeam, displayRegistration }, place) => [
      contactLabelId,
      { name, place, isEntry: !displayTeam && displayRegistration },
    ]),
  );
}

function teamsText(
  { addressLabels }: Contact,
  shown: ReadonlyMap<number, Shown>,
  nameOf: (role: string) => string,
): string {
  // Who plays and manages has two roles on the team.
  const roles = new Map<number, Set<string>>();
  // The person's own record has none before the address book is there.
  for (const place of (addressLabels as AddressLabel[] | undefined) ?? []) {
    if (!isLive(place) || !shown.has(place.contactLabelId)) continue;
    const known = roles.get(place.contactLabelId) ?? new Set();
    roles.set(place.contactLabelId, known);
    const { isPlayer, isManager, name } = place.clubRole;
    if (!isPlayer && name !== 'Member') {
      known.add(isManager ? 'M' : nameOf(name));
    }
  }
  const places = [...roles].map(([id, names]) => ({ team: shown.get(id) as Shown, names: [...names] }));
  const hasTeam = places.some(({ team }) => !team.isEntry);
  return places
    .filter(({ team }) => !hasTeam || !team.isEntry)
    .sort((one, other) => one.team.place - other.team.place)
    .map(({ team: { name }, names }) => escapeMarkup(names.length ? `${name} (${names.join(', ')})` : name))
    .join(', ');
}
