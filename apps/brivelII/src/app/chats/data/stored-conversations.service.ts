import { inject, Injectable } from '@angular/core';
import { StoreCollection, type StoreRows } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { hasDraft } from '@app/session/data/written-here';
import type { Conversation, ConversationMessage, Draft } from '@common/wire/chats';
import { BehaviorSubject, type Observable } from 'rxjs';
import { isNews } from './chat-list';
import { ChatMergeWorkerService } from './chat-merge-worker.service';
import { isSent, withWaiting } from './message-merge';
import { byPage, cut, PAGE, type Page, pageOf } from './message-pages';

type Row = StoreRows[StoreCollection.CONVERSATIONS];

interface Held {
  conversation: Conversation;
  /** The messages on the device, with the oldest first. Only the last pages are loaded into memory. */
  pages: Page[];
  /** The draft as it is stored on the device. */
  draft: Draft;
}

/** Returns a changed conversation, or undefined if nothing has to change. */
export type Change = (conversation: Conversation) => Conversation | undefined;

/**
 * Stores the person's conversations on the device. Each has its newest messages in memory, and older ones when they are
 * needed. Changes to the same conversation run one after another, so that none is lost.
 */
@Injectable({ providedIn: 'root' })
export class StoredConversationsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly merger = inject(ChatMergeWorkerService);

  private readonly held = new Map<number, Held>();
  private readonly published = new BehaviorSubject<readonly Conversation[] | undefined>(undefined);
  private readonly turns = new Map<number, Promise<unknown>>();
  private willPublish = false;

  /** All conversations on the device. Undefined until they are loaded. */
  readonly conversations: Observable<readonly Conversation[] | undefined> = this.published;

  constructor() {
    // The person has signed out, or somebody else has signed in.
    this.store.isLoaded.subscribe((isLoaded) => {
      if (isLoaded) return;
      this.held.clear();
      this.turns.clear();
      this.published.next(undefined);
    });
  }

  get isLoaded(): boolean {
    return !!this.published.value;
  }

  get list(): Conversation[] {
    return [...this.held.values()].map(({ conversation }) => conversation);
  }

  get(conversationId: number): Conversation | undefined {
    return this.held.get(conversationId)?.conversation;
  }

  async load(): Promise<void> {
    const [rows, unsent, drafts] = await Promise.all([
      this.store.getCollectionData(StoreCollection.CONVERSATIONS),
      this.store.getCollectionData(StoreCollection.UNSENT_MESSAGES),
      this.store.getCollectionData(StoreCollection.DRAFTS),
    ]);
    await this.moveDrafts(rows.filter(hasDraft));
    await this.rename(unsent.filter(({ uuid, message }) => uuid !== keyOf(message)));
    for (const row of rows) {
      const { pages, ...conversation } = row;
      const waiting = unsent
        .map(({ message }) => message)
        .filter(({ conversationId }) => conversationId === conversation.conversationId);
      const draft = draftOf(
        drafts.find(({ conversationId: id }) => id === conversation.conversationId) ?? row,
      );
      this.held.set(conversation.conversationId, {
        draft,
        // Until the conversation is opened, only its latest message is loaded.
        conversation: {
          ...conversation,
          ...draft,
          messages: withWaiting(latestOf(conversation), waiting),
        },
        pages: pages.map((from) => ({ from })),
      });
    }
    this.published.next(this.list);
  }

  /** Moves unsent messages to their new key. Older versions of the app used only the time of sending. */
  private async rename(rows: StoreRows[StoreCollection.UNSENT_MESSAGES][]): Promise<void> {
    if (!rows.length) return;
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const row = rows.map(({ message }) => ({ uuid: keyOf(message), message }));
    await this.store.updateStore({ collectionName, row });
    await this.store.dropRows(
      collectionName,
      rows.map(({ uuid }) => uuid),
    );
  }

  /** Moves drafts to their own collection. Older versions of the app stored them with the conversation. */
  private async moveDrafts(rows: Row[]): Promise<void> {
    if (!rows.length) return;
    const drafts = rows.map((row) => ({ conversationId: row.conversationId, ...draftOf(row) }));
    await this.store.updateStore({ collectionName: StoreCollection.DRAFTS, row: drafts });
    const row = rows.map((old) => ({ ...old, ...draftOf() }));
    await this.store.updateStore({ collectionName: StoreCollection.CONVERSATIONS, row });
  }

  /** Changes a conversation. Returns the new version, or the current one if nothing has changed. */
  change(conversationId: number, change: Change): Promise<Conversation | undefined> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      const changed = held && change(held.conversation);
      if (held && changed) {
        await this.keep(held, { ...changed, messages: held.conversation.messages });
      }
      return this.get(conversationId);
    });
  }

  /** Stores a conversation. If there is already one with this id, it is replaced, but the messages of both are kept. */
  replace(conversationId: number, make: (held?: Conversation) => Conversation): Promise<Conversation> {
    return this.inTurn(conversationId, async () => {
      const known = this.held.get(conversationId);
      const made = make(known?.conversation);
      const held = known ?? { conversation: { ...made, messages: [] }, pages: [], draft: {} };
      this.held.set(conversationId, held);
      const { messages } = held.conversation;
      const fresh = made.messages.filter((message) => !messages.includes(message));
      if (fresh.length) {
        await this.fold(held, fresh, () => made);
      } else {
        await this.keep(held, { ...made, messages });
      }
      return held.conversation;
    });
  }

  async remove(conversationIds: number[]): Promise<void> {
    const names: string[] = [];
    for (const id of conversationIds) {
      names.push(...(this.held.get(id)?.pages ?? []).map(({ from }) => nameOf(id, from)));
      this.held.delete(id);
    }
    this.publishSoon();
    await this.store.dropRows(StoreCollection.CONVERSATIONS, conversationIds);
    await this.store.dropRows(StoreCollection.CONVERSATION_MESSAGES, names);
    await this.store.dropRows(StoreCollection.DRAFTS, conversationIds);
  }

  /** Changes a conversation without storing this on the device. */
  show(conversationId: number, change: Change): void {
    const held = this.held.get(conversationId);
    const shown = held && change(held.conversation);
    if (!held || !shown) return;
    held.conversation = { ...shown, messages: held.conversation.messages };
    this.publishSoon();
  }

  /** Stores the current draft of a conversation. */
  async keepDraft(conversationId: number): Promise<void> {
    const held = this.held.get(conversationId);
    if (!held) return;

    const draft = draftOf(held.conversation);
    held.draft = draft;
    const collectionName = StoreCollection.DRAFTS;
    if (!hasDraft(draft)) {
      await this.store.dropRows(collectionName, [conversationId]);
    } else {
      await this.store.updateStore({ collectionName, row: { conversationId, ...draft } });
    }
  }

  /** Stores an unsent message immediately, even before it is added to its conversation. */
  async keepUnsent(message: ConversationMessage): Promise<void> {
    if (!this.held.has(message.conversationId)) return;
    const row = { uuid: keyOf(message), message };
    await this.store.updateStore({ collectionName: StoreCollection.UNSENT_MESSAGES, row });
  }

  /** Merges messages into a conversation, and applies `change` in the same step. */
  merge(
    conversationId: number,
    messages: readonly ConversationMessage[],
    change?: Change,
  ): Promise<Conversation | undefined> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      if (held) {
        await this.fold(held, messages, change);
      }
      return held?.conversation;
    });
  }

  /** Changes messages of a conversation that are in memory. */
  changeMessages(
    conversationId: number,
    change: (message: ConversationMessage) => ConversationMessage | undefined,
  ): Promise<Conversation | undefined> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      const changed = held?.conversation.messages.flatMap((message) => change(message) ?? []) ?? [];
      if (held && changed.length) {
        await this.fold(held, changed, undefined, true);
      }
      return held?.conversation;
    });
  }

  /** Loads unsent messages from other tabs, which may be closed by now, and shows them in this tab. */
  async takeUnsent(): Promise<ConversationMessage[]> {
    const collectionName = StoreCollection.UNSENT_MESSAGES;
    const rows = await this.store.getRowsOfAllTabs(collectionName);
    const taken: ConversationMessage[] = [];
    for (const { uuid, message } of rows) {
      const isIt = (other: ConversationMessage) => !isSent(other) && keyOf(other) === uuid;
      await this.inTurn(message.conversationId, async () => {
        const held = this.held.get(message.conversationId);
        if (!held || held.conversation.messages.some(isIt)) return;
        await this.fold(held, [message]);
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
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      if (!held) return undefined;

      const { conversation } = held;
      const messages = conversation.messages.filter(
        (message) => isSent(message) || message.sentLocal !== sentLocal,
      );
      await this.keep(held, { ...conversation, messages });
      return held.conversation;
    });
  }

  /** Loads a conversation's newest messages, so that it can be shown. */
  open(conversationId: number): Promise<Conversation | undefined> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      if (held) {
        await this.loadNewest(held);
      }
      return held?.conversation;
    });
  }

  /** Removes all but the newest messages from memory. */
  close(conversationId: number): Promise<void> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      if (!held) return;
      const first = held.pages.length - 2;
      held.pages = held.pages.map((page, at) => (at < first ? { from: page.from } : page));
      this.arrange(held);
    });
  }

  /** Loads older messages from the device. Returns false if there are none. */
  loadOlder(conversationId: number): Promise<boolean> {
    return this.inTurn(conversationId, async () => {
      const held = this.held.get(conversationId);
      return !!held && (await this.loadPage(held));
    });
  }

  /** The id of the oldest message on the device, or 0 if there is none. */
  oldestId(conversationId: number): number {
    return this.held.get(conversationId)?.pages[0]?.from ?? 0;
  }

  /** Finds a message on the device, even if it isn't in memory. */
  async findMessage(conversationId: number, id: number): Promise<ConversationMessage | undefined> {
    const held = this.held.get(conversationId);
    const isIt = (message: ConversationMessage) => message.conversationMessageId === id;
    const shown = held?.conversation.messages.find(isIt);
    if (shown || !held) return shown;

    const page = held.pages[pageOf(held.pages, { conversationMessageId: id } as ConversationMessage)];
    return page && !page.messages ? (await this.read(conversationId, page)).find(isIt) : undefined;
  }

  /** Reads all messages of a conversation on the device, beginning with the newest page. They aren't kept in memory. */
  async *messagesOf(conversationId: number): AsyncGenerator<readonly ConversationMessage[]> {
    const { pages = [] } = this.held.get(conversationId) ?? {};
    for (const page of [...pages].reverse()) {
      yield page.messages ?? (await this.read(conversationId, page));
    }
  }

  private inTurn<T>(conversationId: number, work: () => Promise<T>): Promise<T> {
    const done = (this.turns.get(conversationId) ?? Promise.resolve()).then(work);
    const settled = done.catch(() => undefined);
    this.turns.set(conversationId, settled);
    void settled.then(() => {
      if (this.turns.get(conversationId) === settled) {
        this.turns.delete(conversationId);
      }
    });
    return done;
  }

  /** Merges messages into a conversation. With `isExact` they replace the existing versions instead. */
  private async fold(
    held: Held,
    fresh: readonly ConversationMessage[],
    change?: Change,
    isExact = false,
  ): Promise<void> {
    await this.loadNewest(held);
    const { conversationId, messages: before } = held.conversation;

    // If one of the new messages is the server's version of an unsent one, it replaces that one.
    const waiting = before.filter((message) => !isSent(message));
    const touched = new Set(fresh.map(({ sentLocal }) => sentLocal));
    const others = waiting.filter(({ sentLocal }) => !touched.has(sentLocal));
    const arrived = await this.merger.merge(
      fresh,
      waiting.filter(({ sentLocal }) => touched.has(sentLocal)),
    );

    const pages = [...held.pages];
    const changed: Page[] = [];
    const groups = [...byPage(pages, arrived.filter(isSent))].sort(([one], [other]) => other - one);
    for (const [at, messages] of groups) {
      const page = pages[at];
      const known = page && (page.messages ?? (await this.read(conversationId, page)));
      const replaced = new Set(isExact ? messages.map((message) => message.conversationMessageId) : []);
      const kept = known?.filter((message) => !replaced.has(message.conversationMessageId));
      const parts = cut(page?.from, await this.merger.merge(messages, kept));
      changed.push(...parts);
      // Pages that aren't shown don't have to stay in memory.
      const isShown = page ? !!page.messages : !pages[0] || !!pages[0].messages;
      const shown = isShown ? parts : parts.map(({ from }) => ({ from }));
      pages.splice(Math.max(at, 0), page ? 1 : 0, ...shown);
    }
    held.pages = pages;
    const messages = ordered(pages, [...others, ...arrived.filter((message) => !isSent(message))]);
    const merged = { ...held.conversation, messages };
    await this.keep(held, { ...(change?.(merged) ?? merged), messages }, changed);
  }

  private async loadNewest(held: Held): Promise<void> {
    const isShort = () =>
      held.pages.reduce((sum, { messages }) => sum + (messages?.length ?? 0), 0) < PAGE / 2;
    while (isShort() && (await this.loadPage(held))) {}
  }

  private async loadPage(held: Held): Promise<boolean> {
    const { conversation, pages } = held;
    const at = pages.length - 1 - pages.filter(({ messages }) => messages).length;
    const page = pages[at];
    if (!page) return false;

    const messages = await this.read(conversation.conversationId, page);
    held.pages = pages.map((other) => (other === page ? { ...page, messages } : other));
    this.arrange(held);
    return true;
  }

  /** Updates the conversation's messages from the pages in memory. */
  private arrange(held: Held): void {
    const { conversation, pages } = held;
    const waiting = conversation.messages.filter((message) => !isSent(message));
    held.conversation = { ...conversation, messages: ordered(pages, waiting) };
    this.publishSoon();
  }

  private async read(conversationId: number, { from }: Page): Promise<ConversationMessage[]> {
    const name = nameOf(conversationId, from);
    const row = await this.store.getCollectionRowPk(StoreCollection.CONVERSATION_MESSAGES, name);
    return row?.messages ?? [];
  }

  /** Shows a changed conversation immediately, and then stores the changes. */
  private async keep(held: Held, conversation: Conversation, pages: Page[] = []): Promise<void> {
    const before = held.conversation;
    const hasTalk = before.hasTalk || conversation.messages.some((message) => !isNews(message));
    held.conversation = withCurrentLatest({ ...conversation, ...(hasTalk && { hasTalk }) });
    this.publishSoon();
    await Promise.all([
      this.writePages(conversation.conversationId, pages),
      this.writeUnsent(before, held.conversation),
      // A sent draft has to be removed from the device, so that it doesn't reappear after a restart.
      draftFields.some((field) => held.draft[field] !== conversation[field]) &&
        this.keepDraft(conversation.conversationId),
      this.store.updateStore({
        collectionName: StoreCollection.CONVERSATIONS,
        row: [toRow(held)],
      }),
    ]);
  }

  private async writePages(conversationId: number, pages: Page[]): Promise<void> {
    if (!pages.length) return;
    const row = pages.map(({ from, messages = [] }) => ({
      name: nameOf(conversationId, from),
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
      .map((message) => ({ uuid: keyOf(message), message }));
    const kept = new Set(is.map(keyOf));
    const gone = [...was].map(keyOf).filter((key) => !kept.has(key));
    if (row.length) {
      await this.store.updateStore({ collectionName, row });
    }
    if (gone.length) {
      await this.store.dropRows(collectionName, gone);
    }
  }

  /** Combines several changes, so that the pages are updated only once. */
  private publishSoon(): void {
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

function ordered(pages: readonly Page[], waiting: readonly ConversationMessage[]): ConversationMessage[] {
  return withWaiting(
    pages.flatMap(({ messages }) => messages ?? []),
    waiting,
  );
}

const nameOf = (conversationId: number, from: number) => `${conversationId}.${from}`;
const keyOf = ({ conversationId, sentLocal, sendUuid = '' }: ConversationMessage) =>
  `${conversationId}.${sentLocal}${sendUuid && `.${sendUuid}`}`;

const draftFields = [
  'pendingMessageText',
  'pendingMarkup',
  'pendingDocuments',
  'pendingQuotedMessage',
] as const satisfies (keyof Draft)[];

/** Only the fields of a draft. Empty ones are included, so that they overwrite those of an older draft. */
export const draftOf = (chat: Draft = {}): Draft =>
  Object.fromEntries(draftFields.map((field) => [field, chat[field]]));

function latestOf({ latestMessage }: Pick<Conversation, 'latestMessage'>): ConversationMessage[] {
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

function toRow({ conversation, pages }: Held): Row {
  const row: Partial<Conversation> & Row = {
    ...conversation,
    ...draftOf(),
    pages: pages.map(({ from }) => from),
  };
  delete row.messages;
  return row;
}
