import type { Person } from '@app/shared/data/person';
import type { Modal } from '@app/shared/modal.service';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { DeferredBalance } from '@common/wire/payments/checkout';
import type { Invoice } from '@common/wire/payments/invoices';

/** Connects the club's account for card payments. */
export const newStripeSetup = undefined as
  Modal<{ onBoarding: boolean; inModal: boolean }, { accountCreated: boolean }> | undefined;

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
