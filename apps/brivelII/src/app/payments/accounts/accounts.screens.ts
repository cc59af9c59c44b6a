import type { Modal } from '@app/shared/modal.service';

/** Connects the club's account for card payments. */
export const newStripeSetup = undefined as
  Modal<{ onBoarding: boolean; inModal: boolean }, { accountCreated: boolean }> | undefined;
