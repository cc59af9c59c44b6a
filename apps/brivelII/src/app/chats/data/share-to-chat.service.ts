import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { dataUrlToFile } from '@app/shared/data/files/file-handling.service';
import type { SharedItem } from '@app/shared/data/share-to.service';
import { ModalService } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';
import { chooseChat } from '../chats.screens';
import { ChatAttachmentsService } from './chat-attachments.service';
import { ChatService } from './chat.service';
import { typedText } from './message-text';
import { OpenChatService } from './open-chat.service';

/** Sends what the app made to be shared, or what another app shared into this one, to a chat. */
@Injectable({ providedIn: 'root' })
export class ShareToChatService {
  private readonly attaching = inject(ChatAttachmentsService);
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);

  /** True once it stands in a chat, which then opens: there the person sees what becomes of it. */
  async share(item: SharedItem): Promise<boolean> {
    const conversationId = await this.modals.open(chooseChat, {});
    if (!conversationId) return false;

    const { chat } = await this.chats.getConversation(conversationId);
    if (!chat || !(await this.send(item, chat))) return false;

    if (await this.modals.dismissAll()) {
      await this.chatOpener.openConversation(conversationId);
    }
    return true;
  }

  private async send({ dataUrl, fileName, text = '' }: SharedItem, chat: Conversation): Promise<boolean> {
    let files: File[];
    try {
      files = dataUrl ? [dataUrlToFile(dataUrl, fileName)] : [];
    } catch (error) {
      console.warn('Not a picture', error);
      void this.toasts.presentToast('shareToChat.failed');
      return false;
    }
    return new Promise((resolve) => {
      const shown = () => resolve(true);
      // A file that can't be taken is named to the person, and nothing shows.
      void this.attaching
        .sendMessage(chat, typedText(text.trim()), { files, shown })
        .finally(() => resolve(false));
    });
  }
}
