import { inject, Service } from '@angular/core';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type { Conversation } from '@common/wire/chats';
import { conversationKey } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';

/** Tells the server which messages have arrived on this device. */
@Service()
export class DeliveryReceiptsService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);

  /** The ids of the messages that this device has already reported as delivered. */
  private readonly reportedDeliveries = new Set<number>();

  /** Reports to the server that the latest message has arrived on this device. */
  reportDelivered(conversation: Conversation): void {
    const { latestMessage, userConversationData: ownEntry } = conversation;
    if (!latestMessage) return;

    const { conversationMessageId, conversationUserId } = latestMessage;
    const isAlreadyReported = conversationMessageId <= (ownEntry?.deliveredId ?? 0);
    const isOwnMessage = conversationUserId === ownEntry?.conversationUserId;
    if (!isAlreadyReported && !isOwnMessage) {
      this.registeredDelivered(conversation, conversationMessageId);
    }
  }

  /** Tells the server once that a message has arrived on this device. */
  registeredDelivered(conversation: Conversation, conversationMessageId: number): void {
    // While support staff use the app as a member, that member hasn't received anything.
    const isSupportActingAsMember =
      this.account.getCurrentUser().adminQr && this.clubs.getCurrentClub().club !== SUPPORT_CLUB;
    if (isSupportActingAsMember || this.reportedDeliveries.has(conversationMessageId)) return;

    this.reportedDeliveries.add(conversationMessageId);
    const receipt = { ...conversationKey(conversation), conversationMessageId };
    this.socket.push('deliveredMessage', receipt, this.utils.clubOf(conversation));
  }
}
