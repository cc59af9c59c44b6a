import { inject, Service } from '@angular/core';
import { StoreCollection, type StoreRows } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { hasDraft } from '@app/session/data/written-here';
import type { Conversation, ConversationMessage, Draft } from '@common/wire/chats';
import { BehaviorSubject, type Observable } from 'rxjs';
import { isBroadcastMessage } from './chat-list';
import { ChatMergeWorkerService } from './chat-merge-worker.service';
import { insertUnsentMessages, isSent } from './message-merge';
import { createPages, findPageIndex, groupByPage, PAGE_SIZE, type MessagePage } from './message-pages';

type ConversationRow = StoreRows[StoreCollection.CONVERSATIONS];

type UnsentMessageRow = StoreRows[StoreCollection.UNSENT_MESSAGES];

/** When a chat is opened, pages are loaded until it has at least so many messages. */
const MIN_MESSAGES_IN_OPEN_CHAT = PAGE_SIZE / 2;
/** The number of pages that stay in memory when a chat is closed. */
const PAGES_IN_CLOSED_CHAT = 2;

interface StoredConversation {
  conversation: Conversation;
  /** The messages on the device, with the oldest first. Only the last pages are loaded into memory. */
  pages: MessagePage[];
  /** The draft as it is stored on the device. */
  draft: Draft;
}

/** Returns a changed conversation, or undefined if nothing has to change. */
export type ConversationChange = (conversation: Conversation) => Conversation | undefined;

/**
 * Stores the person's conversations on the device. Only the newest messages are in memory, and older ones are loaded
 * when they are needed. Changes to the same conversation run one after another, so that none is lost.
 */
@Service()
export class StoredConversationsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly merger = inject(ChatMergeWorkerService);

  private readonly storedConversations = new Map<number, StoredConversation>();
  private readonly published = new BehaviorSubject<readonly Conversation[] | undefined>(undefined);
  /** The last change of each conversation that is still running. The next change waits for it. */
  private readonly lastTasks = new Map<number, Promise<unknown>>();
  private willPublish = false;

  /** All conversations on the device. Undefined until they are loaded. */
  readonly conversations: Observable<readonly Conversation[] | undefined> = this.published;

  constructor() {
    this.store.isLoaded.subscribe((isLoaded) => {
      const isSignedOut = !isLoaded;
      if (isSignedOut) {
        this.storedConversations.clear();
        this.lastTasks.clear();
        this.published.next(undefined);
      }
    });
  }

  get isLoaded(): boolean {
    return !!this.published.value;
  }

  get list(): Conversation[] {
    return [...this.storedConversations.values()].map(({ conversation }) => conversation);
  }

  get(conversationId: number): Conversation | undefined {
    return this.storedConversations.get(conversationId)?.conversation;
  }

  async load(): Promise<void> {
    const [rows, unsentRows, drafts] = await Promise.all([
      this.store.getCollectionData(StoreCollection.CONVERSATIONS),
      this.store.getCollectionData(StoreCollection.UNSENT_MESSAGES),
      this.store.getCollectionData(StoreCollection.DRAFTS),
    ]);
    await this.moveDrafts(rows.filter(hasDraft));
    const hasOldKey = ({ uuid, message }: UnsentMessageRow) => uuid !== unsentMessageKey(message);
    await this.updateUnsentKeys(unsentRows.filter(hasOldKey));
    const unsentMessages = unsentRows.map(({ message }) => message);
    for (const row of rows) {
      const { conversationId } = row;
      const separateDraft = drafts.find((draft) => draft.conversationId === conversationId);
      const draft = pickDraft(separateDraft ?? row);
      const unsentInChat = unsentMessages.filter((message) => message.conversationId === conversationId);
      this.storedConversations.set(conversationId, createStoredConversation(row, draft, unsentInChat));
    }
    this.published.next(this.list);
  }

  /** Moves unsent messages to their new key. Older versions of the app used only the time of sending. */
  private async updateUnsentKeys(rows: UnsentMessageRow[]): Promise<void> {
    if (!rows.length) return;

    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const newRows = rows.map(({ message }) => toUnsentMessageRow(message));
    await this.store.updateStore({ collectionName, row: newRows });
    const oldKeys = rows.map(({ uuid }) => uuid);
    await this.store.dropRows(collectionName, oldKeys);
  }

  /** Moves drafts to their own collection. Older versions of the app stored them with the conversation. */
  private async moveDrafts(rows: ConversationRow[]): Promise<void> {
    if (!rows.length) return;

    const drafts = rows.map((row) => ({ conversationId: row.conversationId, ...pickDraft(row) }));
    await this.store.updateStore({ collectionName: StoreCollection.DRAFTS, row: drafts });
    const emptyDraft = pickDraft();
    const rowsWithoutDraft = rows.map((row) => ({ ...row, ...emptyDraft }));
    await this.store.updateStore({ collectionName: StoreCollection.CONVERSATIONS, row: rowsWithoutDraft });
  }

  /** Changes a conversation. Returns the new version, or the current one if nothing has changed. */
  change(conversationId: number, createVersion: ConversationChange): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      const changed = stored && createVersion(stored.conversation);
      if (stored && changed) {
        await this.saveConversation(stored, { ...changed, messages: stored.conversation.messages });
      }
      return this.get(conversationId);
    });
  }

  /**
   * Stores a new version of a conversation, which `createVersion` makes from the current one. The messages of both
   * versions are kept.
   */
  upsert(
    conversationId: number,
    createVersion: (currentVersion?: Conversation) => Conversation,
  ): Promise<Conversation> {
    return this.runAfterPrevious(conversationId, async () => {
      const existing = this.storedConversations.get(conversationId);
      const newVersion = createVersion(existing?.conversation);
      const stored = existing ?? { conversation: { ...newVersion, messages: [] }, pages: [], draft: {} };
      this.storedConversations.set(conversationId, stored);
      const { messages: storedMessages } = stored.conversation;
      const newMessages = newVersion.messages.filter((message) => !storedMessages.includes(message));
      if (newMessages.length) {
        const updateOtherFields = () => newVersion;
        await this.addMessages(stored, newMessages, { createVersion: updateOtherFields });
      } else {
        await this.saveConversation(stored, { ...newVersion, messages: storedMessages });
      }
      return stored.conversation;
    });
  }

  async remove(conversationIds: number[]): Promise<void> {
    const pageNames: string[] = [];
    for (const id of conversationIds) {
      const pages = this.storedConversations.get(id)?.pages ?? [];
      pageNames.push(...pages.map(({ firstMessageId }) => pageName(id, firstMessageId)));
      this.storedConversations.delete(id);
    }
    this.schedulePublishing();
    await this.store.dropRows(StoreCollection.CONVERSATIONS, conversationIds);
    await this.store.dropRows(StoreCollection.CONVERSATION_MESSAGES, pageNames);
    await this.store.dropRows(StoreCollection.DRAFTS, conversationIds);
  }

  /** Changes a conversation without storing this on the device. */
  changeInMemory(conversationId: number, createVersion: ConversationChange): void {
    const stored = this.storedConversations.get(conversationId);
    const changed = stored && createVersion(stored.conversation);
    if (stored && changed) {
      stored.conversation = { ...changed, messages: stored.conversation.messages };
      this.schedulePublishing();
    }
  }

  async storeDraft(conversationId: number): Promise<void> {
    const stored = this.storedConversations.get(conversationId);
    if (!stored) return;

    const draft = pickDraft(stored.conversation);
    stored.draft = draft;
    const collectionName = StoreCollection.DRAFTS;
    if (hasDraft(draft)) {
      await this.store.updateStore({ collectionName, row: { conversationId, ...draft } });
    } else {
      await this.store.dropRows(collectionName, [conversationId]);
    }
  }

  /** Stores an unsent message immediately, even before it is added to its conversation. */
  async storeUnsentMessage(message: ConversationMessage): Promise<void> {
    if (!this.storedConversations.has(message.conversationId)) return;

    const row = toUnsentMessageRow(message);
    await this.store.updateStore({ collectionName: StoreCollection.UNSENT_MESSAGES, row });
  }

  /** Merges messages into a conversation, and applies `change` in the same step. */
  mergeMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
    createVersion?: ConversationChange,
  ): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      if (stored) {
        await this.addMessages(stored, messages, { createVersion });
      }
      return stored?.conversation;
    });
  }

  /** Changes messages that are in memory. `createVersion` returns undefined for each message that stays as it is. */
  changeMessages(
    conversationId: number,
    createVersion: (message: ConversationMessage) => ConversationMessage | undefined,
  ): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      if (!stored) return undefined;

      const { messages } = stored.conversation;
      const changedMessages = messages.flatMap((message) => createVersion(message) ?? []);
      if (changedMessages.length) {
        await this.addMessages(stored, changedMessages, { replacesMessages: true });
      }
      return stored.conversation;
    });
  }

  /** Loads unsent messages from other tabs, which may be closed by now, and shows them in this tab. */
  async loadUnsentOfAllTabs(): Promise<ConversationMessage[]> {
    const rows = await this.store.getRowsOfAllTabs(StoreCollection.UNSENT_MESSAGES);
    const addedMessages: ConversationMessage[] = [];
    for (const row of rows) {
      const isAdded = await this.addUnsentMessage(row);
      if (isAdded) {
        addedMessages.push(row.message);
      }
    }
    return addedMessages;
  }

  /** Adds an unsent message to its conversation. Returns false if it is already there, or if it was sent meanwhile. */
  private addUnsentMessage({ uuid, message }: UnsentMessageRow): Promise<boolean> {
    return this.runAfterPrevious(message.conversationId, async () => {
      const stored = this.storedConversations.get(message.conversationId);
      if (!stored) return false;

      const hasUnsentMessage = () =>
        stored.conversation.messages.some((other) => !isSent(other) && unsentMessageKey(other) === uuid);
      if (hasUnsentMessage()) return false;

      await this.addMessages(stored, [message]);
      // If the conversation already had the sent version of this message, the two were merged.
      const wasAlreadySent = !hasUnsentMessage();
      if (wasAlreadySent) {
        await this.store.dropRows(StoreCollection.UNSENT_MESSAGES, [uuid]);
      }
      return !wasAlreadySent;
    });
  }

  /** Removes a message that was never sent. */
  removeUnsent(conversationId: number, sentLocal: number): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      if (!stored) return undefined;

      const { conversation } = stored;
      const messages = conversation.messages.filter(
        (message) => isSent(message) || message.sentLocal !== sentLocal,
      );
      await this.saveConversation(stored, { ...conversation, messages });
      return stored.conversation;
    });
  }

  /** Loads a conversation's newest messages, so that it can be shown. */
  loadNewestMessages(conversationId: number): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      if (stored) {
        await this.loadNewestPages(stored);
      }
      return stored?.conversation;
    });
  }

  /** Removes all but the newest messages from memory. */
  unloadOlderMessages(conversationId: number): Promise<void> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      if (!stored) return;

      const firstRemainingPage = stored.pages.length - PAGES_IN_CLOSED_CHAT;
      stored.pages = stored.pages.map((page, index) =>
        index < firstRemainingPage ? withoutMessages(page) : page,
      );
      this.updateMessagesInMemory(stored);
    });
  }

  /** Loads older messages from the device. Returns false if there are none. */
  loadOlderMessages(conversationId: number): Promise<boolean> {
    return this.runAfterPrevious(conversationId, async () => {
      const stored = this.storedConversations.get(conversationId);
      return stored ? this.loadPreviousPage(stored) : false;
    });
  }

  /** The id of the oldest message on the device, or 0 if there is none. */
  oldestMessageId(conversationId: number): number {
    const [firstPage] = this.storedConversations.get(conversationId)?.pages ?? [];
    return firstPage?.firstMessageId ?? 0;
  }

  /** Finds a message on the device, even if it isn't in memory. */
  async findMessage(
    conversationId: number,
    conversationMessageId: number,
  ): Promise<ConversationMessage | undefined> {
    const stored = this.storedConversations.get(conversationId);
    if (!stored) return undefined;

    const hasId = (message: ConversationMessage) => message.conversationMessageId === conversationMessageId;
    const messageInMemory = stored.conversation.messages.find(hasId);
    if (messageInMemory) return messageInMemory;

    const page = stored.pages[findPageIndex(stored.pages, { conversationMessageId })];
    if (!page || page.messages) return undefined;

    const pageMessages = await this.readPage(conversationId, page);
    return pageMessages.find(hasId);
  }

  /** Reads all messages of a conversation on the device, beginning with the newest page. They aren't kept in memory. */
  async *readMessagePages(conversationId: number): AsyncGenerator<readonly ConversationMessage[]> {
    const pages = this.storedConversations.get(conversationId)?.pages ?? [];
    for (const page of [...pages].reverse()) {
      yield page.messages ?? (await this.readPage(conversationId, page));
    }
  }

  /** Starts a task when the previous one for this conversation has succeeded or failed. */
  private runAfterPrevious<T>(conversationId: number, startTask: () => Promise<T>): Promise<T> {
    const previousTask = this.lastTasks.get(conversationId) ?? Promise.resolve();
    const task = previousTask.then(startTask);
    const finished = task.catch(() => undefined);
    this.lastTasks.set(conversationId, finished);
    void finished.then(() => {
      const isLastTask = this.lastTasks.get(conversationId) === finished;
      if (isLastTask) {
        this.lastTasks.delete(conversationId);
      }
    });
    return task;
  }

  /**
   * Adds messages to a conversation, and stores it. If a message already exists, the two versions are merged. With
   * `replacesMessages`, the new version replaces the old one completely.
   */
  private async addMessages(
    stored: StoredConversation,
    newMessages: readonly ConversationMessage[],
    {
      createVersion,
      replacesMessages = false,
    }: { createVersion?: ConversationChange; replacesMessages?: boolean } = {},
  ): Promise<void> {
    await this.loadNewestPages(stored);
    const { sentMessages, unsentMessages } = await this.mergeWithUnsentMessages(stored, newMessages);
    const { pages, changedPages } = await this.addMessagesToPages(stored, sentMessages, replacesMessages);
    stored.pages = pages;
    const messages = messagesInMemory(pages, unsentMessages);
    const merged = { ...stored.conversation, messages };
    const changed = createVersion?.(merged) ?? merged;
    await this.saveConversation(stored, { ...changed, messages }, changedPages);
  }

  /**
   * Merges new messages with the unsent ones of a conversation. A new message may be the server's version of an unsent
   * one, which it then replaces. Both have the same `sentLocal`.
   */
  private async mergeWithUnsentMessages(
    { conversation }: StoredConversation,
    newMessages: readonly ConversationMessage[],
  ): Promise<{ sentMessages: ConversationMessage[]; unsentMessages: ConversationMessage[] }> {
    const timesOfNewMessages = new Set(newMessages.map(({ sentLocal }) => sentLocal));
    const unsentMessages = conversation.messages.filter((message) => !isSent(message));
    const messagesToReplace = unsentMessages.filter(({ sentLocal }) => timesOfNewMessages.has(sentLocal));
    const otherUnsentMessages = unsentMessages.filter(({ sentLocal }) => !timesOfNewMessages.has(sentLocal));
    const mergedMessages = await this.merger.mergeInWorker(newMessages, messagesToReplace);
    const stillUnsentMessages = mergedMessages.filter((message) => !isSent(message));
    return {
      sentMessages: mergedMessages.filter(isSent),
      unsentMessages: [...otherUnsentMessages, ...stillUnsentMessages],
    };
  }

  /** Adds sent messages to their pages. Returns all pages of the conversation, and those that have to be stored. */
  private async addMessagesToPages(
    { conversation, pages: currentPages }: StoredConversation,
    sentMessages: readonly ConversationMessage[],
    replacesMessages: boolean,
  ): Promise<{ pages: MessagePage[]; changedPages: MessagePage[] }> {
    const { conversationId } = conversation;
    const pages = [...currentPages];
    const changedPages: MessagePage[] = [];
    // The last page comes first, because a divided page changes the indexes of those behind it.
    const messagesByPage = [...groupByPage(pages, sentMessages)].sort(([first], [second]) => second - first);
    for (const [pageIndex, newMessages] of messagesByPage) {
      const page = pages[pageIndex];
      const newPages = await this.addMessagesToPage(conversationId, page, newMessages, replacesMessages);
      changedPages.push(...newPages);
      replacePage(pages, pageIndex, newPages);
    }
    return { pages, changedPages };
  }

  /** Adds messages to a page. Returns the new version of the page, or several pages if there are too many messages. */
  private async addMessagesToPage(
    conversationId: number,
    page: MessagePage | undefined,
    newMessages: readonly ConversationMessage[],
    replacesMessages: boolean,
  ): Promise<MessagePage[]> {
    let existingMessages: readonly ConversationMessage[] = [];
    if (page) {
      existingMessages = page.messages ?? (await this.readPage(conversationId, page));
    }
    if (replacesMessages) {
      const newIds = new Set(newMessages.map(({ conversationMessageId }) => conversationMessageId));
      existingMessages = existingMessages.filter((message) => !newIds.has(message.conversationMessageId));
    }
    const mergedMessages = await this.merger.mergeInWorker(newMessages, existingMessages);
    return createPages(page?.firstMessageId, mergedMessages);
  }

  private async loadNewestPages(stored: StoredConversation): Promise<void> {
    const countMessages = () => stored.pages.reduce((sum, { messages = [] }) => sum + messages.length, 0);
    let hasOlderPages = true;
    while (hasOlderPages && countMessages() < MIN_MESSAGES_IN_OPEN_CHAT) {
      hasOlderPages = await this.loadPreviousPage(stored);
    }
  }

  /** Loads the last page that isn't in memory yet. Returns false if there is none. */
  private async loadPreviousPage(stored: StoredConversation): Promise<boolean> {
    const pagesToLoad = stored.pages.filter(({ messages }) => !messages);
    const newestPage = pagesToLoad.at(-1);
    if (!newestPage) return false;

    const messages = await this.readPage(stored.conversation.conversationId, newestPage);
    const loadedPage = { ...newestPage, messages };
    stored.pages = stored.pages.map((page) => (page === newestPage ? loadedPage : page));
    this.updateMessagesInMemory(stored);
    return true;
  }

  /** Updates the conversation's messages from the pages in memory. */
  private updateMessagesInMemory(stored: StoredConversation): void {
    const { conversation, pages } = stored;
    const unsentMessages = conversation.messages.filter((message) => !isSent(message));
    stored.conversation = { ...conversation, messages: messagesInMemory(pages, unsentMessages) };
    this.schedulePublishing();
  }

  private async readPage(
    conversationId: number,
    { firstMessageId }: MessagePage,
  ): Promise<ConversationMessage[]> {
    const name = pageName(conversationId, firstMessageId);
    const row = await this.store.getCollectionRowPk(StoreCollection.CONVERSATION_MESSAGES, name);
    return row?.messages ?? [];
  }

  /** Shows a changed conversation immediately, and then stores the changes. */
  private async saveConversation(
    stored: StoredConversation,
    changed: Conversation,
    changedPages: MessagePage[] = [],
  ): Promise<void> {
    const { conversationId, messages } = changed;
    const previous = stored.conversation;
    const current = withUpdatedLatestMessage({ ...changed });
    const hasNormalMessage = messages.some((message) => !isBroadcastMessage(message));
    if (previous.hasTalk || hasNormalMessage) {
      current.hasTalk = true;
    }
    stored.conversation = current;
    this.schedulePublishing();

    // When a draft is sent, it has to be removed from the device. Otherwise it would reappear after a restart.
    const isDraftChanged = DRAFT_FIELDS.some((field) => stored.draft[field] !== changed[field]);
    await Promise.all([
      this.savePages(conversationId, changedPages),
      this.saveUnsentMessages(previous, current),
      isDraftChanged ? this.storeDraft(conversationId) : undefined,
      this.store.updateStore({
        collectionName: StoreCollection.CONVERSATIONS,
        row: [toConversationRow(stored)],
      }),
    ]);
  }

  private async savePages(conversationId: number, pages: MessagePage[]): Promise<void> {
    if (!pages.length) return;

    const rows = pages.map(({ firstMessageId, messages = [] }) => ({
      name: pageName(conversationId, firstMessageId),
      messages: [...messages],
    }));
    await this.store.updateStore({ collectionName: StoreCollection.CONVERSATION_MESSAGES, row: rows });
  }

  /** Stores new unsent messages, and removes those that were sent or deleted. */
  private async saveUnsentMessages(previous: Conversation, current: Conversation): Promise<void> {
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const previousMessages = previous.messages.filter((message) => !isSent(message));
    const currentMessages = current.messages.filter((message) => !isSent(message));
    const newMessages = currentMessages.filter((message) => !previousMessages.includes(message));
    const currentKeys = new Set(currentMessages.map(unsentMessageKey));
    const removedKeys = previousMessages.map(unsentMessageKey).filter((key) => !currentKeys.has(key));
    if (newMessages.length) {
      await this.store.updateStore({ collectionName, row: newMessages.map(toUnsentMessageRow) });
    }
    if (removedKeys.length) {
      await this.store.dropRows(collectionName, removedKeys);
    }
  }

  /** Combines several changes, so that the pages of the app are updated only once. */
  private schedulePublishing(): void {
    if (this.willPublish) return;

    this.willPublish = true;
    queueMicrotask(() => {
      this.willPublish = false;
      if (this.isLoaded) {
        this.published.next(this.list);
      }
    });
  }
}

/** The conversation as it is after the start: until it is opened, only its latest message is in memory. */
function createStoredConversation(
  row: ConversationRow,
  draft: Draft,
  unsentMessages: readonly ConversationMessage[],
): StoredConversation {
  const { pages, ...conversation } = row;
  const latestMessages = conversation.latestMessage ? [conversation.latestMessage] : [];
  const messages = insertUnsentMessages(latestMessages, unsentMessages);
  return {
    draft,
    conversation: { ...conversation, ...draft, messages },
    pages: pages.map((firstMessageId) => ({ firstMessageId })),
  };
}

function messagesInMemory(
  pages: readonly MessagePage[],
  unsentMessages: readonly ConversationMessage[],
): ConversationMessage[] {
  const sentMessages = pages.flatMap(({ messages }) => messages ?? []);
  return insertUnsentMessages(sentMessages, unsentMessages);
}

/**
 * Replaces a page by its new version, which may be divided into several pages. If the index is -1, the new pages have
 * older messages than all others, and are inserted before them.
 */
function replacePage(pages: MessagePage[], pageIndex: number, newPages: readonly MessagePage[]): void {
  const isOlderThanAll = pageIndex === -1;
  const replacedPage = isOlderThanAll ? undefined : pages[pageIndex];
  // The new pages only stay in memory if the replaced page was in memory, or else the page after them.
  const nearestPage = replacedPage ?? pages[0];
  const staysInMemory = !nearestPage || !!nearestPage.messages;
  const insertedPages = staysInMemory ? newPages : newPages.map(withoutMessages);
  if (isOlderThanAll) {
    pages.unshift(...insertedPages);
  } else {
    pages.splice(pageIndex, 1, ...insertedPages);
  }
}

/** The page after its messages were removed from memory. They are still on the device. */
const withoutMessages = ({ firstMessageId }: MessagePage): MessagePage => ({ firstMessageId });

/** The key under which a page is stored. */
const pageName = (conversationId: number, firstMessageId: number) => `${conversationId}.${firstMessageId}`;

/** The key under which an unsent message is stored. */
const unsentMessageKey = ({ conversationId, sentLocal, sendUuid = '' }: ConversationMessage) =>
  `${conversationId}.${sentLocal}${sendUuid && `.${sendUuid}`}`;

const toUnsentMessageRow = (message: ConversationMessage): UnsentMessageRow => ({
  uuid: unsentMessageKey(message),
  message,
});

const DRAFT_FIELDS = [
  'pendingMessageText',
  'pendingMarkup',
  'pendingDocuments',
  'pendingQuotedMessage',
] as const satisfies (keyof Draft)[];

/** Picks the fields of a draft. Empty fields are included, so that they overwrite those of an older draft. */
export const pickDraft = (source: Draft = {}): Draft =>
  Object.fromEntries(DRAFT_FIELDS.map((field) => [field, source[field]]));

/**
 * Updates `latestMessage` when this message has changed. Until the conversation is opened, it is the only message in
 * memory.
 */
function withUpdatedLatestMessage(conversation: Conversation): Conversation {
  const { latestMessage, messages } = conversation;
  if (!latestMessage) return conversation;

  const { conversationMessageId } = latestMessage;
  const currentVersion = messages.find((message) => message.conversationMessageId === conversationMessageId);
  return currentVersion ? { ...conversation, latestMessage: currentVersion } : conversation;
}

/** The conversation as it is stored. Its messages and its draft have collections of their own. */
function toConversationRow({ conversation, pages }: StoredConversation): ConversationRow {
  // Drafts are stored in their own collection.
  const emptyDraft = pickDraft();
  const row: Partial<Conversation> & ConversationRow = {
    ...conversation,
    ...emptyDraft,
    pages: pages.map(({ firstMessageId }) => firstMessageId),
  };
  delete row.messages;
  return row;
}
