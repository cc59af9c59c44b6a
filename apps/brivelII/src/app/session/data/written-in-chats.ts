import { StoreCollection } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, UNSENT_MESSAGES } = StoreCollection;

/**
 * Messages that aren't sent, and what is being written: only the device has them. Answers with what puts them into the
 * next database, where the chats themselves come from the server.
 */
export async function takeWrittenInChats(store: StoreWorkerAdapterService): Promise<() => void> {
  const [unsent, chats] = await Promise.all([
    store.getCollectionData(UNSENT_MESSAGES),
    store.getCollectionData(CONVERSATIONS),
  ]);
  const waiting = new Set(unsent.map(({ message }) => message.conversationId));
  const written = chats
    .filter(
      ({ conversationId, pendingMessageText, pendingMarkup, pendingDocuments }) =>
        waiting.has(conversationId) || pendingMessageText || pendingMarkup || pendingDocuments?.length,
    )
    .map((chat) => ({ ...chat, latestMessage: null, latestMessageId: null, pages: [] }));
  return () => {
    if (!written.length) return;
    void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
    void store.updateStore({ collectionName: CONVERSATIONS, row: written });
  };
}
