import { normaliseForSearch } from '@app/shared/data/search-text';
import { fullName } from '@common/members';
import type { RegistrationPerson } from '@common/wire/registration';
import type { FamilyRole, JoiningFamily } from './joining-family';
import type { FoundAccount, JoiningQuestions, PersonName, ProvenAccount } from './joining-questions';
import {
  CONTACT_FIELDS,
  type ContactField,
  filterContactDetails,
  isJunior,
  isSamePerson,
  NO_CONTACT_DETAILS,
} from './prove-person.service';

/**
 * Finds out who owns which account in a family. Several people often have the same phone number or email address, and
 * clubs often store those of a parent for a child.
 */
export class FamilyAccounts {
  /**
   * The accounts that were found by phone number or email address. The entry is empty if nobody has such an account.
   */
  private readonly accountsByContact = new Map<string, ProvenAccount & PersonName>();
  /**
   * Accounts of other people that have the same phone number or email address. Clubs often store a parent's contact
   * details for a child.
   */
  private readonly accountsOfOthers: (ProvenAccount & { firstName: string; contact: string })[] = [];
  /** The account ids of the children whom the person has chosen from their other club, by name. */
  private readonly knownChildIds = new Map<string, number>();

  constructor(
    private readonly family: JoiningFamily,
    private readonly questions: JoiningQuestions,
  ) {}

  /** Remembers that the person who registers has already signed in with these contact details. */
  addOwnAccount(
    { userAccountId, userHash, firstName, lastName }: Partial<RegistrationPerson>,
    { email, mobileNumber }: RegistrationPerson,
  ): void {
    for (const contact of [email, mobileNumber]) {
      if (contact) {
        this.accountsByContact.set(contact, { userAccountId, userHash, firstName, lastName });
      }
    }
  }

  /** Remembers a child whom the person has chosen from their other club. */
  addKnownChild(child: Partial<RegistrationPerson>): void {
    this.knownChildIds.set(fullName(child), child.userAccountId ?? 0);
  }

  findKnownChildId(child: RegistrationPerson): number | undefined {
    return this.knownChildIds.get(child.fullName);
  }

  /**
   * The signed-in parent isn't part of this registration. If the other parent has the same email address, they must not
   * get this account.
   */
  excludeOwnAccount(): void {
    for (const [contact, account] of this.accountsByContact) {
      const { userAccountId, userHash, firstName = '' } = account;
      if (userAccountId) {
        this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact });
      }
      this.accountsByContact.set(contact, {});
    }
  }

  /**
   * If the name differs from that of the proven account, asks whether this is the same person. Anybody else has to use
   * their own contact details.
   */
  async confirmAccountOwner(person: RegistrationPerson): Promise<RegistrationPerson | undefined> {
    const accounts = CONTACT_FIELDS.map((field) => this.accountsByContact.get(person[field]));
    const provenAccount = accounts.find((account) => account?.userAccountId);
    const { firstName = '', lastName = '' } = provenAccount ?? {};
    if (!firstName || firstGivenName(firstName) === firstGivenName(person.firstName)) return person;

    const isOwner = await this.questions.askIfAccountOwner(person, { firstName, lastName });
    if (isOwner === undefined) return undefined;
    if (!isOwner) {
      this.questions.throwContactError(person);
    }
    return withName(person, firstName, lastName);
  }

  /**
   * Checks a child whom another club already knows. That club may have entered the parent's address for the child,
   * which doesn't prove anything. So the server can require a code.
   */
  async proveKnownChild(
    child: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const { userAccountId = 0 } = child;
    const hasContactDetails = CONTACT_FIELDS.some((field) => child[field]);
    const isProven = CONTACT_FIELDS.some((field) => this.findProvenAccount(field, child));
    if (!hasContactDetails || isProven) return child;

    const needsCode = await this.questions.needsCodeForChild(userAccountId);
    if (!needsCode) return child;

    const provenChild = await this.proveAccount(child, others);
    if (provenChild) return { ...provenChild, userAccountId };

    const createsNewAccount = await this.questions.confirmNewAccount(child);
    if (!createsNewAccount) return undefined;

    // The child also gets a new account if their details are edited later.
    this.knownChildIds.delete(child.fullName);
    return { ...child, ...NO_CONTACT_DETAILS, userAccountId: 0 };
  }

  /**
   * Looks for an existing account, and has the person prove that it is theirs. Contact details that another member of
   * the family has already proven are skipped. Returns the person with the name from their account.
   */
  async proveAccount(
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    const isProven = CONTACT_FIELDS.some((field) => this.findProvenAccount(field, person));
    if (isProven) return person;

    const uncheckedPerson = this.withUncheckedContactDetails(person, others);
    if (!uncheckedPerson.email && !uncheckedPerson.mobileNumber) return person;

    const account = await this.questions.proveAccount(uncheckedPerson);
    if (!account) return undefined;

    const { firstName = '', lastName = '' } = account;
    if (!firstName || firstGivenName(firstName) === firstGivenName(person.firstName)) {
      this.storeProvenAccount(account, uncheckedPerson);
      return person;
    }

    const isOwner = await this.questions.askIfAccountOwner(person, { firstName, lastName });
    if (isOwner === undefined) return undefined;
    if (!isOwner) return this.continueWithoutAccount(account, person, others);

    this.storeProvenAccount(account, uncheckedPerson);
    return withName(person, firstName, lastName);
  }

  /** Returns a copy of the person with only those contact details for which no account was searched yet. */
  private withUncheckedContactDetails(
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): RegistrationPerson {
    return filterContactDetails(person, (field) => {
      const contact = person[field];
      const isShared = others.some((other) => other[field] === contact);
      return !!contact && !this.accountsByContact.has(contact) && !isShared;
    });
  }

  private storeProvenAccount(foundAccount: FoundAccount, { mobileNumber, email }: RegistrationPerson): void {
    const { by: foundBy, userAccountId, userHash, firstName = '', lastName = '' } = foundAccount;
    const account = { userAccountId, userHash, firstName, lastName };
    // The search begins with the phone number. If that finds an account, the email address wasn't checked.
    if (mobileNumber) {
      this.accountsByContact.set(mobileNumber, foundBy === 'email' ? {} : account);
    }
    if (email && foundBy !== 'mobile') {
      this.accountsByContact.set(email, account);
    }
  }

  /** The account that was found belongs to somebody else, so the check continues without it. */
  private async continueWithoutAccount(
    { by: foundBy, userAccountId, userHash, firstName = '' }: FoundAccount,
    person: RegistrationPerson,
    others: RegistrationPerson[],
  ): Promise<RegistrationPerson | undefined> {
    if (foundBy === 'mobile') {
      this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact: '' });
      const personWithoutPhone = { ...person, mobileNumber: '', mobileObj: {} };
      return this.proveAccount(personWithoutPhone, others);
    }

    this.accountsOfOthers.push({ userAccountId, userHash, firstName, contact: person.email });
    this.accountsByContact.set(person.email, {});
    return person;
  }

  /** The proven account with this phone number or email address, unless it belongs to somebody else in the family. */
  private findProvenAccount(
    field: ContactField,
    person: RegistrationPerson,
  ): (ProvenAccount & PersonName) | undefined {
    const account = this.accountsByContact.get(person[field]);
    if (!account?.userAccountId) return undefined;

    const otherJuniors = this.family.players().filter((player) => player !== person && isJunior(player));
    const belongsToChild = otherJuniors.some(({ userAccountId }) => userAccountId === account.userAccountId);
    const belongsToRelative = this.family
      .everybody()
      .some(
        (other) => other !== person && hasSameFirstName(other, account) && !hasSameFirstName(other, person),
      );
    return belongsToChild || belongsToRelative ? undefined : account;
  }

  /** Checks all accounts before the registration is sent. After a reload, people have to prove again who they are. */
  async proveAllAccounts(): Promise<boolean> {
    const family = this.family.everybody();
    for (const [index, person] of family.entries()) {
      const previousPeople = family.slice(0, index);
      const checkedPerson = person.userAccountId
        ? await this.proveKnownChild(person, previousPeople)
        : await this.proveAccount(person, previousPeople);
      if (!checkedPerson) return false;

      this.family.replacePerson(person, checkedPerson);
    }
    this.requireOwnContactDetails();
    return true;
  }

  /** Throws an error if an adult in the family has no contact details of their own, and couldn't sign in. */
  private requireOwnContactDetails(): void {
    const person = this.family.everybody().find((member) => this.lacksOwnContactDetails(member));
    if (person) {
      const mayHaveNone = this.family.isGuardian() && this.family.players().includes(person);
      this.questions.throwContactError(person, mayHaveNone);
    }
  }

  /**
   * Whether an adult couldn't sign in, because they only have the contact details of somebody else. If they have none
   * at all, they need a guardian.
   */
  lacksOwnContactDetails(person: RegistrationPerson): boolean {
    const { ownContacts, sharedWith } = this.contactDetailsOf(person);
    const hasGuardian = this.family.guardians().length > 0 || this.family.needGuardians();
    if (isJunior(person) || ownContacts.length) return false;
    return !!sharedWith || !hasGuardian;
  }

  /**
   * The first name of the person whose account has this phone number or email address, if they aren't part of the
   * registration.
   */
  private findOutsideOwnerName(contact: string): string | undefined {
    if (!contact) return undefined;

    const account = this.accountsOfOthers.find((other) => other.contact === contact);
    const isInFamily = this.family.everybody().some((person) => hasSameFirstName(person, account));
    return isInFamily ? undefined : account?.firstName;
  }

  /**
   * The person to whom a phone number or email address belongs if several members of the family have entered it.
   * Guardians and adults come first.
   */
  private findContactOwner(field: ContactField, contact: string): RegistrationPerson | undefined {
    if (!contact || this.findOutsideOwnerName(contact)) return undefined;

    const players = this.family.players();
    const adultPlayers = players.filter((player) => !isJunior(player));
    const peopleByPriority = [...this.family.guardians(), ...adultPlayers, ...players];
    const [registrant] = this.family.everybody();
    const isRegistrantJunior = !!registrant && players.includes(registrant) && isJunior(registrant);
    if (registrant && !isRegistrantJunior) {
      peopleByPriority.unshift(registrant);
    }
    return peopleByPriority.find((person) => person[field] === contact);
  }

  /**
   * The person's own contact details. If they have none, `sharedWith` is the first name of somebody who has the same
   * phone number or email address.
   */
  contactDetailsOf(person: RegistrationPerson): { ownContacts: string[]; sharedWith?: string } {
    const ownContacts: string[] = [];
    let sharedWith: string | undefined;
    for (const field of CONTACT_FIELDS) {
      const contact = person[field];
      const owner = this.findContactOwner(field, contact);
      if (owner && (owner === person || isSamePerson(owner, person))) {
        ownContacts.push(contact);
      } else {
        sharedWith ??= owner?.firstName ?? this.findOutsideOwnerName(contact);
      }
    }
    return ownContacts.length ? { ownContacts } : { ownContacts, sharedWith };
  }

  /** The registration as it is sent. Each person has their proven account and only their own contact details. */
  createRegistration(): Record<FamilyRole, RegistrationPerson[]> {
    return {
      players: this.family.players().map((player) => this.withOwnAccount(player)),
      guardians: this.family.guardians().map((guardian) => this.prepareGuardian(guardian)),
    };
  }

  /** Adds a guardian's relationship to each player, and their own place in the list if they play, too. */
  private prepareGuardian(guardian: RegistrationPerson): RegistrationPerson {
    const players = this.family.players();
    const preparedGuardian = this.withOwnAccount(guardian);
    const playerIndex = players.findIndex((player) => !isJunior(player) && isSamePerson(player, guardian));
    if (playerIndex >= 0) {
      preparedGuardian.plays = playerIndex;
    }
    if (!guardian.relationshipToPlayer) {
      preparedGuardian.relationships = players.map(({ relationshipToPlayer = '' }) => relationshipToPlayer);
    }
    return preparedGuardian;
  }

  /** Returns a copy of the person with their account, and without contact details that belong to somebody else. */
  private withOwnAccount(person: RegistrationPerson): RegistrationPerson {
    const isOwnContact = (field: ContactField) => {
      const owner = this.findContactOwner(field, person[field]);
      const isOwnOtherEntry = !!owner && !isJunior(person) && isSamePerson(owner, person);
      return owner === person || isOwnOtherEntry;
    };
    const preparedPerson = filterContactDetails(person, isOwnContact);
    const account = this.findAccountOf(person, isOwnContact);
    if (account) {
      preparedPerson.userAccountId = account.userAccountId;
      preparedPerson.userHash = account.userHash;
    }
    return preparedPerson;
  }

  /**
   * If the club has stored a parent's email address for a child, the child keeps the account and the parent gets the
   * address.
   */
  private findAccountOf(
    person: RegistrationPerson,
    isOwnContact: (field: ContactField) => boolean,
  ): ProvenAccount | undefined {
    for (const field of CONTACT_FIELDS) {
      const account = this.findProvenAccount(field, person);
      if (account && (isOwnContact(field) || hasSameFirstName(person, account))) return account;
    }
    return this.accountsOfOthers.find((account) => hasSameFirstName(person, account));
  }
}

function withName(person: RegistrationPerson, firstName: string, lastName: string): RegistrationPerson {
  return { ...person, firstName, lastName, fullName: fullName({ firstName, lastName }) };
}

/** The first word of a name, to compare people who don't always use all of their first names. */
function firstGivenName(name: string): string {
  const [firstWord = ''] = name.trim().split(/\s/);
  return normaliseForSearch(firstWord);
}

function hasSameFirstName({ firstName }: PersonName, other?: PersonName): boolean {
  if (!firstName || !other?.firstName) return false;
  return firstGivenName(other.firstName) === firstGivenName(firstName);
}
