import type { BotRichResponse } from '@common/wire/chats';
import type { BotIntent } from '@common/wire/website';

/** Still being written. */
export function isDraft({ messages }: BotIntent): boolean {
  return messages.length === 2 && !!messages[1]?.payload?.includes('isDraft');
}

export function intentId({ name }: BotIntent): string {
  return name.split('agent/intents/')[1] ?? '';
}

/** The answer as a message: its text, then what is drawn below it, which a plain text hides. */
export function asMessage({ messages: [first, second] }: BotIntent): string {
  // The end of a comment within it would show the rest.
  const payload = second?.payload?.replaceAll('-->', '--\\u003e') ?? '';
  return `${first?.text?.text[0] ?? ''} <!-- ${payload} --> <!-- confidence: 1.0 -->`;
}

/** Nothing for what isn't one. */
export function readRichResponse(text: string): BotRichResponse | undefined {
  try {
    const found: unknown = JSON.parse(text);
    return found && typeof found === 'object' && !Array.isArray(found) ? found : undefined;
  } catch {
    return undefined;
  }
}
