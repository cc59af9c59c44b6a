import { Environment } from '@common/environment';
import type { OldLogin } from './old-brivel.service';

/** Where the older web app takes a sign-in. Only over a safe connection, unless it runs on this machine. */
export function oldEntrance(origin: string): string {
  const isSafe = /^https:|^http:\/\/(localhost|127\.0\.0\.1)(:|$)/.test(origin);
  return isSafe ? `${origin}/drills/i/t2/index.jsp` : '';
}

/** Signs a person in to the older web app, in a window of its own. */
export function openOlderApp(login: OldLogin): void {
  const [form, field] = [document.createElement('form'), document.createElement('input')];
  Object.assign(form, { method: 'post', target: '_blank', rel: 'noopener', hidden: true });
  form.action = oldEntrance(Environment.oldWebApp);
  Object.assign(field, { type: 'hidden', name: 'jsonInput' });
  form.append(field);
  document.body.append(form);
  submitLogin(() => form, login);
  setTimeout(() => form.remove(), 1000);
}

/** Posts a sign-in, and leaves nothing of it on the page. */
export function submitLogin(form: () => HTMLFormElement, login: OldLogin): void {
  // The frame that takes the answer is being made.
  setTimeout(() => {
    const { elements, action } = form();
    const field = elements.namedItem('jsonInput') as HTMLInputElement;
    if (!action || action === location.href) return;

    field.value = JSON.stringify(login);
    form().submit();
    field.value = '';
  }, 100);
}
