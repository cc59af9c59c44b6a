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

/** Functions for members that many pages use. */
@Injectable({ providedIn: 'root' })
export class ContactUtilsService {
  private readonly account = inject(UserAccountService);
  private readonly book = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly roles = inject(RoleNamesService);

  /** The age in whole years, today or on the day that decides who is a junior in the club. */
  calculatedAge(dob: string | null | undefined, cutOffDate?: number): Age {
    return ageOf(dob, cutOffDate);
  }

  /**
   * Returns copies of the members with the names of their teams in `teams`, as HTML: "Under 12 Otters (M), Men’s 1sts".
   */
  calcAllTeams(contacts: Contact[], labels: ContactLabel[], addressBookId: number): Contact[] {
    const shown = shownLabels(labels, addressBookId);
    return contacts.map((contact) => ({ ...contact, teams: this.teamsText(contact, shown) }));
  }

  /**
   * Returns a function that does the same for one member at a time, because only a few rows of a long list are visible.
   */
  teamsNamer(
    labels: ContactLabel[],
    addressBookId: number,
    { byPost = false } = {},
  ): (contact: Contact) => Contact {
    const shown = shownLabels(labels, addressBookId);
    const known = new WeakMap<Contact, Contact>();
    // This signal is read so that callers in a `computed` get a new function when the language changes. The names of
    // roles are translated.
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

  /** Returns a function that only names the teams of a member, for a search through thousands. */
  teamsTeller(labels: ContactLabel[], addressBookId: number): (contact: Contact) => string {
    const shown = shownLabels(labels, addressBookId);
    return (contact) => this.teamsText(contact, shown);
  }

  calcTeams(contact: Contact, labels: ContactLabel[], addressBookId: number): string {
    return this.teamsText(contact, shownLabels(labels, addressBookId));
  }

  /** The member's post in the whole club. */
  private postOf({ address }: Contact): string {
    const { title = '', roleRef } = address.clubAccesses ?? {};
    return escapeMarkup(roleRef ? this.language.text(`clubTools.roles.refs.${roleRef}.title`) : title);
  }

  private teamsText(contact: Contact, shown: ReadonlyMap<number, Shown>): string {
    return teamsText(contact, shown, (role) => this.roles.nameOf(role));
  }

  /** The member's current roles, each with its team or group. */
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

  /** Sorts people by name, in the way that the signed-in person has chosen. */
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

  /** Sorts the members of a team: managers first, then players, and then everybody else. */
  sortPlayers(contacts: readonly Contact[], contactLabelId: number): Contact[] {
    const rank = ({ addressLabels }: Contact) => {
      const roles = addressLabels
        .filter((place) => isLive(place) && place.contactLabelId === contactLabelId)
        .map(({ clubRole }) => clubRole);
      return roles.some(({ isManager }) => isManager) ? 0 : roles.some(({ isPlayer }) => isPlayer) ? 1 : 2;
    };
    return this.sortContacts(contacts).sort((a, b) => rank(a) - rank(b));
  }

  /** Sorts people by name, with those whom the address book doesn't know at the end. */
  sortConversationUsers<Person extends { userAccountId: number }>(users: readonly Person[]): Person[] {
    const known = users.flatMap((user) => {
      const contact = this.book.getContactSync(user.userAccountId);
      return contact ? [{ user, firstName: contact.firstName, lastName: contact.lastName }] : [];
    });
    const named = new Set(known.map(({ user }) => user));
    return [...this.sortContacts(known).map(({ user }) => user), ...users.filter((user) => !named.has(user))];
  }

  /** The member's settings for lists of people, completed with the defaults. */
  setFirstContactsFilter({ brivelSettings }: Pick<CurrentUser, 'brivelSettings'>): ContactsFilter {
    return { ...defaultContactsFilter, ...brivelSettings?.contactsFilter };
  }

  /** The country of an address from the map: two letters with "SHORT", or its name. */
  getCountry(
    components: { short_name: string; long_name: string; types: string[] }[],
    form: 'SHORT' | 'LONG',
  ) {
    const country = components.find(({ types }) => types.includes('country'));
    return form === 'SHORT' ? country?.short_name : country?.long_name;
  }

  /** How long ago a time was. If the device's clock is slow, a time in the future is shown as now. */
  notFutureDate(time: number): string {
    return this.dates.toRelative(time);
  }
}

interface Shown {
  name: string;
  /** True for a group that new members join first. It is only shown for members without a team. */
  isEntry: boolean;
  /** The position in the club's order. */
  place: number;
}

/** The current labels of a club, by their id. */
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
  // A member can have several roles in a team, such as player and manager.
  const roles = new Map<number, Set<string>>();
  // The signed-in person's record has no teams until the address book has loaded.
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
