import type { Draft } from '@common/wire/chats';
import { StoreCollection, type Stored, type StoreRows } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, DRAFTS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;

/** The folder with the photos and other files of unsent messages. */
export const unsentFilesFolder = 'unsent';

/** The folder with the files of unsent newsfeed posts. Each post has its own folder in it. */
export const unsentPostsFolder = 'posts';

/** What the person has written and only this device has. All other data comes from the server. */
export interface UnsentTexts {
  unsent: Stored<StoreRows[StoreCollection.UNSENT_MESSAGES]>[];
  /** Missing if an older version stored this data. There, a draft was a part of its chat. */
  drafts?: Stored<StoreRows[StoreCollection.DRAFTS]>[];
  /** The chats with unsent messages or drafts. */
  chats: Stored<StoreRows[StoreCollection.CONVERSATIONS]>[];
  /** Unsaved texts for the website of `club`. */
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

export async function readUnsentTexts(store: StoreWorkerAdapterService, club: string): Promise<UnsentTexts> {
  const [unsent, drafts, all, pages] = await Promise.all([
    // Other tabs are about to lose their data as well, so theirs is included.
    store.getRowsOfAllTabs(UNSENT_MESSAGES),
    store.getRowsOfAllTabs(DRAFTS),
    store.getCollectionData(CONVERSATIONS),
    // This fails while the person is changing to another club.
    store.getRowsOfAllTabs(UNSAVED_PAGES).catch(() => []),
  ]);
  const waiting = new Set(
    [...unsent.map(({ message }) => message), ...drafts].map(({ conversationId }) => conversationId),
  );
  const chats = all
    // In data from an older version, a draft may still be a part of its chat.
    .filter((chat) => waiting.has(chat.conversationId) || hasDraft(chat))
    .map((chat) => ({ ...chat, latestMessage: null, latestMessageId: null, pages: [] }));
  return { unsent, drafts, chats, pages, club };
}

/** Stores unsent messages and drafts in the new database. Call this before the chats are read. */
export function restoreMessages(
  store: StoreWorkerAdapterService,
  { unsent, drafts = [], chats }: UnsentTexts,
): void {
  if (!chats.length) return;
  void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
  void store.updateStore({ collectionName: DRAFTS, row: drafts });
  void store.updateStore({ collectionName: CONVERSATIONS, row: chats });
}

/** Stores unsaved website texts. Call this when the database of their club is open. */
export function restoreWebsitePages(store: StoreWorkerAdapterService, { pages }: UnsentTexts): void {
  void store.updateStore({ collectionName: UNSAVED_PAGES, row: pages });
}
