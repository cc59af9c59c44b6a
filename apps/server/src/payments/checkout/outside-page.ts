import { createExternalServicePage, escapeHtml } from '../../outbox/outside-frame';

/**
 * Creates a simple page with a question and some buttons. The local server uses it to imitate the pages of banks and
 * other services.
 */
export function createExternalFormPage(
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
