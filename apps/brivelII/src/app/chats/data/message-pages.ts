import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are stored together on the device. A page with more than twice as many is divided. */
export const PAGE = 50;

/** Messages that are stored together on the device, in their order. */
export interface Page {
  /** The page's id: that of its first message when the page was created. Older messages belong to the previous page. */
  from: number;
  /** Undefined while the messages are only in the device's storage. */
  messages?: readonly ConversationMessage[];
}

/** The index of the page to which a message belongs, or -1 if the message is older than all pages. */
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

/** Groups messages by the index of their page. */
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

/** Creates a page with these messages, or several pages if there are too many. */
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
