import type { AutoPayAccount } from '@common/auto-pay';
import type { GoCardlessAccount, StripeConnectedAccount } from '@common/wire/payments/accounts';
import { daysFromToday } from '../../demo/tools';
import { areaState, type World } from '../../world';
import { TreasurersLinks } from './treasurers-links';

/** The accounts that receive a club’s money. */
interface ClubAccounts {
  cardAccounts: StripeConnectedAccount[];
  debitAccounts: GoCardlessAccount[];
}

/** An invitation to connect an account to the club. */
interface Invitation {
  kind: 'cards' | 'debits';
  email: string;
}

export const clubAccountsOf = areaState((world) => {
  const clubs = new Map<string, ClubAccounts>();
  const invitations = new TreasurersLinks<Invitation>();
  const ofClub = (club: string): ClubAccounts => {
    const known = clubs.get(club) ?? createDemoAccounts(world, club);
    clubs.set(club, known);
    return known;
  };
  return {
    ofClub,
    invitations,
    /** Connects the account. The first one of a kind becomes the club’s default. */
    connectAccount(name: string): void {
      const { kind, email, session } = invitations.useLink(name);
      const { club, clubRecord: record } = session;
      if (kind === 'cards') {
        const account = createCardAccount(
          world.nextId('cardAccount') + LAST_DEMO_ACCOUNT_ID,
          record.title,
          email,
          club,
          Date.now(),
        );
        ofClub(club).cardAccounts.push(account);
        record.stripeConnectedAccountId ||= account.stripeConnectedAccountId;
      } else {
        const account = createDebitAccount(
          world.nextId('debitAccount') + LAST_DEMO_ACCOUNT_ID,
          email,
          Date.now(),
        );
        ofClub(club).debitAccounts.push(account);
        record.goCardlessAccountId ||= account.goCardlessAccountId;
      }
      record.lastEditedTimestamp = Date.now();
    },
  };
});

/** Whether the club has connected this account itself. Money must not go anywhere else. */
export function isAccountOfClub(world: World, club: string, { handler, accountId }: AutoPayAccount): boolean {
  const { cardAccounts, debitAccounts } = clubAccountsOf(world).ofClub(club);
  return handler === 'STRIPE'
    ? cardAccounts.some((one) => one.stripeConnectedAccountId === accountId && one.deletedTimestamp < 1)
    : debitAccounts.some((one) => one.goCardlessAccountId === accountId && one.deleted < 1);
}

/** New accounts get ids above this number. The accounts of demo clubs have the ids of their clubs. */
const LAST_DEMO_ACCOUNT_ID = 1000;

function createDemoAccounts(world: World, club: string): ClubAccounts {
  const { stripeConnectedAccountId, goCardlessAccountId, title = '' } = world.clubs.get(club) ?? {};
  const email = `treasurer@${club}.example`;
  return {
    cardAccounts: stripeConnectedAccountId
      ? [createCardAccount(stripeConnectedAccountId, title, email, club, daysFromToday(-400))]
      : [],
    debitAccounts: goCardlessAccountId
      ? [createDebitAccount(goCardlessAccountId, email, daysFromToday(-300))]
      : [],
  };
}

function createCardAccount(id: number, name: string, email: string, club: string, created: number) {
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

function createDebitAccount(goCardlessAccountId: number, email: string, created: number): GoCardlessAccount {
  const verification = { verificationStatus: 'SUCCESSFUL', verificationRecorded: created };
  const state = { active: true, deleted: -1, sandbox: false };
  return { goCardlessAccountId, email, created, ...verification, ...state, lastChecked: created };
}
