import { ageOf, isAdult } from '@common/members';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { randomBytes, scryptSync, timingSafeEqual } from 'node:crypto';
import type { Paths } from '../handlers';
import { type Account, areaState, type Member, type World } from '../world';

/** Only a few accounts have a password. */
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

/** An account as its owner's app has it. */
export function forOwner({ parentIds, ...account }: Account) {
  void parentIds;
  return account;
}

/** Of who has just shown that the account is theirs. */
export function proofFor(world: World, { userAccountId, firstName, lastName }: Account): CodeProof {
  return { userAccountId, userHash: world.signIn(userAccountId), firstName, lastName };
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

/** A phone number as it is compared. */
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

/** Also one that a club made for that address, which nobody has signed in to yet: only its owner may have it. */
export function accountOf(world: World, email: string): Account | undefined {
  return registered(world, email) ?? withAddress(world, email)[0];
}

/** Of somebody who says that this is their address. Whoever proves it later has the account for themselves. */
export function register(world: World, email: string): Account {
  const account = world.addAccount({ firstName: '', lastName: '', email });
  world.unverifiedAccountIds.add(account.userAccountId);
  return account;
}

/** Of who proved to read this address. Whom a club entered before gets that account, and so finds the club there. */
export function provenAccount(world: World, email: string): Account {
  const account = accountOf(world, email) ?? world.addAccount({ firstName: '', lastName: '', email });
  proved(world, account, codeGoesTo(world, account, email));
  return account;
}

/** Notes that who asks reads what comes to this address or number of the account. */
export function proved(world: World, account: Account, way: string, asker = 0): void {
  const { userAccountId, mobiles } = account;
  if (!isClaimed(world, account)) {
    // Codes that are on their way went to whoever reads there.
    const others = waysInto(account).filter((one) => one !== way);
    for (const proves of world.codes.keys()) {
      if (others.some((other) => proves.endsWith(` ${other}`))) {
        world.codes.delete(proves);
      }
    }
    // Who is in the account already only adds to it.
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

/** Whether the account's owner has shown that they read what comes to one of its addresses and numbers. */
export function isProven(
  { unverifiedAccountIds }: World,
  { userAccountId, registered, mobiles }: Account,
  way: string,
): boolean {
  if (registered === -1) return false;
  const mobile = mobiles.find(({ number }) => plain(number) === way);
  return mobile ? mobile.mobileVerified : !unverifiedAccountIds.has(userAccountId);
}

/** Whether anybody has shown that the account is theirs: else it is no more than a name that somebody typed. */
export const isClaimed = (world: World, account: Account): boolean =>
  waysInto(account).some((way) => isProven(world, account, way));

/**
 * Whether a place in a club is for who is in this account: a club that knows somebody by an address or number means who
 * reads there, and anybody may give one as theirs.
 */
export function isMeant(world: World, { userAccountId, entered, invitedAt = [], readAt }: Member): boolean {
  const account = world.accounts.get(userAccountId);
  const asked = entered ? [...waysInto(entered), ...invitedAt] : [];
  if (!account || !asked.length) return true;
  const own = waysInto(account);
  return asked.some((way) => readAt?.includes(way) || (own.includes(way) && isProven(world, account, way)));
}

/**
 * Whether somebody brings a child into this club by the word of clubs, while no family has named its parents: this one names
 * them as its guardian, and so does one that the child trusts already. A single club may be a stranger's.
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
 * Before an account changes its address or numbers: the clubs that invited its owner there still mean them. Only what was
 * proven by then counts, and only for invitations that were there: an address may be somebody else's one day.
 */
export function keepInvitations(world: World, account: Account): void {
  const proven = waysInto(account).filter((way) => isProven(world, account, way));
  for (const member of membershipsOf(world, account)) {
    const asked = member.entered ? waysInto(member.entered) : [];
    const read = asked.filter((way) => proven.includes(way));
    if (read.length) {
      member.readAt = [...new Set([...(member.readAt ?? []), ...read])];
    }
  }
}

/**
 * Where the code goes that lets somebody in by an address or number of the account: to what its owner has proven, if
 * there is anything. The rest may be mistyped, or somebody else's.
 */
export function codeGoesTo(world: World, account: Account, way: string): string {
  if (isProven(world, account, way)) return way;
  return waysInto(account).find((one) => isProven(world, account, one)) ?? way;
}

/** A child, or who has no way to sign in, whatever their age: somebody has to act for them. */
export const isInCare = (account: Account): boolean =>
  !isAdult(ageOf(account.dob)) || !waysInto(account).length;

/** Whether who answers for somebody reads and acts for them: also while nobody has said how old they are. */
export const isGuarded = (account: Account): boolean => ageOf(account.dob) === 'Unknown' || isInCare(account);

export const waysInto = ({ email, mobiles }: Account): string[] =>
  [email.toLowerCase(), ...mobiles.map(({ number }) => plain(number))].filter(Boolean);

/**
 * Nobody had proven anything of the account. Whoever made it in somebody's name, or entered them into a club, may not be
 * in it with them.
 */
function beginAnew(world: World, account: Account): void {
  const { userAccountId, registered } = account;
  passwordsOf(world).delete(userAccountId);
  world.unverifiedAccountIds.add(userAccountId);
  for (const member of membershipsOf(world, account)) {
    delete member.readAt;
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
