import { inject, Injector } from '@angular/core';
import type { CanActivateFn } from '@angular/router';

/** Who connects an account comes back to that form from the provider's page, which then knows that it is done. */
export const StripeAddedGuard: CanActivateFn = async () => {
  const form = document.querySelector<HTMLElement>('app-new-stripe-setup');
  if (!form?.offsetWidth) return true;

  const injector = inject(Injector);
  // All that an account needs is there with its form, but nobody should wait for it on the first page.
  const { StripeAccountService } = await import('./stripe-account.service');
  injector.get(StripeAccountService).setStripeAddedSuccess(true);
  return false;
};
