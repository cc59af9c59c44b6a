import type { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';

/** Who wants to log in finds the form for it open there. */
export const loginFormParams = { queryParams: { login: true } };

/** Who comes from a club finds that one open then, whichever they were in last. */
export const loginFormParamsFor = (club: string) => ({ queryParams: { login: true, club } });

/** Where somebody goes who is signed out, or was on the way to `address`. */
export function signedOutPage({ isNative, isDebug }: PlatformService, address = ''): string {
  if (document.documentElement.classList.contains('day-cal-brivel-widget')) return '/not-authed';
  if (Environment.devApp && (!isNative || isDebug)) return '/not-logged-in';
  if (isNative || address.includes('?appTesting')) return '/welcome/app';
  return address.includes('targetUrl') ? '/doQR' : '/welcome';
}
