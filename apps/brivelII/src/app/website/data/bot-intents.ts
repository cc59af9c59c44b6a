import type { BotRichResponse } from '@common/wire/chats';
import type { BotIntent } from '@common/wire/website';

/** True if the answer isn't finished. */
export function isDraft({ messages }: BotIntent): boolean {
  return messages.length === 2 && !!messages[1]?.payload?.includes('isDraft');
}

export function intentId({ name }: BotIntent): string {
  return name.split('agent/intents/')[1] ?? '';
}

/** Converts an answer into a chat message: its text, and the rich response in a comment that isn't shown as text. */
export function asMessage({ messages: [first, second] }: BotIntent): string {
  // Escape "-->", which would end the comment too early.
  const payload = second?.payload?.replaceAll('-->', '--\\u003e') ?? '';
  return `${first?.text?.text[0] ?? ''} <!-- ${payload} --> <!-- confidence: 1.0 -->`;
}

/** Undefined if the text isn't valid JSON for a rich response. */
export function readRichResponse(text: string): BotRichResponse | undefined {
  try {
    const found: unknown = JSON.parse(text);
    return found && typeof found === 'object' && !Array.isArray(found) ? found : undefined;
  } catch {
    return undefined;
  }
}
