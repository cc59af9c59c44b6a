import { escaped, outsideFrame } from '../../outbox/outside-frame';

/** A page of an outside service that the local server plays: a few words, and buttons that answer by their names. */
export function outsidePage(
  title: string,
  text: string,
  answers: Record<string, string> = {},
  language = 'en',
): string {
  const buttons = Object.entries(answers).map(
    ([name, label]) =>
      `<li><button class="button" name="answer" value="${escaped(name)}">${escaped(label)}</button></li>`,
  );
  const form = `<form method="post"><ol>${buttons.join('')}</ol></form>`;
  return outsideFrame(title, escaped(text), form, language);
}
