import type { Person } from '@app/shared/data/person';
import type { Modal } from '@app/shared/modal.service';
import type { AutoPayStatement } from '@common/wire/payments/accounts';

/** Connects the club's account for card payments. */
export const newStripeSetup = undefined as
  Modal<{ onBoarding: boolean; inModal: boolean }, { accountCreated: boolean }> | undefined;

/** What a member has to pay of a month, what they object to, and for treasurers how it ends. */
export const autoPayStatementReview: Modal<
  { statement: AutoPayStatement; contact?: Person; fromFailed?: boolean },
  AutoPayStatement
> = () => import('./pages/auto-pay-statement-review.page').then((m) => m.AutoPayStatementReviewComponent);
