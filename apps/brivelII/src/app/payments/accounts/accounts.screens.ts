import type { ModalLoader } from '@app/shared/modal.service';
import type { Contact } from '@common/wire/contacts';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord, CurrentUser } from '@common/wire/session';

/** Connects the club's account for card payments. */
export const newStripeSetup: ModalLoader<
  { onBoarding: boolean; inModal: boolean },
  { accountCreated: boolean }
> = () => import('./pages/new-stripe-setup.page').then((m) => m.NewStripeSetupComponent);

/** What was paid, and what is put off. */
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
 * Asks a person to agree to the club's monthly payments, for themselves and their children. With a `targetContact` an
 * administrator changes those of a member.
 */
export const autoPay: ModalLoader<
  {
    currentClub: ClubRecord;
    /** Where they go. */
    autoPayAccount: string;
    targetUser: CurrentUser | Contact;
    targetContact?: Contact;
    /** For whom the person is asked to agree; without it, for all their children. */
    children?: number[];
  },
  true
> = () => import('./pages/auto-pay.page').then((m) => m.AutoPayModalComponent);

/** Says in which country a club is, and in which money it is paid. Open it with `ClubCurrencyService`. */
export const confirmCurrency: ModalLoader<{ currentClub: ClubRecord }, ClubRecord> = () =>
  import('./pages/confirm-currency.page').then((m) => m.ConfirmCurrencyComponent);

/** Has a club take its members' payments monthly. Open it with the look `stack`; closes with true once it does. */
export const autoPaySetUp: ModalLoader<{ currentClub: ClubRecord }, boolean> = () =>
  import('./pages/auto-pay-setup.page').then((m) => m.AutoPaySetupComponent);

/** Under which codes of the accounting system payments are written, or their fees. */
export const accountCodes: ModalLoader<{ transFees: boolean }, void> = () =>
  import('./pages/xero-account-codes.page').then((m) => m.XeroAccountCodesComponent);

/** What to do in the accounting system before it is linked. Closes with true to go on. */
export const xeroStepOne: ModalLoader<object, boolean> = () =>
  import('./pages/xero-step-one.page').then((m) => m.XeroStepOneComponent);
