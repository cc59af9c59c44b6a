import { ageOf, isAdult } from '@common/members';
import { languageOf } from '@common/site-pages';
import type { Mobile } from '@common/wire/session';
import { randomUUID } from 'node:crypto';
import { File, insist, type Paths, type Session } from '../handlers';
import { asName, writeToAddress } from '../letters';
import { outsidePage } from '../payments/checkout/outside-page';
import { codeGoesTo, ownerOf, registered, waysInto } from '../sign-up/accounts';
import { type Account, areaState, type World } from '../world';
import { confirmPages, signInLetters, wishes } from './letters';

/** With what somebody signs in. */
interface SignIn {
  email?: string;
  mobiles?: Mobile[];
}

interface Wish extends SignIn {
  /** The account's common credential: with it ends what was asked before the owner came. */
  owner: string;
  /** The link went to the new address, which it proves. */
  isOwn: boolean;
  until: number;
}

/** What others want to change, by the secret in the mail to the account's owner. */
const wishesOf = areaState(() => new Map<string, Wish>());

const fortnight = 14 * 86_400_000;
const numbersOf = (mobiles: Mobile[]) => String(mobiles.map(({ number }) => number).sort());

/**
 * Changes with what somebody signs in. Their own new address counts once a link that was mailed there is opened: with a
 * mistyped one nobody gets in again. If another did it whose account is also used elsewhere, they could get in there:
 * then the owner is asked. This answers true while something is to be confirmed.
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
  const language = languageOf(clubRecord);
  const isOwn = !session.pass && account === world.accounts.get(session.userId);
  const askToConfirm = (address: string) => {
    const link = linkFor(world, account, { email: address }, true);
    writeToAddress(session, address, language, signInLetters.confirmAddress, { link });
  };
  if (isOwn && account.email && wish.email) {
    const { email: address, ...others } = wish;
    Object.assign(account, others);
    askToConfirm(address);
    const { subject, text } = signInLetters.newAddress[language]({ address });
    world.outbox.mail(account.email, subject, text);
    return true;
  }
  if (mayChange(session, account)) {
    Object.assign(account, wish);
    if (wish.email && account === world.accounts.get(account.userAccountId)) {
      world.unproven.add(account.userAccountId);
      // Else whoever signs in with it first begins anew, and is signed out elsewhere.
      if (isOwn) askToConfirm(wish.email);
    }
    return false;
  }
  const link = linkFor(world, account, wish);
  const about = { club: asName(clubRecord.title), wish: named(wish), link };
  const { subject, text } = signInLetters.confirmChange[language](about);
  const [first] = waysInto(account);
  const place = first && codeGoesTo(world, account, first);
  if (place?.includes('@')) world.outbox.mail(place, subject, text);
  else if (place) world.outbox.text(place, text);
  return true;
}

/** Only a code that came to a number proves it. */
const asProven = (mobiles: Mobile[], { mobiles: known }: Account): Mobile[] =>
  mobiles.map((mobile) => ({
    ...mobile,
    mobileVerified: known.some(({ number, mobileVerified }) => mobileVerified && number === mobile.number),
  }));

/** A later wish takes the place of an earlier one. */
function linkFor(world: World, { userAccountId }: Account, wish: SignIn, isOwn = false): string {
  const wishes = wishesOf(world);
  const owner = world.userHash(userAccountId);
  for (const [secret, known] of wishes) {
    const isSame = known.owner === owner && Object.keys(known).some((key) => key in wish);
    if (isSame) wishes.delete(secret);
  }
  const secret = randomUUID();
  wishes.set(secret, { ...wish, owner, isOwn, until: Date.now() + fortnight });
  return `${world.origin}/brivel/profile/confirm/${secret}`;
}

/** The owner with a credential of their own, who answers for a child wherever it is, and the club that made the account. */
export function mayChange({ world, club, userId, pass }: Session, account: Account): boolean {
  const { userAccountId, registered, dob } = account;
  if (world.membership(club, userAccountId)?.entered === account) return true;
  if (pass) return false;
  const clubs = world.trustedBy(userAccountId);
  const isChild = !isAdult(ageOf(dob));
  return (
    userId === userAccountId ||
    (registered === -1 && clubs.every((member) => member.club === club)) ||
    (isChild && clubs.every(({ guardianIds }) => guardianIds.includes(userId)))
  );
}

const named = ({ email, mobiles }: SignIn) => ({
  ...(email !== undefined && { email }),
  ...(mobiles && { numbers: mobiles.map(({ number }) => number).join(', ') }),
});

export const signInChangePaths = (world: World): Paths => {
  const find = (secret: string) => {
    const wish = wishesOf(world).get(secret);
    const account = world.accounts.get(world.ownerOf(wish?.owner ?? ''));
    insist(wish && account && wish.until > Date.now(), 'There is nothing to confirm');
    const { email, mobiles, isOwn } = wish;
    return { account, isOwn, wish: { ...(email !== undefined && { email }), ...(mobiles && { mobiles }) } };
  };
  return {
    // Programs that look through mail open the links in it, so only the button changes anything.
    'GET /brivel/profile/confirm/': ({ rest, language }) => {
      const { ask, yes } = confirmPages[language];
      return new File(
        'text/html',
        outsidePage(ask, wishes[language](named(find(rest).wish)), { yes }, language),
      );
    },
    'POST /brivel/profile/confirm/': ({ rest, language }) => {
      const { account, isOwn, wish } = find(rest);
      const isTaken = wish.email && registered(world, wish.email.toLowerCase());
      insist(!isTaken || isTaken === account, 'Another account has this e-mail address by now');
      const owners = (wish.mobiles ?? []).map(({ number }) => ownerOf(world, number) ?? account);
      insist(
        owners.every((owner) => owner === account),
        'Another account has this phone number by now',
      );
      Object.assign(account, wish, { edited: Date.now() });
      if (isOwn) world.unproven.delete(account.userAccountId);
      wishesOf(world).delete(rest);
      const { thanks, back } = confirmPages[language];
      return new File('text/html', outsidePage(thanks, back, {}, language));
    },
  };
};
