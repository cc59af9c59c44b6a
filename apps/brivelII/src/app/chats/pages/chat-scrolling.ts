import {
  afterNextRender,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  Injector,
  signal,
  untracked,
  type Signal,
} from '@angular/core';
import { wait } from '@common/wait';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { ChatService } from '../data/chat.service';
import { isSent } from '../data/message-merge';
import { firstUnreadMessageId } from '../data/message-view';

/** While the newest message is at most this far below the visible area, the chat scrolls along with new messages. */
const NEAR_BOTTOM_PX = 120;
/** Older messages are loaded when less than this height of loaded messages is left above the visible area. */
const LOAD_OLDER_DISTANCE_PX = 1200;
const LOADING_RETRY_DELAY_MS = 5000;
/**
 * When a chat opens, it loads at most this many batches of older messages to find the first unread one. If there are
 * more unread messages than that, the chat opens in the middle of them.
 */
const MAX_OLDER_BATCHES = 6;
const POSITION_CHECK_MS = 150;
/** A message has its final place when this many checks in a row find it in the same position. */
const MIN_UNCHANGED_CHECKS = 20;
const MAX_POSITION_CHECKS = 100;
/** In place of the id of the last read message, this means that there is no unread message. */
const ALL_MESSAGES_READ = Infinity;

interface ChatScrollingOptions {
  /** The element that scrolls the messages. */
  list: Signal<ElementRef<HTMLElement> | undefined>;
  chatId: Signal<number>;
  conversation: Signal<Conversation | undefined>;
  messages: Signal<readonly ConversationMessage[]>;
  /** The id of a message to which the chat scrolls when it opens. */
  conversationMessageId: Signal<string | number | undefined>;
}

/**
 * Scrolls an open chat. It opens at the first unread message, and loads older messages before the person reaches them.
 */
export class ChatScrolling {
  private readonly chats = inject(ChatService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly injector = inject(Injector);

  /** True once the messages are loaded from the device. Before that, only the latest message of the chat is known. */
  readonly messagesReady = signal(false);
  /**
   * The id of the message that was the first unread one when the chat was opened. The heading "unread" is shown above
   * it.
   */
  readonly firstUnreadId = signal<number | undefined>(undefined);
  /** The id of the message to which the chat is scrolling at the moment. */
  readonly scrollTargetId = signal<number | undefined>(undefined);
  readonly isNearToBottom = signal(true);
  /** True once the chat has scrolled to its first unread message. Before that, no message is marked as read. */
  readonly isInitialScrollDone = signal(false);
  readonly hasOlderMessages = signal(true);
  private isLoadingOlderMessages = false;
  /** True while the chat is opening. It ends early if the person scrolls, taps or types. */
  readonly isOpening = signal(true);
  /** True once the person has scrolled, tapped or typed in the chat. From then on, it no longer scrolls by itself. */
  private hasUserInteracted = false;
  /** The id of the last message that the person had read when they opened the chat. */
  private lastReadIdOnOpening?: number;

  constructor(private readonly options: ChatScrollingOptions) {}

  /** Keeps the visible messages in their place when messages are added above them. */
  keepVisibleMessagesInPlace(): void {
    effect(() => {
      this.options.messages();
      untracked(() => this.maintainScrollPosition());
    });
  }

  private maintainScrollPosition(): void {
    const list = this.options.list()?.nativeElement;
    if (!list || this.isNearToBottom()) return;

    const listTop = list.getBoundingClientRect().top;
    const messageElements = [...list.querySelectorAll('[data-message]')];
    const firstVisible = messageElements.find((element) => element.getBoundingClientRect().bottom > listTop);
    if (!firstVisible) return;

    const topBefore = firstVisible.getBoundingClientRect().top;
    this.runAfterRender(() => {
      if (!firstVisible.isConnected) return;
      const movedBy = firstVisible.getBoundingClientRect().top - topBefore;
      if (Math.abs(movedBy) > 1) {
        list.scrollTop += movedBy;
      }
    });
  }

  showMessagesWhileOpening(): void {
    effect(() => {
      const isOpening = this.isOpening() && this.messagesReady();
      const chat = isOpening ? this.options.conversation() : undefined;
      if (chat) {
        untracked(() => this.showMessages(chat));
      }
    });
  }

  showMessages(conversation: Conversation): void {
    this.lastReadIdOnOpening ??= conversation.userConversationData?.viewedId;
    const firstUnreadId = firstUnreadMessageId(conversation, this.lastReadIdOnOpening);
    if (this.messagesReady() && !this.shouldScrollTo(firstUnreadId)) return;

    this.firstUnreadId.set(firstUnreadId);
    this.messagesReady.set(true);
    this.isInitialScrollDone.set(false);
    this.runAfterRender(() => void this.scrollToInitialMessage());
  }

  /**
   * Whether to scroll to the first unread message. While messages are loaded, another message may become the first
   * unread one. Then the chat scrolls again, unless the person is already reading elsewhere.
   */
  private shouldScrollTo(firstUnreadId: number | undefined): boolean {
    if (!firstUnreadId || this.hasUserInteracted) return false;
    if (this.isNearToBottom()) return true;

    const isOtherMessage = firstUnreadId !== this.firstUnreadId();
    return this.isOpening() && isOtherMessage;
  }

  /**
   * Scrolls to the requested message, or else to the first unread one. If there is neither, the newest message stays
   * visible.
   */
  private async scrollToInitialMessage(): Promise<void> {
    const requestedMessageId = Number(this.options.conversationMessageId() ?? 0);
    const targetId = requestedMessageId || this.firstUnreadId();
    if (!targetId) {
      this.finishInitialScroll();
      return;
    }
    const isAlreadyScrollingThere = this.scrollTargetId() === targetId;
    if (isAlreadyScrollingThere) return;

    // Loads older messages until they include the message to which the chat should scroll. Stops if the person begins
    // to scroll.
    while (this.isOlderThanLoaded(targetId) && !this.hasUserInteracted && !this.destroyRef.destroyed) {
      const hasLoadedMessages = await this.chats.wsPreviousMessages(this.options.chatId());
      if (!hasLoadedMessages) break;
    }
    if (!this.hasUserInteracted) {
      const scrollsAlways = !!requestedMessageId;
      await this.scrollToLoadedMessage(targetId, scrollsAlways);
    }
    this.finishInitialScroll();
  }

  private isOlderThanLoaded(messageId: number): boolean {
    const oldestLoadedMessage = this.options.messages().find(isSent);
    return (oldestLoadedMessage?.conversationMessageId ?? 0) > messageId;
  }

  /** Scrolls to a message once it is rendered. A message that is already visible stays in its place by default. */
  private async scrollToLoadedMessage(messageId: number, scrollsAlways: boolean): Promise<void> {
    this.scrollTargetId.set(messageId);
    await new Promise<void>((rendered) => this.runAfterRender(rendered));
    const list = this.options.list()?.nativeElement;
    const messageElement = this.findMessageElement(messageId);
    if (list && messageElement) {
      const isVisible = messageElement.getBoundingClientRect().top >= list.getBoundingClientRect().top;
      if (scrollsAlways || !isVisible) {
        await this.scrollToMessage(messageId);
      }
    }
    if (this.scrollTargetId() === messageId) {
      this.scrollTargetId.set(undefined);
    }
  }

  private finishInitialScroll(): void {
    this.handleScroll();
    this.isInitialScrollDone.set(true);
  }

  /**
   * Scrolls to a message, and repeats this until the message stays in place. The messages that are rendered on the way
   * change the height of the list.
   */
  private async scrollToMessage(messageId: number): Promise<void> {
    let unchangedChecks = 0;
    for (let checks = 0; checks < MAX_POSITION_CHECKS && unchangedChecks < MIN_UNCHANGED_CHECKS; checks++) {
      const hasPersonScrolled = this.scrollTargetId() !== messageId;
      if (hasPersonScrolled) return;

      this.findMessageElement(messageId)?.scrollIntoView({ block: 'start' });
      const topBefore = this.findMessageElement(messageId)?.getBoundingClientRect().top;
      await wait(POSITION_CHECK_MS);
      const topAfter = this.findMessageElement(messageId)?.getBoundingClientRect().top;
      unchangedChecks = topBefore === topAfter ? unchangedChecks + 1 : 0;
    }
  }

  private findMessageElement(conversationMessageId: number): Element | null {
    const list = this.options.list()?.nativeElement;
    return list?.querySelector(`[data-message="${conversationMessageId}"]`) ?? null;
  }

  handleScroll(): void {
    const element = this.options.list()?.nativeElement;
    if (!element) return;

    // In this list, `scrollTop` is 0 at the newest message and negative above it.
    const distanceToNewest = -element.scrollTop;
    const distanceToOldest = element.scrollHeight - element.clientHeight - distanceToNewest;
    this.isNearToBottom.set(distanceToNewest <= NEAR_BOTTOM_PX);
    if (distanceToOldest < LOAD_OLDER_DISTANCE_PX) {
      void this.loadDataStart();
    }
  }

  /** Loads older messages. This happens before the person reaches the first loaded message. */
  async loadDataStart(): Promise<void> {
    const canLoadMore = this.messagesReady() && this.hasOlderMessages();
    if (!canLoadMore || this.isLoadingOlderMessages) return;

    this.isLoadingOlderMessages = true;
    try {
      const hasOlderMessages = await this.chats.wsPreviousMessages(this.options.chatId());
      this.hasOlderMessages.set(hasOlderMessages);
    } catch {
      // Waits before the page tries to load the messages again, to spare a server that has problems.
      await wait(LOADING_RETRY_DELAY_MS);
    } finally {
      this.isLoadingOlderMessages = false;
    }
    this.runAfterRender(() => this.handleScroll());
  }

  /**
   * Loads older messages until the first unread one is among them, because the server doesn't send all unread messages
   * at once.
   */
  async loadMessagesUntilUnread(chatId: number): Promise<void> {
    for (let batch = 0; batch < MAX_OLDER_BATCHES && !this.destroyRef.destroyed; batch++) {
      const { chat } = await this.chats.getConversation(chatId);
      const lastReadId = this.lastReadIdOnOpening ?? chat?.userConversationData?.viewedId ?? 0;
      const oldestLoadedMessage = chat?.messages.find(isSent);
      const nextOlderId = oldestLoadedMessage?.previousMessageId ?? 0;
      const isNextOlderRead = nextOlderId <= lastReadId;
      if (isNextOlderRead) return;

      const hasLoadedMessages = await this.chats.wsPreviousMessages(chatId);
      if (!hasLoadedMessages) return;
    }
  }

  stopAutomaticScrolling(): void {
    this.hasUserInteracted = true;
    this.scrollTargetId.set(undefined);
    this.isOpening.set(false);
  }

  scrollToBottom(): void {
    this.stopAutomaticScrolling();
    this.options.list()?.nativeElement.scrollTo({ top: 0, behavior: 'smooth' });
  }

  scrollToSentMessage(): void {
    this.stopAutomaticScrolling();
    // After writing a message, the person has seen all earlier ones. So no message gets the heading "unread" any more.
    this.lastReadIdOnOpening = ALL_MESSAGES_READ;
    this.options.list()?.nativeElement.scrollTo({ top: 0 });
  }

  private runAfterRender(callback: () => void): void {
    if (!this.destroyRef.destroyed) {
      afterNextRender(callback, { injector: this.injector });
    }
  }
}
