import type { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';

/** The parameters that open the welcome page with its login form. */
export const loginFormParams = { queryParams: { login: true } };

/** Like `loginFormParams`, but this club opens after the login, whichever the person used last. */
export const loginFormParamsFor = (club: string) => ({ queryParams: { login: true, club } });

/** The page for somebody who isn't signed in. `address` is the page that they tried to open. */
export function signedOutPage({ isNative, isDebug }: PlatformService, address = ''): string {
  if (document.documentElement.classList.contains('day-cal-brivel-widget')) return '/not-authed';
  if (Environment.devApp && (!isNative || isDebug)) return '/not-logged-in';
  if (isNative || address.includes('?appTesting')) return '/welcome/app';
  return address.includes('targetUrl') ? '/doQR' : '/welcome';
}
