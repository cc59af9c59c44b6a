import { inject, Injector, Service } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isDeletedMessage, isMuted } from '@common/conversations';
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { distinctUntilChanged, filter, map, merge, pairwise } from 'rxjs';
import { isBroadcastMessage } from './chat-list';
import { runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { ChatUtilsService } from './chat-utils.service';
import { ConversationSyncService } from './conversation-sync.service';
import { MessagePreviewService } from './message-preview.service';
import { MessageSendingService } from './message-sending.service';
import { MessageSyncService } from './message-sync.service';
import { StoredConversationsService } from './stored-conversations.service';
import { TypingStatusService } from './typing-status.service';

/** A toast shows this in place of a message without text. */
const SYMBOL_FOR_PICTURES = '✨';

/** Receives new messages, and loads those that arrived while there was no connection. */
@Service()
export class IncomingMessagesService {
  private readonly socket = inject(WebsocketService);
  private readonly account = inject(UserAccountService);
  private readonly stored = inject(StoredConversationsService);
  private readonly utils = inject(ChatUtilsService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly injector = inject(Injector);
  private readonly messageSync = inject(MessageSyncService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly chatRoute = inject(ChatRouteService);
  private readonly typing = inject(TypingStatusService);
  private readonly previews = inject(MessagePreviewService);
  private readonly sending = inject(MessageSendingService);

  constructor() {
    this.newMessageSubscribe();
    this.syncAfterInterruptions();
  }

  private newMessageSubscribe(): void {
    this.socket
      .pushes('sendMessage', { everyClub: true })
      .subscribe((message) => runInBackground(this.receiveMessage(message)));
  }

  /** Handles a message that the server has sent. It may be new, or a message that was deleted or restored. */
  private async receiveMessage(message: ConversationMessage): Promise<void> {
    if (this.account.isAdministratorAsMember || !this.stored.isLoaded) return;

    const { conversationId, conversationMessageId } = message;
    const isOwn = message.userAccountId === this.account.getCurrentUser().userAccountId;
    if (!this.stored.get(conversationId)) {
      await this.loadChatOfMessage(message, isOwn);
      return;
    }

    const storedVersion = await this.stored.findMessage(conversationId, conversationMessageId);
    const isDeleted = isDeletedMessage(message);
    const isUnchanged = storedVersion && isDeletedMessage(storedVersion) === isDeleted;
    if (isUnchanged) return;

    const messagesToMerge = this.messageSync.withoutOldDeletedMessages(conversationId, [message]);
    const chat = await this.messageSync.getMergeConversationMessages(conversationId, messagesToMerge);
    if (!chat) return;

    if (isDeleted) {
      await this.uncountDeletedMessage(message);
    } else if (!storedVersion && !isOwn) {
      await this.announceMessage(message, chat);
    }
  }

  /** Loads the conversation of a message that isn't on this device yet. */
  private async loadChatOfMessage(message: ConversationMessage, isOwn: boolean): Promise<void> {
    if (isBroadcastMessage(message) && !isOwn) {
      await this.conversationSync.getConversationWs(message.conversationId);
    } else {
      await this.conversationSync.sync({ full: true, lastDay: true });
    }
  }

  /** Counts a new message as unread. If its chat isn't open or muted, a toast shows the message. */
  private async announceMessage(message: ConversationMessage, chat: Conversation): Promise<void> {
    const { conversationId, conversationMessageId, statusMessage } = message;
    const isSender = (user: ConversationUser) => user.conversationUserId === message.conversationUserId;
    // If the sender has only just joined the team, the chat has to be loaded again to know them.
    const isSenderKnown = chat.conversationUsers.some(isSender);
    const currentChat = isSenderKnown ? chat : await this.conversationSync.getConversationWs(conversationId);
    const sender = currentChat && currentChat.conversationUsers.find(isSender);
    if (!sender) return;

    const isOpen = this.chatRoute.openChatIdSubject.value === conversationId;
    const isVisible = chat.messages.some((other) => other.conversationMessageId === conversationMessageId);
    if (isVisible && !statusMessage) {
      await this.countUnreadMessage(message);
    }
    this.typing.hideTypingStatus(conversationId);
    if (statusMessage) {
      // The members or the title of the chat have changed.
      await this.conversationSync.getConversationWs(conversationId, chat.conversationHash);
    } else if (!isOpen && !isMuted(chat)) {
      this.showMessageToast(message, sender, currentChat);
    }
  }

  private async countUnreadMessage({
    conversationId,
    conversationMessageId,
  }: ConversationMessage): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      const { userConversationData: ownEntry, countedId = 0, newMessages = 0 } = chat;
      const isRead = conversationMessageId <= (ownEntry?.viewedId ?? 0);
      const isCountedByServer = conversationMessageId <= countedId;
      return isRead || isCountedByServer ? undefined : { ...chat, newMessages: newMessages + 1 };
    });
  }

  private showMessageToast(message: ConversationMessage, sender: ConversationUser, chat: Conversation): void {
    const isPicture = message.message.includes('brivelPureImage');
    const preview = isPicture ? '' : this.previews.previewText(message, sender, chat);
    const text = `${sender.firstName}: ${preview || SYMBOL_FOR_PICTURES}`;
    // If the message is from another club, the club's name is shown, because the button changes to that club.
    const { club } = this.utils.clubOf(chat);
    const isOtherClub = club !== this.clubs.getCurrentClub().club && club !== SUPPORT_CLUB;
    const header = isOtherClub ? this.previews.clubTitleOf(chat) : undefined;
    const action = () => this.openChatOfToast(chat.conversationId);
    void this.toasts.presentToast(text, header, { text: 'chatView.openRename', action });
  }

  private async openChatOfToast(conversationId: number): Promise<void> {
    const [{ OpenChatService }, { ModalService }] = await Promise.all([
      import('@app/home/data/open-chat.service'),
      import('@app/shared/modal.service'),
    ]);
    // The person may be asked whether to discard unsaved changes. If they stay, the chat isn't opened.
    const areModalsClosed = await this.injector.get(ModalService).dismissAll();
    if (areModalsClosed) {
      await this.injector.get(OpenChatService).openConversation(conversationId);
    }
  }

  /** Reduces the number of unread messages if one of them was deleted. */
  private async uncountDeletedMessage(message: ConversationMessage): Promise<void> {
    await this.stored.change(message.conversationId, (chat) => {
      const { newMessages = 0, userConversationData: ownEntry } = chat;
      const isUnread = ownEntry && message.conversationMessageId > ownEntry.viewedId;
      const isOwn = message.userAccountId === ownEntry?.userAccountId;
      const isCounted = isUnread && !isOwn && newMessages > 0;
      return isCounted ? { ...chat, newMessages: newMessages - 1 } : undefined;
    });
  }

  /** Loads what was missed when the connection is restored, and when the person returns to the app. */
  private syncAfterInterruptions(): void {
    const isConnected = this.socket.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    const reconnected = isConnected.pipe(
      pairwise(),
      filter(([, isConnectedNow]) => isConnectedNow),
    );
    const resumed = inject(AppStateService).paused.pipe(
      pairwise(),
      filter(([, isPausedNow]) => !isPausedNow),
    );
    merge(reconnected, resumed)
      .pipe(filter(() => this.stored.isLoaded))
      .subscribe(() => runInBackground(this.loadMissedChanges()));
  }

  private async loadMissedChanges(): Promise<void> {
    await this.conversationSync.sync();
    const unsentMessages = await this.stored.loadUnsentOfAllTabs();
    this.sending.sendUnsentMessages(unsentMessages);
    const openChatId = this.chatRoute.openChatIdSubject.value;
    if (openChatId) {
      await this.messageSync.loadMissedMessages(openChatId);
    }
  }
}
