import type { ConversationMessage } from '@common/wire/chats';

/** So many messages lie together on the device; a page is cut once it has twice as many. */
export const PAGE = 50;

/** Messages that lie together, in their order. */
export interface Page {
  /** The number of its first message when it was made, which names it. Earlier ones belong to the page before. */
  from: number;
  /** Undefined while they are only on the device. */
  messages?: readonly ConversationMessage[];
}

/** The page of a message among pages in their order; -1 for one that is older than all of them. */
export function pageOf(pages: readonly Page[], { conversationMessageId: id }: ConversationMessage): number {
  let low = 0;
  let high = pages.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((pages[middle] as Page).from <= id) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low - 1;
}

/** Messages by their page. */
export function byPage(
  pages: readonly Page[],
  messages: readonly ConversationMessage[],
): Map<number, ConversationMessage[]> {
  const groups = new Map<number, ConversationMessage[]>();
  for (const message of messages) {
    const at = pageOf(pages, message);
    const group = groups.get(at);
    if (group) {
      group.push(message);
    } else {
      groups.set(at, [message]);
    }
  }
  return groups;
}

/** A page with new contents, cut into several when there are too many. */
export function cut(from: number | undefined, messages: readonly ConversationMessage[]): Page[] {
  const first = (at: number) => (messages[at] as ConversationMessage).conversationMessageId;
  if (messages.length <= 2 * PAGE) return messages.length ? [{ from: from ?? first(0), messages }] : [];
  const pages: Page[] = [];
  for (let at = 0; at < messages.length; at += PAGE) {
    pages.push({
      from: at || from === undefined ? first(at) : from,
      messages: messages.slice(at, at + PAGE),
    });
  }
  return pages;
}
