/*
 * Keeps the accounts that can receive a club’s money, in one list for card payments and one for
 * direct debits. The lists are built from the default ids in the club’s record when they are first
 * asked for, and accounts connected later go into the same lists. Using an invitation adds an
 * account and makes it the default if the club has none of that kind. The check for whether an
 * account belongs to a club reads these lists too.
 */
import type { AutoPayAccount } from '@common/auto-pay';
import type { GoCardlessAccount, StripeConnectedAccount } from '@common/wire/payments/accounts';
import { areaState } from '../../area-state';
import { daysFromToday } from '../../demo/tools';
import type { World } from '../../world';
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
  const accountsByClub = new Map<string, ClubAccounts>();
  const invitations = new TreasurersLinks<Invitation>();

  const ofClub = (club: string): ClubAccounts => {
    // The lists are built once and then stored. Callers share the same object, so an account
    // pushed into it is still there at the next call.
    const accounts = accountsByClub.get(club) ?? createDemoAccounts(world, club);
    accountsByClub.set(club, accounts);
    return accounts;
  };

  return {
    ofClub,
    invitations,
    /**
     * Connects an account to the club, after a treasurer has opened the invitation. The club’s first account for card
     * payments or direct debits becomes its default.
     */
    connectAccount(invitationId: string): void {
      const { kind, email, session } = invitations.useLink(invitationId);
      const { club, clubRecord } = session;
      if (kind === 'cards') {
        // The constant is declared further down, which works because this runs after the module
        // has loaded. If the counter gives 1, the new account gets the id 1001.
        const id = LAST_DEMO_ACCOUNT_ID + world.nextId('cardAccount');
        const account = createCardAccount(id, clubRecord.title, email, club, Date.now());
        // This has to happen before the default is set. The call may build the club’s demo
        // accounts, and from a record that already had the new id it could add the same account
        // twice.
        ofClub(club).cardAccounts.push(account);
        clubRecord.stripeConnectedAccountId ||= account.stripeConnectedAccountId;
      } else {
        const id = LAST_DEMO_ACCOUNT_ID + world.nextId('debitAccount');
        const account = createDebitAccount(id, email, Date.now());
        ofClub(club).debitAccounts.push(account);
        clubRecord.goCardlessAccountId ||= account.goCardlessAccountId;
      }
      clubRecord.lastEditedTimestamp = Date.now();
    },
  };
});

/** Whether an account belongs to this club. Without this check, the club’s money could go to somebody else. */
export function isAccountOfClub(world: World, club: string, { handler, accountId }: AutoPayAccount): boolean {
  const { cardAccounts, debitAccounts } = clubAccountsOf(world).ofClub(club);
  if (handler === 'STRIPE') {
    // An account that was not deleted has -1 here, so a real deletion time fails this test.
    return cardAccounts.some(
      (account) => account.stripeConnectedAccountId === accountId && account.deletedTimestamp < 1,
    );
  }
  // Any handler other than STRIPE is looked up among the direct debit accounts.
  return debitAccounts.some((account) => account.goCardlessAccountId === accountId && account.deleted < 1);
}

/** The accounts of demo clubs have ids up to this number. New accounts get higher ids. */
const LAST_DEMO_ACCOUNT_ID = 1000;

function createDemoAccounts(world: World, club: string): ClubAccounts {
  // A club without a record has no default ids, so it gets two empty lists.
  const { stripeConnectedAccountId, goCardlessAccountId, title = '' } = world.clubs.get(club) ?? {};
  const email = `treasurer@${club}.example`;
  const accounts: ClubAccounts = { cardAccounts: [], debitAccounts: [] };
  if (stripeConnectedAccountId) {
    const createdAt = daysFromToday(-400);
    accounts.cardAccounts.push(createCardAccount(stripeConnectedAccountId, title, email, club, createdAt));
  }
  if (goCardlessAccountId) {
    const createdAt = daysFromToday(-300);
    accounts.debitAccounts.push(createDebitAccount(goCardlessAccountId, email, createdAt));
  }
  return accounts;
}

function createCardAccount(
  id: number,
  name: string,
  email: string,
  club: string,
  createdAt: number,
): StripeConnectedAccount {
  return {
    stripeConnectedAccountId: id,
    stripeDisplayName: name,
    stripeEmail: email,
    createdTimestamp: createdAt,
    deletedTimestamp: -1,
    deauthorisedTimestamp: -1,
    detailsSubmittedTimestamp: createdAt,
    transfersEnabledTimestamp: createdAt,
    clubConnectedAccounts: [{ club, deletedTimestamp: -1 }],
  };
}

function createDebitAccount(id: number, email: string, createdAt: number): GoCardlessAccount {
  return {
    goCardlessAccountId: id,
    email,
    created: createdAt,
    verificationStatus: 'SUCCESSFUL',
    verificationRecorded: createdAt,
    active: true,
    deleted: -1,
    sandbox: false,
    lastChecked: createdAt,
  };
}
