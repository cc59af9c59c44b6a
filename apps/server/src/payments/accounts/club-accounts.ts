import type { AutoPayAccount } from '@common/auto-pay';
import type { GoCardlessAccount, StripeConnectedAccount } from '@common/wire/payments/accounts';
import { daysFromToday } from '../../demo/tools';
import { areaState, type World } from '../../world';
import { TreasurersLinks } from './treasurers-links';

/** The accounts that receive a club’s money. */
interface ClubAccounts {
  cards: StripeConnectedAccount[];
  debits: GoCardlessAccount[];
}

/** An invitation to connect an account to the club. */
interface Invitation {
  kind: 'cards' | 'debits';
  email: string;
}

export const clubAccountsOf = areaState((world) => {
  const clubs = new Map<string, ClubAccounts>();
  const invitations = new TreasurersLinks<Invitation>();
  const of = (club: string): ClubAccounts => {
    const known = clubs.get(club) ?? demoAccounts(world, club);
    clubs.set(club, known);
    return known;
  };
  return {
    of,
    invitations,
    /** Connects the account. The first one of a kind becomes the club’s default. */
    accept(name: string): void {
      const { kind, email, session } = invitations.take(name);
      const { club, clubRecord: record } = session;
      if (kind === 'cards') {
        const account = cardAccount(
          world.nextId('cardAccount') + seeded,
          record.title,
          email,
          club,
          Date.now(),
        );
        of(club).cards.push(account);
        record.stripeConnectedAccountId ||= account.stripeConnectedAccountId;
      } else {
        const account = debitAccount(world.nextId('debitAccount') + seeded, email, Date.now());
        of(club).debits.push(account);
        record.goCardlessAccountId ||= account.goCardlessAccountId;
      }
      record.lastEditedTimestamp = Date.now();
    },
  };
});

/** Whether the club has connected this account itself. Money must not go anywhere else. */
export function isClubs(world: World, club: string, { handler, accountId }: AutoPayAccount): boolean {
  const { cards, debits } = clubAccountsOf(world).of(club);
  return handler === 'STRIPE'
    ? cards.some((one) => one.stripeConnectedAccountId === accountId && one.deletedTimestamp < 1)
    : debits.some((one) => one.goCardlessAccountId === accountId && one.deleted < 1);
}

/** New accounts get ids above this number. The accounts of demo clubs have the ids of their clubs. */
const seeded = 1000;

function demoAccounts(world: World, club: string): ClubAccounts {
  const { stripeConnectedAccountId, goCardlessAccountId, title = '' } = world.clubs.get(club) ?? {};
  const email = `treasurer@${club}.example`;
  return {
    cards: stripeConnectedAccountId
      ? [cardAccount(stripeConnectedAccountId, title, email, club, daysFromToday(-400))]
      : [],
    debits: goCardlessAccountId ? [debitAccount(goCardlessAccountId, email, daysFromToday(-300))] : [],
  };
}

function cardAccount(id: number, name: string, email: string, club: string, created: number) {
  return {
    stripeConnectedAccountId: id,
    stripeDisplayName: name,
    stripeEmail: email,
    createdTimestamp: created,
    deletedTimestamp: -1,
    deauthorisedTimestamp: -1,
    detailsSubmittedTimestamp: created,
    transfersEnabledTimestamp: created,
    clubConnectedAccounts: [{ club, deletedTimestamp: -1 }],
  };
}

function debitAccount(goCardlessAccountId: number, email: string, created: number): GoCardlessAccount {
  const verification = { verificationStatus: 'SUCCESSFUL', verificationRecorded: created };
  const state = { active: true, deleted: -1, sandbox: false };
  return { goCardlessAccountId, email, created, ...verification, ...state, lastChecked: created };
}
