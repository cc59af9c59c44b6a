import { ageOf, isAdult } from '@common/members';
import type { Mobile } from '@common/wire/session';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import { areaState } from '../area-state';
import type { Paths } from '../handlers';
import type { Account, Member, World } from '../world';

/** The passwords of the few accounts that have one. */
const storedPasswordsOf = areaState(() => new Map<number, { salt: Buffer; hash: Buffer }>());

export const accountPaths = (world: World): Paths => ({
  'POST /brivel/Login/UserCheck.do': ({ fields }): UserCheck => {
    const { mobileNumber = '', email = '' } = fields;
    const foundByNumber = mobileNumber ? accountWithNumber(world, mobileNumber) : undefined;
    const account = foundByNumber ?? accountWithEmail(world, email.trim().toLowerCase());
    if (!account) return { checked: true };

    const { userAccountId } = account;
    return {
      checked: true,
      userAccountId,
      by: foundByNumber ? 'mobile' : 'email',
      hasPassword: hasPassword(world, userAccountId),
    };
  },
  'POST /brivel/Login/CheckPassword.do': ({ fields }): Partial<CodeProof> & { refused?: 'busy' } => {
    const userAccountId = Number(fields['userAccountId']);
    const password = fields['password'] ?? '';
    const hadTooManyAttempts = world.failedAttempts.areTooMany(passwordAttemptsKey(userAccountId));
    if (hadTooManyAttempts) return { refused: 'busy' };

    const isRight = checkPassword(world, userAccountId, password);
    return isRight ? createProof(world, world.accounts.get(userAccountId)!) : {};
  },
});

/** An account as its owner’s app gets it. The list of parents is only for the server. */
export function accountForOwner(account: Account): Omit<Account, 'parentIds'> {
  const ownersCopy = { ...account };
  delete ownersCopy.parentIds;
  return ownersCopy;
}

/** The answer for somebody who has proven that an account is theirs. It contains a new credential. */
export function createProof(world: World, { userAccountId, firstName, lastName }: Account): CodeProof {
  return { userAccountId, userHash: world.createCredential(userAccountId), firstName, lastName };
}

/** The key under which the wrong passwords for an account are counted. */
const passwordAttemptsKey = (userAccountId: number) => `password of ${userAccountId}`;

export function hasPassword(world: World, userAccountId: number): boolean {
  return storedPasswordsOf(world).has(userAccountId);
}

export function checkPassword(world: World, userAccountId: number, password: string): boolean {
  const stored = storedPasswordsOf(world).get(userAccountId);
  const attemptsKey = passwordAttemptsKey(userAccountId);
  if (!stored || world.failedAttempts.areTooMany(attemptsKey)) return false;

  const enteredHash = hashPassword(password, stored.salt);
  const isRight = timingSafeEqual(stored.hash, enteredHash);
  if (isRight) {
    world.failedAttempts.forget(attemptsKey);
  } else {
    world.failedAttempts.add(attemptsKey);
  }
  return isRight;
}

export function setPassword(world: World, userAccountId: number, password: string): void {
  const salt = randomBytes(16);
  storedPasswordsOf(world).set(userAccountId, { salt, hash: hashPassword(password, salt) });
}

export function removePassword(world: World, userAccountId: number): void {
  storedPasswordsOf(world).delete(userAccountId);
}

const hashPassword = (password: string, salt: Buffer): Buffer => scryptSync(password, salt, 32);

/** Removes spaces and similar characters from a phone number, so that numbers can be compared. */
export function plainPhoneNumber(number: string): string {
  return number.replace(/[^+\d]/g, '');
}

export function accountWithNumber(world: World, phoneNumber: string): Account | undefined {
  const plainNumber = plainPhoneNumber(phoneNumber);
  return [...world.accounts.values()].find((account) => !!mobileWithNumber(account, plainNumber));
}

const mobileWithNumber = ({ mobiles }: Account, plainNumber: string): Mobile | undefined =>
  mobiles.find(({ number }) => plainPhoneNumber(number) === plainNumber);

const isRegistered = ({ registered }: Account): boolean => registered !== -1;

/** Finds the account with an email address, if somebody has already signed in to it. */
export function registeredAccount(world: World, email: string): Account | undefined {
  return accountsWithEmail(world, email).find(isRegistered);
}

/** Finds the account with an email address, even if a club created it and nobody has signed in to it yet. */
export function accountWithEmail(world: World, email: string): Account | undefined {
  const [firstAccount] = accountsWithEmail(world, email);
  return registeredAccount(world, email) ?? firstAccount;
}

/**
 * Creates an account for an email address that isn’t confirmed yet. Once the owner of the address signs in, nobody else
 * can use the account any more.
 */
export function createUnconfirmedAccount(world: World, email: string): Account {
  const account = world.addAccount({ firstName: '', lastName: '', email });
  world.unverifiedAccountIds.add(account.userAccountId);
  return account;
}

/**
 * Returns the account of somebody who has confirmed an email address. If a club has already created an account with
 * this address, the person takes over this account and its membership.
 */
export function findOrCreateConfirmedAccount(world: World, email: string): Account {
  const account = accountWithEmail(world, email) ?? world.addAccount({ firstName: '', lastName: '', email });
  const confirmedAddress = addressForCode(world, account, email);
  recordConfirmation(world, account, confirmedAddress);
  return account;
}

/**
 * Stores that an address or number of this account has been confirmed. `signedInAccountId` is the account that is
 * already signed in on the device, if any.
 */
export function recordConfirmation(
  world: World,
  account: Account,
  addressOrNumber: string,
  signedInAccountId = 0,
): void {
  if (!hasConfirmedOwner(world, account)) {
    withdrawOtherCodes(world, account, addressOrNumber);
    const isAlreadySignedIn = signedInAccountId === account.userAccountId;
    // People who are already signed in only add an address or number, so their account isn’t reset.
    if (!isAlreadySignedIn) {
      resetUnconfirmedAccount(world, account);
    }
  }
  const mobile = mobileWithNumber(account, addressOrNumber);
  if (mobile) {
    mobile.mobileVerified = true;
  } else {
    world.unverifiedAccountIds.delete(account.userAccountId);
  }
}

/**
 * Makes all codes invalid that were sent to the account’s other addresses, because strangers may read the messages
 * there.
 */
function withdrawOtherCodes({ issuedCodes }: World, account: Account, addressOrNumber: string): void {
  const otherAddresses = addressesAndNumbersOf(account).filter((other) => other !== addressOrNumber);
  for (const codeKey of issuedCodes.keys()) {
    const isForOtherAddress = otherAddresses.some((otherAddress) => codeKey.endsWith(` ${otherAddress}`));
    if (isForOtherAddress) {
      issuedCodes.delete(codeKey);
    }
  }
}

/** Whether the account’s owner has confirmed this address or number. */
export function isConfirmedByOwner(world: World, account: Account, addressOrNumber: string): boolean {
  if (!isRegistered(account)) return false;

  const mobile = mobileWithNumber(account, addressOrNumber);
  if (mobile) return mobile.mobileVerified;

  const isEmailUnconfirmed = world.unverifiedAccountIds.has(account.userAccountId);
  return !isEmailUnconfirmed;
}

/** Whether anybody has confirmed that the account is theirs. Otherwise, it only contains what somebody typed. */
export const hasConfirmedOwner = (world: World, account: Account): boolean =>
  confirmedAddressesAndNumbersOf(world, account).length > 0;

const confirmedAddressesAndNumbersOf = (world: World, account: Account): string[] =>
  addressesAndNumbersOf(account).filter((addressOrNumber) =>
    isConfirmedByOwner(world, account, addressOrNumber),
  );

/**
 * Whether the owner of this account is the person whom the club has invited. The owner must have confirmed the address
 * to which the invitation was sent, because anybody could enter this address.
 */
export function isInvitedPerson(world: World, member: Member): boolean {
  const { userAccountId, detailsTypedByClub } = member;
  const account = world.accounts.get(userAccountId);
  const hasOpenedClub = !detailsTypedByClub;
  if (!account || hasOpenedClub) return true;

  return !invitedAddressesOf(member).length || readsInvitationOf(world, member, member);
}

/**
 * Whether a member has confirmed an address or number to which the club sent the invitation of `invited`. This may be
 * the member’s own invitation, or that of a child who was entered with the same address.
 */
export function readsInvitationOf(world: World, member: Member, invited: Member): boolean {
  const account = world.accounts.get(member.userAccountId);
  const { confirmedAddresses = [] } = member;
  const ownAddresses = account ? confirmedAddressesAndNumbersOf(world, account) : [];
  return invitedAddressesOf(invited).some((address) =>
    [...confirmedAddresses, ...ownAddresses].includes(address),
  );
}

/** The addresses and numbers that a club has typed for somebody who hasn’t opened it yet. */
const invitedAddressesOf = ({ detailsTypedByClub, invitedAddresses = [] }: Member): string[] =>
  detailsTypedByClub ? [...addressesAndNumbersOf(detailsTypedByClub), ...invitedAddresses] : [];

/**
 * Whether this club and another one have named the same guardian for a child. One club isn’t enough, because anybody
 * can create a club. If the family has named the parents itself, the result is false.
 */
export function isGuardianConfirmedByOtherClub(world: World, child: Member, guardianId: number): boolean {
  const account = world.accounts.get(child.userAccountId);
  const hasFamilyNamedParents = !!account?.parentIds;
  if (!account || hasFamilyNamedParents || !mayNeedGuardian(account)) return false;

  const otherMemberships = world
    .openedMembershipsOf(child.userAccountId)
    .filter(({ club }) => club !== child.club);
  return (
    isGuardianInClub(world, child, guardianId) &&
    otherMemberships.some((membership) => isGuardianInClub(world, membership, guardianId))
  );
}

function isGuardianInClub(world: World, { club, guardianIds }: Member, guardianId: number): boolean {
  const guardian = world.membership(club, guardianId);
  return guardianIds.includes(guardianId) && !!guardian && isInvitedPerson(world, guardian);
}

/**
 * Call this before an account’s address or numbers change. Invitations to an address that the owner had confirmed then
 * stay valid.
 */
export function rememberConfirmedInvitations(world: World, account: Account): void {
  const ownAddresses = confirmedAddressesAndNumbersOf(world, account);
  for (const member of membershipsOf(world, account)) {
    const { detailsTypedByClub, confirmedAddresses = [] } = member;
    const invitedAddresses = detailsTypedByClub ? addressesAndNumbersOf(detailsTypedByClub) : [];
    const newlyConfirmed = invitedAddresses.filter((address) => ownAddresses.includes(address));
    if (newlyConfirmed.length) {
      member.confirmedAddresses = [...new Set([...confirmedAddresses, ...newlyConfirmed])];
    }
  }
}

/**
 * Returns the address or number to which a sign-in code is sent. An entered address that isn’t confirmed may belong to
 * a stranger. The code then goes to a confirmed address of the account, if there is one.
 */
export function addressForCode(world: World, account: Account, enteredAddress: string): string {
  if (isConfirmedByOwner(world, account, enteredAddress)) return enteredAddress;

  const [confirmedAddress] = confirmedAddressesAndNumbersOf(world, account);
  return confirmedAddress ?? enteredAddress;
}

/** The address at which we write to each of these people: one that they have confirmed, if possible. */
export const firstAddressesOf = (world: World, people: readonly Account[]): string[] =>
  people.flatMap((person) => {
    const [address] = addressesAndNumbersOf(person);
    return address ? addressForCode(world, person, address) : [];
  });

/** Whether a guardian has to act for somebody: for children, and for people of any age who can’t sign in. */
export function needsGuardian(account: Account): boolean {
  const canSignIn = addressesAndNumbersOf(account).length > 0;
  return !canSignIn || !isAdult(ageOf(account.dob));
}

/**
 * Whether guardians may read along and act for somebody. This includes people whose age is unknown, because they may be
 * children.
 */
export const mayNeedGuardian = (account: Account): boolean =>
  ageOf(account.dob) === 'Unknown' || needsGuardian(account);

/** The email address and phone numbers with which somebody can sign in. */
export function addressesAndNumbersOf({ email, mobiles }: Account): string[] {
  const phoneNumbers = mobiles.map(({ number }) => plainPhoneNumber(number));
  return [email.toLowerCase(), ...phoneNumbers].filter(Boolean);
}

/** Resets an account that nobody had confirmed yet. Somebody else may have created it or have access to it. */
function resetUnconfirmedAccount(world: World, account: Account): void {
  const { userAccountId } = account;
  removePassword(world, userAccountId);
  world.unverifiedAccountIds.add(userAccountId);
  for (const member of membershipsOf(world, account)) {
    delete member.confirmedAddresses;
  }
  world.renewCredentials(userAccountId);
  if (!isRegistered(account)) {
    account.registered = Date.now();
  }
}

const membershipsOf = (world: World, { userAccountId }: Account): Member[] =>
  world.clubsOf(userAccountId).flatMap(({ club }) => world.membership(club, userAccountId) ?? []);

function accountsWithEmail(world: World, email: string): Account[] {
  if (!email) return [];
  return [...world.accounts.values()].filter((account) => account.email.toLowerCase() === email);
}
