import type { Draft } from '@common/wire/chats';
import { StoreCollection, type Stored, type StoreRows } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, DRAFTS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;

/** The folder of photos and other files whose messages are on their way. */
export const unsentFiles = 'unsent';

/** The same of posts in the newsfeed: one folder for each. */
export const unsentPosts = 'posts';

/** What somebody wrote and only the device has. All else comes from the server. */
export interface Written {
  unsent: Stored<StoreRows[StoreCollection.UNSENT_MESSAGES]>[];
  /** Not in what was put away while a draft was a part of its chat. */
  drafts?: Stored<StoreRows[StoreCollection.DRAFTS]>[];
  /** In which messages wait, or are being written. */
  chats: Stored<StoreRows[StoreCollection.CONVERSATIONS]>[];
  /** For the website of this club. */
  pages: Stored<StoreRows[StoreCollection.UNSAVED_PAGES]>[];
  club: string;
}

export const hasDraft = ({
  pendingMessageText,
  pendingMarkup,
  pendingDocuments,
  pendingQuotedMessage,
}: Draft): boolean =>
  !!(pendingMessageText || pendingMarkup || pendingDocuments?.length || pendingQuotedMessage);

export async function takeWritten(store: StoreWorkerAdapterService, club: string): Promise<Written> {
  const [unsent, drafts, all, pages] = await Promise.all([
    // Other tabs lose theirs at the same moment.
    store.getRowsOfAllTabs(UNSENT_MESSAGES),
    store.getRowsOfAllTabs(DRAFTS),
    store.getCollectionData(CONVERSATIONS),
    // A club that is just being changed has none to give.
    store.getRowsOfAllTabs(UNSAVED_PAGES).catch(() => []),
  ]);
  const waiting = new Set(
    [...unsent.map(({ message }) => message), ...drafts].map(({ conversationId }) => conversationId),
  );
  const chats = all
    // A draft may still be a part of its chat, until the chats are read.
    .filter((chat) => waiting.has(chat.conversationId) || hasDraft(chat))
    .map((chat) => ({ ...chat, latestMessage: null, latestMessageId: null, pages: [] }));
  return { unsent, drafts, chats, pages, club };
}

/** Into the database that follows, before anybody reads the chats there. */
export function keepMessages(
  store: StoreWorkerAdapterService,
  { unsent, drafts = [], chats }: Written,
): void {
  if (!chats.length) return;
  void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
  void store.updateStore({ collectionName: DRAFTS, row: drafts });
  void store.updateStore({ collectionName: CONVERSATIONS, row: chats });
}

/** Once their club is open. */
export function keepPages(store: StoreWorkerAdapterService, { pages }: Written): void {
  void store.updateStore({ collectionName: UNSAVED_PAGES, row: pages });
}
