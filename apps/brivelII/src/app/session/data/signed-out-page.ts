import type { PlatformService } from '@app/platform/data/platform.service';
import { Environment } from '@common/environment';

/** The parameters that open the welcome page with its login form. */
export const loginFormParams = { queryParams: { login: true } };

/** Like `loginFormParams`, but after the login, this club opens, and not the one that the person used last. */
export const loginFormParamsFor = (club: string) => ({ queryParams: { login: true, club } });

/** The page for somebody who isn't signed in. `address` is the page that they tried to open. */
export function signedOutPage({ isNative, isDebug }: PlatformService, address = ''): string {
  const isWidget = document.documentElement.classList.contains('day-cal-brivel-widget');
  if (isWidget) return '/not-authed';

  const isDeveloperApp = Environment.devApp && (!isNative || isDebug);
  if (isDeveloperApp) return '/not-logged-in';
  const isTestOfNativeApp = address.includes('?appTesting');
  if (isNative || isTestOfNativeApp) return '/welcome/app';

  const isLinkFromQrCode = address.includes('targetUrl');
  return isLinkFromQrCode ? '/doQR' : '/welcome';
}
