import { inject, Service } from '@angular/core';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { ToastService } from '@app/platform/data/toast.service';
import { dataUrlToFile } from '@app/shared/data/files/file-handling.service';
import type { SharedItem } from '@app/shared/data/share-to.service';
import { ModalService } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import { chooseChat } from '../chats.screens';
import { ChatAttachmentsService } from './chat-attachments.service';
import { ChatService } from './chat.service';
import { escapeTypedText } from './message-text';

/** Sends something to a chat that was created in this app, such as a graphic, or that another app has shared. */
@Service()
export class ShareToChatService {
  private readonly chatAttachments = inject(ChatAttachmentsService);
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  /** Asks for a chat and sends the item there. Then it opens the chat, and returns true. */
  async share(item: SharedItem): Promise<boolean> {
    const conversationId = await this.modals.open(chooseChat, {});
    if (!conversationId) return false;

    const { chat } = await this.chats.getConversation(conversationId);
    if (!chat) return false;

    const isSent = await this.send(item, chat);
    if (!isSent) return false;

    const areModalsClosed = await this.modals.dismissAll();
    if (areModalsClosed) {
      await this.chatOpener.openConversation(conversationId);
    }
    return true;
  }

  /** Sends the item, and returns true as soon as the message is visible in the chat. */
  private async send(item: SharedItem, chat: Conversation): Promise<boolean> {
    const files = this.createFiles(item);
    if (!files) return false;

    const text = escapeTypedText((item.text ?? '').trim());
    return new Promise((resolve) => {
      const reportVisible = () => resolve(true);
      const reportNotVisible = () => resolve(false);
      const sending = this.chatAttachments.sendMessage(chat, text, { files, onShown: reportVisible });
      // If no message has appeared because a file isn't accepted, the person has already seen the reason.
      void sending.finally(reportNotVisible);
    });
  }

  /** Creates the file of a shared picture. If it isn't a picture, shows an error and returns undefined. */
  private createFiles({ dataUrl, fileName }: SharedItem): File[] | undefined {
    try {
      return dataUrl ? [dataUrlToFile(dataUrl, fileName)] : [];
    } catch (error) {
      console.warn('Not a picture', error);
      void this.toasts.presentToast('shareToChat.failed');
      return undefined;
    }
  }
}
