import { countries } from '@common/countries';
import { ageOf, isAdult } from '@common/members';
import type { RegistrationPerson, RegistrationSaveRequest } from '@common/wire/registration';
import { confirmChildMembership } from '../contacts/profiles';
import { refuseUnless } from '../handlers';
import {
  accountWithEmail,
  accountWithNumber,
  addressesAndNumbersOf,
  createUnconfirmedAccount,
  isConfirmedByOwner,
  isGuardianInTwoClubs,
  isInvitedPerson,
  mayNeedGuardian,
  needsGuardian,
  plainPhoneNumber,
  recordConfirmation,
  rememberConfirmedInvitations,
} from '../sign-up/accounts';
import type { Account, Member, World } from '../world';
import { isSamePerson } from './same-person';

export const isAcceptedMember = (member?: Member): boolean => !!member && !member.waiting;

/**
 * Finds or creates the accounts of the people in a registration form. People are authenticated if they have signed in,
 * have proven that an account is theirs, or have just got a new account. The others are children whom an authenticated
 * parent or guardian registers.
 */
export class FamilyAccounts {
  readonly authenticatedIds = new Set<number>();
  /** Authenticated people who had an account before. */
  readonly returningUserIds = new Set<number>();
  /** New accounts of parents whose email address or phone number the club had already stored for their child. */
  readonly expectedParentIds = new Set<number>();
  /** The accounts for which this form may say who the parents are. */
  readonly accountsWithEditableParents = new Set<Account>();
  readonly createdAccounts: Account[] = [];
  /** The accounts that this form may use without another proof. */
  private readonly usableAccountIds = new Set<number>();

  constructor(
    private readonly world: World,
    private readonly form: RegistrationSaveRequest,
    private readonly userId: number,
    /** Accounts that the same form created before, and that nobody has signed in to since. */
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
    const { world } = this;
    const claimed = world.accounts.get(person.userAccountId ?? 0);
    if (claimed) {
      const { userAccountId } = claimed;
      if (world.ownerOf(person.userHash ?? '') === userAccountId) {
        this.markAsAuthenticated(userAccountId);
      }
      if (this.authenticatedIds.has(userAccountId)) {
        this.returningUserIds.add(userAccountId);
      }
      if (this.usableAccountIds.has(userAccountId)) {
        if (!claimed.parentIds || this.isChildOfAuthenticatedParent(claimed)) {
          this.accountsWithEditableParents.add(claimed);
        }
        return fillEmptyFields(world, claimed, person);
      }
      const child = this.registerChild(claimed, person);
      if (child) return child;
      refuseUnless(
        needsGuardian(claimed) && !person.userHash,
        'Please confirm first that this account is yours',
      );
      // Only another club has named this person as the child’s parent. So the child gets a new account for this club.
      return this.findOrCreateAccount(withoutSignInDetailsOf(claimed, person));
    }

    const email = person.email.trim().toLowerCase();
    const again = this.findPreviouslyCreatedAccount(person);
    const owner = () =>
      [
        person.mobileNumber ? accountWithNumber(world, person.mobileNumber) : undefined,
        accountWithEmail(world, email),
      ].find((one) => one && one !== again);
    const first = owner();
    const read = first ? this.moveSignInDetailsFromChild(first, person) : [];
    const known = owner();
    const child = again ? undefined : this.findRegisteredChild(person);
    refuseUnless(
      !known || known === child,
      'There is already an account with this phone number or email address',
    );
    const found = child && this.registerChild(child, person);
    if (found) return found;

    const account = fillEmptyFields(
      world,
      again ? clearProfile(again, email) : createUnconfirmedAccount(world, email),
      person,
    );
    for (const way of read) {
      recordConfirmation(world, account, way, account.userAccountId);
    }
    if (first && read.length && isAcceptedMember(world.membership(this.form.club, first.userAccountId))) {
      this.expectedParentIds.add(account.userAccountId);
    }
    this.createdAccounts.push(account);
    this.accountsWithEditableParents.add(account);
    this.markAsAuthenticated(account.userAccountId);
    return account;
  }

  /**
   * If the answer to a form gets lost, the family may correct it and send it again. This finds the account that the first
   * attempt created, by the name, email address or phone number.
   */
  private findPreviouslyCreatedAccount(person: RegistrationPerson): Account | undefined {
    const ways = [person.email.trim().toLowerCase(), plainPhoneNumber(person.mobileNumber)];
    return this.previouslyCreatedAccounts.find(
      (one) =>
        !this.authenticatedIds.has(one.userAccountId) &&
        (isSamePerson(one, person) || addressesAndNumbersOf(one).some((way) => ways.includes(way))),
    );
  }

  /**
   * Clubs often enter a child with the email address or phone number of a parent. If this parent registers and can sign
   * in to the child’s account, the address and number move to the parent’s own account. Returns those that the parent
   * has proven to be theirs.
   */
  private moveSignInDetailsFromChild(childsAccount: Account, parent: RegistrationPerson): string[] {
    const { world, form, userId } = this;
    const { userAccountId } = childsAccount;
    const child = form.players.find((player) => player !== parent && player.userAccountId === userAccountId);
    const isTheirs = userId === userAccountId || world.ownerOf(child?.userHash ?? '') === userAccountId;
    if (!child || !isTheirs || isAdult(ageOf(childsAccount.dob || child.dateOfBirth))) return [];

    const read = [parent.email.trim().toLowerCase(), plainPhoneNumber(parent.mobileNumber)].filter(
      (way) =>
        addressesAndNumbersOf(childsAccount).includes(way) && isConfirmedByOwner(world, childsAccount, way),
    );
    rememberConfirmedInvitations(world, childsAccount);
    if (childsAccount.email.toLowerCase() === parent.email.trim().toLowerCase()) {
      childsAccount.email = '';
    }
    childsAccount.mobiles = childsAccount.mobiles.filter(
      ({ number }) => plainPhoneNumber(number) !== plainPhoneNumber(parent.mobileNumber),
    );
    return read;
  }

  /** Finds a child whom the parents have registered before, perhaps in an earlier season. */
  private findRegisteredChild(person: RegistrationPerson): Account | undefined {
    const { world, authenticatedIds } = this;
    const clubs = new Set([...authenticatedIds].flatMap((id) => world.clubsOf(id).map(({ club }) => club)));
    return [...clubs]
      .flatMap((club) => world.members(club))
      .filter(({ guardianIds }) => guardianIds.some((id) => authenticatedIds.has(id)))
      .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
      .filter((child) => isSamePerson(child, person))
      .find((child) => this.isChildOfAuthenticatedParent(child) || this.isDependantInThisClub(child));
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

  /** Returns the child’s account, if an authenticated parent or guardian may register the child. */
  private registerChild(account: Account, person: RegistrationPerson): Account | undefined {
    if (!this.canRegisterChild(account)) return undefined;
    if (!this.isChildOfAuthenticatedParent(account)) return this.completeClubRecord(account, person);
    this.usableAccountIds.add(account.userAccountId);
    this.accountsWithEditableParents.add(account);
    return fillEmptyFields(this.world, account, person);
  }

  /**
   * If only clubs have said who the child’s parents are, the account stays unchanged. The new details are stored in
   * this club only.
   */
  private completeClubRecord(account: Account, person: RegistrationPerson): Account {
    const { world, form, authenticatedIds } = this;
    const member = world.membership(form.club, account.userAccountId)!;
    const userId = member.guardianIds.find((id) => authenticatedIds.has(id)) ?? 0;
    const { dateOfBirth: dob, gender, address } = person;
    confirmChildMembership({ world, userId }, member, { dob, gender, occupation: address.occupation });
    return account;
  }

  private isChildOfAuthenticatedParent(account: Account): boolean {
    const { world, authenticatedIds, form } = this;
    const { userAccountId, parentIds, lastActive } = account;
    if (!needsGuardian(account)) return false;
    if (world.parentIdsOf(userAccountId).some((id) => authenticatedIds.has(id))) return true;

    // Nobody has used this account, and only one club has entered the child. The first guardian whom that club names may
    // take the account to another club.
    const isUnclaimed = !parentIds && !addressesAndNumbersOf(account).length && lastActive < 0;
    return (
      isUnclaimed &&
      world
        .openedMembershipsOf(userAccountId)
        .some((member) => member.club !== form.club && this.hasAuthenticatedGuardian(member))
    );
  }

  /** Whether this club has stored an authenticated person as the child’s guardian. */
  private isDependantInThisClub(account: Account): boolean {
    const { world, form, authenticatedIds } = this;
    const member = world.membership(form.club, account.userAccountId);
    if (!member || !mayNeedGuardian(account)) return false;
    return member.detailsTypedByClub
      ? [...authenticatedIds].some((id) => isGuardianInTwoClubs(world, member, id))
      : this.hasAuthenticatedGuardian(member);
  }

  private hasAuthenticatedGuardian({ club, guardianIds }: Member): boolean {
    const { world, authenticatedIds } = this;
    return guardianIds.some((id) => {
      const guardian = world.membership(club, id);
      return authenticatedIds.has(id) && !!guardian && isInvitedPerson(world, guardian);
    });
  }

  /**
   * Whether this form may name guardians of somebody who is in the club already. For children, only their parents,
   * guardians and the administrators may do so.
   */
  mayAddGuardians({ userAccountId, guardianIds }: Member): boolean {
    const { world, form, authenticatedIds } = this;
    return (
      !needsGuardian(world.accounts.get(userAccountId)!) ||
      [...guardianIds, ...world.parentIdsOf(userAccountId)].some((id) => authenticatedIds.has(id)) ||
      // Members under 18 without a guardian may name their first one.
      (!guardianIds.length && authenticatedIds.has(userAccountId)) ||
      [...authenticatedIds].some((id) => {
        const member = world.membership(form.club, id);
        return !!member && !member.waiting && member.isAdministrator;
      })
    );
  }
}

/** The same person without the account, email address and phone number of this child. */
function withoutSignInDetailsOf(child: Account, person: RegistrationPerson): RegistrationPerson {
  const ways = addressesAndNumbersOf(child);
  return {
    ...person,
    userAccountId: 0,
    ...(ways.includes(person.email.trim().toLowerCase()) && { email: '' }),
    ...(ways.includes(plainPhoneNumber(person.mobileNumber)) && { mobileNumber: '', mobileObj: {} }),
  };
}

/** Empties the account of a form that is sent again, because the first details may have been wrong. */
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

/** Fills the empty fields of an account with the details from the form. */
function fillEmptyFields(world: World, account: Account, person: RegistrationPerson): Account {
  account.firstName ||= person.firstName;
  account.lastName ||= person.lastName;
  account.gender ||= person.gender;
  account.dob ||= person.dateOfBirth;
  account.occupation ||= person.address.occupation;
  const country = countries.find(({ id }) => id === person.countryId);
  if (country && !account.countryId) {
    Object.assign(account, { countryId: country.id, countryName: country.name });
  }
  // People sign in with their number, so an existing one stays.
  if (person.mobileNumber && !account.mobiles.length && !accountWithNumber(world, person.mobileNumber)) {
    account.mobiles.push({ number: person.mobileNumber, mobileVerified: false });
  }
  account.edited = Date.now();
  return account;
}
