import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isInConversation } from '@common/conversations';
import type { Conversation, ConversationUser, Receipt } from '@common/wire/chats';
import type { Push } from '@common/wire/wire';
import { merge } from 'rxjs';
import { conversationKey, runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { ChatUtilsService } from './chat-utils.service';
import { isSent } from './message-merge';
import { MessageSyncService } from './message-sync.service';
import { marksMessagesByHand } from './message-view';
import { StoredConversationsService } from './stored-conversations.service';

const VIEWED_REPORT_INTERVAL_MS = 2000;

/** The server's news that somebody has received a message, or has read it. */
type ReceiptPush = Receipt & { deliveredTimestamp?: number } & Partial<Push<'viewedMessage'>>;

/** Keeps track of who has read which messages. */
@Service()
export class ReadReceiptsService {
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);
  private readonly messageSync = inject(MessageSyncService);
  private readonly chatRoute = inject(ChatRouteService);

  /** When each message was last reported as read. */
  private readonly viewReportedAt = new Map<number, number>();
  /** Open chats that the person has marked as unread, with the id of their latest message at that time. */
  private readonly markedAsUnread = new Map<number, number>();

  constructor() {
    this.messageStatusSubscribes();
  }

  /** Reports the newest message that the person has seen. */
  async viewedMessage(conversation: Conversation, conversationMessageId: number): Promise<void> {
    const lastReport = this.viewReportedAt.get(conversationMessageId) ?? 0;
    const isJustReported = Date.now() - lastReport < VIEWED_REPORT_INTERVAL_MS;
    if (isJustReported) return;

    this.viewReportedAt.set(conversationMessageId, Date.now());
    const conversationUserId = conversation.userConversationData?.conversationUserId ?? -1;
    const receipt = { ...conversationKey(conversation), conversationMessageId, conversationUserId };
    this.socket.push('viewedMessage', receipt, this.utils.clubOf(conversation));
    await this.stored.change(conversation.conversationId, (chat) => {
      const ownEntry = chat.userConversationData;
      const isNewer = ownEntry && ownEntry.viewedId < conversationMessageId;
      const userConversationData = isNewer
        ? { ...ownEntry, viewedId: conversationMessageId, viewedDateTimestamp: Date.now() }
        : ownEntry;
      return { ...chat, newMessages: this.unreadCountAfterViewing(chat), userConversationData };
    });
  }

  /** Reports that the person has opened a conversation, and updates what the other members have read. */
  async openedConversation(conversation: Conversation): Promise<void> {
    const answer = await this.socket
      .request('openedConversation', conversationKey(conversation), this.utils.clubOf(conversation))
      .catch((error: unknown) => {
        // The chat can be read without this answer, so the error isn't shown.
        if (!(error instanceof RequestError)) throw error;
      });
    if (!answer) return;

    const { conversationUsers } = answer;
    const presentUsers = conversationUsers.filter(isInConversation);
    if (!presentUsers.length) return;

    const chat = await this.updateOpenedChat(conversation.conversationId, conversationUsers);
    // Somebody may have sent a message that hasn't arrived on this device.
    const latestSentId = Math.max(...presentUsers.map(({ sentId }) => sentId));
    if (chat && latestSentId > (chat.latestMessageId ?? 0)) {
      await this.messageSync.getMessage(latestSentId, chat.conversationId);
    }
  }

  /** Updates the members of an open chat, and its number of unread messages. */
  private updateOpenedChat(
    conversationId: number,
    conversationUsers: ConversationUser[],
  ): Promise<Conversation | undefined> {
    return this.stored.change(conversationId, (chat) => {
      const usersWithAllFields = conversationUsers.map((user) => ({
        ...chat.conversationUsers.find((other) => other.conversationUserId === user.conversationUserId),
        ...user,
      }));
      // Messages only count as read when the person scrolls to them.
      const newMessages = this.isKeptUnread(conversationId)
        ? chat.newMessages
        : this.unreadCountAfterViewing(chat, chat.newMessages);
      return { ...chat, newMessages, conversationUsers: usersWithAllFields };
    });
  }

  /**
   * The number of unread messages after the person has opened the chat. In the mode "resolve" of support staff, it is
   * counted from the last message that they have read.
   */
  private unreadCountAfterViewing(chat: Conversation, unreadCount = 0): number {
    const { messages, userConversationData: ownEntry } = chat;
    if (!ownEntry || !marksMessagesByHand(this.account.getCurrentUser())) return unreadCount;

    const unreadMessages = messages.filter(
      ({ conversationMessageId, userAccountId }) =>
        conversationMessageId > ownEntry.viewedId && userAccountId !== ownEntry.userAccountId,
    );
    const messagesReadByOpening = 1;
    return Math.max(0, unreadMessages.length - messagesReadByOpening);
  }

  async markUnread(conversationId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const targetUserAccountId = this.account.getCurrentUser().userAccountId;
    const request = this.socket.request('markUnread', { conversationId, targetUserAccountId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    void this.toasts.presentToast('chatView.markedUnread');
    await this.applyOwnSettings(answer.conversationUser, 1);
    return true;
  }

  /** Marks an open chat as read when the person taps it in the list, even if they had marked it as unread. */
  async markAsReadAgain(conversationId: number): Promise<void> {
    const latestMessageId = this.markedAsUnread.get(conversationId);
    const conversation = this.stored.get(conversationId);
    this.markedAsUnread.delete(conversationId);
    if (!latestMessageId || !conversation) return;

    // The message may have been reported as read just before the chat was marked as unread. It has to be reported
    // again.
    this.viewReportedAt.delete(latestMessageId);
    await this.viewedMessage(conversation, latestMessageId);
  }

  /** Whether the person has marked the open chat as unread, and no message has arrived since. */
  isKeptUnread(conversationId: number): boolean {
    const latestIdWhenMarked = this.markedAsUnread.get(conversationId);
    return !!latestIdWhenMarked && latestIdWhenMarked === this.latestMessageIdIn(conversationId);
  }

  private latestMessageIdIn(conversationId: number): number | undefined {
    const messages = this.stored.get(conversationId)?.messages ?? [];
    return messages.filter(isSent).at(-1)?.conversationMessageId;
  }

  private messageStatusSubscribes(): void {
    const delivered = this.socket.pushes('deliveredMessage', { everyClub: true });
    const viewed = this.socket.pushes('viewedMessage', { everyClub: true });
    merge(delivered, viewed).subscribe((receipt) => runInBackground(this.applyReceipt(receipt)));
    this.socket
      .pushes('markedConversation', { everyClub: true })
      .subscribe(({ conversationUser, newMessages }) =>
        runInBackground(this.applyOwnSettings(conversationUser, newMessages)),
      );
  }

  /** Updates a conversation when one of its members has received or read a message. */
  private async applyReceipt(receipt: ReceiptPush): Promise<void> {
    const { conversationId, userAccountId, conversationMessageId, counted } = receipt;
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    await this.stored.change(conversationId, (chat) => {
      const conversationUsers = chat.conversationUsers.map((user) =>
        user.userAccountId === userAccountId ? withReceipt(user, receipt) : user,
      );
      const changed: Conversation = { ...chat, conversationUsers };
      const ownEntry = chat.userConversationData;
      // If the person has read even newer messages on this device, the server will send another number.
      const hasReadMore = conversationMessageId < (ownEntry?.viewedId ?? 0);
      if (counted && !hasReadMore) {
        changed.newMessages = this.unreadCountAfterViewing(chat, counted.newMessages);
        changed.countedId = Math.max(counted.countedId, chat.countedId ?? 0);
      }
      if (isOwn && ownEntry) {
        changed.userConversationData = withReceipt(ownEntry, receipt);
      }
      return changed;
    });
  }

  /**
   * Applies changes from another device, where the person has archived or muted the conversation, or marked it as
   * unread.
   */
  private async applyOwnSettings(ownEntry: ConversationUser, newMessages: number): Promise<void> {
    const { conversationId } = ownEntry;
    const latestMessageId = this.latestMessageIdIn(conversationId);
    const isOpen = conversationId === this.chatRoute.openChatIdSubject.value;
    const isMarkedAsUnread = !!newMessages;
    if (isOpen && isMarkedAsUnread && latestMessageId) {
      this.markedAsUnread.set(conversationId, latestMessageId);
    }
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      newMessages,
      userConversationData: { ...chat.userConversationData, ...ownEntry },
    }));
  }

  /** If the person has marked the open chat as unread, this only holds until they close the chat. */
  forgetUnreadMark(conversationId: number): void {
    this.markedAsUnread.delete(conversationId);
  }
}

/** Notes which message a member has received or read. Another device may have reported a newer one before. */
function withReceipt(user: ConversationUser, receipt: ReceiptPush): ConversationUser {
  const { conversationMessageId, viewedTimestamp, deliveredTimestamp = -1 } = receipt;
  const isReadReceipt = !!viewedTimestamp;
  if (isReadReceipt) {
    const hasReadNewerMessage = user.viewedId > conversationMessageId;
    if (hasReadNewerMessage) return user;
    return { ...user, viewedId: conversationMessageId, viewedDateTimestamp: viewedTimestamp };
  }

  const hasReceivedNewerMessage = user.deliveredId > conversationMessageId;
  if (hasReceivedNewerMessage) return user;
  return { ...user, deliveredId: conversationMessageId, deliveredDateTimestamp: deliveredTimestamp };
}
