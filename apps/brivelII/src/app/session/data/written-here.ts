import { StoreCollection, type Stored, type StoreRows } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;

/** Messages that aren't sent, what is being written, and the chats in which that stands. */
export interface WrittenMessages {
  unsent: Stored<StoreRows[StoreCollection.UNSENT_MESSAGES]>[];
  chats: Stored<StoreRows[StoreCollection.CONVERSATIONS]>[];
}

/** What only the device has of the person's chats. All else comes from the server. */
export async function takeMessages(store: StoreWorkerAdapterService): Promise<WrittenMessages> {
  const [unsent, all] = await Promise.all([
    store.getCollectionData(UNSENT_MESSAGES),
    store.getCollectionData(CONVERSATIONS),
  ]);
  const waiting = new Set(unsent.map(({ message }) => message.conversationId));
  const chats = all
    .filter(
      ({ conversationId, pendingMessageText, pendingMarkup, pendingDocuments }) =>
        waiting.has(conversationId) || pendingMessageText || pendingMarkup || pendingDocuments?.length,
    )
    .map((chat) => ({ ...chat, latestMessage: null, latestMessageId: null, pages: [] }));
  return { unsent, chats };
}

/** Puts it into the database that follows, before anybody reads the chats there. */
export function keepMessages(store: StoreWorkerAdapterService, { unsent, chats }: WrittenMessages): void {
  if (!chats.length) return;
  void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
  void store.updateStore({ collectionName: CONVERSATIONS, row: chats });
}

/** Pages of the current club's website that couldn't be saved; `keep` puts them into the database that follows. */
export async function takePages(store: StoreWorkerAdapterService): Promise<{ keep: () => void }> {
  // A club that is just being changed has none to give.
  const row = await store.getCollectionData(UNSAVED_PAGES).catch(() => []);
  return {
    keep: () => {
      if (row.length) void store.updateStore({ collectionName: UNSAVED_PAGES, row });
    },
  };
}
