import type { BotRichResponse } from '@common/wire/chats';

export interface BotAnswer {
  text: string;
  card?: BotRichResponse;
  /** How sure the assistant is of its answer, from 0 to 1. */
  confidence?: number;
}

const HTML_COMMENTS = /<!--([^]*?)-->/g;

/**
 * Splits an answer of the support's assistant into its text, its card and its confidence. The card and the confidence
 * are HTML comments within the message.
 */
export function parseBotAnswer(message: string): BotAnswer {
  const answer: BotAnswer = { text: message.replace(HTML_COMMENTS, '').trim() };
  for (const [, comment = ''] of message.matchAll(HTML_COMMENTS)) {
    const confidence = parseConfidence(comment);
    if (confidence === undefined) {
      answer.card ??= parseCard(comment);
    } else {
      answer.confidence = confidence;
    }
  }
  return answer;
}

/** Reads a comment such as "confidence: 0.8". Returns undefined for all other comments. */
function parseConfidence(comment: string): number | undefined {
  const [, confidence] = /^\s*confidence:\s*([\d.]+)\s*$/.exec(comment) ?? [];
  return confidence === undefined ? undefined : Number(confidence);
}

function parseCard(json: string): BotRichResponse | undefined {
  try {
    const card: unknown = JSON.parse(json);
    const isObject = card && typeof card === 'object' && !Array.isArray(card);
    return isObject ? card : undefined;
  } catch {
    return undefined;
  }
}
