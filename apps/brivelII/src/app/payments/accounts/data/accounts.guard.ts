import { inject } from '@angular/core';
import type { CanActivateFn } from '@angular/router';
import { StripeAccountService } from './stripe-account.service';

/** Who connects an account comes back to that form from the provider's page, which then knows that it is done. */
export const StripeAddedGuard: CanActivateFn = () => {
  const form = document.querySelector<HTMLElement>('app-new-stripe-setup');
  if (!form?.offsetWidth) return true;
  inject(StripeAccountService).setStripeAddedSuccess(true);
  return false;
};
