import { StoreCollection } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;

/** Puts what somebody wrote into the databases that follow. */
interface Written {
  /** Of chats, which come from the server themselves. */
  keepMessages: () => void;
  /** Of the website of the club that was current. */
  keepPages: () => void;
}

/** What only the device has: messages that aren't sent, what is being written, and pages that couldn't be saved. */
export async function takeWritten(store: StoreWorkerAdapterService): Promise<Written> {
  const [unsent, chats, pages] = await Promise.all([
    store.getCollectionData(UNSENT_MESSAGES),
    store.getCollectionData(CONVERSATIONS),
    // A club that is just being changed has none to give.
    store.getCollectionData(UNSAVED_PAGES).catch(() => []),
  ]);
  const waiting = new Set(unsent.map(({ message }) => message.conversationId));
  const written = chats
    .filter(
      ({ conversationId, pendingMessageText, pendingMarkup, pendingDocuments }) =>
        waiting.has(conversationId) || pendingMessageText || pendingMarkup || pendingDocuments?.length,
    )
    .map((chat) => ({ ...chat, latestMessage: null, latestMessageId: null, pages: [] }));
  return {
    keepMessages: () => {
      if (!written.length) return;
      void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
      void store.updateStore({ collectionName: CONVERSATIONS, row: written });
    },
    keepPages: () => {
      if (pages.length) void store.updateStore({ collectionName: UNSAVED_PAGES, row: pages });
    },
  };
}
