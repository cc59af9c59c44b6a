import { ageOf, isAdult } from '@common/members';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import type { Paths } from '../handlers';
import { type Account, areaState, type Member, type World } from '../world';

/** The passwords of the few accounts that have one. */
const passwordsOf = areaState(() => new Map<number, { salt: Buffer; hash: Buffer }>());

export const accountPaths = (world: World): Paths => ({
  'POST /brivel/Login/UserCheck.do': ({ fields }): UserCheck => {
    const { mobileNumber = '', email = '' } = fields;
    const byMobile = mobileNumber ? ownerOf(world, mobileNumber) : undefined;
    const account = byMobile ?? accountOf(world, email.trim().toLowerCase());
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
    if (world.failedAttempts.areTooMany(passwordOf(userAccountId))) return { refused: 'busy' };
    if (!checkPassword(world, userAccountId, fields['password'] ?? '')) return {};
    return proofFor(world, world.accounts.get(userAccountId)!);
  },
});

/** An account as its owner’s app gets it. */
export function forOwner({ parentIds, ...account }: Account) {
  void parentIds;
  return account;
}

/** The answer for somebody who has proven that an account is theirs. It contains a new credential. */
export function proofFor(world: World, { userAccountId, firstName, lastName }: Account): CodeProof {
  return { userAccountId, userHash: world.createCredential(userAccountId), firstName, lastName };
}

const passwordOf = (userAccountId: number) => `password of ${userAccountId}`;

export function hasPassword(world: World, userAccountId: number): boolean {
  return passwordsOf(world).has(userAccountId);
}

export function checkPassword(world: World, userAccountId: number, password: string): boolean {
  const kept = passwordsOf(world).get(userAccountId);
  const tried = passwordOf(userAccountId);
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
  passwordsOf(world).set(userAccountId, { salt, hash: scryptSync(password, salt, 32) });
}

/** Removes spaces and similar characters from a phone number, so that numbers can be compared. */
export function plain(number: string): string {
  return number.replace(/[^+\d]/g, '');
}

export function ownerOf(world: World, number: string): Account | undefined {
  const phone = plain(number);
  return [...world.accounts.values()].find(({ mobiles }) =>
    mobiles.some((mobile) => plain(mobile.number) === phone),
  );
}

export function registered(world: World, email: string): Account | undefined {
  return withAddress(world, email).find((account) => account.registered !== -1);
}

/** Finds the account with an email address, even if a club created it and nobody has signed in to it yet. */
export function accountOf(world: World, email: string): Account | undefined {
  return registered(world, email) ?? withAddress(world, email)[0];
}

/**
 * Creates an account for an email address that isn’t confirmed yet. If its owner signs in later, nobody else can use
 * the account any more.
 */
export function register(world: World, email: string): Account {
  const account = world.addAccount({ firstName: '', lastName: '', email });
  world.unverifiedAccountIds.add(account.userAccountId);
  return account;
}

/**
 * Returns the account of somebody who has confirmed their email address. A club may have created this account for them
 * earlier, so that they find the club there.
 */
export function provenAccount(world: World, email: string): Account {
  const account = accountOf(world, email) ?? world.addAccount({ firstName: '', lastName: '', email });
  proved(world, account, codeGoesTo(world, account, email));
  return account;
}

/** Stores that the person who is asking has confirmed this address or number of the account. */
export function proved(world: World, account: Account, way: string, asker = 0): void {
  const { userAccountId, mobiles } = account;
  if (!isClaimed(world, account)) {
    // Codes that were sent to other addresses may be in the hands of somebody else.
    const others = waysInto(account).filter((one) => one !== way);
    for (const proves of world.issuedCodes.keys()) {
      if (others.some((other) => proves.endsWith(` ${other}`))) {
        world.issuedCodes.delete(proves);
      }
    }
    // Somebody who is already signed in only adds an address or number.
    if (asker !== userAccountId) {
      beginAnew(world, account);
    }
  }
  const mobile = mobiles.find(({ number }) => plain(number) === way);
  if (mobile) {
    mobile.mobileVerified = true;
  } else {
    world.unverifiedAccountIds.delete(userAccountId);
  }
}

/** Whether the account’s owner has confirmed this address or number. */
export function isProven(
  { unverifiedAccountIds }: World,
  { userAccountId, registered, mobiles }: Account,
  way: string,
): boolean {
  if (registered === -1) return false;
  const mobile = mobiles.find(({ number }) => plain(number) === way);
  return mobile ? mobile.mobileVerified : !unverifiedAccountIds.has(userAccountId);
}

/** Whether anybody has confirmed that the account is theirs. Otherwise, it only contains what somebody typed. */
export const isClaimed = (world: World, account: Account): boolean =>
  waysInto(account).some((way) => isProven(world, account, way));

/**
 * Whether a membership is meant for the owner of this account. If a club invited somebody by an address or number, they
 * must have confirmed it, because anybody could enter it as theirs.
 */
export function isMeant(
  world: World,
  { userAccountId, detailsTypedByClub, invitedAddresses = [], confirmedAddresses }: Member,
): boolean {
  const account = world.accounts.get(userAccountId);
  const asked = detailsTypedByClub ? [...waysInto(detailsTypedByClub), ...invitedAddresses] : [];
  if (!account || !asked.length) return true;
  const own = waysInto(account);
  return asked.some(
    (way) => confirmedAddresses?.includes(way) || (own.includes(way) && isProven(world, account, way)),
  );
}

/**
 * Whether this club and another one name the same guardian for a child. One club isn’t enough, because a stranger may
 * have created it. If the family has named the child’s parents, the clubs’ word doesn’t count.
 */
export function isNamedByTwo(world: World, member: Member, guardianId: number): boolean {
  const { userAccountId, club } = member;
  const account = world.accounts.get(userAccountId);
  const isNamedIn = (one: Member) => {
    const guardian = world.membership(one.club, guardianId);
    return one.guardianIds.includes(guardianId) && !!guardian && isMeant(world, guardian);
  };
  return (
    !!account &&
    !account.parentIds &&
    isGuarded(account) &&
    isNamedIn(member) &&
    world.openedMembershipsOf(userAccountId).some((one) => one.club !== club && isNamedIn(one))
  );
}

/**
 * Call this before an account’s address or numbers change. It remembers which invitations were sent to addresses that
 * the owner had confirmed, so that they stay valid. Later invitations to the old address don’t count, because it may
 * belong to somebody else by then.
 */
export function keepInvitations(world: World, account: Account): void {
  const proven = waysInto(account).filter((way) => isProven(world, account, way));
  for (const member of membershipsOf(world, account)) {
    const asked = member.detailsTypedByClub ? waysInto(member.detailsTypedByClub) : [];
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
export function codeGoesTo(world: World, account: Account, way: string): string {
  if (isProven(world, account, way)) return way;
  return waysInto(account).find((one) => isProven(world, account, one)) ?? way;
}

/** Whether a guardian has to act for somebody: children, and people of any age who can’t sign in. */
export const isInCare = (account: Account): boolean =>
  !isAdult(ageOf(account.dob)) || !waysInto(account).length;

/** Whether guardians read and act for somebody. This also applies while the age is unknown. */
export const isGuarded = (account: Account): boolean => ageOf(account.dob) === 'Unknown' || isInCare(account);

export const waysInto = ({ email, mobiles }: Account): string[] =>
  [email.toLowerCase(), ...mobiles.map(({ number }) => plain(number))].filter(Boolean);

/** Resets an account that nobody had confirmed yet. Somebody else may have created it or have access to it. */
function beginAnew(world: World, account: Account): void {
  const { userAccountId, registered } = account;
  passwordsOf(world).delete(userAccountId);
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

function withAddress(world: World, email: string): Account[] {
  return email ? [...world.accounts.values()].filter((account) => account.email.toLowerCase() === email) : [];
}
