import { randomUUID } from 'node:crypto';
import type { Mobile } from '@common/wire/session';
import { File, insist, type Paths, type Session } from '../handlers';
import { outsidePage } from '../payments/checkout/outside-page';
import { registered } from '../sign-up/accounts';
import { type Account, areaState, type World } from '../world';

/** With what somebody signs in. */
interface SignIn {
  email?: string;
  mobiles?: Mobile[];
}

interface Wish extends SignIn {
  userAccountId: number;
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
    ...(mobiles && numbersOf(mobiles) !== numbersOf(account.mobiles) && { mobiles }),
  };
  if (!wish.email && wish.email !== '' && !wish.mobiles) return false;
  const { world, clubRecord } = session;
  const isOwn = !session.pass && account === world.accounts.get(session.userId);
  if (isOwn && account.email && wish.email) {
    const { email: address, ...others } = wish;
    Object.assign(account, others);
    const link = linkFor(world, account, { email: address });
    world.outbox.mail(
      address,
      'Please confirm your new address',
      `Open this link to sign in with it: ${link}`,
    );
    const text = `You asked to sign in with ${address} from now on. This address counts until you confirm the new one. If it wasn’t you, write to our support at once.`;
    world.outbox.mail(account.email, 'Your new e-mail address', text);
    return true;
  }
  if (mayChange(session, account)) {
    Object.assign(account, wish);
    return false;
  }
  const link = linkFor(world, account, wish);
  const text = `${clubRecord.title} wants to change with what you sign in. ${told(wish)}\n\nIf that is right, confirm it here: ${link}`;
  const [mobile] = account.mobiles;
  if (account.email) world.outbox.mail(account.email, 'Please confirm your new details', text);
  else if (mobile) world.outbox.text(mobile.number, text);
  return true;
}

/** A later wish takes the place of an earlier one. */
function linkFor(world: World, { userAccountId }: Account, wish: SignIn): string {
  const wishes = wishesOf(world);
  for (const [secret, known] of wishes) {
    const isSame = known.userAccountId === userAccountId && Object.keys(known).some((key) => key in wish);
    if (isSame) wishes.delete(secret);
  }
  const secret = randomUUID();
  wishes.set(secret, { ...wish, userAccountId, until: Date.now() + fortnight });
  return `${world.origin}/brivel/profile/confirm/${secret}`;
}

/** Owners, and who answers for them in every club that they know, and whoever runs the only one. */
function mayChange({ world, club, userId, pass }: Session, { userAccountId }: Account): boolean {
  const { entered } = world.membership(club, userAccountId) ?? {};
  if (entered) return true;
  const clubs = world.trustedBy(userAccountId);
  if (clubs.every((member) => member.club === club)) return true;
  return (
    !pass && (userId === userAccountId || clubs.every(({ guardianIds }) => guardianIds.includes(userId)))
  );
}

function told({ email, mobiles }: SignIn): string {
  const numbers = mobiles?.map(({ number }) => number).join(', ');
  return [
    email !== undefined && `Your e-mail address would be ${email || 'taken away'}.`,
    mobiles && `Your phone number would be ${numbers || 'taken away'}.`,
  ]
    .filter(Boolean)
    .join(' ');
}

export const signInChangePaths = (world: World): Paths => {
  const find = (secret: string) => {
    const wish = wishesOf(world).get(secret);
    insist(wish && wish.until > Date.now(), 'There is nothing to confirm');
    return wish;
  };
  return {
    // Programs that look through mail open the links in it, so only the button changes anything.
    'GET /brivel/profile/confirm/': ({ rest }) =>
      new File('text/html', outsidePage('Is that right?', told(find(rest)), { yes: 'Yes, change it' })),
    'POST /brivel/profile/confirm/': ({ rest }) => {
      const { userAccountId, until, ...wish } = find(rest);
      void until;
      const account = world.accounts.get(userAccountId);
      insist(account, 'There is no such account');
      const isTaken = wish.email && registered(world, wish.email);
      insist(!isTaken || isTaken === account, 'Another account has this e-mail address by now');
      Object.assign(account, wish, { edited: Date.now() });
      wishesOf(world).delete(rest);
      return new File('text/html', outsidePage('Thank you', 'You can go back to the app.'));
    },
  };
};
