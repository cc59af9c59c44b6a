import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are stored together on the device. A page with more than twice as many is divided. */
export const PAGE_SIZE = 50;

/** Messages that are stored together on the device, in their order. */
export interface MessagePage {
  /** The page's id: that of its first message when the page was created. Older messages belong to the previous page. */
  firstMessageId: number;
  /** Undefined while the messages are only in the device's storage. */
  messages?: readonly ConversationMessage[];
}

/** The index of the page to which a message belongs, or -1 if the message is older than all pages. */
export function findPageIndex(
  pages: readonly MessagePage[],
  { conversationMessageId: id }: ConversationMessage,
): number {
  let low = 0;
  let high = pages.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((pages[middle] as MessagePage).firstMessageId <= id) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  return low - 1;
}

/** Groups messages by the index of their page. */
export function groupByPage(
  pages: readonly MessagePage[],
  messages: readonly ConversationMessage[],
): Map<number, ConversationMessage[]> {
  const groups = new Map<number, ConversationMessage[]>();
  for (const message of messages) {
    const at = findPageIndex(pages, message);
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
export function createPages(
  from: number | undefined,
  messages: readonly ConversationMessage[],
): MessagePage[] {
  const first = (at: number) => (messages[at] as ConversationMessage).conversationMessageId;
  if (messages.length <= 2 * PAGE_SIZE)
    return messages.length ? [{ firstMessageId: from ?? first(0), messages }] : [];
  const pages: MessagePage[] = [];
  for (let at = 0; at < messages.length; at += PAGE_SIZE) {
    pages.push({
      firstMessageId: at || from === undefined ? first(at) : from,
      messages: messages.slice(at, at + PAGE_SIZE),
    });
  }
  return pages;
}
