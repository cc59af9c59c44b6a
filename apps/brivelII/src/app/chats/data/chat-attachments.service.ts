import { inject, Service } from '@angular/core';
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
import { ChatUtilsService } from './chat-utils.service';
import { FilesFirstService } from './files-first.service';
import { isSent } from './message-merge';
import { MessageSendingService } from './message-sending.service';
import { StoredConversationsService } from './stored-conversations.service';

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
@Service()
export class ChatAttachmentsService {
  private readonly stored = inject(StoredConversationsService);
  private readonly sending = inject(MessageSendingService);
  private readonly chatUtils = inject(ChatUtilsService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private readonly camera = inject(CameraService);
  private readonly files = inject(DeviceFilesService);
  private readonly filesFirst = inject(FilesFirstService);
  /** The current uploads, by the `sentLocal` of the message to which the files belong. */
  private readonly currentUploads = new Map<number, Promise<void>>();

  /** Sends a text with the files that are attached in the chat. Does nothing if there is neither text nor files. */
  async sendMessage(chat: Conversation, text: string, options: MessageOptions = {}): Promise<void> {
    const { bot, preUploadedAttachments = [], onShown } = options;
    const message = { ...this.sending.newMessage(text, chat), preUploadedAttachments };
    const files = this.prepareUpload(message, chat, options.files);
    const hasContent = !!text || preUploadedAttachments.length > 0;
    if (files.length) {
      await this.sendWithFiles(message, files, chat, options);
    } else if (hasContent) {
      const sending = this.sending.sendToChat(message, chat, bot);
      onShown?.();
      await sending;
    }
  }

  /** Shows a message in the chat, and sends it when its files are uploaded. */
  private async sendWithFiles(
    message: ConversationMessage,
    files: PendingFile[],
    chat: Conversation,
    { bot, onShown }: MessageOptions,
  ): Promise<void> {
    const pendingMessage = {
      ...message,
      // With this id the server recognises the message if it is sent again after a restart.
      sendUuid: crypto.randomUUID(),
      pendingAttachments: files.map(toPendingAttachment),
    };
    await this.sending.preSendMessage(pendingMessage, chat, bot);
    onShown?.();
    void this.storeFiles(message.sentLocal, files);
    await this.upload(pendingMessage, chat, bot);
  }

  /** Sends a failed message again, with its files. */
  async resend(message: ConversationMessage, chat: Conversation): Promise<void> {
    void this.toasts.dismiss(FILE_ERROR_TOAST);
    if (this.hasFilesInMemory(message)) {
      await this.sending.preSendMessage({ ...message, sendFailed: undefined }, chat);
      await this.upload(message, chat);
      return;
    }
    if (!message.pendingAttachments?.length) {
      await this.sending.resendMessage(message);
      return;
    }

    // The app was restarted since the message failed, so its files have to be read from the device.
    const files = await this.readStoredFiles(message);
    if (files.length) {
      await this.uploadNewFiles(message, chat, files);
    } else {
      await this.askAboutLostFiles(message, chat);
    }
  }

  /** Continues to send a message with files after a restart, or when the person has signed in again. */
  async continueSending(message: ConversationMessage): Promise<void> {
    const chat = this.findChatOf(message);
    if (chat && this.hasFilesInMemory(message)) {
      await this.upload(message, chat);
      return;
    }

    // Another tab may still be sending the message, with files that aren't stored on the device.
    const isStillUnsent = await this.waitForOtherTabs(message);
    if (!isStillUnsent) return;

    const files = chat ? await this.readStoredFiles(message) : [];
    if (chat && files.length) {
      await this.uploadNewFiles(message, chat, files);
    } else {
      await this.sending.markAsFailed(message);
    }
  }

  /** Waits until no other tab is sending this message. Returns true if it is still unsent then. */
  private async waitForOtherTabs(message: ConversationMessage): Promise<boolean> {
    if (!navigator.locks) return true;
    return navigator.locks.request(lockName(message), async () => this.isStillUnsent(message));
  }

  /** Deletes a message that was never sent, with its files. */
  async removeUnsent(message: ConversationMessage): Promise<void> {
    await this.sending.removeUnsent(message);
    for (const { id } of this.picker.filesOfUpload(message.sentLocal)) {
      this.picker.removeFile(id);
    }
    await this.deleteStoredFiles(message.sentLocal);
  }

  private findChatOf({ conversationId }: ConversationMessage): Conversation | undefined {
    return this.stored.list.find((chat) => chat.conversationId === conversationId);
  }

  private hasFilesInMemory({ sentLocal }: ConversationMessage): boolean {
    return this.picker.filesOfUpload(sentLocal).length > 0;
  }

  /** Returns the files to upload with this message: `files`, or by default those that are attached in the chat. */
  private prepareUpload(message: ConversationMessage, chat: Conversation, files?: File[]): PendingFile[] {
    const { sentLocal: uploadId } = message;
    const { club } = this.chatUtils.clubOf(chat);
    if (!files) {
      const filesInChat = { currentChatId: chat.conversationId };
      return this.picker.assignFilesToUpload(filesInChat, uploadId, club);
    }

    // The chat's own id would mix `files` with files that the person is attaching in the chat.
    const temporaryChatId = uploadId;
    const separateFiles = { currentChatId: temporaryChatId };
    this.picker.fileSelected(separateFiles, files);
    return this.picker.assignFilesToUpload(separateFiles, uploadId, club);
  }

  private async uploadNewFiles(
    message: ConversationMessage,
    chat: Conversation,
    newFiles: File[],
  ): Promise<void> {
    const files = this.prepareUpload(message, chat, newFiles);
    const pendingMessage = {
      ...message,
      sendFailed: undefined,
      pendingAttachments: files.map(toPendingAttachment),
    };
    await this.sending.preSendMessage(pendingMessage, chat);
    void this.storeFiles(message.sentLocal, files);
    await this.upload(pendingMessage, chat);
  }

  /**
   * The files of a message are no longer on the device. Asks whether to choose them again or to send only the text.
   */
  private async askAboutLostFiles(message: ConversationMessage, chat: Conversation): Promise<void> {
    const answer = await this.alerts.ask('chat.cantSendTitle', 'chat.filesLost', {
      choose: 'chat.chooseFiles',
      without: message.message ? 'chat.withoutFiles' : undefined,
      cancel: 'Cancel',
    });
    if (answer === 'without') {
      await this.sending.resendMessage({ ...message, pendingAttachments: [] });
    }
    if (answer === 'choose') {
      const accept = 'image/*,video/*,application/pdf';
      const files = await this.camera.chooseFiles({ accept, multiple: true });
      if (files.length) {
        await this.uploadNewFiles(message, chat, files);
      }
    }
  }

  /** Stores the files on the device until they are uploaded, in case the app is closed. */
  private async storeFiles(sentLocal: number, files: readonly PendingFile[]): Promise<void> {
    try {
      for (const { brivelAttachment, data } of files) {
        const path = `${unsentFilesFolder}/${sentLocal}/${brivelAttachment.attachmentLocalId}`;
        await this.files.write('data', path, data);
      }
      const isAlreadyUploaded = !this.picker.filesOfUpload(sentLocal).length;
      if (isAlreadyUploaded) {
        await this.deleteStoredFiles(sentLocal);
      }
    } catch (error) {
      console.warn('The files of a message are not kept', error);
    }
  }

  /** Reads the files of an unsent message from the device. Returns an empty list if any of them is missing. */
  private async readStoredFiles(message: ConversationMessage): Promise<File[]> {
    const { sentLocal, pendingAttachments = [] } = message;
    const files = await Promise.all(
      pendingAttachments.map(async ({ attachmentLocalId, name, type }) => {
        const path = `${unsentFilesFolder}/${sentLocal}/${attachmentLocalId}`;
        const content = await this.files.read('data', path).catch(() => undefined);
        return content && new File([content], name, { type });
      }),
    );
    return files.every((file) => file !== undefined) ? files : [];
  }

  private async deleteStoredFiles(sentLocal: number): Promise<void> {
    await this.files.remove('data', `${unsentFilesFolder}/${sentLocal}`).catch(() => undefined);
  }

  /** Uploads the files of a message and sends it. If this is already running, it only waits for the end. */
  private upload(message: ConversationMessage, chat: Conversation, bot?: BotOptions): Promise<void> {
    const { sentLocal } = message;
    const currentUpload = this.currentUploads.get(sentLocal);
    if (currentUpload) return currentUpload;

    const upload = this.sendInOneTab(message, () => this.uploadAndSend(message, chat, bot)).finally(() =>
      this.currentUploads.delete(sentLocal),
    );
    this.currentUploads.set(sentLocal, upload);
    return this.filesFirst.delayLaterMessages(message, upload);
  }

  /** Calls `send` in only one tab. Other tabs wait, and then call it only if the message is still unsent. */
  private async sendInOneTab(message: ConversationMessage, send: () => Promise<void>): Promise<void> {
    if (!navigator.locks) {
      await send();
      return;
    }

    await navigator.locks.request(lockName(message), async () => {
      if (this.isStillUnsent(message)) {
        await send();
      }
    });
  }

  private isStillUnsent(message: ConversationMessage): boolean {
    const messages = this.findChatOf(message)?.messages ?? [];
    return messages.some((other) => other.sentLocal === message.sentLocal && !isSent(other));
  }

  private async uploadAndSend(
    message: ConversationMessage,
    chat: Conversation,
    bot?: BotOptions,
  ): Promise<void> {
    const uploadedFiles = await this.uploadFiles(message);
    if (!uploadedFiles) return;

    const attachments = [...message.attachments, ...uploadedFiles.map(withOriginalPicture)];
    // The person may have removed all files during the upload.
    const isEmpty = !message.message && !attachments.length && !message.preUploadedAttachments?.length;
    if (isEmpty) {
      await this.removeUnsent(message);
      return;
    }

    const sending = this.sending.sendToChat({ ...message, attachments, pendingAttachments: [] }, chat, bot);
    await this.deleteStoredFiles(message.sentLocal);
    await sending;
  }

  /** Uploads the files of a message. If this fails, marks the message as failed and returns undefined. */
  private async uploadFiles(message: ConversationMessage): Promise<Attachment[] | undefined> {
    try {
      return await this.picker.uploadAttachments(message.sentLocal);
    } catch (error) {
      if (!(error instanceof UploadError || error instanceof RequestError)) throw error;

      // If the person was signed out, the upload continues when they are signed in again.
      if (!isSignedOutError(error)) {
        await this.sending.markAsFailed(message);
        void this.toasts.presentError(FILE_ERROR_TOAST, 'chat.fileFailed', 'chat.cantSendTitle');
      }
      return undefined;
    }
  }
}

/** The name of the lock for sending a message. The browser gives it to one tab at a time. */
const lockName = ({ sentLocal }: ConversationMessage) => `${unsentFilesFolder}/${sentLocal}`;

function isSignedOutError(error: Error): boolean {
  if (!(error instanceof RequestError)) return false;
  return error.reason === 'signedOut' || error.serverMessage === SIGNED_OUT_MESSAGE;
}

function toPendingAttachment(file: PendingFile): PendingAttachment {
  const { type, progress, brivelPreview, brivelIconName, brivelAttachment, data } = file;
  const { attachmentLocalId } = brivelAttachment;
  const name = data.name ?? file.name;
  return { attachmentLocalId, name, type, progress, brivelPreview, brivelIconName };
}

/** Makes a new picture appear in its original size until the server has created smaller versions of it. */
function withOriginalPicture(attachment: Attachment): Attachment {
  const { contentData } = attachment;
  if (!contentData?.mimeType?.includes('image')) return attachment;

  const imageSource = `${Environment.mediaStorage}/${contentData.externalFilePath}`;
  return { ...attachment, contentData: { ...contentData, imageSource } };
}
