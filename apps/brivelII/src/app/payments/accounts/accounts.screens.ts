import type { Person } from '@app/shared/data/person';
import type { Modal, StackPage } from '@app/shared/modal.service';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Contact, ContactAddress } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { Invoice } from '@common/wire/payments/invoices';

/** Connects the club's account for card payments. */
export const newStripeSetup: Modal<
  { onBoarding: boolean; inModal: boolean },
  { accountCreated: boolean }
> = () => import('./pages/new-stripe-setup.page').then((m) => m.NewStripeSetupComponent);

/** What a member has to pay of a month, what they object to, and for treasurers how it ends. */
export const autoPayStatementReview: Modal<
  { statement: AutoPayStatement; contact?: Person; fromFailed?: boolean },
  AutoPayStatement
> = () => import('./pages/auto-pay-statement-review.page').then((m) => m.AutoPayStatementReviewComponent);

/** What was paid, and what is put off. */
export const deferredPayments: Modal<
  {
    paymentsMade: Invoice[];
    deferredBalances: DeferredBalance[];
    deferredInvoices: Invoice[];
    clubsPaymentLimit: number;
    clubDueDate: number;
    currency: string;
  },
  void
> = () => import('./pages/deferred-payments.page').then((m) => m.DeferredPaymentsModalComponent);

/** Whose monthly payment was changed, with their record as it is now. */
export interface ChangedMember {
  userAccountId: number;
  address: ContactAddress;
}

/**
 * Asks a person to agree to the club's monthly payments, for themselves and their children. With a `targetContact` an
 * administrator changes those of a member.
 */
export const autoPay: Modal<
  {
    currentClub: ClubRecord;
    /** Where they go. */
    autoPayAccount: string;
    targetUser: CurrentUser | Contact;
    targetContact?: Contact;
  },
  { updated: true } | ChangedMember[]
> = () => import('./pages/auto-pay.page').then((m) => m.AutoPayModalComponent);

/** Objects to a monthly payment. Open it with the look `stack`; closes with the statement as it is then. */
export const autoPayDispute: Modal<
  { statement: AutoPayStatement; currentClub: ClubRecord },
  AutoPayStatement | 'reload'
> = () => import('./pages/auto-pay-dispute.page').then((m) => m.AutoPayDisputeComponent);

/** Says in which country a club is, and in which money it is paid. Open it with `ClubCurrencyService`. */
export const confirmCurrency: Modal<{ currentClub: ClubRecord }, ClubRecord> = () =>
  import('./pages/confirm-currency.page').then((m) => m.ConfirmCurrencyComponent);

/** Has a club take its members' payments monthly. Open it with the look `stack`; closes with true once it does. */
export const autoPaySetUp: Modal<{ currentClub: ClubRecord }, boolean> = () =>
  import('./pages/auto-pay-setup.page').then((m) => m.AutoPaySetupComponent);

/** Under which codes of the accounting system payments are written, or their fees. */
export const accountCodes: Modal<{ transFees: boolean }, void> = () =>
  import('./pages/xero-account-codes.page').then((m) => m.XeroAccountCodesComponent);

/** What to do in the accounting system before it is linked. Closes with true to go on. */
export const xeroStepOne: Modal<object, boolean> = () =>
  import('./pages/xero-step-one.page').then((m) => m.XeroStepOneComponent);

export const autoPayDisputesInfo: StackPage<{ currentPage: 'Disputes' | 'Failed' }> = () =>
  import('./pages/auto-pay-disputes-info.component').then((m) => m.AutoPayDisputesInfoComponent);
