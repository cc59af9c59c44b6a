/*
 * Sends changes to a chat to the server and updates the stored copy only after the server has
 * answered, so a failed request leaves that copy as it was. The title and the person's own
 * settings go through the websocket after a connection check, and their methods resolve to false
 * when offline or without an answer. Archiving, muting and silencing only build their request; one
 * shared private method sends it and merges the result. The picture goes over HTTP instead,
 * without that check, and is followed by a status message in the chat.
 */
import { inject, Service } from '@angular/core';
import { HttpService } from '@app/platform/data/http.service';
import { ToastService } from '@app/platform/data/toast.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ChatStatusMessage, type Conversation, type ConversationUser } from '@common/wire/chats';
import { firstValueFrom } from 'rxjs';
import { conversationKey } from './chat-requests';
import { ChatUtilsService } from './chat-utils.service';
import { MessageSendingService } from './message-sending.service';
import { StoredConversationsService } from './stored-conversations.service';

/** The values with which the server archives or restores a chat, or switches between the two. */
export const ARCHIVE_CHAT = 1;
export const RESTORE_CHAT = 2;
export const SWITCH_ARCHIVED = -1;

/** Changes the title and the picture of a chat, and the person's own settings for it. */
@Service()
export class ChatSettingsService {
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly stored = inject(StoredConversationsService);
  private readonly utils = inject(ChatUtilsService);
  private readonly socket = inject(WebsocketService);
  private readonly toasts = inject(ToastService);
  private readonly account = inject(UserAccountService);
  private readonly http = inject(HttpService);
  private readonly sending = inject(MessageSendingService);

  async updateConversation(title: string, description: string, conversationId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const changes = { title, description };
    const conversation = this.stored.get(conversationId);
    // For a chat that isn't stored, this is undefined and the request names no club.
    const options = conversation && this.utils.clubOf(conversation);
    const request = this.socket.request('updateConversation', { conversationId, ...changes }, options);
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    // The changes are spread over the chat handed to the callback, not over the copy read before
    // the request, which may be outdated by now.
    await this.stored.change(conversationId, (chat) => ({ ...chat, ...changes }));
    return true;
  }

  /** Uploads the picture of a group, a PNG in base64. */
  async uploadGroupImage(conversation: Conversation, imageData: string): Promise<void> {
    const { conversationId } = conversation;
    const { userAccountId, userHash } = this.account.getCurrentUser();
    // Base64 can contain "+", "/" and "=", so the picture is percent-encoded after its prefix is
    // cut off: "data:image/png;base64,iV+/" becomes "iV%2B%2F".
    const fields = {
      ...conversationKey(conversation),
      imageData: encodeURIComponent(imageData.replace('data:image/png;base64,', '')),
      userAccountId,
      userHash: encodeURIComponent(userHash),
    };
    const path = '/brivel/Conversation/UpdateConversationImage.do?dec=none';
    try {
      const answer = await firstValueFrom(this.http.brivelPost(path, fields));
      // The answer arrives as text. If it isn't valid JSON, parsing throws and ends in the same
      // catch as a failed upload.
      const image: string = JSON.parse(answer).conversationImageUrl;
      await this.stored.change(conversationId, (chat) => ({ ...chat, image, localImage: undefined }));
      // This comes last, so that a failed upload or an unreadable answer announces no new picture.
      await this.sending.sendStatusMessage(ChatStatusMessage.changedGroupImage, conversationId);
    } catch (error) {
      // The error isn't thrown again, so the promise resolves even after a failure and callers
      // can't tell the difference.
      console.warn('The picture of the group was not taken', error);
      void this.toasts.presentToast('chatView.imageFailed');
    }
  }

  /** Archives or restores a conversation. By default it switches between the two. */
  async toggleArchiveChat(
    conversation: Conversation,
    overrideToggle: typeof ARCHIVE_CHAT | typeof RESTORE_CHAT | typeof SWITCH_ARCHIVED = SWITCH_ARCHIVED,
  ): Promise<boolean> {
    const request = { ...conversationKey(conversation), overrideToggle };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('toggleArchiveConversation', request, this.utils.clubOf(conversation)),
    );
  }

  /** Mutes a conversation until the given time. With -1 it is no longer muted. */
  async muteConversation(conversation: Conversation, muteUntil: number): Promise<boolean> {
    if (!conversation.userConversationData) return false;

    // `silenceConversation` is false both when muting until a time and when ending this with -1.
    const request = { ...conversationKey(conversation), muteUntil, silenceConversation: false };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('muteConversation', request, this.utils.clubOf(conversation)),
    );
  }

  /** Mutes a conversation without a time limit, or ends this. By default it switches between the two. */
  async toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    const ownEntry = conversation.userConversationData;
    if (!ownEntry) return false;

    // An explicit false must survive, which `||` would not allow. Without an argument, a `silent`
    // of true gives false, and a missing one gives true.
    const silenceConversation = silence ?? !ownEntry.silent;
    const request = { ...conversationKey(conversation), silenceConversation };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('toggleSilenceConversation', request, this.utils.clubOf(conversation)),
    );
  }

  /** Sends a request that changes the person's own settings for a conversation, and stores the result. */
  private async changeOwnSettings(
    { conversationId }: Conversation,
    sendRequest: () => Promise<{ conversationUser: ConversationUser }>,
  ): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    // The request is passed in as a function, so that nothing is sent before the connection check
    // has succeeded.
    const answer = await toastOnError(this.toasts, sendRequest());
    if (!answer) return false;

    // The server's fields come last and win, while stored fields that its answer lacks are kept. A
    // chat without an own entry gets one here.
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      userConversationData: { ...chat.userConversationData, ...answer.conversationUser },
    }));
    return true;
  }
}
