import { inject, Injectable } from '@angular/core';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';
import {
  AttachmentPickerService,
  type PendingFile,
} from '@app/shared/data/attachments/attachment-picker.service';
import { Environment } from '@common/environment';
import type {
  Attachment,
  BotOptions,
  Conversation,
  ConversationMessage,
  PendingAttachment,
} from '@common/wire/chats';
import { ChatService } from './chat.service';

interface Extras {
  bot?: BotOptions;
  /** Already on the server, such as documents of the club. */
  preUploadedAttachments?: Attachment[];
  /** Go out instead of the files that wait for the chat. */
  files?: File[];
  /** Called once the message stands in the chat. */
  shown?: () => void;
}

/** Messages with files: they show at once, and leave when their files have arrived. */
@Injectable({ providedIn: 'root' })
export class ChatAttachmentsService {
  private readonly chats = inject(ChatService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly toasts = inject(ToastService);

  /** Sends a text with the files that wait for the chat. Without either, nothing happens. */
  async sendMessage(
    chat: Conversation,
    text: string,
    { bot, preUploadedAttachments = [], files: given, shown }: Extras = {},
  ): Promise<void> {
    const message = { ...this.chats.newMessage(text, chat), preUploadedAttachments };
    // Under the message's own number they don't mix with what the person is attaching in the chat.
    const ids = { currentChatId: given ? message.sentLocal : chat.conversationId };
    if (given) this.picker.fileSelected(ids, given);
    const files = this.picker.take(ids, message.sentLocal);
    if (!text && !files.length && !preUploadedAttachments.length) return;
    if (!files.length) {
      const sent = this.chats.sendMessageMkII(message, chat, false, false, undefined, bot);
      shown?.();
      await sent;
      return;
    }
    const waiting = { ...message, pendingAttachments: files.map(forMessage) };
    await this.chats.preSendMessage(waiting, chat, bot);
    shown?.();
    await this.upload(waiting, chat, bot);
  }

  /** Tries a failed message once more, with its files. */
  async resend(message: ConversationMessage, chat: Conversation): Promise<void> {
    if (this.picker.taken(message.sentLocal).length) {
      await this.chats.preSendMessage({ ...message, sendFailed: undefined }, chat);
      return this.upload(message, chat);
    }
    if (!message.pendingAttachments?.length) return this.chats.resendMessage(message);
    // The app was started anew meanwhile.
    void this.toasts.presentToastWithOptions('chat.filesLost', 'chat.cantSendTitle');
    if (message.message) await this.chats.resendMessage({ ...message, pendingAttachments: [] });
    else await this.chats.removeUnsent(message);
  }

  private async upload(message: ConversationMessage, chat: Conversation, bot?: BotOptions): Promise<void> {
    let uploaded: Attachment[];
    try {
      uploaded = await this.picker.uploadAttachments(message.sentLocal);
    } catch (error) {
      if (!(error instanceof UploadError || error instanceof RequestError)) throw error;
      await this.chats.messageFailed(message);
      void this.toasts.presentToastWithOptions('chat.fileFailed', 'chat.cantSendTitle');
      return;
    }
    const attachments = [...message.attachments, ...uploaded.map(shownFromStorage)];
    // The person has taken all of it out again.
    const isEmpty = !message.message && !attachments.length && !message.preUploadedAttachments?.length;
    if (isEmpty) return this.chats.removeUnsent(message);
    const ready = { ...message, attachments, pendingAttachments: [] };
    await this.chats.sendMessageMkII(ready, chat, false, false, undefined, bot);
  }
}

function forMessage(file: PendingFile): PendingAttachment {
  const { type, progress, brivelPreview, brivelIconName, brivelAttachment, data, name } = file;
  const { attachmentLocalId } = brivelAttachment;
  return { attachmentLocalId, name: data.name ?? name, type, progress, brivelPreview, brivelIconName };
}

/** Until the server has made its smaller pictures. */
function shownFromStorage(attachment: Attachment): Attachment {
  const { contentData } = attachment;
  if (!contentData?.mimeType?.includes('image')) return attachment;
  const imageSource = `${Environment.mediaStorage}/${contentData.externalFilePath}`;
  return { ...attachment, contentData: { ...contentData, imageSource } };
}
