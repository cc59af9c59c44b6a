import { inject, Injectable } from '@angular/core';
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
 * Stores the person's conversations on the device. Each has its newest messages in memory, and older ones when they are
 * needed. Changes to the same conversation run one after another, so that none is lost.
 */
@Injectable({ providedIn: 'root' })
export class StoredConversationsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly merger = inject(ChatMergeWorkerService);

  private readonly storedConversations = new Map<number, StoredConversation>();
  private readonly published = new BehaviorSubject<readonly Conversation[] | undefined>(undefined);
  private readonly lastTasks = new Map<number, Promise<unknown>>();
  private willPublish = false;

  /** All conversations on the device. Undefined until they are loaded. */
  readonly conversations: Observable<readonly Conversation[] | undefined> = this.published;

  constructor() {
    // The person has signed out, or somebody else has signed in.
    this.store.isLoaded.subscribe((isLoaded) => {
      if (isLoaded) return;
      this.storedConversations.clear();
      this.lastTasks.clear();
      this.published.next(undefined);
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
    const [rows, unsent, drafts] = await Promise.all([
      this.store.getCollectionData(StoreCollection.CONVERSATIONS),
      this.store.getCollectionData(StoreCollection.UNSENT_MESSAGES),
      this.store.getCollectionData(StoreCollection.DRAFTS),
    ]);
    await this.moveDrafts(rows.filter(hasDraft));
    await this.updateUnsentKeys(unsent.filter(({ uuid, message }) => uuid !== unsentMessageKey(message)));
    for (const row of rows) {
      const { pages, ...conversation } = row;
      const waiting = unsent
        .map(({ message }) => message)
        .filter(({ conversationId }) => conversationId === conversation.conversationId);
      const draft = pickDraft(
        drafts.find(({ conversationId: id }) => id === conversation.conversationId) ?? row,
      );
      this.storedConversations.set(conversation.conversationId, {
        draft,
        // Until the conversation is opened, only its latest message is loaded.
        conversation: {
          ...conversation,
          ...draft,
          messages: insertUnsentMessages(latestMessageAsList(conversation), waiting),
        },
        pages: pages.map((firstMessageId) => ({ firstMessageId })),
      });
    }
    this.published.next(this.list);
  }

  /** Moves unsent messages to their new key. Older versions of the app used only the time of sending. */
  private async updateUnsentKeys(rows: StoreRows[StoreCollection.UNSENT_MESSAGES][]): Promise<void> {
    if (!rows.length) return;
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const row = rows.map(({ message }) => ({ uuid: unsentMessageKey(message), message }));
    await this.store.updateStore({ collectionName, row });
    await this.store.dropRows(
      collectionName,
      rows.map(({ uuid }) => uuid),
    );
  }

  /** Moves drafts to their own collection. Older versions of the app stored them with the conversation. */
  private async moveDrafts(rows: ConversationRow[]): Promise<void> {
    if (!rows.length) return;
    const drafts = rows.map((row) => ({ conversationId: row.conversationId, ...pickDraft(row) }));
    await this.store.updateStore({ collectionName: StoreCollection.DRAFTS, row: drafts });
    const row = rows.map((old) => ({ ...old, ...pickDraft() }));
    await this.store.updateStore({ collectionName: StoreCollection.CONVERSATIONS, row });
  }

  /** Changes a conversation. Returns the new version, or the current one if nothing has changed. */
  change(conversationId: number, change: ConversationChange): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      const changed = held && change(held.conversation);
      if (held && changed) {
        await this.saveConversation(held, { ...changed, messages: held.conversation.messages });
      }
      return this.get(conversationId);
    });
  }

  /** Stores a conversation. If there is already one with this id, it is replaced, but the messages of both are kept. */
  replace(conversationId: number, make: (held?: Conversation) => Conversation): Promise<Conversation> {
    return this.runAfterPrevious(conversationId, async () => {
      const known = this.storedConversations.get(conversationId);
      const made = make(known?.conversation);
      const held = known ?? { conversation: { ...made, messages: [] }, pages: [], draft: {} };
      this.storedConversations.set(conversationId, held);
      const { messages } = held.conversation;
      const fresh = made.messages.filter((message) => !messages.includes(message));
      if (fresh.length) {
        await this.mergeIntoPages(held, fresh, () => made);
      } else {
        await this.saveConversation(held, { ...made, messages });
      }
      return held.conversation;
    });
  }

  async remove(conversationIds: number[]): Promise<void> {
    const names: string[] = [];
    for (const id of conversationIds) {
      names.push(
        ...(this.storedConversations.get(id)?.pages ?? []).map(({ firstMessageId }) =>
          pageName(id, firstMessageId),
        ),
      );
      this.storedConversations.delete(id);
    }
    this.schedulePublishing();
    await this.store.dropRows(StoreCollection.CONVERSATIONS, conversationIds);
    await this.store.dropRows(StoreCollection.CONVERSATION_MESSAGES, names);
    await this.store.dropRows(StoreCollection.DRAFTS, conversationIds);
  }

  /** Changes a conversation without storing this on the device. */
  changeInMemory(conversationId: number, change: ConversationChange): void {
    const held = this.storedConversations.get(conversationId);
    const shown = held && change(held.conversation);
    if (!held || !shown) return;
    held.conversation = { ...shown, messages: held.conversation.messages };
    this.schedulePublishing();
  }

  /** Stores the current draft of a conversation. */
  async storeDraft(conversationId: number): Promise<void> {
    const held = this.storedConversations.get(conversationId);
    if (!held) return;

    const draft = pickDraft(held.conversation);
    held.draft = draft;
    const collectionName = StoreCollection.DRAFTS;
    if (!hasDraft(draft)) {
      await this.store.dropRows(collectionName, [conversationId]);
    } else {
      await this.store.updateStore({ collectionName, row: { conversationId, ...draft } });
    }
  }

  /** Stores an unsent message immediately, even before it is added to its conversation. */
  async storeUnsentMessage(message: ConversationMessage): Promise<void> {
    if (!this.storedConversations.has(message.conversationId)) return;
    const row = { uuid: unsentMessageKey(message), message };
    await this.store.updateStore({ collectionName: StoreCollection.UNSENT_MESSAGES, row });
  }

  /** Merges messages into a conversation, and applies `change` in the same step. */
  mergeMessages(
    conversationId: number,
    messages: readonly ConversationMessage[],
    change?: ConversationChange,
  ): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      if (held) {
        await this.mergeIntoPages(held, messages, change);
      }
      return held?.conversation;
    });
  }

  /** Changes messages of a conversation that are in memory. */
  changeMessages(
    conversationId: number,
    change: (message: ConversationMessage) => ConversationMessage | undefined,
  ): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      const changed = held?.conversation.messages.flatMap((message) => change(message) ?? []) ?? [];
      if (held && changed.length) {
        await this.mergeIntoPages(held, changed, undefined, true);
      }
      return held?.conversation;
    });
  }

  /** Loads unsent messages from other tabs, which may be closed by now, and shows them in this tab. */
  async loadUnsentOfAllTabs(): Promise<ConversationMessage[]> {
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const rows = await this.store.getRowsOfAllTabs(collectionName);
    const taken: ConversationMessage[] = [];
    for (const { uuid, message } of rows) {
      const isIt = (other: ConversationMessage) => !isSent(other) && unsentMessageKey(other) === uuid;
      await this.runAfterPrevious(message.conversationId, async () => {
        const held = this.storedConversations.get(message.conversationId);
        if (!held || held.conversation.messages.some(isIt)) return;
        await this.mergeIntoPages(held, [message]);
        if (held.conversation.messages.some(isIt)) {
          taken.push(message);
        }
        // The message was sent in the meantime.
        else {
          await this.store.dropRows(collectionName, [uuid]);
        }
      });
    }
    return taken;
  }

  /** Removes a message that was never sent. */
  removeUnsent(conversationId: number, sentLocal: number): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      if (!held) return undefined;

      const { conversation } = held;
      const messages = conversation.messages.filter(
        (message) => isSent(message) || message.sentLocal !== sentLocal,
      );
      await this.saveConversation(held, { ...conversation, messages });
      return held.conversation;
    });
  }

  /** Loads a conversation's newest messages, so that it can be shown. */
  loadNewestMessages(conversationId: number): Promise<Conversation | undefined> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      if (held) {
        await this.loadNewestPages(held);
      }
      return held?.conversation;
    });
  }

  /** Removes all but the newest messages from memory. */
  unloadOlderMessages(conversationId: number): Promise<void> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      if (!held) return;
      const first = held.pages.length - 2;
      held.pages = held.pages.map((page, at) =>
        at < first ? { firstMessageId: page.firstMessageId } : page,
      );
      this.updateMessagesInMemory(held);
    });
  }

  /** Loads older messages from the device. Returns false if there are none. */
  loadOlderMessages(conversationId: number): Promise<boolean> {
    return this.runAfterPrevious(conversationId, async () => {
      const held = this.storedConversations.get(conversationId);
      return !!held && (await this.loadPreviousPage(held));
    });
  }

  /** The id of the oldest message on the device, or 0 if there is none. */
  oldestMessageId(conversationId: number): number {
    return this.storedConversations.get(conversationId)?.pages[0]?.firstMessageId ?? 0;
  }

  /** Finds a message on the device, even if it isn't in memory. */
  async findMessage(conversationId: number, id: number): Promise<ConversationMessage | undefined> {
    const held = this.storedConversations.get(conversationId);
    const isIt = (message: ConversationMessage) => message.conversationMessageId === id;
    const shown = held?.conversation.messages.find(isIt);
    if (shown || !held) return shown;

    const page = held.pages[findPageIndex(held.pages, { conversationMessageId: id } as ConversationMessage)];
    return page && !page.messages ? (await this.readPage(conversationId, page)).find(isIt) : undefined;
  }

  /** Reads all messages of a conversation on the device, beginning with the newest page. They aren't kept in memory. */
  async *readMessagePages(conversationId: number): AsyncGenerator<readonly ConversationMessage[]> {
    const { pages = [] } = this.storedConversations.get(conversationId) ?? {};
    for (const page of [...pages].reverse()) {
      yield page.messages ?? (await this.readPage(conversationId, page));
    }
  }

  private runAfterPrevious<T>(conversationId: number, work: () => Promise<T>): Promise<T> {
    const done = (this.lastTasks.get(conversationId) ?? Promise.resolve()).then(work);
    const settled = done.catch(() => undefined);
    this.lastTasks.set(conversationId, settled);
    void settled.then(() => {
      if (this.lastTasks.get(conversationId) === settled) {
        this.lastTasks.delete(conversationId);
      }
    });
    return done;
  }

  /** Merges messages into a conversation. With `isExact` they replace the existing versions instead. */
  private async mergeIntoPages(
    held: StoredConversation,
    fresh: readonly ConversationMessage[],
    change?: ConversationChange,
    isExact = false,
  ): Promise<void> {
    await this.loadNewestPages(held);
    const { conversationId, messages: before } = held.conversation;

    // If one of the new messages is the server's version of an unsent one, it replaces that one.
    const waiting = before.filter((message) => !isSent(message));
    const touched = new Set(fresh.map(({ sentLocal }) => sentLocal));
    const others = waiting.filter(({ sentLocal }) => !touched.has(sentLocal));
    const arrived = await this.merger.mergeInWorker(
      fresh,
      waiting.filter(({ sentLocal }) => touched.has(sentLocal)),
    );

    const pages = [...held.pages];
    const changed: MessagePage[] = [];
    const groups = [...groupByPage(pages, arrived.filter(isSent))].sort(([one], [other]) => other - one);
    for (const [at, messages] of groups) {
      const page = pages[at];
      const known = page && (page.messages ?? (await this.readPage(conversationId, page)));
      const replaced = new Set(isExact ? messages.map((message) => message.conversationMessageId) : []);
      const kept = known?.filter((message) => !replaced.has(message.conversationMessageId));
      const parts = createPages(page?.firstMessageId, await this.merger.mergeInWorker(messages, kept));
      changed.push(...parts);
      // Pages that aren't shown don't have to stay in memory.
      const isShown = page ? !!page.messages : !pages[0] || !!pages[0].messages;
      const shown = isShown ? parts : parts.map(({ firstMessageId }) => ({ firstMessageId }));
      pages.splice(Math.max(at, 0), page ? 1 : 0, ...shown);
    }
    held.pages = pages;
    const messages = messagesInMemory(pages, [...others, ...arrived.filter((message) => !isSent(message))]);
    const merged = { ...held.conversation, messages };
    await this.saveConversation(held, { ...(change?.(merged) ?? merged), messages }, changed);
  }

  private async loadNewestPages(held: StoredConversation): Promise<void> {
    const isShort = () =>
      held.pages.reduce((sum, { messages }) => sum + (messages?.length ?? 0), 0) < PAGE_SIZE / 2;
    while (isShort() && (await this.loadPreviousPage(held))) {}
  }

  private async loadPreviousPage(held: StoredConversation): Promise<boolean> {
    const { conversation, pages } = held;
    const at = pages.length - 1 - pages.filter(({ messages }) => messages).length;
    const page = pages[at];
    if (!page) return false;

    const messages = await this.readPage(conversation.conversationId, page);
    held.pages = pages.map((other) => (other === page ? { ...page, messages } : other));
    this.updateMessagesInMemory(held);
    return true;
  }

  /** Updates the conversation's messages from the pages in memory. */
  private updateMessagesInMemory(held: StoredConversation): void {
    const { conversation, pages } = held;
    const waiting = conversation.messages.filter((message) => !isSent(message));
    held.conversation = { ...conversation, messages: messagesInMemory(pages, waiting) };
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
    held: StoredConversation,
    conversation: Conversation,
    pages: MessagePage[] = [],
  ): Promise<void> {
    const before = held.conversation;
    const hasTalk = before.hasTalk || conversation.messages.some((message) => !isBroadcastMessage(message));
    held.conversation = withCurrentLatest({ ...conversation, ...(hasTalk && { hasTalk }) });
    this.schedulePublishing();
    await Promise.all([
      this.writePages(conversation.conversationId, pages),
      this.writeUnsent(before, held.conversation),
      // A sent draft has to be removed from the device, so that it doesn't reappear after a restart.
      DRAFT_FIELDS.some((field) => held.draft[field] !== conversation[field]) &&
        this.storeDraft(conversation.conversationId),
      this.store.updateStore({
        collectionName: StoreCollection.CONVERSATIONS,
        row: [toConversationRow(held)],
      }),
    ]);
  }

  private async writePages(conversationId: number, pages: MessagePage[]): Promise<void> {
    if (!pages.length) return;
    const row = pages.map(({ firstMessageId, messages = [] }) => ({
      name: pageName(conversationId, firstMessageId),
      messages: [...messages],
    }));
    await this.store.updateStore({ collectionName: StoreCollection.CONVERSATION_MESSAGES, row });
  }

  private async writeUnsent(before: Conversation, after: Conversation): Promise<void> {
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const was = new Set(before.messages.filter((message) => !isSent(message)));
    const is = after.messages.filter((message) => !isSent(message));
    const row = is
      .filter((message) => !was.has(message))
      .map((message) => ({ uuid: unsentMessageKey(message), message }));
    const kept = new Set(is.map(unsentMessageKey));
    const gone = [...was].map(unsentMessageKey).filter((key) => !kept.has(key));
    if (row.length) {
      await this.store.updateStore({ collectionName, row });
    }
    if (gone.length) {
      await this.store.dropRows(collectionName, gone);
    }
  }

  /** Combines several changes, so that the pages are updated only once. */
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

function messagesInMemory(
  pages: readonly MessagePage[],
  waiting: readonly ConversationMessage[],
): ConversationMessage[] {
  return insertUnsentMessages(
    pages.flatMap(({ messages }) => messages ?? []),
    waiting,
  );
}

const pageName = (conversationId: number, from: number) => `${conversationId}.${from}`;
const unsentMessageKey = ({ conversationId, sentLocal, sendUuid = '' }: ConversationMessage) =>
  `${conversationId}.${sentLocal}${sendUuid && `.${sendUuid}`}`;

const DRAFT_FIELDS = [
  'pendingMessageText',
  'pendingMarkup',
  'pendingDocuments',
  'pendingQuotedMessage',
] as const satisfies (keyof Draft)[];

/** Only the fields of a draft. Empty ones are included, so that they overwrite those of an older draft. */
export const pickDraft = (chat: Draft = {}): Draft =>
  Object.fromEntries(DRAFT_FIELDS.map((field) => [field, chat[field]]));

function latestMessageAsList({ latestMessage }: Pick<Conversation, 'latestMessage'>): ConversationMessage[] {
  return latestMessage ? [latestMessage] : [];
}

/**
 * Updates `latestMessage` when this message has changed. Until the conversation is opened, it is the only message in
 * memory.
 */
function withCurrentLatest(conversation: Conversation): Conversation {
  const { latestMessage, messages } = conversation;
  if (!latestMessage) return conversation;
  const id = latestMessage.conversationMessageId;
  const current = messages.find((message) => message.conversationMessageId === id);
  return current && current !== latestMessage ? { ...conversation, latestMessage: current } : conversation;
}

function toConversationRow({ conversation, pages }: StoredConversation): ConversationRow {
  const row: Partial<Conversation> & ConversationRow = {
    ...conversation,
    ...pickDraft(),
    pages: pages.map(({ firstMessageId }) => firstMessageId),
  };
  delete row.messages;
  return row;
}
