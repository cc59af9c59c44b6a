import type { ModalLoader } from '@app/shared/modal.service';
import type { CardBillingDetails, CardDetails, IntentRequest } from '@common/card-provider';
import type { ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { CardOutcome } from './data/card-provider.service';

// The modals that other areas can open.

/** A payment that is made as soon as the user has entered a new card, for example "£45.00" for "Junior membership". */
export interface PaymentToConfirm {
  amount: string;
  /** The translation key of the button's text. The text contains the amount. */
  buttonTextKey: string;
  invoiceNames: string;
  /** Further notes, for example that the money isn't taken yet. */
  remarks: string[];
}

/**
 * Asks for the details of a card. `save` sends them to the payment provider, and returns the reason if it refuses the
 * card. Closes with true when the card is saved, or with false if the result is unknown.
 */
export const cardEntry: ModalLoader<
  {
    billing: CardBillingDetails;
    payment?: PaymentToConfirm;
    save: (card: CardDetails, billing: CardBillingDetails) => Promise<string | undefined>;
  },
  boolean
> = () => import('./pages/card-entry.page').then((m) => m.CardEntryPage);

/** Shows the bank's page, where the user proves that the card is theirs. Closes with the result. */
export const bankCheck: ModalLoader<{ intent: IntentRequest; address: string }, CardOutcome> = () =>
  import('./pages/bank-check.page').then((m) => m.BankCheckPage);

/** Pays an invoice, with the option to add other products. Closes with "reload" if the list of payments has changed. */
export const confirmPayments: ModalLoader<
  {
    invoiceToPay: Invoice;
    checkoutProducts: Product[];
    currentUser: CurrentUser;
    currentClub: ClubRecord;
    contactLabels: ContactLabel[];
    willRequireReload: boolean;
    fromNewsfeed?: boolean;
  },
  boolean | 'reload'
> = () => import('../invoices/pages/confirm-payments.page').then((m) => m.ConfirmPaymentsComponent);

/** The user's cards and direct debits. Administrators can also see those of another member. */
export const paymentMethods: ModalLoader<{ inModal: boolean; targetUserAccountId?: number }, void> = () =>
  import('./pages/payment-methods.page').then((m) => m.PaymentMethodsComponent);
