import type { AccountsMethods, PartnerAccountCode, XeroBankAccount } from '@common/wire/payments/accounts';
import { FileResponse, refuseUnless, type Handlers, type Paths, type Session } from '../../handlers';
import { matchesId } from '../../record-access';
import { areaState, type World } from '../../world';
import { outsidePage } from '../checkout/outside-page';
import { clubAccountsOf } from './club-accounts';
import { TreasurersLinks } from './treasurers-links';

interface Books {
  linked: number;
  byId: number;
  codes: PartnerAccountCode[];
}

/** The accounting systems that clubs have connected, by club. */
export const booksOf = areaState(() => new Map<string, Books>());

const linksOf = areaState(() => new TreasurersLinks());

const bankAccounts: XeroBankAccount[] = [
  { code: '090', name: 'Club account', description: 'Where members pay' },
  { code: '091', name: 'Card payments', description: 'Before they are paid out' },
  { code: '404', name: 'Bank fees', description: 'What payments cost' },
  { code: '970', name: 'Owner funds', description: '' },
];

const treasurers = ({ canManagePayments, world, club }: Session) => {
  refuseUnless(canManagePayments, 'Only treasurers can do this');
  return booksOf(world).get(club);
};

/** Refuses people who may not see the connected accounting system. All administrators and treasurers may. */
const readers = ({ isAdministrator, canManagePayments, world, club }: Session) => {
  refuseUnless(isAdministrator || canManagePayments, 'Only treasurers can do this');
  return booksOf(world).get(club);
};

/** Stands in for the external accounting system. */
export const accountingHandlers: Handlers<AccountsMethods> = {
  getXeroStatus: (_, session) => {
    const books = readers(session);
    const user = books && session.world.accounts.get(books.byId);
    return books && user
      ? {
          xeroStatus: { linkDate: books.linked, unlinkedDate: -1 },
          xeroUser: { firstName: user.firstName, lastName: user.lastName },
          partnerAccountCodes: books.codes,
        }
      : {};
  },
  xeroSyncToken: (_, session) => (readers(session) ? { tokenStatus: 'VALID' } : {}),
  getXeroConnectedAccounts: ({ getBankAccounts }, session) => {
    const books = readers(session);
    if (!books && !session.canManagePayments) return { xeroConnectedAccounts: [] };
    if (!books) {
      const name = linksOf(session.world).make(session, {});
      return { xeroAuthUrl: `/outside/books/${name}` };
    }
    const account = { linked: books.linked, unlinked: -1, grossOnly: false };
    return { xeroConnectedAccounts: [{ ...account, bankAccounts: getBankAccounts ? bankAccounts : [] }] };
  },
  upsertPartnerAccountCode: (asked, session) => {
    const books = treasurers(session);
    refuseUnless(books, 'The club hasn’t connected its accounting yet');
    const { paymentType, accountCode, partnerType, transactionFee } = asked;
    const { cards, debits } = clubAccountsOf(session.world).of(session.club);
    const accounts = [
      ...cards.map((one) => one.stripeConnectedAccountId),
      ...debits.map((one) => one.goCardlessAccountId),
    ];
    const paymentAccountId = accounts.find((id) => matchesId(asked.paymentAccountId, id));
    const wish = { paymentType, accountCode, partnerType, transactionFee, paymentAccountId };
    const isSame = (one: PartnerAccountCode) =>
      one.paymentType === wish.paymentType &&
      one.paymentAccountId === wish.paymentAccountId &&
      one.transactionFee === wish.transactionFee;
    refuseUnless(!books.codes.some(isSame), `PartnerAccountCode already exists for ${wish.paymentType}`);
    const partnerAccountCode = { ...wish, partnerAccountCodeId: session.world.nextId('accountCode') };
    books.codes.push(partnerAccountCode);
    return { partnerAccountCode };
  },
  deletePartnerAccountCode: ({ partnerAccountCodeId: id }, session) => {
    const books = treasurers(session);
    const known = books?.codes.some((one) => matchesId(id, one.partnerAccountCodeId));
    refuseUnless(books && known, 'We can’t find this code');
    books.codes = books.codes.filter((one) => !matchesId(id, one.partnerAccountCodeId));
    return { partnerAccountCodes: books.codes };
  },
};

/** The page of the accounting system on which a club allows Brivel to enter payments. */
export const accountingPaths = (world: World): Paths => {
  const page = (text: string, answers?: Record<string, string>) =>
    new FileResponse('text/html', outsidePage('Your books', text, answers));
  return {
    'GET /outside/books/': ({ subpath }) => {
      const { title } = linksOf(world).find(subpath).session.clubRecord;
      return page(`Can Brivel add your members’ payments to the accounts of ${title}?`, { yes: 'Allow' });
    },
    'POST /outside/books/': ({ subpath }) => {
      const { club, userId: byId } = linksOf(world).take(subpath).session;
      booksOf(world).set(club, { linked: Date.now(), byId, codes: [] });
      return page('Thank you. You can go back to the app.');
    },
  };
};
