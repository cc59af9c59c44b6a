import type { AccountsMethods, PartnerAccountCode, XeroBankAccount } from '@common/wire/payments/accounts';
import { FileResponse, refuseUnless, type Handlers, type Paths, type Session } from '../../handlers';
import { matchesId } from '../../record-access';
import { areaState, type World } from '../../world';
import { externalFormPage } from '../checkout/outside-page';
import { clubAccountsOf } from './club-accounts';
import { TreasurersLinks } from './treasurers-links';

interface AccountingConnection {
  connectedAt: number;
  connectedById: number;
  accountCodes: PartnerAccountCode[];
}

/** The accounting systems that clubs have connected, by club. */
export const accountingConnectionsOf = areaState(() => new Map<string, AccountingConnection>());

const accountingLinksOf = areaState(() => new TreasurersLinks());

const DEMO_BANK_ACCOUNTS: XeroBankAccount[] = [
  { code: '090', name: 'Club account', description: 'Where members pay' },
  { code: '091', name: 'Card payments', description: 'Before they are paid out' },
  { code: '404', name: 'Bank fees', description: 'What payments cost' },
  { code: '970', name: 'Owner funds', description: '' },
];

const openConnectionToChange = ({ canManagePayments, world, club }: Session) => {
  refuseUnless(canManagePayments, 'Only treasurers can do this');
  return accountingConnectionsOf(world).get(club);
};

/** Refuses people who may not see the connected accounting system. All administrators and treasurers may. */
const openConnectionToRead = ({ isAdministrator, canManagePayments, world, club }: Session) => {
  refuseUnless(isAdministrator || canManagePayments, 'Only treasurers can do this');
  return accountingConnectionsOf(world).get(club);
};

/** Stands in for the external accounting system. */
export const accountingHandlers: Handlers<AccountsMethods> = {
  getXeroStatus: (_, session) => {
    const books = openConnectionToRead(session);
    const user = books && session.world.accounts.get(books.connectedById);
    return books && user
      ? {
          xeroStatus: { linkDate: books.connectedAt, unlinkedDate: -1 },
          xeroUser: { firstName: user.firstName, lastName: user.lastName },
          partnerAccountCodes: books.accountCodes,
        }
      : {};
  },
  xeroSyncToken: (_, session) => (openConnectionToRead(session) ? { tokenStatus: 'VALID' } : {}),
  getXeroConnectedAccounts: ({ getBankAccounts }, session) => {
    const books = openConnectionToRead(session);
    if (!books && !session.canManagePayments) return { xeroConnectedAccounts: [] };
    if (!books) {
      const name = accountingLinksOf(session.world).createLink(session, {});
      return { xeroAuthUrl: `/outside/books/${name}` };
    }
    const account = { linked: books.connectedAt, unlinked: -1, grossOnly: false };
    return {
      xeroConnectedAccounts: [{ ...account, bankAccounts: getBankAccounts ? DEMO_BANK_ACCOUNTS : [] }],
    };
  },
  upsertPartnerAccountCode: (asked, session) => {
    const books = openConnectionToChange(session);
    refuseUnless(books, 'The club hasn’t connected its accounting yet');
    const { paymentType, accountCode, partnerType, transactionFee } = asked;
    const { cardAccounts, debitAccounts } = clubAccountsOf(session.world).ofClub(session.club);
    const accounts = [
      ...cardAccounts.map((one) => one.stripeConnectedAccountId),
      ...debitAccounts.map((one) => one.goCardlessAccountId),
    ];
    const paymentAccountId = accounts.find((id) => matchesId(asked.paymentAccountId, id));
    const wish = { paymentType, accountCode, partnerType, transactionFee, paymentAccountId };
    const isSame = (one: PartnerAccountCode) =>
      one.paymentType === wish.paymentType &&
      one.paymentAccountId === wish.paymentAccountId &&
      one.transactionFee === wish.transactionFee;
    refuseUnless(
      !books.accountCodes.some(isSame),
      `PartnerAccountCode already exists for ${wish.paymentType}`,
    );
    const partnerAccountCode = { ...wish, partnerAccountCodeId: session.world.nextId('accountCode') };
    books.accountCodes.push(partnerAccountCode);
    return { partnerAccountCode };
  },
  deletePartnerAccountCode: ({ partnerAccountCodeId: id }, session) => {
    const books = openConnectionToChange(session);
    const known = books?.accountCodes.some((one) => matchesId(id, one.partnerAccountCodeId));
    refuseUnless(books && known, 'We can’t find this code');
    books.accountCodes = books.accountCodes.filter((one) => !matchesId(id, one.partnerAccountCodeId));
    return { partnerAccountCodes: books.accountCodes };
  },
};

/** The page of the accounting system on which a club allows Brivel to enter payments. */
export const accountingPaths = (world: World): Paths => {
  const page = (text: string, answers?: Record<string, string>) =>
    new FileResponse('text/html', externalFormPage('Your books', text, answers));
  return {
    'GET /outside/books/': ({ subpath }) => {
      const { title } = accountingLinksOf(world).findLink(subpath).session.clubRecord;
      return page(`Can Brivel add your members’ payments to the accounts of ${title}?`, { yes: 'Allow' });
    },
    'POST /outside/books/': ({ subpath }) => {
      const { club, userId: byId } = accountingLinksOf(world).useLink(subpath).session;
      accountingConnectionsOf(world).set(club, {
        connectedAt: Date.now(),
        connectedById: byId,
        accountCodes: [],
      });
      return page('Thank you. You can go back to the app.');
    },
  };
};
