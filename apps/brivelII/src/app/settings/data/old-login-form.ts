import { Environment } from '@common/environment';
import type { OldLogin } from './old-brivel.service';

/**
 * Returns the address to sign in to the older web app. It is empty if the connection isn't secure, except on the
 * developer's own computer.
 */
export function oldBrivelLoginUrl(origin: string): string {
  const isEncrypted = origin.startsWith('https:');
  const isOwnComputer = /^http:\/\/(localhost|127\.0\.0\.1)(:|$)/.test(origin);
  return isEncrypted || isOwnComputer ? `${origin}/drills/i/t2/index.jsp` : '';
}

/** Opens the older web app in a new window and signs the person in. */
export function openOlderApp(login: OldLogin): void {
  const form = document.createElement('form');
  const address = oldBrivelLoginUrl(Environment.oldWebApp);
  Object.assign(form, { action: address, method: 'post', target: '_blank', rel: 'noopener', hidden: true });
  const loginField = document.createElement('input');
  Object.assign(loginField, { type: 'hidden', name: 'jsonInput' });
  form.append(loginField);
  document.body.append(form);
  submitLogin(() => form, login);
  setTimeout(() => form.remove(), 1000);
}

/**
 * Submits a form with the login data. Afterwards, the data is removed from the page, so that no other script can read
 * it.
 */
export function submitLogin(getForm: () => HTMLFormElement, login: OldLogin): void {
  // Wait until the page contains the frame in which the form opens.
  setTimeout(() => {
    const form = getForm();
    const hasAddress = !!form.action && form.action !== location.href;
    if (!hasAddress) return;

    const loginField = form.elements.namedItem('jsonInput') as HTMLInputElement;
    loginField.value = JSON.stringify(login);
    form.submit();
    loginField.value = '';
  }, 100);
}
