import { createExternalServicePage, escapeHtml } from '../../outbox/outside-frame';

/**
 * Creates a page of an external service that the local server imitates. It has a short text, and buttons that send
 * their names.
 */
export function externalFormPage(
  title: string,
  text: string,
  buttons: Record<string, string> = {},
  language = 'en',
): string {
  const buttonItems = Object.entries(buttons).map(
    ([name, label]) =>
      `<li><button class="button" name="answer" value="${escapeHtml(name)}">${escapeHtml(label)}</button></li>`,
  );
  const form = `<form method="post"><ol>${buttonItems.join('')}</ol></form>`;
  return createExternalServicePage(title, escapeHtml(text), form, language);
}
