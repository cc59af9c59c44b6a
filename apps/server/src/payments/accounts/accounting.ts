/*
 * Imitates the connection between a club and an outside accounting system, and keeps it in memory
 * by club. While there is no connection, a treasurer who asks for the connected accounts gets the
 * address of a page that ends in a link id, and allowing access on that page stores the
 * connection. From then on, the handlers report its state and add or delete the codes that it
 * holds. Reading is open to administrators and treasurers, but changes need the right to manage
 * payments.
 */
import type { AccountsMethods, PartnerAccountCode, XeroBankAccount } from '@common/wire/payments/accounts';
import { areaState } from '../../area-state';
import { FileResponse, refuseUnless, type Handlers, type Paths, type Session } from '../../handlers';
import { matchesId } from '../../record-access';
import type { World } from '../../world';
import { createExternalFormPage } from '../checkout/outside-page';
import { clubAccountsOf } from './club-accounts';
import { TreasurersLinks } from './treasurers-links';

/** The connection to a club’s accounting system, to which Brivel reports payments. */
interface AccountingConnection {
  connectedAt: number;
  /** The id of the treasurer who connected the accounting system. */
  connectedById: number;
  /**
   * Holds at most one code for a combination of payment type, payment account and transaction fee.
   */
  accountCodes: PartnerAccountCode[];
}

export const accountingConnectionsOf = areaState(() => new Map<string, AccountingConnection>());

/**
 * A link remembers the session that asked for it, so the page can tell which club and treasurer it
 * serves.
 */
const accountingLinksOf = areaState(() => new TreasurersLinks());

const DEMO_BANK_ACCOUNTS: XeroBankAccount[] = [
  { code: '090', name: 'Club account', description: 'Where members pay' },
  { code: '091', name: 'Card payments', description: 'Before they are paid out' },
  { code: '404', name: 'Bank fees', description: 'What payments cost' },
  { code: '970', name: 'Owner funds', description: '' },
];

/**
 * Returns undefined instead of refusing if the club has no connection, so callers must check the
 * result before they change any codes.
 */
function openConnectionToChange({
  canManagePayments,
  world,
  club,
}: Session): AccountingConnection | undefined {
  refuseUnless(canManagePayments, 'Only treasurers can do this');
  return accountingConnectionsOf(world).get(club);
}

/**
 * Finds the club’s connection to its accounting system. Administrators can always see it, even if the club has excluded
 * them from its payments.
 */
function openConnectionToRead(session: Session): AccountingConnection | undefined {
  const { isAdministrator, canManagePayments, world, club } = session;
  refuseUnless(isAdministrator || canManagePayments, 'Only treasurers can do this');
  return accountingConnectionsOf(world).get(club);
}

/** Handlers for the accounting system, which the local server only imitates. */
export const accountingHandlers: Handlers<AccountsMethods> = {
  getXeroStatus: (_, session) => {
    const connection = openConnectionToRead(session);
    const connectedBy = connection && session.world.accounts.get(connection.connectedById);
    // The answer is also empty if the treasurer who connected the system has no account in this
    // world, because there would be no name to show.
    if (!connection || !connectedBy) return {};

    return {
      xeroStatus: { linkDate: connection.connectedAt, unlinkedDate: -1 },
      xeroUser: { firstName: connectedBy.firstName, lastName: connectedBy.lastName },
      partnerAccountCodes: connection.accountCodes,
    };
  },

  xeroSyncToken: (_, session) => {
    const connection = openConnectionToRead(session);
    return connection ? { tokenStatus: 'VALID' } : {};
  },

  getXeroConnectedAccounts: ({ getBankAccounts }, session) => {
    const connection = openConnectionToRead(session);
    if (connection) {
      const bankAccounts = getBankAccounts ? DEMO_BANK_ACCOUNTS : [];
      const account = { linked: connection.connectedAt, unlinked: -1, grossOnly: false, bankAccounts };
      return { xeroConnectedAccounts: [account] };
    }
    // Administrators whom the club has excluded from its payments pass the check for reading, but
    // get an empty list here instead of a link with which they could connect the accounting.
    if (!session.canManagePayments) return { xeroConnectedAccounts: [] };

    const linkId = accountingLinksOf(session.world).createLink(session, {});
    return { xeroAuthUrl: `/outside/books/${linkId}` };
  },

  upsertPartnerAccountCode: (request, session) => {
    const connection = openConnectionToChange(session);
    refuseUnless(connection, 'The club hasn’t connected its accounting yet');
    const { paymentType, accountCode, partnerType, transactionFee } = request;
    const { cardAccounts, debitAccounts } = clubAccountsOf(session.world).ofClub(session.club);
    const accountIds = [
      ...cardAccounts.map(({ stripeConnectedAccountId }) => stripeConnectedAccountId),
      ...debitAccounts.map(({ goCardlessAccountId }) => goCardlessAccountId),
    ];
    // Takes the id from the club’s own accounts. If the requested id matches none of them, this is
    // undefined and the code is stored without a payment account.
    const paymentAccountId = accountIds.find((id) => matchesId(request.paymentAccountId, id));
    // The account code and the partner type are not compared. A second code for the same payments
    // is therefore refused even if it names 404 instead of 091, and the old one has to be deleted
    // first.
    const isForSamePayments = (other: PartnerAccountCode) =>
      other.paymentType === paymentType &&
      other.paymentAccountId === paymentAccountId &&
      other.transactionFee === transactionFee;
    const hasCode = connection.accountCodes.some(isForSamePayments);
    refuseUnless(!hasCode, `PartnerAccountCode already exists for ${paymentType}`);

    const partnerAccountCode = {
      partnerAccountCodeId: session.world.nextId('accountCode'),
      paymentType,
      accountCode,
      partnerType,
      transactionFee,
      paymentAccountId,
    };
    connection.accountCodes.push(partnerAccountCode);
    return { partnerAccountCode };
  },

  deletePartnerAccountCode: ({ partnerAccountCodeId }, session) => {
    const connection = openConnectionToChange(session);
    const isRequested = (code: PartnerAccountCode) =>
      matchesId(partnerAccountCodeId, code.partnerAccountCodeId);
    const hasCode = connection?.accountCodes.some(isRequested);
    refuseUnless(connection && hasCode, 'We can’t find this code');
    connection.accountCodes = connection.accountCodes.filter((code) => !isRequested(code));
    return { partnerAccountCodes: connection.accountCodes };
  },
};

/** The accounting system’s page, which the local server imitates. On it, a treasurer allows Brivel to add payments. */
export const accountingPaths = (world: World): Paths => {
  const createPage = (text: string, buttons?: Record<string, string>) =>
    new FileResponse('text/html', createExternalFormPage('Your books', text, buttons));

  return {
    'GET /outside/books/': ({ subpath: linkId }) => {
      // Finds the link without connecting anything, because the treasurer has yet to answer the
      // question.
      const { title } = accountingLinksOf(world).findLink(linkId).session.clubRecord;
      const question = `Can Brivel add your members’ payments to the accounts of ${title}?`;
      return createPage(question, { yes: 'Allow' });
    },
    'POST /outside/books/': ({ subpath: linkId }) => {
      // The club and the treasurer come from the session stored with the link, not from the
      // request that the button sends.
      const { club, userId } = accountingLinksOf(world).useLink(linkId).session;
      const connection = { connectedAt: Date.now(), connectedById: userId, accountCodes: [] };
      // Replaces an earlier connection of the club, together with its codes.
      accountingConnectionsOf(world).set(club, connection);
      return createPage('Thank you. You can go back to the app.');
    },
  };
};
