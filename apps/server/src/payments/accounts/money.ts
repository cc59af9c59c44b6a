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
import { externalFormPage } from '../checkout/outside-page';
import { ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { withdrawIfDeclined } from '../invoices/not-joining';
import { shopOf } from '../products/shop';
import { openCardAccount, openDebitAccount, openPayer } from '../record-access';
import { clubAccountsOf } from './club-accounts';
import { mandatesOf } from './mandates';
import { clearMonthlyPaymentMethod, monthlyPaymentSetting } from './monthly-payment';

const connectAccountLetter: LetterTemplate<{ club: string; link: string }> = {
  en: ({ club, link }) => ({
    subject: `Card payments for ${club}`,
    text: `Connect your account: ${link}`,
  }),
  es: ({ club, link }) => ({
    subject: `Pagos con tarjeta para ${club}`,
    text: `Conecta tu cuenta: ${link}`,
  }),
};

const PAYMENT_HANDLERS = { stripeConnectedAccountId: 'STRIPE', goCardlessAccountId: 'GOCARDLESS' } as const;
const ACCOUNT_ID_FIELDS = ['stripeConnectedAccountId', 'goCardlessAccountId'] as const;

const openClubAccounts = (session: Session) => {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
  return clubAccountsOf(session.world).ofClub(session.club);
};

/** Handlers for the accounts of clubs, and for the mandates of their members. */
export const paymentAccountHandlers: Handlers<AccountsMethods> = {
  getClubConnectedAccounts: (_, session) => ({
    stripeConnectedAccounts: openClubAccounts(session).cardAccounts,
  }),

  deleteStripeConnectedAccount: (wish, session) => {
    const account = openCardAccount(session, wish.stripeConnectedAccountId, 'keep');
    const { stripeConnectedAccountId: id } = account;
    const live = openClubAccounts(session).cardAccounts.filter(
      ({ deletedTimestamp }) => deletedTimestamp === -1,
    );
    const next = findReplacementAccount(
      id,
      live.map((one) => one.stripeConnectedAccountId),
      wish.replacementStripeConnectedAccountId,
    );
    account.deletedTimestamp = Date.now();
    replaceAccount(session, 'stripeConnectedAccountId', id, next);
    return {};
  },

  sendConnectEmail: ({ stripeEmail }, session) => {
    openClubAccounts(session);
    const { world, clubRecord } = session;
    refuseUnless(isMailAddress(stripeEmail), 'Please enter an email address');
    const name = clubAccountsOf(world).invitations.createLink(session, { kind: 'cards', email: stripeEmail });
    const url = `/outside/accounts/${name}`;
    const about = { club: safeName(clubRecord.title), link: world.origin + url };
    const isSent = sendLetterToAddress(
      session,
      stripeEmail,
      websiteLanguage(clubRecord),
      connectAccountLetter,
      about,
    );
    refuseUnless(
      isSent,
      'We’ve already sent several emails to this address today. Please try again tomorrow.',
    );
    return { url };
  },

  goCardlessAccounts: (_, session) => ({ goCardlessAccounts: openClubAccounts(session).debitAccounts }),
  verificationStatus: ({ goCardlessAccountId: named }, session) => {
    const account = openDebitAccount(session, named, 'keep');
    account.lastChecked = Date.now();
    const { goCardlessAccountId, verificationStatus, verificationRecorded } = account;
    return { goCardlessAccountId, verificationStatus, verificationRecorded };
  },
  deleteGoCardlessAccount: ({ goCardlessAccountId: named, replacementId }, session) => {
    const goCardlessAccount = openDebitAccount(session, named, 'keep');
    const { goCardlessAccountId: id } = goCardlessAccount;
    const live = openClubAccounts(session).debitAccounts.filter(({ deleted }) => deleted < 1);
    const next = findReplacementAccount(
      id,
      live.map((one) => one.goCardlessAccountId),
      replacementId,
    );
    Object.assign(goCardlessAccount, { deleted: Date.now(), active: false });
    replaceAccount(session, 'goCardlessAccountId', id, next);
    return { goCardlessAccount };
  },
  defaultGoCardlessAccount: ({ goCardlessAccountId: named }, session) => {
    const { goCardlessAccountId } = openDebitAccount(session, named, 'keep');
    const { clubRecord } = session;
    Object.assign(clubRecord, { goCardlessAccountId, lastEditedTimestamp: Date.now() });
    return { dravoVoucher: visibleClubRecord(session, session.clubRecord) };
  },
  oauthUrl: (_, session) => {
    openClubAccounts(session);
    const { world, user } = session;
    const name = clubAccountsOf(world).invitations.createLink(session, { kind: 'debits', email: user.email });
    return { oauthUrl: `/outside/accounts/${name}` };
  },

  usersMandates: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, userId, pass } = session;
    const { userAccountId, detailsTypedByClub } = openPayer(session, targetUserAccountId, 'cards');
    const isKnown = !pass && (userAccountId === userId || !detailsTypedByClub);
    return { goCardlessMandates: isKnown ? mandatesOf(world).ofUser(userAccountId) : [] };
  }),
  mandateUrl: allow('waiting', ({ title, goCardlessAccountId }, session) => {
    const { world, userId } = session;
    openDebitAccount(session, goCardlessAccountId, 'see');
    return { mandateUrl: `/outside/mandates/${mandatesOf(world).createMandate(userId, title.trim())}` };
  }),
  deleteGoCardlessMandate: allow('waiting', ({ goCardlessMandateId }, { world, userId, pass }) => {
    refuseUnless(!pass, 'Please sign in to change this');
    const goCardlessMandate = mandatesOf(world).cancelMandate(userId, goCardlessMandateId);
    // Payments that were to be taken with this mandate are due again, in all clubs of the person.
    for (const [club, ledger] of loadedLedgers(world)) {
      const due = ledger.cancelDirectDebits(goCardlessMandate.goCardlessMandateId);
      for (const invoice of due) {
        withdrawIfDeclined(invoice, new Session(world, userId, club));
      }
    }
    const isLast = !mandatesOf(world)
      .ofUser(userId)
      .some(({ status }) => status === 'ACTIVE');
    if (isLast) {
      clearMonthlyPaymentMethod(world, userId, 'GOCARDLESS');
    }
    return { goCardlessMandate };
  }),
};

const providerPageTexts = {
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
export const paymentAccountPaths = (world: World): Paths => {
  const page = (...page: Parameters<typeof externalFormPage>) =>
    new FileResponse('text/html', externalFormPage(...page));
  const done = (language: keyof typeof providerPageTexts) =>
    page(providerPageTexts[language].thanks, providerPageTexts[language].back, {}, language);
  return {
    'GET /outside/accounts/': ({ subpath, language }) => {
      const { session, email } = clubAccountsOf(world).invitations.findLink(subpath);
      const { connect, connectText, yes } = providerPageTexts[language];
      return page(connect, connectText(session.clubRecord.title, email), { yes }, language);
    },
    'POST /outside/accounts/': ({ subpath, language }) => {
      const { session } = clubAccountsOf(world).invitations.findLink(subpath);
      const { clubRecord } = session;
      const missing = ACCOUNT_ID_FIELDS.filter((kind) => !clubRecord[kind]);
      clubAccountsOf(world).connectAccount(subpath);
      // If the club had no account of this kind, products had none, either. They use the new account now.
      for (const kind of missing) {
        replaceAccount(session, kind, 0, clubRecord[kind] ?? 0);
      }
      return done(language);
    },
    'GET /outside/mandates/': ({ subpath, language }) => {
      const { title } = mandatesOf(world).findByForm(subpath);
      const { debit, debitText, agree } = providerPageTexts[language];
      return page(debit, debitText(title), { yes: agree }, language);
    },
    'POST /outside/mandates/': ({ subpath, language }) => {
      mandatesOf(world).activateMandate(subpath);
      return done(language);
    },
  };
};

/** Finds the account that replaces a deleted one. Only the last account can be deleted without a replacement. */
function findReplacementAccount(id: number, live: readonly number[], named: UntrustedId): number {
  const others = live.filter((one) => one !== id);
  const next = others.find((one) => matchesId(named, one)) ?? 0;
  refuseUnless(
    others.length ? next : isMissingId(named),
    'Please choose another account to replace this one',
  );
  return next;
}

function replaceAccount(
  session: Session,
  field: (typeof ACCOUNT_ID_FIELDS)[number],
  id: number,
  next: number,
): void {
  const { world, club, clubRecord } = session;
  const ledger = ledgerOf(world)(club);
  const goesThere = (one: ReceivingAccounts) => one[field] === id;
  const moved = <Sold extends ReceivingAccounts>(one: Sold): Sold =>
    goesThere(one) ? { ...one, [field]: next } : one;
  const isToCome = (one: StoredInvoice) =>
    one.paidTimestamp === -1 && (goesThere(one) || one.invoiceProducts.some(goesThere));
  // Payments to the old account must not go through any more.
  ledger.cancelPayments(isToCome);
  for (const invoice of ledger.findInvoicesEvenIfCancelled(isToCome)) {
    const fields = {
      ...(goesThere(invoice) && { [field]: next }),
      invoiceProducts: invoice.invoiceProducts.map(moved),
      stripeInvoiceItems: invoice.stripeInvoiceItems.map((item) => ({
        ...item,
        stripeInvoiceProduct: moved(item.stripeInvoiceProduct),
      })),
    };
    ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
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
  const mark = monthlyPaymentSetting(world, clubRecord);
  const monthly = autoPayAccount(mark?.value);
  if (mark && monthly?.handler === PAYMENT_HANDLERS[field] && monthly.accountId === id) {
    const value = next ? `${PAYMENT_HANDLERS[field]}:${next}` : '';
    marksOf(world).attributes.set(mark.attributeId, { ...mark, value, edited: Date.now() });
  }
}
