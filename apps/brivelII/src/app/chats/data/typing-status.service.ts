import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Conversation } from '@common/wire/chats';
import { conversationKey } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { StoredConversationsService } from './stored-conversations.service';

const TYPING_REPORT_INTERVAL_MS = 3000;

/** Shows for a moment who is typing or online. */
@Service()
export class TypingStatusService {
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);

  /** When the person was last reported as typing, by conversation. */
  private readonly typingReportedAt = new Map<number, number>();

  constructor() {
    this.statusSubscribes();
  }

  /** Tells the others that the person is typing, but not with every key. */
  typingMessage(conversation: Conversation): void {
    const { conversationId } = conversation;
    const lastReport = this.typingReportedAt.get(conversationId) ?? 0;
    const isJustReported = Date.now() - lastReport < TYPING_REPORT_INTERVAL_MS;
    if (isJustReported) return;

    this.typingReportedAt.set(conversationId, Date.now());
    // This information is only useful right now, so it doesn't wait for a connection.
    const isConnected = this.socket.connected === 'isOpenWs';
    if (isConnected) {
      this.socket.push('typingMessage', conversationKey(conversation), this.utils.clubOf(conversation));
    }
  }

  private statusSubscribes(): void {
    this.socket
      .pushes('typingMessage', { everyClub: true })
      .subscribe((push) => this.showStatus(push, 'chatView.isTyping'));
    this.socket
      .pushes('openedConversation', { everyClub: true })
      .subscribe((push) => this.showStatus(push, 'chatView.isOnline'));
  }

  /** Shows for a moment that a member of the chat is typing or online. */
  private showStatus(
    { conversationId, userAccountId }: { conversationId: number; userAccountId: number },
    textKey: string,
  ): void {
    const chat = this.stored.get(conversationId);
    const member = chat?.conversationUsers.find((user) => user.userAccountId === userAccountId);
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (!member || isOwn) return;

    const statusJSON = { firstName: member.firstName, text: this.language.text(textKey) };
    this.stored.changeInMemory(conversationId, (current) => ({ ...current, statusJSON }));
    const hideAgain = () => this.hideStatus(conversationId, chatWithStatus?.info);
    const chatWithStatus = this.utils.timeOutStatus(conversationId, this.stored.list, hideAgain);
    this.stored.changeInMemory(conversationId, (current) => ({ ...current, info: chatWithStatus?.info }));
  }

  /** Hides a status, unless a newer one has replaced it, for example because the member continues to type. */
  private hideStatus(conversationId: number, status: Conversation['info']): void {
    this.stored.changeInMemory(conversationId, (chat) => {
      const isReplaced = chat.info !== status;
      return isReplaced ? undefined : { ...chat, info: undefined };
    });
  }

  /** Removes the line that says who is typing, because their message has arrived. */
  hideTypingStatus(conversationId: number): void {
    this.stored.changeInMemory(conversationId, (chat) => {
      const { info: status, ...chatWithoutStatus } = chat;
      return status ? chatWithoutStatus : undefined;
    });
  }
}
