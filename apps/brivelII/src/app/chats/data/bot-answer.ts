import type { BotRichResponse } from '@common/wire/chats';

export interface BotAnswer {
  text: string;
  card?: BotRichResponse;
  /** How sure the assistant is of its answer, from 0 to 1. */
  confidence?: number;
}

/** Splits a message of the support's assistant into its text, card and confidence. The latter two are HTML comments. */
export function parseBotAnswer(message: string): BotAnswer {
  const answer: BotAnswer = { text: message.replace(/<!--[^]*?-->/g, '').trim() };
  for (const [, comment = ''] of message.matchAll(/<!--([^]*?)-->/g)) {
    const [, confidence] = /^\s*confidence:\s*([\d.]+)\s*$/.exec(comment) ?? [];
    if (confidence) {
      answer.confidence = Number(confidence);
    } else {
      answer.card ??= parseCard(comment);
    }
  }
  return answer;
}

function parseCard(json: string): BotRichResponse | undefined {
  try {
    const card: unknown = JSON.parse(json);
    return card && typeof card === 'object' && !Array.isArray(card) ? card : undefined;
  } catch {
    return undefined;
  }
}
