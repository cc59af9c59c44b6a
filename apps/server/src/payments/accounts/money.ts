/*
 * Manages where a club’s money goes: treasurers connect, list and remove receiving accounts, and
 * members set up or cancel direct debit mandates. Connecting takes two steps, as a handler creates
 * a link and the page behind it acts once its form is posted. When an account is removed or a
 * first one arrives, `replaceAccount` carries the change through unpaid invoices, products, the
 * club record and the monthly payment setting, with 0 standing for no account. The delete handlers
 * check the chosen replacement before they change anything.
 */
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
import { actionsAndAttributesOf } from '../../sign-up/marks';
import type { World } from '../../world';
import { createExternalFormPage } from '../checkout/outside-page';
import { ledgerOf, loadedLedgers, type StoredInvoice } from '../invoices/ledger';
import { withdrawIfBuyerWasDeclined } from '../invoices/not-joining';
import { shopOf } from '../products/shop';
import { openCardAccount, openDebitAccount, openPayer } from '../record-access';
import { announceAccountChange } from './account-letters';
import { clubAccountsOf } from './club-accounts';
import { mandatesOf } from './mandates';
import { clearMonthlyPaymentMethod, monthlyPaymentSetting } from './monthly-payment';

/**
 * The caller passes the club’s title through `safeName` and puts the world’s origin in front of
 * the link, because a mail has no page that a bare path could refer to.
 */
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

/** The name of the payment provider for each kind of account. */
const PAYMENT_HANDLERS = { stripeConnectedAccountId: 'STRIPE', goCardlessAccountId: 'GOCARDLESS' } as const;
/**
 * These are also the field names on clubs, products and invoices, so one value of `AccountIdField`
 * is enough to read and replace the account on each of them.
 */
const ACCOUNT_ID_FIELDS = ['stripeConnectedAccountId', 'goCardlessAccountId'] as const;
type AccountIdField = (typeof ACCOUNT_ID_FIELDS)[number];

/** Returns the accounts that receive the club’s money, if the person is a treasurer. */
function openClubAccounts(session: Session) {
  refuseUnless(session.canManagePayments, 'Only treasurers can do this');
  return clubAccountsOf(session.world).ofClub(session.club);
}

/** Handlers for the accounts that receive a club’s money, and for the direct debit mandates of members. */
export const paymentAccountHandlers: Handlers<AccountsMethods> = {
  getClubConnectedAccounts: (_, session) => ({
    stripeConnectedAccounts: openClubAccounts(session).cardAccounts,
  }),

  deleteStripeConnectedAccount: (request, session) => {
    const account = openCardAccount(session, request.stripeConnectedAccountId, 'manage');
    const accountId = account.stripeConnectedAccountId;
    // The list can still hold accounts that were deleted earlier. For card accounts, -1 marks one
    // that is in use, and a deleted one has the time of its deletion instead.
    const activeIds = openClubAccounts(session)
      .cardAccounts.filter(({ deletedTimestamp }) => deletedTimestamp === -1)
      .map(({ stripeConnectedAccountId }) => stripeConnectedAccountId);
    const requestedId = request.replacementStripeConnectedAccountId;
    // Has to come before the first change. A missing or unsuitable choice is refused here, while
    // the account and everything that refers to it are still as they were.
    const replacementId = findReplacementAccount(accountId, activeIds, requestedId);
    account.deletedTimestamp = Date.now();
    replaceAccount({ field: 'stripeConnectedAccountId', oldId: accountId, newId: replacementId }, session);
    // After the removal of the last account, `replacementId` is 0, which stands for no account.
    // The optional chaining then leaves `replacement` undefined.
    const replacement = openClubAccounts(session).cardAccounts.find(
      ({ stripeConnectedAccountId }) => stripeConnectedAccountId === replacementId,
    )?.stripeEmail;
    announceAccountChange(
      { kind: 'cards', action: 'removed', account: account.stripeEmail, replacement },
      session,
    );
    return {};
  },

  sendConnectEmail: ({ stripeEmail }, session) => {
    const { world, clubRecord, canManagePayments } = session;
    refuseUnless(canManagePayments, 'Only treasurers can do this');
    // Checked before the invitation is created, so a mistyped address leaves no link behind.
    refuseUnless(isMailAddress(stripeEmail), 'Please enter an email address');
    const invitation = { kind: 'cards', email: stripeEmail } as const;
    // The invitation comes before the letter because its id is part of the link. It also keeps the
    // session, from which the page later learns which club the account is for.
    const invitationId = clubAccountsOf(world).invitations.createLink(session, invitation);
    const url = `/outside/accounts/${invitationId}`;
    const letterData = { club: safeName(clubRecord.title), link: world.origin + url };
    // Only an address is known of the reader, so the letter uses the language of the club.
    const language = websiteLanguage(clubRecord);
    const isSent = sendLetterToAddress(session, stripeEmail, language, connectAccountLetter, letterData);
    refuseUnless(
      isSent,
      'We’ve already sent several emails to this address today. Please try again tomorrow.',
    );
    // This is the path alone, while the mailed link also has the origin.
    return { url };
  },

  goCardlessAccounts: (_, session) => ({ goCardlessAccounts: openClubAccounts(session).debitAccounts }),

  // Notes the time of the check on the account and answers with the status the account already
  // has. The handler itself doesn’t work out a new status.
  verificationStatus: (request, session) => {
    const account = openDebitAccount(session, request.goCardlessAccountId, 'manage');
    account.lastChecked = Date.now();
    const { goCardlessAccountId, verificationStatus, verificationRecorded } = account;
    return { goCardlessAccountId, verificationStatus, verificationRecorded };
  },

  deleteGoCardlessAccount: (request, session) => {
    const goCardlessAccount = openDebitAccount(session, request.goCardlessAccountId, 'manage');
    const accountId = goCardlessAccount.goCardlessAccountId;
    // Debit accounts mark their state differently from card accounts: `deleted` is below 1 while
    // the account is in use, and a time in milliseconds afterwards.
    const activeIds = openClubAccounts(session)
      .debitAccounts.filter(({ deleted }) => deleted < 1)
      .map(({ goCardlessAccountId }) => goCardlessAccountId);
    const replacementId = findReplacementAccount(accountId, activeIds, request.replacementId);
    // Both fields change together, so that code which reads just one of them also sees that the
    // account is gone.
    Object.assign(goCardlessAccount, { deleted: Date.now(), active: false });
    replaceAccount({ field: 'goCardlessAccountId', oldId: accountId, newId: replacementId }, session);
    const replacement = openClubAccounts(session).debitAccounts.find(
      (otherAccount) => otherAccount.goCardlessAccountId === replacementId,
    )?.email;
    announceAccountChange(
      { kind: 'debits', action: 'removed', account: goCardlessAccount.email, replacement },
      session,
    );
    return { goCardlessAccount };
  },

  defaultGoCardlessAccount: (request, session) => {
    const { goCardlessAccountId, email } = openDebitAccount(session, request.goCardlessAccountId, 'manage');
    const { clubRecord } = session;
    // Compared before the assignment below. Afterwards both ids would be equal, and the change
    // would not be announced.
    const isNewChoice = clubRecord.goCardlessAccountId !== goCardlessAccountId;
    // The time of editing changes even if the treasurer chooses the same account again; only the
    // announcement depends on a new choice.
    Object.assign(clubRecord, { goCardlessAccountId, lastEditedTimestamp: Date.now() });
    if (isNewChoice) {
      announceAccountChange({ kind: 'debits', action: 'preferred', account: email }, session);
    }
    return { dravoVoucher: visibleClubRecord(session, clubRecord) };
  },

  oauthUrl: (_, session) => {
    const { world, user, canManagePayments } = session;
    refuseUnless(canManagePayments, 'Only treasurers can do this');
    // Uses the same kind of link as the letter for card accounts, but with the treasurer’s own
    // address. The path goes straight back to the treasurer, and no letter is sent.
    const invitation = { kind: 'debits', email: user.email } as const;
    const invitationId = clubAccountsOf(world).invitations.createLink(session, invitation);
    return { oauthUrl: `/outside/accounts/${invitationId}` };
  },

  usersMandates: allow('waiting', ({ targetUserAccountId }, session) => {
    const { world, userId, pass } = session;
    const { userAccountId, detailsTypedByClub } = openPayer(session, targetUserAccountId, 'seeCards');
    const isOwn = userAccountId === userId;
    const hasOpenedClub = !detailsTypedByClub;
    // The reader of an emailed link may not see the member’s bank accounts.
    const canSeeMandates = !pass && (isOwn || hasOpenedClub);
    // Somebody who may open the payer but not see the mandates gets an empty list and no error,
    // for example when the club typed the member’s details itself.
    return { goCardlessMandates: canSeeMandates ? mandatesOf(world).ofUser(userAccountId) : [] };
  }),

  mandateUrl: allow('waiting', ({ title, goCardlessAccountId }, session) => {
    const { world, userId } = session;
    // The result isn’t needed. The call is there to refuse an account that the person may not see,
    // before a mandate is created.
    openDebitAccount(session, goCardlessAccountId, 'see');
    // The mandate isn’t active yet. That happens when the member agrees on the page with this form
    // id.
    const formId = mandatesOf(world).createMandate(userId, title.trim());
    return { mandateUrl: `/outside/mandates/${formId}` };
  }),

  deleteGoCardlessMandate: allow('waiting', ({ goCardlessMandateId }, { world, userId, pass }) => {
    refuseUnless(!pass, 'Please sign in to change this');
    const goCardlessMandate = mandatesOf(world).cancelMandate(userId, goCardlessMandateId);
    // The bank can’t collect the open direct debits of this mandate any more. Their invoices have to be paid in another
    // way, in all clubs.
    for (const [club, ledger] of loadedLedgers(world)) {
      const unpaidInvoices = ledger.cancelDirectDebits(goCardlessMandate.goCardlessMandateId);
      for (const invoice of unpaidInvoices) {
        // Each club needs a session of its own, because the session of this request belongs to a
        // single club.
        withdrawIfBuyerWasDeclined(invoice, new Session(world, userId, club));
      }
    }
    // Read after the cancellation, so that the mandate just cancelled no longer counts as active.
    const mandates = mandatesOf(world).ofUser(userId);
    const hasActiveMandate = mandates.some(({ status }) => status === 'ACTIVE');
    if (!hasActiveMandate) {
      // Affects only clubs where the member’s monthly payments use direct debit. Those that use a
      // card go on.
      clearMonthlyPaymentMethod(world, userId, 'GOCARDLESS');
    }
    return { goCardlessMandate };
  }),
};

/**
 * Both languages need the same keys, because the pages pick one language and then read the texts
 * by name.
 */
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

/**
 * The payment providers’ pages, which the local server imitates. There, clubs connect their accounts, and members allow
 * direct debits.
 */
export const paymentAccountPaths = (world: World): Paths => {
  const createPage = (...content: Parameters<typeof createExternalFormPage>) =>
    new FileResponse('text/html', createExternalFormPage(...content));
  const createThanksPage = (language: keyof typeof providerPageTexts) => {
    const { thanks, back } = providerPageTexts[language];
    return createPage(thanks, back, {}, language);
  };

  // The GET pages only show what is about to happen; accounts are connected and mandates activated
  // by POST. The rest of the path is the id that the handlers above put in the link.
  return {
    'GET /outside/accounts/': ({ subpath: invitationId, language }) => {
      // The session comes from the invitation and not from the visitor, so the page works for
      // somebody who isn’t signed in, such as the reader of the letter.
      const { session, email } = clubAccountsOf(world).invitations.findLink(invitationId);
      const { connect, connectText, yes } = providerPageTexts[language];
      return createPage(connect, connectText(session.clubRecord.title, email), { yes }, language);
    },
    'POST /outside/accounts/': ({ subpath: invitationId, language }) => {
      const { session, kind, email } = clubAccountsOf(world).invitations.findLink(invitationId);
      const { clubRecord } = session;
      // Has to be read before the account is connected, because that can fill these fields. An id
      // of 0 and an absent one both count as missing.
      const missingAccounts = ACCOUNT_ID_FIELDS.filter((field) => !clubRecord[field]);
      clubAccountsOf(world).connectAccount(invitationId);
      // If this is the club’s first account for card payments or for direct debits, all products use it from now on.
      for (const field of missingAccounts) {
        // The club’s new id if connecting has filled this field, or else 0. For example, a club
        // with card account 1001 connects its first debit account 2001: only `goCardlessAccountId`
        // was missing, so products with debit account 0 now get 2001, and their card account
        // stays.
        const newId = clubRecord[field] ?? NO_ACCOUNT;
        replaceAccount({ field, oldId: NO_ACCOUNT, newId }, session);
      }
      announceAccountChange({ kind, action: 'connected', account: email }, session);
      return createThanksPage(language);
    },
    'GET /outside/mandates/': ({ subpath: formId, language }) => {
      const { title } = mandatesOf(world).findByForm(formId);
      const { debit, debitText, agree } = providerPageTexts[language];
      return createPage(debit, debitText(title), { yes: agree }, language);
    },
    'POST /outside/mandates/': ({ subpath: formId, language }) => {
      mandatesOf(world).activateMandate(formId);
      return createThanksPage(language);
    },
  };
};

/**
 * Checks which account the treasurer has chosen to replace a deleted one. Returns its id, or 0 if the club has no other
 * account.
 */
function findReplacementAccount(
  deletedId: number,
  activeIds: readonly number[],
  requestedId: UntrustedId,
): number {
  // Example with active accounts 1001 and 1002, where 1001 is deleted: `otherIds` is [1002]. A
  // request for 1002 returns 1002, while one for 1001, or for none, finds nothing and is refused.
  // If 1001 is the only account, the request must name none, and the result is 0.
  const otherIds = activeIds.filter((id) => id !== deletedId);
  // The result is taken from the club’s own ids and not from the request, so an account of another
  // club can’t be chosen.
  const replacementId = otherIds.find((id) => matchesId(requestedId, id)) ?? 0;
  const isLastAccount = !otherIds.length;
  const isValidChoice = isLastAccount ? isMissingId(requestedId) : replacementId > 0;
  refuseUnless(isValidChoice, 'Please choose another account to replace this one');
  return replacementId;
}

/** Used in place of an account’s id if there is no account. */
const NO_ACCOUNT = 0;

/** An account and the one that replaces it. Each of them can be `NO_ACCOUNT`. */
interface AccountReplacement {
  /**
   * The kind of account to replace. Ids of the other kind are left alone, even if the number is
   * the same.
   */
  field: AccountIdField;
  oldId: number;
  newId: number;
}

/** Replaces an account in the club’s invoices, products and settings. */
function replaceAccount(replacement: AccountReplacement, session: Session): void {
  const { world, club, clubRecord } = session;
  const { field, oldId, newId } = replacement;
  replaceAccountOfInvoices(replacement, session);
  const { products } = shopOf(world)(club);
  for (const product of products.values()) {
    // Goes back under the key it already has, so the loop adds no entries to the products it is
    // going through.
    products.set(product.stripeProductId, withNewAccount(product, replacement));
  }
  // The club may prefer another account than the one removed, and then keeps its choice. For a
  // first account, connecting may have filled the field already; it then differs from `oldId` and
  // stays.
  if (clubRecord[field] === oldId) {
    clubRecord[field] = newId;
  }
  clubRecord.lastEditedTimestamp = Date.now();
  replaceAccountOfMonthlyPayments(replacement, session);
}

/**
 * Returns the same object if it doesn’t use the old account, or else a copy with one changed
 * field. The object passed in is not modified.
 */
function withNewAccount<Sold extends ReceivingAccounts>(
  sold: Sold,
  { field, oldId, newId }: AccountReplacement,
): Sold {
  return sold[field] === oldId ? { ...sold, [field]: newId } : sold;
}

function replaceAccountOfInvoices(replacement: AccountReplacement, session: Session): void {
  const { field, oldId, newId } = replacement;
  const ledger = ledgerOf(session.world)(session.club);
  const usesOldAccount = (sold: ReceivingAccounts) => sold[field] === oldId;
  // Only unpaid invoices are affected, so a paid one keeps the account it was paid to. One product
  // with the old account is enough, even if the invoice itself names another.
  const isAffected = (invoice: StoredInvoice) =>
    invoice.paidTimestamp === -1 && (usesOldAccount(invoice) || invoice.invoiceProducts.some(usesOldAccount));

  // Cancel payments that somebody has already started, because they would still go to the old account.
  ledger.cancelPayments(isAffected);
  // Invoices for cancelled events are included because an event can be reinstated. Its fee would
  // then still name the old account.
  for (const invoice of ledger.findInvoicesAlsoForCancelledEvents(isAffected)) {
    // An invoice holds the account in up to three places: on itself, on its products, and on the
    // product inside each item. All of them have to agree, or a later reader could still find the
    // old account.
    const fields: Partial<StoredInvoice> = {
      invoiceProducts: invoice.invoiceProducts.map((product) => withNewAccount(product, replacement)),
      stripeInvoiceItems: invoice.stripeInvoiceItems.map((item) => ({
        ...item,
        stripeInvoiceProduct: withNewAccount(item.stripeInvoiceProduct, replacement),
      })),
    };
    if (usesOldAccount(invoice)) {
      fields[field] = newId;
    }
    ledger.changeInvoice(invoice.stripeInvoiceId, fields, session);
  }
}

/** Makes monthly payments go to the new account. Without a new account, the club has no monthly payments any more. */
function replaceAccountOfMonthlyPayments(
  { field, oldId, newId }: AccountReplacement,
  { world, clubRecord }: Session,
): void {
  const setting = monthlyPaymentSetting(world, clubRecord);
  const account = autoPayAccount(setting?.value);
  const handler = PAYMENT_HANDLERS[field];
  // The kind has to match as well as the id, because a card account and a debit account could have
  // the same number.
  const usesOldAccount = account?.handler === handler && account.accountId === oldId;
  if (!setting || !usesOldAccount) return;

  // The same form that `autoPayAccount` reads: replacing card account 1001 with 1002 turns
  // STRIPE:1001 into STRIPE:1002.
  const value = newId ? `${handler}:${newId}` : '';
  // The setting is stored again under its own id and not removed, so `monthlyPaymentSetting` still
  // finds it for the club.
  actionsAndAttributesOf(world).attributes.set(setting.attributeId, {
    ...setting,
    value,
    edited: Date.now(),
  });
}
