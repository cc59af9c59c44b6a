import { ageOf, isAdult } from '@common/members';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import type { Paths } from '../handlers';
import { type Account, areaState, type Member, type World } from '../world';

/** The passwords of the few accounts that have one. */
const storedPasswordsOf = areaState(() => new Map<number, { salt: Buffer; hash: Buffer }>());

export const accountPaths = (world: World): Paths => ({
  'POST /brivel/Login/UserCheck.do': ({ fields }): UserCheck => {
    const { mobileNumber = '', email = '' } = fields;
    const byMobile = mobileNumber ? accountWithNumber(world, mobileNumber) : undefined;
    const account = byMobile ?? accountWithEmail(world, email.trim().toLowerCase());
    if (!account) return { checked: true };

    const { userAccountId } = account;
    return {
      checked: true,
      userAccountId,
      by: byMobile ? 'mobile' : 'email',
      hasPassword: hasPassword(world, userAccountId),
    };
  },
  'POST /brivel/Login/CheckPassword.do': ({ fields }): Partial<CodeProof> & { refused?: 'busy' } => {
    const userAccountId = Number(fields['userAccountId']);
    if (world.failedAttempts.areTooMany(passwordAttemptsKey(userAccountId))) return { refused: 'busy' };
    if (!checkPassword(world, userAccountId, fields['password'] ?? '')) return {};
    return createProof(world, world.accounts.get(userAccountId)!);
  },
});

/** An account as its owner’s app gets it. */
export function accountForOwner({ parentIds, ...account }: Account) {
  void parentIds;
  return account;
}

/** The answer for somebody who has proven that an account is theirs. It contains a new credential. */
export function createProof(world: World, { userAccountId, firstName, lastName }: Account): CodeProof {
  return { userAccountId, userHash: world.createCredential(userAccountId), firstName, lastName };
}

const passwordAttemptsKey = (userAccountId: number) => `password of ${userAccountId}`;

export function hasPassword(world: World, userAccountId: number): boolean {
  return storedPasswordsOf(world).has(userAccountId);
}

export function checkPassword(world: World, userAccountId: number, password: string): boolean {
  const kept = storedPasswordsOf(world).get(userAccountId);
  const tried = passwordAttemptsKey(userAccountId);
  if (!kept || world.failedAttempts.areTooMany(tried)) return false;

  const isRight = timingSafeEqual(kept.hash, scryptSync(password, kept.salt, 32));
  if (isRight) {
    world.failedAttempts.forget(tried);
  } else {
    world.failedAttempts.add(tried);
  }
  return isRight;
}

export function setPassword(world: World, userAccountId: number, password: string): void {
  const salt = randomBytes(16);
  storedPasswordsOf(world).set(userAccountId, { salt, hash: scryptSync(password, salt, 32) });
}

/** Removes spaces and similar characters from a phone number, so that numbers can be compared. */
export function plainPhoneNumber(number: string): string {
  return number.replace(/[^+\d]/g, '');
}

export function accountWithNumber(world: World, number: string): Account | undefined {
  const phone = plainPhoneNumber(number);
  return [...world.accounts.values()].find(({ mobiles }) =>
    mobiles.some((mobile) => plainPhoneNumber(mobile.number) === phone),
  );
}

export function registeredAccount(world: World, email: string): Account | undefined {
  return accountsWithEmail(world, email).find((account) => account.registered !== -1);
}

/** Finds the account with an email address, even if a club created it and nobody has signed in to it yet. */
export function accountWithEmail(world: World, email: string): Account | undefined {
  return registeredAccount(world, email) ?? accountsWithEmail(world, email)[0];
}

/**
 * Creates an account for an email address that isn’t confirmed yet. If its owner signs in later, nobody else can use
 * the account any more.
 */
export function createUnconfirmedAccount(world: World, email: string): Account {
  const account = world.addAccount({ firstName: '', lastName: '', email });
  world.unverifiedAccountIds.add(account.userAccountId);
  return account;
}

/**
 * Returns the account of somebody who has confirmed their email address. A club may have created this account for them
 * earlier, so that they find the club there.
 */
export function findOrCreateConfirmedAccount(world: World, email: string): Account {
  const account = accountWithEmail(world, email) ?? world.addAccount({ firstName: '', lastName: '', email });
  recordConfirmation(world, account, addressForCode(world, account, email));
  return account;
}

/** Stores that the person who is asking has confirmed this address or number of the account. */
export function recordConfirmation(world: World, account: Account, way: string, asker = 0): void {
  const { userAccountId, mobiles } = account;
  if (!hasConfirmedOwner(world, account)) {
    // Codes that were sent to other addresses may be in the hands of somebody else.
    const others = addressesAndNumbersOf(account).filter((one) => one !== way);
    for (const proves of world.issuedCodes.keys()) {
      if (others.some((other) => proves.endsWith(` ${other}`))) {
        world.issuedCodes.delete(proves);
      }
    }
    // Somebody who is already signed in only adds an address or number.
    if (asker !== userAccountId) {
      resetUnconfirmedAccount(world, account);
    }
  }
  const mobile = mobiles.find(({ number }) => plainPhoneNumber(number) === way);
  if (mobile) {
    mobile.mobileVerified = true;
  } else {
    world.unverifiedAccountIds.delete(userAccountId);
  }
}

/** Whether the account’s owner has confirmed this address or number. */
export function isConfirmedByOwner(
  { unverifiedAccountIds }: World,
  { userAccountId, registered, mobiles }: Account,
  way: string,
): boolean {
  if (registered === -1) return false;
  const mobile = mobiles.find(({ number }) => plainPhoneNumber(number) === way);
  return mobile ? mobile.mobileVerified : !unverifiedAccountIds.has(userAccountId);
}

/** Whether anybody has confirmed that the account is theirs. Otherwise, it only contains what somebody typed. */
export const hasConfirmedOwner = (world: World, account: Account): boolean =>
  addressesAndNumbersOf(account).some((way) => isConfirmedByOwner(world, account, way));

/**
 * Whether a membership is meant for the owner of this account. If a club invited somebody by an address or number, they
 * must have confirmed it, because anybody could enter it as theirs.
 */
export function isInvitedPerson(
  world: World,
  { userAccountId, detailsTypedByClub, invitedAddresses = [], confirmedAddresses }: Member,
): boolean {
  const account = world.accounts.get(userAccountId);
  const asked = detailsTypedByClub ? [...addressesAndNumbersOf(detailsTypedByClub), ...invitedAddresses] : [];
  if (!account || !asked.length) return true;
  const own = addressesAndNumbersOf(account);
  return asked.some(
    (way) =>
      confirmedAddresses?.includes(way) || (own.includes(way) && isConfirmedByOwner(world, account, way)),
  );
}

/**
 * Whether this club and another one name the same guardian for a child. One club isn’t enough, because a stranger may
 * have created it. If the family has named the child’s parents, the clubs’ word doesn’t count.
 */
export function isGuardianInTwoClubs(world: World, member: Member, guardianId: number): boolean {
  const { userAccountId, club } = member;
  const account = world.accounts.get(userAccountId);
  const isNamedIn = (one: Member) => {
    const guardian = world.membership(one.club, guardianId);
    return one.guardianIds.includes(guardianId) && !!guardian && isInvitedPerson(world, guardian);
  };
  return (
    !!account &&
    !account.parentIds &&
    mayNeedGuardian(account) &&
    isNamedIn(member) &&
    world.openedMembershipsOf(userAccountId).some((one) => one.club !== club && isNamedIn(one))
  );
}

/**
 * Call this before an account’s address or numbers change. It remembers which invitations were sent to addresses that
 * the owner had confirmed, so that they stay valid. Later invitations to the old address don’t count, because it may
 * belong to somebody else by then.
 */
export function rememberConfirmedInvitations(world: World, account: Account): void {
  const proven = addressesAndNumbersOf(account).filter((way) => isConfirmedByOwner(world, account, way));
  for (const member of membershipsOf(world, account)) {
    const asked = member.detailsTypedByClub ? addressesAndNumbersOf(member.detailsTypedByClub) : [];
    const read = asked.filter((way) => proven.includes(way));
    if (read.length) {
      member.confirmedAddresses = [...new Set([...(member.confirmedAddresses ?? []), ...read])];
    }
  }
}

/**
 * Where a sign-in code is sent. If the entered address isn’t confirmed, it is another one that the owner has confirmed.
 * An unconfirmed address may be mistyped or belong to somebody else.
 */
export function addressForCode(world: World, account: Account, way: string): string {
  if (isConfirmedByOwner(world, account, way)) return way;
  return addressesAndNumbersOf(account).find((one) => isConfirmedByOwner(world, account, one)) ?? way;
}

/** Whether a guardian has to act for somebody: children, and people of any age who can’t sign in. */
export const needsGuardian = (account: Account): boolean =>
  !isAdult(ageOf(account.dob)) || !addressesAndNumbersOf(account).length;

/** Whether guardians read and act for somebody. This also applies while the age is unknown. */
export const mayNeedGuardian = (account: Account): boolean =>
  ageOf(account.dob) === 'Unknown' || needsGuardian(account);

export const addressesAndNumbersOf = ({ email, mobiles }: Account): string[] =>
  [email.toLowerCase(), ...mobiles.map(({ number }) => plainPhoneNumber(number))].filter(Boolean);

/** Resets an account that nobody had confirmed yet. Somebody else may have created it or have access to it. */
function resetUnconfirmedAccount(world: World, account: Account): void {
  const { userAccountId, registered } = account;
  storedPasswordsOf(world).delete(userAccountId);
  world.unverifiedAccountIds.add(userAccountId);
  for (const member of membershipsOf(world, account)) {
    delete member.confirmedAddresses;
  }
  world.renewCredentials(userAccountId);
  if (registered === -1) {
    account.registered = Date.now();
  }
}

const membershipsOf = (world: World, { userAccountId }: Account): Member[] =>
  world.clubsOf(userAccountId).flatMap(({ club }) => world.membership(club, userAccountId) ?? []);

function accountsWithEmail(world: World, email: string): Account[] {
  return email ? [...world.accounts.values()].filter((account) => account.email.toLowerCase() === email) : [];
}
