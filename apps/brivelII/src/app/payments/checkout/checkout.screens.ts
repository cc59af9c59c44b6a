import type { ModalLoader } from '@app/shared/modal.service';
import type { CardBillingDetails, CardDetails, IntentRequest } from '@common/card-provider';
import type { ContactLabel } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { Product } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { CardOutcome } from './data/card-provider.service';

// What other areas may open here.

/** What a card is for, when it pays at once: "£45.00" for "Junior membership". */
export interface Paying {
  amount: string;
  /** The text of the button, which names the amount. */
  yes: string;
  what: string;
  /** What else should be known before, such as that it isn't taken yet. */
  remarks: string[];
}

/**
 * Takes a card's details. `save` brings them to the provider and answers with why it doesn't take the card, or with
 * nothing. Closes with true once it is saved, with false when nobody can tell.
 */
export const cardEntry: ModalLoader<
  {
    billing: CardBillingDetails;
    paying?: Paying;
    save: (card: CardDetails, billing: CardBillingDetails) => Promise<string | undefined>;
  },
  boolean
> = () => import('./pages/card-entry.page').then((m) => m.CardEntryPage);

/** The page of a bank that asks whether it is really the card's owner. Closes by itself once that is answered. */
export const bankCheck: ModalLoader<{ intent: IntentRequest; address: string }, CardOutcome> = () =>
  import('./pages/bank-check.page').then((m) => m.BankCheckPage);

/** Pays an invoice together with what the club offers beside it. Closes with "reload" when the list has changed. */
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

/** One's cards and direct debits, or for administrators those of a member. */
export const paymentMethods: ModalLoader<{ inModal: boolean; targetUserAccountId?: number }, void> = () =>
  import('./pages/payment-methods.page').then((m) => m.PaymentMethodsComponent);
