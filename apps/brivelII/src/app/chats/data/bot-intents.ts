import type { BotRichResponse } from '@common/wire/chats';
import type { BotIntent } from '@common/wire/website';

/** Whether an answer of the chatbot is still a draft. */
export function isDraft({ messages }: BotIntent): boolean {
  const richResponse = messages[1]?.payload;
  return messages.length === 2 && !!richResponse?.includes('isDraft');
}

/** The id of a chatbot's answer. It is the last part of the answer's name. */
export function intentId({ name }: BotIntent): string {
  const [, id = ''] = name.split('agent/intents/');
  return id;
}

/**
 * Converts an answer of the chatbot into a chat message. The buttons and pictures are put into an HTML comment, so that
 * they don't appear in the message's text.
 */
export function toChatMessage({ messages }: BotIntent): string {
  const [textMessage, richMessage] = messages;
  const text = textMessage?.text?.text[0] ?? '';
  // Escape "-->", which would end the comment too early.
  const richResponse = richMessage?.payload?.replaceAll('-->', '--\\u003e') ?? '';
  return `${text} <!-- ${richResponse} --> <!-- confidence: 1.0 -->`;
}

/** Parses the JSON with an answer's buttons and pictures. Returns undefined if it isn't valid. */
export function parseRichResponse(json: string): BotRichResponse | undefined {
  try {
    const response: unknown = JSON.parse(json);
    if (!response || typeof response !== 'object' || Array.isArray(response)) return undefined;
    return response;
  } catch {
    return undefined;
  }
}
