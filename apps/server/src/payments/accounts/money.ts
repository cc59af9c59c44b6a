import { autoPayAccount } from '@common/auto-pay';
import type { ReceivingAccounts } from '@common/invoices';
import { isMailAddress } from '@common/mail-address';
import { websiteLanguage } from '@common/site-pages';
import type { AccountsMethods } from '@common/wire/payments/accounts';
import {
  allow,
  FileResponse,
  type Handlers,
  type Paths,
  refuseUnless,
  Session,
  type UntrustedId,
} from '../../handlers';
import { type LetterTemplate, safeName, sendLetterToAddress } from '../../letters';
import { isMissingId, matchesId } from '../../record-access';
import { visibleClubRecord } from '../../session/clubs';
import { marksOf } from '../../sign-up/marks';
import type { World } from '../../world';
import { outsidePage } from '../checkout/outside-page';
import { type KeptInvoice, knownLedgers, ledgerOf } from '../invoices/ledger';
import { endOwedAgain } from '../invoices/not-joining';
import { shopOf } from '../products/shop';
import { cardAccount, debitAccount, payer } from '../record-access';
import { clubAccountsOf } from './club-accounts';
import { mandatesOf } from './mandates';
import { endPaymentMethod, monthlyMark } from './monthly-payment';

const accountLetter: LetterTemplate<{ club: string; link: string }> = {
  en: ({ club, link }) => ({
    subject: `Card payments for ${club}`,
    text: `Connect your account: ${link}`,
  }),
  es: ({ club, link }) => ({
    subject: `Pagos con tarjeta para ${club}`,
    text: `Conecta tu cuenta: ${link}`,
  }),
};

const handlers = { stripeConnectedAccountId: 'STRIPE', goCardlessAccountId: 'GOCARDLESS' } as const;
const kinds = ['stripeConnectedAccountId', 'goCardlessAccountId'] as const;

const accounts = (session: Session) => {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
  return clubAccountsOf(session.world).of(session.club);
};

/** Handlers for the accounts of clubs, and for the mandates of their members. */
export const moneyHandlers: Handlers<AccountsMethods> = {
  getClubConnectedAccounts: (_, session) => ({ stripeConnectedAccounts: accounts(session).cards }),

  deleteStripeConnectedAccount: (wish, session) => {
    const account = cardAccount(session, wish.stripeConnectedAccountId, 'keep');
    const { stripeConnectedAccountId: id } = account;
    const live = accounts(session).cards.filter(({ deletedTimestamp }) => deletedTimestamp === -1);
    const next = replacementFor(
      id,
      live.map((one) => one.stripeConnectedAccountId),
      wish.replacementStripeConnectedAccountId,
    );
    account.deletedTimestamp = Date.now();
    replace(session, 'stripeConnectedAccountId', id, next);
    return {};
  },

  sendConnectEmail: ({ stripeEmail }, session) => {
    accounts(session);
    const { world, clubRecord } = session;
    refuseUnless(isMailAddress(stripeEmail), 'Please enter an email address');
    const name = clubAccountsOf(world).invitations.make(session, { kind: 'cards', email: stripeEmail });
    const url = `/outside/accounts/${name}`;
    const about = { club: safeName(clubRecord.title), link: world.origin + url };
    const isSent = sendLetterToAddress(
      session,
      stripeEmail,
      websiteLanguage(clubRecord),
      accountLetter,
      about,
    );
    refuseUnless(
      isSent,
      'We’ve already sent several emails to this address today. Please try again tomorrow.',
    );
    return { url };
  },

  goCardlessAccounts: (_, session) => ({ goCardlessAccounts: accounts(session).debits }),
  verificationStatus: ({ goCardlessAccountId: named }, session) => {
    const account = debitAccount(session, named, 'keep');
    account.lastChecked = Date.now();
    const { goCardlessAccountId, verificationStatus, verificationRecorded } = account;
    return { goCardlessAccountId, verificationStatus, verificationRecorded };
  },
  deleteGoCardlessAccount: ({ goCardlessAccountId: named, replacementId }, session) => {
    const goCardlessAccount = debitAccount(session, named, 'keep');
    const { goCardlessAccountId: id } = goCardlessAccount;
    const live = accounts(session).debits.filter(({ deleted }) => deleted < 1);
    const next = replacementFor(
      id,
      live.map((one) => one.goCardlessAccountId),
      replacementId,
    );
    Object.assign(goCardlessAccount, { deleted: Date.now(), active: false });
    replace(session, 'goCardlessAccountId', id, next);
    return { goCardlessAccount };
  },
  defaultGoCardlessAccount: ({ goCardlessAccountId: named }, session) => {
    const { goCardlessAccountId } = debitAccount(session, named, 'keep');
    const { clubRecord } = session;
    Object.assign(clubRecord, { goCardlessAccountId, lastEditedTimestamp: Date.now() });
    return { dravoVoucher: visibleClubRecord(session, session.clubRecord) };
  },
  oauthUrl: (_, session) => {
    accounts(session);
    const { world, user } = session;
    const name = clubAccountsOf(world).invitations.make(session, { kind: 'debits', email: user.email });
    return { oauthUrl: `/outside/accounts/${name}` };
  },

  usersMandates: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, userId, pass } = session;
    const { userAccountId, detailsTypedByClub } = payer(session, targetUserAccountId, 'cards');
    const isKnown = !pass && (userAccountId === userId || !detailsTypedByClub);
    return { goCardlessMandates: isKnown ? mandatesOf(world).of(userAccountId) : [] };
  }),
  mandateUrl: allow('waiting', ({ title, goCardlessAccountId }, session) => {
    const { world, userId } = session;
    debitAccount(session, goCardlessAccountId, 'see');
    return { mandateUrl: `/outside/mandates/${mandatesOf(world).begin(userId, title.trim())}` };
  }),
  deleteGoCardlessMandate: allow('waiting', ({ goCardlessMandateId }, { world, userId, pass }) => {
    refuseUnless(!pass, 'Please sign in to change this');
    const goCardlessMandate = mandatesOf(world).cancel(userId, goCardlessMandateId);
    // Payments that were to be taken with this mandate are due again, in all clubs of the person.
    for (const [club, ledger] of knownLedgers(world)) {
      const due = ledger.endDebits(goCardlessMandate.goCardlessMandateId);
      for (const invoice of due) {
        endOwedAgain(invoice, new Session(world, userId, club));
      }
    }
    const isLast = !mandatesOf(world)
      .of(userId)
      .some(({ status }) => status === 'ACTIVE');
    if (isLast) {
      endPaymentMethod(world, userId, 'GOCARDLESS');
    }
    return { goCardlessMandate };
  }),
};

const words = {
  en: {
    connect: 'Connect your account',
    connectText: (club: string, email: string) => `Payments to ${club} will go to the account of ${email}.`,
    yes: 'Connect',
    debit: 'Direct debit',
    debitText: (account: string) => `Your club can collect what you owe from your bank account “${account}”.`,
    agree: 'Agree',
    thanks: 'Thank you',
    back: 'You can go back to the app.',
  },
  es: {
    connect: 'Conecta tu cuenta',
    connectText: (club: string, email: string) => `Los pagos a ${club} llegarán a la cuenta de ${email}.`,
    yes: 'Conectar',
    debit: 'Domiciliación',
    debitText: (account: string) => `Tu club podrá cobrar lo que debas de tu cuenta bancaria «${account}».`,
    agree: 'Aceptar',
    thanks: 'Gracias',
    back: 'Ya puedes volver a la app.',
  },
};

/** The pages of the payment providers, on which clubs and members agree. */
export const moneyPaths = (world: World): Paths => {
  const page = (...page: Parameters<typeof outsidePage>) =>
    new FileResponse('text/html', outsidePage(...page));
  const done = (language: keyof typeof words) =>
    page(words[language].thanks, words[language].back, {}, language);
  return {
    'GET /outside/accounts/': ({ subpath, language }) => {
      const { session, email } = clubAccountsOf(world).invitations.find(subpath);
      const { connect, connectText, yes } = words[language];
      return page(connect, connectText(session.clubRecord.title, email), { yes }, language);
    },
    'POST /outside/accounts/': ({ subpath, language }) => {
      const { session } = clubAccountsOf(world).invitations.find(subpath);
      const { clubRecord } = session;
      const missing = kinds.filter((kind) => !clubRecord[kind]);
      clubAccountsOf(world).accept(subpath);
      // If the club had no account of this kind, products had none, either. They use the new account now.
      for (const kind of missing) {
        replace(session, kind, 0, clubRecord[kind] ?? 0);
      }
      return done(language);
    },
    'GET /outside/mandates/': ({ subpath, language }) => {
      const { title } = mandatesOf(world).asked(subpath);
      const { debit, debitText, agree } = words[language];
      return page(debit, debitText(title), { yes: agree }, language);
    },
    'POST /outside/mandates/': ({ subpath, language }) => {
      mandatesOf(world).complete(subpath);
      return done(language);
    },
  };
};

/** Finds the account that replaces a deleted one. Only the last account can be deleted without a replacement. */
function replacementFor(id: number, live: readonly number[], named: UntrustedId): number {
  const others = live.filter((one) => one !== id);
  const next = others.find((one) => matchesId(named, one)) ?? 0;
  refuseUnless(
    others.length ? next : isMissingId(named),
    'Please choose another account to replace this one',
  );
  return next;
}

function replace(session: Session, field: (typeof kinds)[number], id: number, next: number): void {
  const { world, club, clubRecord } = session;
  const ledger = ledgerOf(world)(club);
  const goesThere = (one: ReceivingAccounts) => one[field] === id;
  const moved = <Sold extends ReceivingAccounts>(one: Sold): Sold =>
    goesThere(one) ? { ...one, [field]: next } : one;
  const isToCome = (one: KeptInvoice) =>
    one.paidTimestamp === -1 && (goesThere(one) || one.invoiceProducts.some(goesThere));
  // Payments to the old account must not go through any more.
  ledger.endPayments(isToCome);
  for (const invoice of ledger.kept(isToCome)) {
    const fields = {
      ...(goesThere(invoice) && { [field]: next }),
      invoiceProducts: invoice.invoiceProducts.map(moved),
      stripeInvoiceItems: invoice.stripeInvoiceItems.map((item) => ({
        ...item,
        stripeInvoiceProduct: moved(item.stripeInvoiceProduct),
      })),
    };
    ledger.change(invoice.stripeInvoiceId, fields, session);
  }
  // The club’s products use the new account, too.
  const { products } = shopOf(world)(club);
  for (const product of products.values()) {
    products.set(product.stripeProductId, moved(product));
  }
  if (clubRecord[field] === id) {
    clubRecord[field] = next;
  }
  clubRecord.lastEditedTimestamp = Date.now();
  // Monthly payments also go to the new account. If there is none, they end.
  const mark = monthlyMark(world, clubRecord);
  const monthly = autoPayAccount(mark?.value);
  if (mark && monthly?.handler === handlers[field] && monthly.accountId === id) {
    const value = next ? `${handlers[field]}:${next}` : '';
    marksOf(world).attributes.set(mark.attributeId, { ...mark, value, edited: Date.now() });
  }
}
