import type { ConversationMessage } from '@common/wire/chats';

/** The number of messages that are stored together on the device. A page with more than twice as many is divided. */
export const PAGE_SIZE = 50;

/** Messages that are stored together on the device, in their order. */
export interface MessagePage {
  /**
   * The id of the page's first message when the page was created. Older messages belong to the previous page, so this
   * never changes and is also the id of the page.
   */
  firstMessageId: number;
  /** Undefined while the messages are only in the device's storage. */
  messages?: readonly ConversationMessage[];
}

/** The index of the page to which a message belongs, or -1 if the message is older than all pages. */
export function findPageIndex(
  pages: readonly MessagePage[],
  { conversationMessageId }: Pick<ConversationMessage, 'conversationMessageId'>,
): number {
  // A binary search for the first page that begins after the message.
  let low = 0;
  let high = pages.length;
  while (low < high) {
    const middle = Math.floor((low + high) / 2);
    const { firstMessageId } = pages[middle] as MessagePage;
    if (firstMessageId <= conversationMessageId) {
      low = middle + 1;
    } else {
      high = middle;
    }
  }
  const nextPageIndex = low;
  return nextPageIndex - 1;
}

/** Groups messages by the index of their page. */
export function groupByPage(
  pages: readonly MessagePage[],
  messages: readonly ConversationMessage[],
): Map<number, ConversationMessage[]> {
  const messagesByPage = new Map<number, ConversationMessage[]>();
  for (const message of messages) {
    const pageIndex = findPageIndex(pages, message);
    const pageMessages = messagesByPage.get(pageIndex) ?? [];
    pageMessages.push(message);
    messagesByPage.set(pageIndex, pageMessages);
  }
  return messagesByPage;
}

/**
 * Creates a page with these messages, or several pages if there are too many. If they replace an existing page, the
 * first new page gets its id, `existingPageId`.
 */
export function createPages(
  existingPageId: number | undefined,
  messages: readonly ConversationMessage[],
): MessagePage[] {
  const fitsOnePage = messages.length <= 2 * PAGE_SIZE;
  const pageSize = fitsOnePage ? messages.length : PAGE_SIZE;
  const pages: MessagePage[] = [];
  for (let start = 0; start < messages.length; start += pageSize) {
    const firstMessage = messages[start] as ConversationMessage;
    pages.push({
      firstMessageId: firstMessage.conversationMessageId,
      messages: messages.slice(start, start + pageSize),
    });
  }
  const [firstPage] = pages;
  const replacesPage = existingPageId !== undefined;
  if (firstPage && replacesPage) {
    firstPage.firstMessageId = existingPageId;
  }
  return pages;
}
