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
 * Finds or creates the accounts of the people in a registration form. People are “present” if they have signed in, proven
 * that an account is theirs, or just got a new one. The others are children whom somebody present registers.
 */
export class FamilyAccounts {
  readonly presentIds = new Set<number>();
  /** People who are present and had an account before. */
  readonly returningIds = new Set<number>();
  /** New accounts of parents whose email address or phone number the club had already stored for their child. */
  readonly expectedParentIds = new Set<number>();
  /** The accounts for which this form may say who the parents are. */
  readonly withEditableParents = new Set<Account>();
  readonly created: Account[] = [];
  /** The accounts that this form may use without another proof. */
  private readonly provenIds = new Set<number>();

  constructor(
    private readonly world: World,
    private readonly form: RegistrationSaveRequest,
    private readonly userId: number,
    /** Accounts that the same form created before, and that nobody has signed in to since. */
    private readonly previouslyCreated: readonly Account[],
  ) {
    if (userId) {
      this.markAsPresent(userId);
    }
  }

  /**
   * The account of a person in the form. Existing accounts are only used for people who have proven that the account is
   * theirs, and for the children whom they may register.
   */
  findOrCreate(person: RegistrationPerson): Account {
    const { world } = this;
    const claimed = world.accounts.get(person.userAccountId ?? 0);
    if (claimed) {
      const { userAccountId } = claimed;
      if (world.ownerOf(person.userHash ?? '') === userAccountId) {
        this.markAsPresent(userAccountId);
      }
      if (this.presentIds.has(userAccountId)) {
        this.returningIds.add(userAccountId);
      }
      if (this.provenIds.has(userAccountId)) {
        if (!claimed.parentIds || this.isChildOfPresentParent(claimed)) {
          this.withEditableParents.add(claimed);
        }
        return complete(world, claimed, person);
      }
      const child = this.bringChild(claimed, person);
      if (child) return child;
      refuseUnless(
        needsGuardian(claimed) && !person.userHash,
        'Please confirm first that this account is yours',
      );
      // Only another club has named this person as the child’s parent. So the child gets a new account for this club.
      return this.findOrCreate(withoutWaysOf(claimed, person));
    }

    const email = person.email.trim().toLowerCase();
    const again = this.findPreviouslyCreated(person);
    const owner = () =>
      [
        person.mobileNumber ? accountWithNumber(world, person.mobileNumber) : undefined,
        accountWithEmail(world, email),
      ].find((one) => one && one !== again);
    const first = owner();
    const read = first ? this.takeWaysFromChild(first, person) : [];
    const known = owner();
    const child = again ? undefined : this.findKnownChild(person);
    refuseUnless(
      !known || known === child,
      'There is already an account with this phone number or email address',
    );
    const found = child && this.bringChild(child, person);
    if (found) return found;

    const account = complete(
      world,
      again ? withoutProfile(again, email) : createUnconfirmedAccount(world, email),
      person,
    );
    for (const way of read) {
      recordConfirmation(world, account, way, account.userAccountId);
    }
    if (first && read.length && isAcceptedMember(world.membership(this.form.club, first.userAccountId))) {
      this.expectedParentIds.add(account.userAccountId);
    }
    this.created.push(account);
    this.withEditableParents.add(account);
    this.markAsPresent(account.userAccountId);
    return account;
  }

  /**
   * If the answer to a form gets lost, the family may correct it and send it again. This finds the account that the first
   * attempt created, by the name, email address or phone number.
   */
  private findPreviouslyCreated(person: RegistrationPerson): Account | undefined {
    const ways = [person.email.trim().toLowerCase(), plainPhoneNumber(person.mobileNumber)];
    return this.previouslyCreated.find(
      (one) =>
        !this.presentIds.has(one.userAccountId) &&
        (isSamePerson(one, person) || addressesAndNumbersOf(one).some((way) => ways.includes(way))),
    );
  }

  /**
   * Clubs often enter a child with the email address or phone number of a parent. If this parent registers and can sign
   * in to the child’s account, the address and number move to the parent’s own account. Returns those that the parent
   * has proven to be theirs.
   */
  private takeWaysFromChild(known: Account, parent: RegistrationPerson): string[] {
    const { world, form, userId } = this;
    const { userAccountId } = known;
    const child = form.players.find((player) => player !== parent && player.userAccountId === userAccountId);
    const isTheirs = userId === userAccountId || world.ownerOf(child?.userHash ?? '') === userAccountId;
    if (!child || !isTheirs || isAdult(ageOf(known.dob || child.dateOfBirth))) return [];

    const read = [parent.email.trim().toLowerCase(), plainPhoneNumber(parent.mobileNumber)].filter(
      (way) => addressesAndNumbersOf(known).includes(way) && isConfirmedByOwner(world, known, way),
    );
    rememberConfirmedInvitations(world, known);
    if (known.email.toLowerCase() === parent.email.trim().toLowerCase()) {
      known.email = '';
    }
    known.mobiles = known.mobiles.filter(
      ({ number }) => plainPhoneNumber(number) !== plainPhoneNumber(parent.mobileNumber),
    );
    return read;
  }

  /** Finds a child whom the parents have registered before, perhaps in an earlier season. */
  private findKnownChild(person: RegistrationPerson): Account | undefined {
    const { world, presentIds } = this;
    const clubs = new Set([...presentIds].flatMap((id) => world.clubsOf(id).map(({ club }) => club)));
    return [...clubs]
      .flatMap((club) => world.members(club))
      .filter(({ guardianIds }) => guardianIds.some((id) => presentIds.has(id)))
      .flatMap(({ userAccountId }) => world.accounts.get(userAccountId) ?? [])
      .filter((child) => isSamePerson(child, person))
      .find((child) => this.isChildOfPresentParent(child) || this.isChildInThisClub(child));
  }

  private markAsPresent(userAccountId: number): void {
    this.provenIds.add(userAccountId);
    this.presentIds.add(userAccountId);
  }

  /** Whether somebody who is present may register this child. Otherwise, the child’s account needs a code of its own. */
  canBring(account: Account): boolean {
    return this.isChildOfPresentParent(account) || this.isChildInThisClub(account);
  }

  /** The account, if somebody who is present may register this child. */
  private bringChild(account: Account, person: RegistrationPerson): Account | undefined {
    if (!this.canBring(account)) return undefined;
    if (!this.isChildOfPresentParent(account)) return this.completeForClub(account, person);
    this.provenIds.add(account.userAccountId);
    this.withEditableParents.add(account);
    return complete(this.world, account, person);
  }

  /**
   * If only clubs have said who the child’s parents are, the account stays unchanged. The new details are stored in
   * this club only.
   */
  private completeForClub(account: Account, person: RegistrationPerson): Account {
    const { world, form, presentIds } = this;
    const member = world.membership(form.club, account.userAccountId)!;
    const userId = member.guardianIds.find((id) => presentIds.has(id)) ?? 0;
    const { dateOfBirth: dob, gender, address } = person;
    confirmChildMembership({ world, userId }, member, { dob, gender, occupation: address.occupation });
    return account;
  }

  private isChildOfPresentParent(account: Account): boolean {
    const { world, presentIds, form } = this;
    const { userAccountId, parentIds, lastActive } = account;
    if (!needsGuardian(account)) return false;
    if (world.parentIdsOf(userAccountId).some((id) => presentIds.has(id))) return true;

    // Nobody has used this account, and only one club has entered the child. The first guardian whom that club names may
    // take the account to another club.
    const isUnclaimed = !parentIds && !addressesAndNumbersOf(account).length && lastActive < 0;
    return (
      isUnclaimed &&
      world
        .openedMembershipsOf(userAccountId)
        .some((member) => member.club !== form.club && this.hasPresentGuardian(member))
    );
  }

  /** Whether this club has stored somebody who is present as the child’s guardian. */
  private isChildInThisClub(account: Account): boolean {
    const { world, form, presentIds } = this;
    const member = world.membership(form.club, account.userAccountId);
    if (!member || !mayNeedGuardian(account)) return false;
    return member.detailsTypedByClub
      ? [...presentIds].some((id) => isGuardianInTwoClubs(world, member, id))
      : this.hasPresentGuardian(member);
  }

  private hasPresentGuardian({ club, guardianIds }: Member): boolean {
    const { world, presentIds } = this;
    return guardianIds.some((id) => {
      const guardian = world.membership(club, id);
      return presentIds.has(id) && !!guardian && isInvitedPerson(world, guardian);
    });
  }

  /**
   * Whether this form may name guardians of somebody who is in the club already. For children, only their parents,
   * guardians and the administrators may do so.
   */
  mayAddGuardians({ userAccountId, guardianIds }: Member): boolean {
    const { world, form, presentIds } = this;
    return (
      !needsGuardian(world.accounts.get(userAccountId)!) ||
      [...guardianIds, ...world.parentIdsOf(userAccountId)].some((id) => presentIds.has(id)) ||
      // Members under 18 without a guardian may name their first one.
      (!guardianIds.length && presentIds.has(userAccountId)) ||
      [...presentIds].some((id) => {
        const member = world.membership(form.club, id);
        return !!member && !member.waiting && member.isAdministrator;
      })
    );
  }
}

/** The same person without the account, email address and phone number of this child. */
function withoutWaysOf(child: Account, person: RegistrationPerson): RegistrationPerson {
  const ways = addressesAndNumbersOf(child);
  return {
    ...person,
    userAccountId: 0,
    ...(ways.includes(person.email.trim().toLowerCase()) && { email: '' }),
    ...(ways.includes(plainPhoneNumber(person.mobileNumber)) && { mobileNumber: '', mobileObj: {} }),
  };
}

/** Empties the account of a form that is sent again, because the first details may have been wrong. */
const withoutProfile = (account: Account, email: string): Account =>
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
function complete(world: World, account: Account, person: RegistrationPerson): Account {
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
