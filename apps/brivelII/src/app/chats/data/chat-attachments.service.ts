import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { CameraService } from '@app/platform/data/camera.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RequestError } from '@app/session/data/websocket.service';
import { unsentFilesFolder } from '@app/session/data/written-here';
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
import { SIGNED_OUT_MESSAGE } from '@common/wire/connection';
import { ChatService } from './chat.service';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';

interface MessageOptions {
  bot?: BotOptions;
  /** Files that are already on the server, such as documents of the club. */
  preUploadedAttachments?: Attachment[];
  /** Files to send instead of those that were attached in the chat. */
  files?: File[];
  /** Called once the message is visible in the chat. */
  onShown?: () => void;
}

const FILE_ERROR_TOAST = 'file-refused';

/** Sends messages with files. They appear in the chat at once, and are sent when their files are uploaded. */
@Injectable({ providedIn: 'root' })
export class ChatAttachmentsService {
  private readonly chats = inject(ChatService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly files = inject(DeviceFilesService);
  private readonly filesFirst = inject(FilesFirstService);
  /** The current uploads, by the local time of their message. */
  private readonly currentUploads = new Map<number, Promise<void>>();

  /** Sends a text with the files that are attached in the chat. Does nothing if there is neither text nor files. */
  async sendMessage(
    chat: Conversation,
    text: string,
    { bot, preUploadedAttachments = [], files: given, onShown }: MessageOptions = {},
  ): Promise<void> {
    const message = { ...this.chats.newMessage(text, chat), preUploadedAttachments };
    // These files get an id of their own, so that they don't mix with what the person is attaching in the chat.
    const ids = { currentChatId: given ? message.sentLocal : chat.conversationId };
    if (given) {
      this.picker.fileSelected(ids, given);
    }
    const files = this.picker.assignFilesToUpload(ids, message.sentLocal, this.chats.clubOf(chat).club);
    if (!text && !files.length && !preUploadedAttachments.length) return;
    if (!files.length) {
      const sent = this.chats.sendMessageMkII(message, chat, false, false, undefined, bot);
      onShown?.();
      await sent;
      return;
    }

    const waiting = {
      ...message,
      // With this id the server recognises the message if it is sent again after a restart.
      sendUuid: crypto.randomUUID(),
      pendingAttachments: files.map(toPendingAttachment),
    };
    await this.chats.preSendMessage(waiting, chat, bot);
    onShown?.();
    void this.storeFiles(message.sentLocal, files);
    await this.upload(waiting, chat, bot);
  }

  /** Sends a failed message again, with its files. */
  async resend(message: ConversationMessage, chat: Conversation): Promise<void> {
    void this.toasts.dismiss(FILE_ERROR_TOAST);
    if (this.picker.filesOfUpload(message.sentLocal).length) {
      await this.chats.preSendMessage({ ...message, sendFailed: undefined }, chat);
      return this.upload(message, chat);
    }
    if (!message.pendingAttachments?.length) return this.chats.resendMessage(message);

    // The app was restarted since then, so the files have to be read from the device.
    const files = await this.readStoredFiles(message);
    if (files.length) return this.uploadNewFiles(message, chat, files);
    await this.askAboutLostFiles(message, chat);
  }

  /** Continues to send a message with files after a restart, or when the person has signed in again. */
  async continueSending(message: ConversationMessage): Promise<void> {
    const chat = this.chats.storedConversations.find(
      ({ conversationId }) => conversationId === message.conversationId,
    );
    if (chat && this.picker.filesOfUpload(message.sentLocal).length) return this.upload(message, chat);

    // Another tab may still be sending the message, with files that aren't stored on the device. This waits for that
    // tab.
    let isLeft = false;
    await this.sendInOneTab(message, async () => void (isLeft = true));
    if (!isLeft) return;

    const files = chat ? await this.readStoredFiles(message) : [];
    if (chat && files.length) {
      await this.uploadNewFiles(message, chat, files);
    } else {
      await this.chats.messageFailed(message);
    }
  }

  /** Deletes a message that was never sent, with its files. */
  async removeUnsent(message: ConversationMessage): Promise<void> {
    await this.chats.removeUnsent(message);
    for (const { id } of this.picker.filesOfUpload(message.sentLocal)) {
      this.picker.removeFile(id);
    }
    await this.deleteStoredFiles(message.sentLocal);
  }

  private async uploadNewFiles(
    message: ConversationMessage,
    chat: Conversation,
    picked: File[],
  ): Promise<void> {
    const { sentLocal } = message;
    const ids = { currentChatId: sentLocal };
    this.picker.fileSelected(ids, picked);
    const files = this.picker.assignFilesToUpload(ids, sentLocal, this.chats.clubOf(chat).club);
    const waiting = { ...message, sendFailed: undefined, pendingAttachments: files.map(toPendingAttachment) };
    await this.chats.preSendMessage(waiting, chat);
    void this.storeFiles(sentLocal, files);
    await this.upload(waiting, chat);
  }

  /** The files are no longer on the device. Asks whether to choose them again or to send the message without them. */
  private async askAboutLostFiles(message: ConversationMessage, chat: Conversation): Promise<void> {
    const way = await this.alerts.ask('chat.cantSendTitle', 'chat.filesLost', {
      choose: 'chat.chooseFiles',
      without: message.message ? 'chat.withoutFiles' : undefined,
      cancel: 'Cancel',
    });
    if (way === 'without') {
      await this.chats.resendMessage({ ...message, pendingAttachments: [] });
    }
    if (way !== 'choose') return;
    const files = await this.camera.chooseFiles({
      accept: 'image/*,video/*,application/pdf',
      multiple: true,
    });
    if (files.length) {
      await this.uploadNewFiles(message, chat, files);
    }
  }

  /** Stores the files on the device until they are uploaded, in case the app is closed. */
  private async storeFiles(sentLocal: number, files: readonly PendingFile[]): Promise<void> {
    try {
      for (const { brivelAttachment, data } of files) {
        await this.files.write(
          'data',
          `${unsentFilesFolder}/${sentLocal}/${brivelAttachment.attachmentLocalId}`,
          data,
        );
      }
      // The upload may have finished before the files were stored.
      if (!this.picker.filesOfUpload(sentLocal).length) {
        await this.deleteStoredFiles(sentLocal);
      }
    } catch (error) {
      console.warn('The files of a message are not kept', error);
    }
  }

  private async readStoredFiles({
    sentLocal,
    pendingAttachments = [],
  }: ConversationMessage): Promise<File[]> {
    const found = await Promise.all(
      pendingAttachments.map(async ({ attachmentLocalId, name, type }) => {
        const path = `${unsentFilesFolder}/${sentLocal}/${attachmentLocalId}`;
        const content = await this.files.read('data', path).catch(() => undefined);
        return content && new File([content], name, { type });
      }),
    );
    // If one of the files is missing, the message would be incomplete.
    return found.every((file) => file !== undefined) ? found : [];
  }

  private async deleteStoredFiles(sentLocal: number): Promise<void> {
    await this.files.remove('data', `${unsentFilesFolder}/${sentLocal}`).catch(() => undefined);
  }

  private upload(message: ConversationMessage, chat: Conversation, bot?: BotOptions): Promise<void> {
    const { sentLocal } = message;
    const known = this.currentUploads.get(sentLocal);
    if (known) return known;

    const upload = this.sendInOneTab(message, () => this.uploadAndSend(message, chat, bot)).finally(() =>
      this.currentUploads.delete(sentLocal),
    );
    this.currentUploads.set(sentLocal, upload);
    return this.filesFirst.delayLaterMessages(message, upload);
  }

  /** Sends the message in only one tab. Other tabs wait, and then check whether it still has to be sent. */
  private async sendInOneTab(message: ConversationMessage, send: () => Promise<void>): Promise<void> {
    if (!navigator.locks) return send();
    const { conversationId, sentLocal } = message;
    await navigator.locks.request(`${unsentFilesFolder}/${sentLocal}`, async () => {
      const chat = this.chats.storedConversations.find((known) => known.conversationId === conversationId);
      if (chat?.messages.some((other) => other.sentLocal === sentLocal && !isSent(other))) {
        await send();
      }
    });
  }

  private async uploadAndSend(
    message: ConversationMessage,
    chat: Conversation,
    bot?: BotOptions,
  ): Promise<void> {
    let uploaded: Attachment[];
    try {
      uploaded = await this.picker.uploadAttachments(message.sentLocal);
    } catch (error) {
      if (!(error instanceof UploadError || error instanceof RequestError)) throw error;
      // The person was signed out, or has chosen “Refresh”. The upload continues once they are signed in again.
      if (
        error instanceof RequestError &&
        (error.reason === 'signedOut' || error.serverMessage === SIGNED_OUT_MESSAGE)
      )
        return;
      await this.chats.messageFailed(message);
      void this.toasts.presentError(FILE_ERROR_TOAST, 'chat.fileFailed', 'chat.cantSendTitle');
      return;
    }
    const attachments = [...message.attachments, ...uploaded.map(withOriginalPicture)];
    // The person has removed all the files, and there is no text.
    const isEmpty = !message.message && !attachments.length && !message.preUploadedAttachments?.length;
    if (isEmpty) return this.removeUnsent(message);

    const ready = { ...message, attachments, pendingAttachments: [] };
    const sending = this.chats.sendMessageMkII(ready, chat, false, false, undefined, bot);
    await this.deleteStoredFiles(message.sentLocal);
    await sending;
  }
}

function toPendingAttachment(file: PendingFile): PendingAttachment {
  const { type, progress, brivelPreview, brivelIconName, brivelAttachment, data, name } = file;
  const { attachmentLocalId } = brivelAttachment;
  return { attachmentLocalId, name: data.name ?? name, type, progress, brivelPreview, brivelIconName };
}

/** Shows the original picture until the server has created smaller versions. */
function withOriginalPicture(attachment: Attachment): Attachment {
  const { contentData } = attachment;
  if (!contentData?.mimeType?.includes('image')) return attachment;
  const imageSource = `${Environment.mediaStorage}/${contentData.externalFilePath}`;
  return { ...attachment, contentData: { ...contentData, imageSource } };
}
