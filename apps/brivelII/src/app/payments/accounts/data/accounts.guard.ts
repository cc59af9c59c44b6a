import { inject, Injector } from '@angular/core';
import type { CanActivateFn } from '@angular/router';

/**
 * After connecting an account, the provider's page leads back to the app. If the form for it is still open, this guard
 * tells the form, and stays on its page.
 */
export const StripeAddedGuard: CanActivateFn = async () => {
  const form = document.querySelector<HTMLElement>('app-new-stripe-setup');
  const isFormVisible = !!form?.offsetWidth;
  if (!isFormVisible) return true;

  const injector = inject(Injector);
  // The service is only loaded here, to keep it out of the app's first download.
  const { StripeAccountService } = await import('./stripe-account.service');
  injector.get(StripeAccountService).setStripeAddedSuccess(true);
  return false;
};
