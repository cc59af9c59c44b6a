/*
 * Opens the app's rating sheet for a chat, either one that the caller passes or a new one with the
 * support team. In the second case, `createSupportChat` first creates the chat through the
 * websocket and loads it through `ChatService`, and only then does the sheet open. Failed requests
 * and timeouts end in a toast or in silence, while other errors reach the caller.
 */
import { inject, Service } from '@angular/core';
import { ChatService } from '@app/chats/data/chat.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { type ModalStyle, bottomSheet, ModalService } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import { rating } from '../settings.screens';

/** Asks people how they like the app. */
@Service()
export class RatingService {
  private readonly chats = inject(ChatService);
  private readonly loader = inject(LoaderService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);

  /** Opens the rating. If the person writes a comment, it is sent to this chat. */
  async open(conversation: Conversation): Promise<void> {
    const modalStyle: ModalStyle = {
      ...bottomSheet,
      id: 'rating-modal',
      cssClass: 'bottom-sheet rating-modal auto-height',
    };
    await this.modals.open(rating, { conversation }, modalStyle);
  }

  /** Creates a chat with the support team, and opens the rating. The person's comment is sent to this chat. */
  async openWithSupport(): Promise<void> {
    try {
      const chat = await this.loader.withLoader(() => this.createSupportChat());
      if (chat) {
        // Awaiting this inside the `try` means that errors from opening the sheet go through the
        // same `catch`.
        await this.open(chat);
      }
    } catch (error) {
      const isExpected = error instanceof TimeOutError || error instanceof RequestError;
      if (!isExpected) throw error;

      // A timeout is always shown. A `RequestError` is shown only if `isWorthReporting` agrees,
      // and is otherwise dropped without a message.
      if (error instanceof TimeOutError || isWorthReporting(error)) {
        void this.toasts.presentToast(error.message);
      }
    }
  }

  private async createSupportChat(): Promise<Conversation | undefined> {
    const { userAccountId } = this.account.getCurrentUser();
    const newChat = {
      localId: Date.now(),
      userAccountIds: [userAccountId],
      title: '',
      image: '',
      labels: null,
    };
    const { conversationId } = await this.socket.request('createConversation', newChat, {
      club: SUPPORT_CLUB,
    });
    // The reply is used only for its id. The rating needs a whole `Conversation`, so it is loaded
    // here. If there is none, `openWithSupport` opens nothing.
    const { chat } = await this.chats.getConversation(conversationId);
    return chat;
  }
}
