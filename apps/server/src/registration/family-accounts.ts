import { countries } from '@common/countries';
import { ageOf, guardianIdsOf, isAdult, normalisedBirthday } from '@common/members';
import { isSamePerson } from '@common/same-person';
import type { ServerOnly } from '@common/visibility';
import type { Contact } from '@common/wire/contacts';
import type { RegistrationPerson, RegistrationSaveRequest } from '@common/wire/registration';
import { confirmChildMembership } from '../contacts/profiles';
import { directoryOf } from '../contacts/state';
import { refuseUnless } from '../handlers';
import {
  accountWithEmail,
  accountWithNumber,
  addressesAndNumbersOf,
  createUnconfirmedAccount,
  isConfirmedByOwner,
  isGuardianConfirmedByOtherClub,
  isInvitedPerson,
  mayNeedGuardian,
  needsGuardian,
  plainPhoneNumber,
  recordConfirmation,
  rememberConfirmedInvitations,
} from '../sign-up/accounts';
import type { Account, Member, World } from '../world';

export const isAcceptedMember = (member?: Member): boolean => !!member && !member.waiting;

/** The email address and phone number that move from a child’s account to a parent’s new account. */
interface MovedDetails {
  /** The moved address or number, if the parent has proven that it is theirs. */
  confirmedDetails: readonly string[];
  /**
   * Whether the club had already stored the parent’s address or number for the child. Such a parent doesn’t have to
   * wait to be accepted.
   */
  isParentKnownToClub: boolean;
}

/**
 * Finds or creates the accounts of the people in a registration form. People are authenticated if they have proven that
 * an account is theirs, or have just got a new account. Authenticated people may also register their children.
 */
export class FamilyAccounts {
  readonly authenticatedIds = new Set<number>();
  /** Authenticated people who had an account before. */
  readonly returningUserIds = new Set<number>();
  /**
   * New accounts of parents whose email address or phone number the club had already stored for their child. They don’t
   * have to wait to be accepted.
   */
  readonly parentIdsKnownToClub = new Set<number>();
  /** The accounts for which this form may say who the parents are. */
  readonly accountsWithEditableParents = new Set<Account>();
  readonly createdAccounts: Account[] = [];
  /** The accounts that this form may use without another proof: those of authenticated people and their children. */
  private readonly usableAccountIds = new Set<number>();

  constructor(
    private readonly world: World,
    private readonly form: RegistrationSaveRequest,
    private readonly userId: number,
    /** Accounts that an earlier attempt to send this form created, and that nobody has signed in to since. */
    private readonly previouslyCreatedAccounts: readonly Account[],
  ) {
    if (userId) {
      this.markAsAuthenticated(userId);
    }
  }

  /**
   * The account of a person in the form. Existing accounts are only used for people who have proven that the account is
   * theirs, and for the children whom they may register.
   */
  findOrCreateAccount(person: RegistrationPerson): Account {
    const chosenAccount = this.world.accounts.get(person.userAccountId ?? 0);
    return chosenAccount
      ? this.useChosenAccount(chosenAccount, person)
      : this.findChildOrCreateAccount(person);
  }

  /** Uses the existing account that the form names for a person, if the sender has a right to it. */
  private useChosenAccount(account: Account, person: RegistrationPerson): Account {
    this.authenticateOwner(account, person);
    const isUsable = this.usableAccountIds.has(account.userAccountId);
    if (isUsable) return this.completeAccount(account, person);
    if (this.canRegisterChild(account)) return this.registerChild(account, person);

    const isChildWithoutProof = needsGuardian(account) && !person.userHash;
    refuseUnless(isChildWithoutProof, 'Please confirm first that this account is yours');
    return this.findOrCreateSeparateAccount(account, person);
  }

  /** Marks somebody as authenticated if the form contains a credential of their account. */
  private authenticateOwner({ userAccountId }: Account, person: RegistrationPerson): void {
    const hasProvenOwnership = this.world.ownerOf(person.userHash ?? '') === userAccountId;
    if (hasProvenOwnership) {
      this.markAsAuthenticated(userAccountId);
    }
    if (this.authenticatedIds.has(userAccountId)) {
      this.returningUserIds.add(userAccountId);
    }
  }

  /** Adds the details from the form to an account that the form may use. */
  private completeAccount(account: Account, person: RegistrationPerson): Account {
    const canEditParents = !account.parentIds || this.isChildOfAuthenticatedParent(account);
    if (canEditParents) {
      this.accountsWithEditableParents.add(account);
    }
    if (this.admitsToBeingChild(account, person)) {
      account.dob = person.dateOfBirth;
    }
    return fillEmptyFields(this.world, account, person);
  }

  /**
   * Whether somebody who joined as an adult now names a guardian, after all their clubs have corrected their birthday to
   * that of a child. From then on, they are a child everywhere. Neither they nor a club can decide this alone.
   */
  private admitsToBeingChild({ userAccountId, dob }: Account, person: RegistrationPerson): boolean {
    const { guardians, players } = this.form;
    const index = players.indexOf(person);
    const namesGuardian =
      index >= 0 && guardians.length > 0 && guardians.every(({ plays }) => plays !== index);
    const birthday = normalisedBirthday(person.dateOfBirth);
    const becomesChild = isAdult(ageOf(dob)) && !isAdult(ageOf(person.dateOfBirth));
    if (!namesGuardian || !becomesChild) return false;

    const memberships = this.world.openedMembershipsOf(userAccountId);
    return (
      memberships.length > 0 &&
      memberships.every(({ correctedDetails }) => normalisedBirthday(correctedDetails?.dob) === birthday)
    );
  }

  /** If the sender has no right to use a child’s existing account, finds or creates another account for the child. */
  private findOrCreateSeparateAccount(existingAccount: Account, child: RegistrationPerson): Account {
    return this.findOrCreateAccount(withoutSignInDetailsOf(existingAccount, child));
  }

  /** Finds the account of a child whom the parents have registered before. If there is none, creates an account. */
  private findChildOrCreateAccount(person: RegistrationPerson): Account {
    const previousAccount = this.findPreviouslyCreatedAccount(person);
    const movedDetails = this.moveSignInDetailsFromChild(person, previousAccount);

    const registeredChild = previousAccount ? undefined : this.findRegisteredChild(person);
    const ownerOfDetails = this.findOtherAccountWithDetails(person, previousAccount);
    const belongsToStranger = !!ownerOfDetails && ownerOfDetails !== registeredChild;
    refuseUnless(!belongsToStranger, 'There is already an account with this phone number or email address');
    return registeredChild
      ? this.registerChild(registeredChild, person)
      : this.createAccount(person, previousAccount, movedDetails);
  }

  /** Finds somebody else’s account that has the phone number or email address of a person in the form. */
  private findOtherAccountWithDetails(
    { email, mobileNumber }: RegistrationPerson,
    ownAccount: Account | undefined,
  ): Account | undefined {
    const { world } = this;
    const accounts = [
      mobileNumber ? accountWithNumber(world, mobileNumber) : undefined,
      accountWithEmail(world, plainEmail(email)),
    ];
    return accounts.find((account) => account && account !== ownAccount);
  }

  /** Creates an account. If an earlier attempt to send the form has created one, empties it and fills it in again. */
  private createAccount(
    person: RegistrationPerson,
    previousAccount: Account | undefined,
    { confirmedDetails, isParentKnownToClub }: MovedDetails,
  ): Account {
    const { world } = this;
    const email = plainEmail(person.email);
    const account = previousAccount
      ? clearProfile(previousAccount, email)
      : createUnconfirmedAccount(world, email);
    fillEmptyFields(world, account, person);
    for (const addressOrNumber of confirmedDetails) {
      recordConfirmation(world, account, addressOrNumber, account.userAccountId);
    }
    if (isParentKnownToClub) {
      this.parentIdsKnownToClub.add(account.userAccountId);
    }
    this.createdAccounts.push(account);
    this.accountsWithEditableParents.add(account);
    this.markAsAuthenticated(account.userAccountId);
    return account;
  }

  /**
   * If the server’s reply to a form gets lost, the family may correct the form and send it again. This finds the
   * account that the first attempt created, by the name, email address or phone number.
   */
  private findPreviouslyCreatedAccount(person: RegistrationPerson): Account | undefined {
    const enteredDetails = signInDetailsOf(person);
    const unusedAccounts = this.previouslyCreatedAccounts.filter(
      ({ userAccountId }) => !this.authenticatedIds.has(userAccountId),
    );
    return unusedAccounts.find((account) => {
      const hasSameDetails = addressesAndNumbersOf(account).some((detail) => enteredDetails.includes(detail));
      return hasSameDetails || isSamePerson(account, person);
    });
  }

  /**
   * Clubs often enter a child with the email address or phone number of a parent. If this parent registers and can sign
   * in to the child’s account, the address and number move to the parent’s own account.
   */
  private moveSignInDetailsFromChild(
    parent: RegistrationPerson,
    parentsAccount: Account | undefined,
  ): MovedDetails {
    const { world, form } = this;
    const childsAccount = this.findOtherAccountWithDetails(parent, parentsAccount);
    if (!childsAccount || !this.canSignInAsChild(childsAccount, parent)) {
      return { confirmedDetails: [], isParentKnownToClub: false };
    }

    const childsDetails = addressesAndNumbersOf(childsAccount);
    const confirmedDetails = signInDetailsOf(parent).filter(
      (detail) => childsDetails.includes(detail) && isConfirmedByOwner(world, childsAccount, detail),
    );
    rememberConfirmedInvitations(world, childsAccount);
    removeSignInDetails(childsAccount, parent);
    const isChildAccepted = isAcceptedMember(world.membership(form.club, childsAccount.userAccountId));
    return { confirmedDetails, isParentKnownToClub: isChildAccepted && confirmedDetails.length > 0 };
  }

  /** Whether the account belongs to a child in this form, and the sender can sign in to it. */
  private canSignInAsChild({ userAccountId, dob }: Account, parent: RegistrationPerson): boolean {
    const { world, form, userId } = this;
    const child = form.players.find((player) => player !== parent && player.userAccountId === userAccountId);
    if (!child) return false;

    const canSignIn = userId === userAccountId || world.ownerOf(child.userHash ?? '') === userAccountId;
    return canSignIn && !isAdult(ageOf(dob || child.dateOfBirth));
  }

  /** Finds a child whom the parents have registered before, perhaps in an earlier season. */
  private findRegisteredChild(person: RegistrationPerson): Account | undefined {
    const { world, authenticatedIds } = this;
    const clubs = new Set([...authenticatedIds].flatMap((id) => world.clubsOf(id).map(({ club }) => club)));
    const dependants = [...clubs]
      .flatMap((club) => world.members(club))
      .filter(({ guardianIds }) => guardianIds.some((id) => authenticatedIds.has(id)));
    return [...dependants, ...this.formerDependants()]
      .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
      .find((account) => isSamePerson(account, person) && this.canRegisterChild(account));
  }

  /** Former members of this club whose guardian is authenticated. */
  private formerDependants(): ServerOnly<Contact>[] {
    const { world, form, authenticatedIds } = this;
    const formerContacts = [...(directoryOf(world).formerMembers.get(form.club)?.values() ?? [])];
    return formerContacts.filter((contact) =>
      guardianIdsOf(contact, contact.addressBookId).some((id) => authenticatedIds.has(id)),
    );
  }

  private markAsAuthenticated(userAccountId: number): void {
    this.usableAccountIds.add(userAccountId);
    this.authenticatedIds.add(userAccountId);
  }

  /**
   * Whether an authenticated parent or guardian may register this child. Otherwise, the family has to enter a code that
   * is sent to the child’s address or number.
   */
  canRegisterChild(account: Account): boolean {
    return this.isChildOfAuthenticatedParent(account) || this.isDependantInThisClub(account);
  }

  /** Adds the details from the form to a child’s account. Call this only if `canRegisterChild` allows it. */
  private registerChild(account: Account, person: RegistrationPerson): Account {
    if (this.isChildOfAuthenticatedParent(account)) {
      this.usableAccountIds.add(account.userAccountId);
      this.accountsWithEditableParents.add(account);
      return fillEmptyFields(this.world, account, person);
    }

    this.storeDetailsInThisClub(account, person);
    return account;
  }

  /**
   * Stores a child’s details only in this club. A club could name anybody as a guardian, so guardians whom only the
   * club has named can’t change the child’s account.
   */
  private storeDetailsInThisClub({ userAccountId }: Account, person: RegistrationPerson): void {
    const { world, form, authenticatedIds } = this;
    const member = world.membership(form.club, userAccountId)!;
    const guardianId = member.guardianIds.find((id) => authenticatedIds.has(id)) ?? 0;
    const { dateOfBirth: dob, gender, address } = person;
    const details = { dob, gender, occupation: address.occupation };
    confirmChildMembership({ world, userId: guardianId }, member, details);
  }

  private isChildOfAuthenticatedParent(account: Account): boolean {
    if (!needsGuardian(account)) return false;

    const parentIds = this.world.parentIdsOf(account.userAccountId);
    const hasAuthenticatedParent = parentIds.some((id) => this.authenticatedIds.has(id));
    return (
      hasAuthenticatedParent || this.isUnusedAccountOfDependant(account) || this.isReturningChild(account)
    );
  }

  /** Whether a child who has left all clubs comes back to this one with the same guardian. */
  private isReturningChild({ userAccountId, parentIds = [] }: Account): boolean {
    const isInAnyClub = this.world.clubsOf(userAccountId).length > 0;
    const hasNamedParent = parentIds.some((id) => this.authenticatedIds.has(id));
    if (isInAnyClub || !hasNamedParent) return false;

    return this.formerDependants().some((child) => child.userAccountId === userAccountId);
  }

  /**
   * Whether nobody has used this account yet, and another club has named an authenticated person as the child’s
   * guardian. Then this guardian may also use the account here.
   */
  private isUnusedAccountOfDependant(account: Account): boolean {
    const { userAccountId, parentIds, lastActive } = account;
    const isUnused = !parentIds && !addressesAndNumbersOf(account).length && lastActive < 0;
    if (!isUnused) return false;

    const otherMemberships = this.world
      .openedMembershipsOf(userAccountId)
      .filter(({ club }) => club !== this.form.club);
    return otherMemberships.some((member) => this.hasAuthenticatedGuardian(member));
  }

  /** Whether this club has stored an authenticated person as the child’s guardian. */
  private isDependantInThisClub(account: Account): boolean {
    const { world, form, authenticatedIds } = this;
    const member = world.membership(form.club, account.userAccountId);
    if (!member || !mayNeedGuardian(account)) return false;

    const hasFamilyOpenedClub = !member.detailsTypedByClub;
    if (hasFamilyOpenedClub) return this.hasAuthenticatedGuardian(member);

    // Anybody can create a club and name guardians in it, so another club has to name the same guardian.
    return [...authenticatedIds].some((id) => isGuardianConfirmedByOtherClub(world, member, id));
  }

  private hasAuthenticatedGuardian({ club, guardianIds }: Member): boolean {
    const { world, authenticatedIds } = this;
    return guardianIds.some((id) => {
      const guardian = world.membership(club, id);
      return authenticatedIds.has(id) && !!guardian && isInvitedPerson(world, guardian);
    });
  }

  /**
   * Whether the sender of this form may name guardians for a member. If the member is a child, only its parents and
   * guardians, administrators, and a child without a guardian may do so.
   */
  mayNameGuardians(member: Member): boolean {
    const { userAccountId, guardianIds } = member;
    const isSender = (id: number) => this.authenticatedIds.has(id);
    const isNamingFirstGuardian = !guardianIds.length && isSender(userAccountId);
    const isParent = this.world.parentIdsOf(userAccountId).some(isSender);
    return isNamingFirstGuardian || isParent || this.mayAcceptGuardians(member);
  }

  /**
   * Whether the guardians in this form count for a member at once. For a child who is already in the club, only its
   * guardians there and administrators can decide this.
   */
  mayAcceptGuardians({ club, userAccountId, guardianIds }: Member): boolean {
    const { world, authenticatedIds } = this;
    if (!needsGuardian(world.accounts.get(userAccountId)!)) return true;

    return [...authenticatedIds].some((id) => {
      const sender = world.membership(club, id);
      const isAdministrator = !!sender?.isAdministrator && !sender.waiting;
      return isAdministrator || guardianIds.includes(id);
    });
  }
}

const plainEmail = (email: string) => email.trim().toLowerCase();

/** The email address and phone number that a person has entered. Each is empty if it is missing. */
function signInDetailsOf({ email, mobileNumber }: RegistrationPerson): [email: string, number: string] {
  return [plainEmail(email), plainPhoneNumber(mobileNumber)];
}

/** Removes the email address and phone number of another person from an account. */
function removeSignInDetails(account: Account, otherPerson: RegistrationPerson): void {
  const [otherEmail, otherNumber] = signInDetailsOf(otherPerson);
  if (account.email.toLowerCase() === otherEmail) {
    account.email = '';
  }
  account.mobiles = account.mobiles.filter(({ number }) => plainPhoneNumber(number) !== otherNumber);
}

/** Copies a child’s entry from the form, but without the id, email address and phone number of the existing account. */
function withoutSignInDetailsOf(child: Account, person: RegistrationPerson): RegistrationPerson {
  const childsDetails = addressesAndNumbersOf(child);
  const [enteredEmail, enteredNumber] = signInDetailsOf(person);
  const personWithoutAccount = { ...person, userAccountId: 0 };
  if (childsDetails.includes(enteredEmail)) {
    personWithoutAccount.email = '';
  }
  if (childsDetails.includes(enteredNumber)) {
    personWithoutAccount.mobileNumber = '';
    personWithoutAccount.mobileObj = {};
  }
  return personWithoutAccount;
}

/** Empties an account before the corrected form fills it in again, because its earlier details may have been wrong. */
const clearProfile = (account: Account, email: string): Account =>
  Object.assign(account, {
    firstName: '',
    lastName: '',
    dob: '',
    gender: '',
    occupation: '',
    email,
    mobiles: [],
  });

function fillEmptyFields(world: World, account: Account, person: RegistrationPerson): Account {
  account.firstName ||= person.firstName;
  account.lastName ||= person.lastName;
  account.gender ||= person.gender;
  account.dob ||= person.dateOfBirth;
  account.occupation ||= person.address.occupation;
  const country = countries.find(({ id }) => id === person.countryId);
  if (country && !account.countryId) {
    account.countryId = country.id;
    account.countryName = country.name;
  }
  // Only add a phone number if the account has none. People may sign in with their current number.
  const { mobileNumber } = person;
  const canAddNumber = mobileNumber && !account.mobiles.length && !accountWithNumber(world, mobileNumber);
  if (canAddNumber) {
    account.mobiles.push({ number: mobileNumber, mobileVerified: false });
  }
  account.edited = Date.now();
  return account;
}
