import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** Connects a club's account for card payments. */
export const newStripeSetup: ModalLoader<
  { onBoarding: boolean; inModal: boolean },
  { accountCreated: boolean }
> = () => import('./pages/new-stripe-setup.page').then((m) => m.NewStripeSetupComponent);

/** Shows the result of a payment: what was paid and what was deferred. */
export const deferredPayments: ModalLoader<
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

/**
 * Asks a user to agree to the club's monthly payments, for themselves and their children. With a `targetContact`, an
 * administrator changes the payments of that member.
 */
export const autoPay: ModalLoader<
  {
    currentClub: ClubRecord;
    /** The club's account that receives the payments, such as "STRIPE:5". */
    autoPayAccount: string;
    targetUser: CurrentUser | Contact;
    targetContact?: Contact;
    /**
     * The children whose payments the user is asked about. Without this list, the user is asked about all of their
     * children.
     */
    children?: number[];
  },
  true
> = () => import('./pages/auto-pay.page').then((m) => m.AutoPayModalComponent);

/** Sets the country and the currency of a club. Open it with `ClubCurrencyService`. */
export const confirmCurrency: ModalLoader<{ currentClub: ClubRecord }, ClubRecord> = () =>
  import('./pages/confirm-currency.page').then((m) => m.ConfirmCurrencyComponent);

/** Sets up monthly payments for a club. Open it with `hasPageStack: true`. Closes with true when they are set up. */
export const autoPaySetUp: ModalLoader<{ currentClub: ClubRecord }, boolean> = () =>
  import('./pages/auto-pay-setup.page').then((m) => m.AutoPaySetupComponent);

/** Chooses the accounting codes for the club's payments, or for their fees. */
export const accountCodes: ModalLoader<{ transFees: boolean }, void> = () =>
  import('./pages/xero-account-codes.page').then((m) => m.XeroAccountCodesComponent);

/** Explains how to prepare the accounting system before it is linked. Closes with true to continue. */
export const xeroStepOne: ModalLoader<object, boolean> = () =>
  import('./pages/xero-step-one.page').then((m) => m.XeroStepOneComponent);
