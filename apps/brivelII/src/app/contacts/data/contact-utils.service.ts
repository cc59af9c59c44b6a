import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { escapeMarkup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RoleNamesService } from '@app/shared/data/role-names.service';
import { ageOf, fullName, guardianIdsOf, isInCurrentSeason, isLive, labelsById } from '@common/members';
import { canSetUpClub } from '@common/rights';
import type {
  AddressLabel,
  Age,
  ClubRole,
  Contact,
  ContactLabel,
  ContactsFilter,
} from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { AddressBookService } from './address-book.service';
import { defaultContactsFilter } from './contacts-filter';
import { StoredContactsService } from './stored-contacts.service';

const collator = new Intl.Collator();

/** Functions for members that many pages use. */
@Service()
export class ContactUtilsService {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly roles = inject(RoleNamesService);
  private readonly storedContacts = inject(StoredContactsService);

  /** Returns a member's age in whole years. `cutOffDate` is the day that decides who is a junior. */
  calculatedAge(dob: string | null | undefined, cutOffDate?: number): Age {
    return ageOf(dob, cutOffDate);
  }

  /**
   * Returns copies of the members with the names of their teams in `teams`, as HTML: "Under 12 Otters (C), Men’s 1sts".
   * If two members have the same name, it also contains their guardians or ages.
   */
  calcAllTeams(contacts: Contact[], labels: ContactLabel[], addressBookId: number): Contact[] {
    const displayedTeams = displayedTeamsById(labels, addressBookId);
    return contacts.map((contact) => ({
      ...contact,
      teams: this.distinguishNamesakes(contact, this.formatTeams(contact, displayedTeams)),
    }));
  }

  /**
   * Returns a function that adds the names of a member's teams to their record. With `showClubPost`, it adds the titles
   * of posts such as "Treasurer" instead. If two members have the same name, it also adds their guardians or ages.
   */
  createTeamsAdder(
    labels: ContactLabel[],
    addressBookId: number,
    { showClubPost = false } = {},
  ): (contact: Contact) => Contact {
    const displayedTeams = displayedTeamsById(labels, addressBookId);
    const cachedContacts = new WeakMap<Contact, { contactWithTeams: Contact; hasNamesake: boolean }>();
    // Role names are translated, so callers in a `computed` need a new function when the language changes.
    this.language.current();
    return (contact) => {
      const hasNamesake = this.storedContacts.hasNamesake(contact);
      const cached = cachedContacts.get(contact);
      if (cached?.hasNamesake === hasNamesake) return cached.contactWithTeams;

      const clubPosts = showClubPost ? this.clubPostsHtml(contact) : '';
      const teams = this.distinguishNamesakes(
        contact,
        clubPosts || this.formatTeams(contact, displayedTeams),
      );
      const contactWithTeams = { ...contact, teams };
      cachedContacts.set(contact, { contactWithTeams, hasNamesake });
      return contactWithTeams;
    };
  }

  /** Returns a function that gives the names of a member's teams, for a search through thousands of members. */
  createTeamsFormatter(labels: ContactLabel[], addressBookId: number): (contact: Contact) => string {
    const displayedTeams = displayedTeamsById(labels, addressBookId);
    return (contact) => this.formatTeams(contact, displayedTeams);
  }

  calcTeams(contact: Contact, labels: ContactLabel[], addressBookId: number): string {
    return this.formatTeams(contact, displayedTeamsById(labels, addressBookId));
  }

  /** Returns the titles of the member's posts in the whole club, such as "Treasurer, Administrator". */
  private clubPostsHtml(contact: Contact): string {
    const { title = '', roleRef } = contact.address.clubAccesses ?? {};
    const titleOfRole = (role: string) => this.language.text(`clubTools.roles.refs.${role}.title`);
    const postTitles = [roleRef ? titleOfRole(roleRef) : title];
    if (canSetUpClub(contact)) {
      postTitles.push(titleOfRole('brivelAdmin'));
    }
    const uniqueTitles = new Set(postTitles.filter(Boolean));
    return escapeMarkup([...uniqueTitles].join(', '));
  }

  private formatTeams(contact: Contact, displayedTeams: ReadonlyMap<number, DisplayedTeam>): string {
    return teamsHtml(contact, displayedTeams, ({ name, isManager }) =>
      isManager ? this.roles.managerLetter(name) : this.roles.translateRoles(name),
    );
  }

  /**
   * If another member has the same name, adds the guardians or the age, so that people don't write to the wrong one. Two
   * children in a team are often of the same age.
   */
  private distinguishNamesakes(contact: Contact, teams: string): string {
    if (!this.storedContacts.hasNamesake(contact)) return teams;

    const difference = this.guardiansHtml(contact) || this.ageText(contact);
    return [teams, difference].filter(Boolean).join(', ');
  }

  private ageText({ dob }: Contact): string {
    const age = ageOf(dob);
    return age === 'Unknown' ? '' : this.language.text('contacts.yearsOld', { age });
  }

  private guardiansHtml(contact: Contact): string {
    const firstNames = guardianIdsOf(contact, contact.addressBookId).flatMap(
      (id) => this.storedContacts.get(id)?.firstName ?? [],
    );
    if (!firstNames.length) return '';

    const names = new Intl.ListFormat(this.language.locale()).format(firstNames);
    return escapeMarkup(this.language.text('contacts.childOf', { names }));
  }

  /** Returns the member's current roles, each with its team or group. */
  getUserContactLabels(
    { addressLabels = [] }: Pick<CurrentUser, 'addressLabels'>,
    labels: ContactLabel[],
  ): { addressLabel: AddressLabel; contactLabel: ContactLabel }[] {
    const labelMap = labelsById(labels);
    return addressLabels.filter(isLive).flatMap((addressLabel) => {
      const contactLabel = labelMap.get(addressLabel.contactLabelId);
      return contactLabel ? [{ addressLabel, contactLabel }] : [];
    });
  }

  /** Sorts people by name, in the way that the signed-in person has chosen. */
  sortContacts<Person extends Pick<Contact, 'firstName' | 'lastName'>>(
    contacts: readonly Person[],
  ): Person[] {
    const { defaultSort } = this.setFirstContactsFilter(this.account.getCurrentUser());
    const sortName = ({ firstName, lastName }: Person) =>
      defaultSort === 'firstLast' ? fullName({ firstName, lastName }) : `${lastName} ${firstName}`;
    // The names are prepared first, because sorting compares each of them many times.
    const contactsWithName = contacts.map((contact) => ({ contact, name: sortName(contact) }));
    contactsWithName.sort((a, b) => collator.compare(a.name, b.name));
    return contactsWithName.map(({ contact }) => contact);
  }

  /** Sorts the members of a team: managers first, then players, and then everybody else. */
  sortPlayers(contacts: readonly Contact[], contactLabelId: number): Contact[] {
    const rank = (contact: Contact) => rankInTeam(contact, contactLabelId);
    return this.sortContacts(contacts).sort((a, b) => rank(a) - rank(b));
  }

  /** Sorts people by name. People who aren't in the address book come last. */
  sortConversationUsers<Person extends { userAccountId: number }>(users: readonly Person[]): Person[] {
    const usersWithName = users.flatMap((user) => {
      const contact = this.addressBook.getContactSync(user.userAccountId);
      return contact ? [{ user, firstName: contact.firstName, lastName: contact.lastName }] : [];
    });
    const sortedUsers = this.sortContacts(usersWithName).map(({ user }) => user);
    const knownUsers = new Set(sortedUsers);
    const unknownUsers = users.filter((user) => !knownUsers.has(user));
    return [...sortedUsers, ...unknownUsers];
  }

  /** Returns the member's settings for lists of people, completed with the defaults. */
  setFirstContactsFilter({ brivelSettings }: Pick<CurrentUser, 'brivelSettings'>): ContactsFilter {
    return { ...defaultContactsFilter, ...brivelSettings?.contactsFilter };
  }

  /** Returns the country of an address from the map: its name, or its code, such as "GB". */
  getCountry(
    components: { short_name: string; long_name: string; types: string[] }[],
    form: 'SHORT' | 'LONG',
  ) {
    const country = components.find(({ types }) => types.includes('country'));
    return form === 'SHORT' ? country?.short_name : country?.long_name;
  }

  /** Says how long ago a time was. A time in the future is shown as now, because the device's clock may be slow. */
  notFutureDate(time: number): string {
    return this.dates.toRelative(time);
  }
}

/** The position in a team's list: 0 for managers, 1 for players, and 2 for everybody else. */
function rankInTeam({ addressLabels }: Contact, contactLabelId: number): number {
  const rolesInTeam = addressLabels
    .filter((addressLabel) => isLive(addressLabel) && addressLabel.contactLabelId === contactLabelId)
    .map(({ clubRole }) => clubRole);
  if (rolesInTeam.some(({ isManager }) => isManager)) return 0;
  return rolesInTeam.some(({ isPlayer }) => isPlayer) ? 1 : 2;
}

interface DisplayedTeam {
  name: string;
  /** True for a group that new members join first. It is only shown for members without a team. */
  isRegistrationGroup: boolean;
  /** The position in the club's order. */
  order: number;
}

/** Returns the current teams and groups of a club, by their id. */
function displayedTeamsById(labels: ContactLabel[], addressBookId: number): Map<number, DisplayedTeam> {
  const currentLabels = labels.filter(
    (label) => label.addressBookId === addressBookId && isLive(label) && isInCurrentSeason(label),
  );
  const displayedTeams = new Map<number, DisplayedTeam>();
  for (const [order, label] of currentLabels.entries()) {
    const isRegistrationGroup = !label.displayTeam && label.displayRegistration;
    displayedTeams.set(label.contactLabelId, { name: label.name, isRegistrationGroup, order });
  }
  return displayedTeams;
}

/** Lists a member's teams and the member's roles there. The role of a player isn't mentioned. */
function teamsHtml(
  contact: Contact,
  displayedTeams: ReadonlyMap<number, DisplayedTeam>,
  formatRole: (role: ClubRole) => string,
): string {
  const roleNamesByTeam = new Map<DisplayedTeam, Set<string>>();
  // The signed-in person's record has no teams until the address book has loaded.
  const addressLabels = (contact.addressLabels as AddressLabel[] | undefined) ?? [];
  for (const addressLabel of addressLabels) {
    const team = displayedTeams.get(addressLabel.contactLabelId);
    if (!team || !isLive(addressLabel)) continue;

    const roleNames = roleNamesByTeam.get(team) ?? new Set();
    roleNamesByTeam.set(team, roleNames);
    const { clubRole } = addressLabel;
    if (!clubRole.isPlayer && clubRole.name !== 'Member') {
      roleNames.add(formatRole(clubRole));
    }
  }

  const teams = [...roleNamesByTeam.keys()];
  const hasTeam = teams.some((team) => !team.isRegistrationGroup);
  const listedTeams = hasTeam ? teams.filter((team) => !team.isRegistrationGroup) : teams;
  listedTeams.sort((a, b) => a.order - b.order);
  const texts = listedTeams.map((team) => {
    const roleNames = [...(roleNamesByTeam.get(team) ?? [])];
    return escapeMarkup(roleNames.length ? `${team.name} (${roleNames.join(', ')})` : team.name);
  });
  return texts.join(', ');
}
