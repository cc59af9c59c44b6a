import type { Draft } from '@common/wire/chats';
import { StoreCollection, type Stored, type StoreRows } from './store/schema';
import type { StoreWorkerAdapterService } from './store/store-worker-adapter.service';

const { CONVERSATIONS, DRAFTS, UNSENT_MESSAGES, UNSAVED_PAGES } = StoreCollection;

/** The folder with the photos and other files of unsent messages. */
export const unsentFilesFolder = 'unsent';

/** The folder with the files of unsent newsfeed posts. It contains a folder for each post. */
export const unsentPostsFolder = 'posts';

/** What the person has written and the server doesn't have yet. */
export interface UnsentTexts {
  unsent: Stored<StoreRows[StoreCollection.UNSENT_MESSAGES]>[];
  /** Missing if an older version of the app has stored these texts. In that version, a draft was a part of its chat. */
  drafts?: Stored<StoreRows[StoreCollection.DRAFTS]>[];
  /** The chats with unsent messages or drafts. */
  chats: Stored<StoreRows[StoreCollection.CONVERSATIONS]>[];
  /** Unsaved texts for the website of `club`. */
  pages: Stored<StoreRows[StoreCollection.UNSAVED_PAGES]>[];
  club: string;
}

export function hasDraft(draft: Draft): boolean {
  const { pendingMessageText, pendingMarkup, pendingDocuments, pendingQuotedMessage } = draft;
  return !!(pendingMessageText || pendingMarkup || pendingDocuments?.length || pendingQuotedMessage);
}

/** Reads all texts that would be lost by a sign-out. Other tabs lose theirs as well, so these are included. */
export async function readUnsentTexts(store: StoreWorkerAdapterService, club: string): Promise<UnsentTexts> {
  const [unsent, drafts, allChats, pages] = await Promise.all([
    store.getRowsOfAllTabs(UNSENT_MESSAGES),
    store.getRowsOfAllTabs(DRAFTS),
    store.getCollectionData(CONVERSATIONS),
    // Reading these rows fails while the person is changing to another club.
    store.getRowsOfAllTabs(UNSAVED_PAGES).catch(() => []),
  ]);
  const messages = unsent.map(({ message }) => message);
  const unsentChatIds = new Set([...messages, ...drafts].map(({ conversationId }) => conversationId));
  // In data from an older version of the app, a draft may still be a part of its chat.
  const unsentChats = allChats.filter((chat) => unsentChatIds.has(chat.conversationId) || hasDraft(chat));
  // The app loads the messages again, so the chats are stored without them.
  const chats = unsentChats.map((chat) => ({
    ...chat,
    latestMessage: null,
    latestMessageId: null,
    pages: [],
  }));
  return { unsent, drafts, chats, pages, club };
}

/** Stores unsent messages and drafts in the new database. Call this before the chats are read. */
export function restoreMessages(store: StoreWorkerAdapterService, texts: UnsentTexts): void {
  const { unsent, drafts = [], chats } = texts;
  if (!chats.length) return;

  void store.updateStore({ collectionName: UNSENT_MESSAGES, row: unsent });
  void store.updateStore({ collectionName: DRAFTS, row: drafts });
  void store.updateStore({ collectionName: CONVERSATIONS, row: chats });
}

/** Stores unsaved website texts. Call this when the database of their club is open. */
export function restoreWebsitePages(store: StoreWorkerAdapterService, { pages }: UnsentTexts): void {
  void store.updateStore({ collectionName: UNSAVED_PAGES, row: pages });
}
