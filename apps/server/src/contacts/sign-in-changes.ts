import { ageOf, isAdult } from '@common/members';
import { websiteLanguage } from '@common/site-pages';
import { DAY_MS } from '@common/time';
import type { ContactsMethods } from '@common/wire/contacts';
import type { Mobile } from '@common/wire/session';
import { randomUUID } from 'node:crypto';
import { allow, FileResponse, type Handlers, type Paths, refuseUnless, type Session } from '../handlers';
import { type Language, safeName, sendLetterToAddress } from '../letters';
import { externalFormPage } from '../payments/checkout/outside-page';
import {
  accountWithNumber,
  addressesAndNumbersOf,
  addressForCode,
  isConfirmedByOwner,
  plainPhoneNumber,
  recordConfirmation,
  registeredAccount,
  rememberConfirmedInvitations,
} from '../sign-up/accounts';
import { type Account, areaState, type World } from '../world';
import { confirmPages, signInChangeTexts, signInLetters } from './letters';

/** The email address and phone numbers with which somebody signs in. */
interface SignIn {
  email?: string;
  mobiles?: Mobile[];
}

/**
 * Who wants to change how somebody signs in. An `owner` changes their own address or number. A `club` needs the owner’s
 * agreement. A `reader` gets emails for an account that isn’t theirs, and can remove their address from it.
 */
type Whose = 'owner' | 'club' | 'reader';

interface Wish extends SignIn {
  whose: Whose;
  /** Whether the new address is shown only in part, because the readers may no longer be the person’s parents. */
  isHidden?: boolean;
  /** The account’s shared credential. When it is renewed, earlier requests are no longer valid. */
  owner: string;
  until: number;
}

/** The changes that still have to be confirmed, by the secret in their link. */
const wishesOf = areaState(() => new Map<string, Wish>());

const fortnight = 14 * DAY_MS;
const numbersOf = (mobiles: Mobile[]) => String(mobiles.map(({ number }) => number).sort());

/**
 * Changes the address or numbers with which somebody signs in. Some changes wait until the owner has confirmed them,
 * because a typing error could lock the owner out and let a stranger in. Returns true in this case.
 */
export function changeSignIn(session: Session, account: Account, asked: SignIn): boolean {
  const { email, mobiles } = asked;
  const wish: SignIn = {
    ...(email !== undefined && email.toLowerCase() !== account.email.toLowerCase() && { email }),
    ...(mobiles &&
      numbersOf(mobiles) !== numbersOf(account.mobiles) && { mobiles: asProven(mobiles, account) }),
  };
  if (!wish.email && wish.email !== '' && !wish.mobiles) return false;

  const { world, clubRecord } = session;
  if (!session.pass && account === world.accounts.get(session.userId)) {
    return changeOwn(session, account, wish);
  }

  const [first] = addressesAndNumbersOf(account);
  const { ways, areParted = false } = first
    ? { ways: [addressForCode(world, account, first)] }
    : waysToParents(session, account);
  if ((canChangeSignIn(session, account) && !givesUpProven(world, account, wish)) || !ways.length) {
    const member = world.membership(session.club, account.userAccountId);
    // Remember the invited address. Otherwise somebody with an emailed link could lock out the invited person by
    // changing it.
    if (member?.detailsTypedByClub === account) {
      member.invitedAddresses = session.pass && [
        ...(member.invitedAddresses ?? []),
        ...addressesAndNumbersOf(account),
      ];
    }
    change(world, account, wish);
    return false;
  }

  const link = linkFor(world, account, 'club', wish, areParted);
  const name = first ? undefined : safeName(account.firstName);
  const shown = named({ ...wish, isHidden: areParted });
  const about = { club: safeName(clubRecord.title), wish: shown, link, name };
  const letter = signInLetters.confirmChange[websiteLanguage(clubRecord)](about);
  for (const way of ways) {
    world.outbox.sendMessage(way, letter);
  }
  return true;
}

/**
 * Whether the change would remove an address or number that the owner has confirmed. Only the owner can agree to that.
 */
function givesUpProven(world: World, account: Account, wish: SignIn): boolean {
  const stays = addressesAndNumbersOf({ ...account, ...wish });
  const isTheirs = account === world.accounts.get(account.userAccountId);
  return (
    isTheirs &&
    addressesAndNumbersOf(account).some(
      (way) => !stays.includes(way) && isConfirmedByOwner(world, account, way),
    )
  );
}

/**
 * Finds where to ask the parents of somebody who has no address of their own. Former parents, whom the clubs no longer
 * list as guardians, are only asked if there are no others. A club may have had a good reason to remove them, or a
 * stranger may have created that club.
 */
function waysToParents({ world, userId }: Session, { userAccountId, parentIds = [] }: Account) {
  const waysTo = (ids: readonly number[]) =>
    ids
      .filter((id) => id !== userId)
      .flatMap((id) => {
        const parent = world.accounts.get(id);
        const [first] = parent ? addressesAndNumbersOf(parent) : [];
        return parent && first ? addressForCode(world, parent, first) : [];
      });
  const ways = waysTo(world.parentIdsOf(userAccountId));
  return ways.length ? { ways } : { ways: waysTo(parentIds), areParted: true };
}

function changeOwn(session: Session, account: Account, wish: SignIn): boolean {
  const { world, clubRecord } = session;
  const isLockedOut =
    addressesAndNumbersOf(account).length > 0 && !addressesAndNumbersOf({ ...account, ...wish }).length;
  refuseUnless(!isLockedOut, 'You need an email address or a phone number to sign in with');
  const { email, mobiles } = wish;
  const before = account.email;
  const [mobile] = mobiles ?? [];
  const staysIn =
    !addressesAndNumbersOf(account).length ||
    (!!before && isConfirmedByOwner(world, account, before.toLowerCase()));
  const waits = { email: !!before && !!email, mobiles: !staysIn && !!mobile && !mobile.mobileVerified };
  change(world, account, {
    ...(email !== undefined && !waits.email && { email }),
    ...(mobiles && !waits.mobiles && { mobiles }),
  });
  const language = websiteLanguage(clubRecord);
  const confirm = (way: string, wish: SignIn) => {
    const link = linkFor(world, account, 'owner', wish);
    sendLetterToAddress(session, way, language, signInLetters.confirmOwn, { link });
  };
  if (email) {
    confirm(email, { email });
  }
  if (mobile && waits.mobiles) {
    confirm(mobile.number, { mobiles: [mobile] });
  }
  if (email && waits.email) {
    world.outbox.sendMessage(before, signInLetters.newAddress[language]({ address: email }));
  }
  return waits.email || waits.mobiles;
}

/** Stores a new address or number, which still has to be confirmed. */
function change(world: World, account: Account, wish: SignIn): void {
  const isTheirs = account === world.accounts.get(account.userAccountId);
  if (isTheirs) {
    rememberConfirmedInvitations(world, account);
  }
  Object.assign(account, wish);
  if (wish.email && isTheirs) {
    world.unverifiedAccountIds.add(account.userAccountId);
  }
}

/**
 * Writes to an address with which somebody tried to sign in, although the account’s owner had never confirmed it. The
 * code itself went to a confirmed address. If the reader isn’t the owner, they can remove their address from the
 * account.
 */
export function explainWhereCodeWent(world: World, account: Account, way: string, language: Language): void {
  const isMail = way.includes('@');
  const known = account.mobiles.filter(({ number }) => plainPhoneNumber(number) === way);
  const wish = isMail ? { email: way } : { mobiles: known };
  const links = {
    link: linkFor(world, account, 'owner', wish),
    release: linkFor(world, account, 'reader', wish),
  };
  world.outbox.sendMessage(way, signInLetters.codeElsewhere[language]({ isMail, ...links }));
}

/** A number only counts as confirmed if a code was sent to it, whatever the request says. */
const asProven = (mobiles: Mobile[], { mobiles: known }: Account): Mobile[] =>
  mobiles.map((mobile) => ({
    ...mobile,
    mobileVerified: known.some(({ number, mobileVerified }) => mobileVerified && number === mobile.number),
  }));

/** Creates the link that confirms a change. A newer change replaces an earlier one of the same kind. */
function linkFor(
  world: World,
  { userAccountId }: Account,
  whose: Whose,
  wish: SignIn,
  isHidden = false,
): string {
  const wishes = wishesOf(world);
  const owner = world.sharedCredentialOf(userAccountId);
  for (const [secret, known] of wishes) {
    const isSame = known.owner === owner && known.whose === whose;
    if (isSame && Object.keys(wish).some((key) => key in known)) {
      wishes.delete(secret);
    }
  }
  const secret = randomUUID();
  wishes.set(secret, { ...wish, whose, isHidden, owner, until: Date.now() + fortnight });
  // An owner’s new address may be mistyped, and a stranger may read the letter. So this link opens the app, where only
  // the signed-in owner can confirm the change.
  return `${world.origin}${whose === 'owner' ? '/app/confirm/' : '/brivel/profile/confirm/'}${secret}`;
}

/**
 * Whether the person may change how somebody signs in: the owner of the account, a child’s parent who is its guardian
 * in all clubs, and the club that created the account. Adults who can’t sign in yet are treated like children.
 */
export function canChangeSignIn({ world, club, userId, pass }: Session, account: Account): boolean {
  const { userAccountId, registered, dob, parentIds } = account;
  if (world.membership(club, userAccountId)?.detailsTypedByClub === account) return true;
  if (pass) return false;

  const clubs = world.openedMembershipsOf(userAccountId);
  const hasNoWay = !addressesAndNumbersOf(account).length;
  const age = ageOf(dob);
  const isGrownUp = age !== 'Unknown' && isAdult(age);
  const isInCare = hasNoWay || !isAdult(age);
  // No other club knows this person, and no family has said whose child they are.
  const isClubs = clubs.every((member) => member.club === club) && (isGrownUp || !parentIds?.length);
  return (
    userId === userAccountId ||
    ((hasNoWay || registered === -1) && isClubs) ||
    (isInCare &&
      clubs.every(({ guardianIds }) => guardianIds.includes(userId)) &&
      world.parentIdsOf(userAccountId).includes(userId))
  );
}

const named = ({ email, mobiles, isHidden }: SignIn & Pick<Wish, 'isHidden'>) => {
  const shown = (way: string) => (isHidden ? hinted(way) : way);
  return {
    ...(email !== undefined && { email: shown(email) }),
    ...(mobiles && { numbers: mobiles.map(({ number }) => shown(number)).join(', ') }),
    isHidden: isHidden && !!(email || mobiles?.length),
  };
};

/** Shortens an address or number so that only people who know it recognise it, such as "k…@m…e" or "…23". */
const hinted = (way: string): string =>
  way.includes('@') ? way.replace(/(?<=^.|@.).*?(?=@|.$)/g, '…') : way && `…${way.slice(-2)}`;

function find(world: World, secret: string) {
  const wish = wishesOf(world).get(secret);
  const account = world.accounts.get(world.ownerOf(wish?.owner ?? ''));
  refuseUnless(
    wish && account && wish.until > Date.now(),
    'This link has expired, or you have already confirmed it',
  );
  return { account, wish };
}

function fulfil(world: World, secret: string, language: Language = 'en'): void {
  const { account, wish } = find(world, secret);
  const { whose, email, mobiles } = wish;
  const isOne = ({ number }: Mobile) =>
    !!mobiles?.some((other) => plainPhoneNumber(other.number) === plainPhoneNumber(number));
  if (whose === 'reader') {
    if (email && account.email.toLowerCase() === email) {
      account.email = '';
    }
    account.mobiles = account.mobiles.filter((mobile) => !isOne(mobile));
    const [place] = addressesAndNumbersOf(account);
    const way = email ?? mobiles?.[0]?.number ?? '';
    if (place) {
      world.outbox.sendMessage(place, signInLetters.released[language]({ way }));
    }
  } else {
    const isTaken = email && registeredAccount(world, email.toLowerCase());
    refuseUnless(!isTaken || isTaken === account, 'Another account now has this email address');
    const owners = (mobiles ?? []).map(({ number }) => accountWithNumber(world, number) ?? account);
    refuseUnless(
      owners.every((owner) => owner === account),
      'Another account now has this phone number',
    );
    const isKnown = whose === 'owner' && account.mobiles.some(isOne);
    change(world, account, {
      ...(email !== undefined && { email }),
      ...(mobiles && !isKnown && { mobiles }),
    });
    const [way] = [
      email?.toLowerCase(),
      ...(mobiles ?? []).map(({ number }) => plainPhoneNumber(number)),
    ].filter(Boolean);
    if (whose === 'owner' && way) {
      recordConfirmation(world, account, way, account.userAccountId);
    }
  }
  account.edited = Date.now();
  wishesOf(world).delete(secret);
}

export const signInHandlers: Handlers<ContactsMethods> = {
  confirmSignIn: allow('account', ({ secret }, { world, userId, pass }) => {
    const { account, wish } = find(world, secret);
    const isOwner = !pass && wish.whose === 'owner' && account.userAccountId === userId;
    refuseUnless(isOwner, 'This link is for another account. Log in there, and open it again.');
    fulfil(world, secret);
    return {};
  }),
};

export const signInChangePaths = (world: World): Paths => {
  const outside = (secret: string) => {
    const { wish } = find(world, secret);
    refuseUnless(wish.whose !== 'owner', 'Please confirm this in the app');
    return wish;
  };
  return {
    // Some email programs open all links to check them. So only the button changes anything.
    'GET /brivel/profile/confirm/': ({ subpath, language }) => {
      const { whose, ...wish } = outside(subpath);
      const { ask, yes, foreign, release } = confirmPages[language];
      const isForeign = whose === 'reader';
      const text = isForeign ? foreign : signInChangeTexts[language](named(wish));
      return new FileResponse(
        'text/html',
        externalFormPage(ask, text, { yes: isForeign ? release : yes }, language),
      );
    },
    'POST /brivel/profile/confirm/': ({ subpath, language }) => {
      outside(subpath);
      fulfil(world, subpath, language);
      const { thanks, back } = confirmPages[language];
      return new FileResponse('text/html', externalFormPage(thanks, back, {}, language));
    },
  };
};
