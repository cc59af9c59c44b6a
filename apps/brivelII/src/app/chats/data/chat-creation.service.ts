import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { isInConversation } from '@common/conversations';
import { fullName } from '@common/members';
import {
  ChatStatusMessage,
  ChatType,
  type Conversation,
  type ConversationUser,
  type NewConversation,
} from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import { NEW_CONVERSATION_ID } from './chat-list';
import { needsOtherAdult, NOT_DELETED } from './chat-requests';
import { ChatSettingsService } from './chat-settings.service';
import { ChatUtilsService } from './chat-utils.service';
import { findOwnChatPartner } from './conversation-display';
import { ConversationSyncService } from './conversation-sync.service';
import { MessageSendingService } from './message-sending.service';
import { StoredConversationsService } from './stored-conversations.service';

/** Describes a chat. `ChatService.createOrFindConversation()` finds it, or creates it if there is none. */
export type ConversationInput =
  /** A group of members. If it was already created, `createdChatId` is its id. */
  | { subject: string; userIdArray: number[]; imageData?: string; createdChatId?: number }
  /** The chat of a match. */
  | { conversationType: 'SelectedTeam'; eventFixtureId: number }
  /** A team's chat. */
  | { contactLabel: ContactLabel; subject: string; imageData?: string; createdChatId?: number };

/**
 * The description of a chat that a team gets automatically. If it can't be created, no error is shown, because nobody is
 * waiting for it.
 */
const DEFAULT_TEAM_CHAT_DESCRIPTION = 'chatPages.defaultTeamChat';
/**
 * The time limit for creating a chat, because the person is waiting for it. If it was created after all, the next
 * attempt finds it.
 */
const CREATE_CHAT_TIMEOUT_MS = 15_000;
const CREATE_ERROR_TOAST = 'chat-refused';
const MAX_LOCAL_ID = 100_000;

/** Finds chats, and creates them if there are none. */
@Service()
export class ChatCreationService {
  private readonly clubs = inject(ClubService);
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);
  private readonly utils = inject(ChatUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly socket = inject(WebsocketService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly sending = inject(MessageSendingService);
  private readonly settings = inject(ChatSettingsService);

  /** Finds the chat with a member or with the support, or starts it if there is none. */
  async findOrCreateChatWith(userAccountId: number): Promise<Conversation | undefined> {
    return this.findChatWith(userAccountId) ?? this.processCreateFindSingle(userAccountId);
  }

  /** Finds the existing chat with one member or with the support. */
  private findChatWith(userAccountId: number): Conversation | undefined {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const { addressBookId } = isSupport ? this.clubs.SUPPORT_USER : this.clubs.getCurrentClub();
    return this.stored.list.find(
      (chat) => chat.addressBookId === addressBookId && this.isIndividualChatWith(userAccountId, chat),
    );
  }

  private isIndividualChatWith(userAccountId: number, chat: Conversation): boolean {
    const isIndividualChat = chat.conversationType === 'Standard' && !chat.broadcast;
    const isCreated = chat.conversationId > 0;
    // Somebody who has left the club and come back is no longer in some of their old chats. The server adds them again
    // when it is asked for the chat.
    const { userConversationData: ownEntry } = chat;
    const hasLeft = !!ownEntry && !isInConversation(ownEntry);
    if (!isIndividualChat || !isCreated || hasLeft) return false;

    const partner = findOwnChatPartner(chat, this.account.getCurrentUser());
    return partner?.userAccountId === userAccountId && isInConversation(partner);
  }

  /** Starts a chat with a member or with the support. The lists already show it while the server creates it. */
  private async processCreateFindSingle(userAccountId: number): Promise<Conversation | undefined> {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const contact = isSupport ? this.utils.supportContact : await this.utils.missingContact(userAccountId);
    if (!contact) {
      void this.toasts.presentToast('chatView.noSuchMember');
      return undefined;
    }
    return this.startIndividualChat(contact, isSupport);
  }

  private startIndividualChat(contact: Contact, isSupport: boolean): Promise<Conversation | undefined> {
    // The support isn't in this list, because the server adds it to the chat. In the support's own club, the signed-in
    // person writes as the support.
    const userAccountIds: number[] = [];
    const isWritingAsSupport = this.clubs.getCurrentClub().club === SUPPORT_CLUB;
    if (!isWritingAsSupport) {
      userAccountIds.push(this.account.getCurrentUser().userAccountId);
    }
    if (!isSupport) {
      userAccountIds.push(contact.userAccountId);
    }
    const options: Partial<NewConversation> = {
      title: fullName(contact),
      image: contact.portraitSource,
      userAccountIds,
    };
    if (isSupport) {
      options.club = SUPPORT_CLUB;
    }
    return this.createConversation(options);
  }

  /** Finds or creates a chat. Returns undefined if this fails; the person has then seen the error. */
  async createOrFindConversation(input: ConversationInput): Promise<Conversation | undefined> {
    if ('eventFixtureId' in input) return this.findOrCreateMatchChat(input);
    if (input.createdChatId) return this.stored.get(input.createdChatId);

    const { subject: title, imageData } = input;
    if ('userIdArray' in input) {
      const { userIdArray: userAccountIds } = input;
      return this.createConversation({ title, userAccountIds, conversationType: 'Group' }, imageData);
    }

    const { contactLabelId } = input.contactLabel;
    return this.createConversation({
      title,
      labels: [{ contactLabelId }],
      contactLabelIds: [contactLabelId],
      conversationType: 'Group',
    });
  }

  private async findOrCreateMatchChat(
    match: Pick<NewConversation, 'conversationType' | 'eventFixtureId'>,
  ): Promise<Conversation | undefined> {
    const existingChat = this.stored.list.find((chat) => chat.eventFixtureId === match.eventFixtureId);
    return existingChat ?? this.createConversation({ ...match, checkExisting: true });
  }

  /**
   * Creates a conversation on the server. For a new group, it also sends the first status message and uploads the
   * picture.
   */
  private async createConversation(
    options: Partial<NewConversation>,
    imageData?: string,
  ): Promise<Conversation | undefined> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return undefined;

    void this.toasts.dismiss(CREATE_ERROR_TOAST);
    const localId = 1 + Math.floor(Math.random() * MAX_LOCAL_ID);
    const request: NewConversation = {
      localId,
      userAccountIds: [],
      title: '',
      image: '',
      labels: null,
      ...options,
    };
    const temporaryChat = this.buildTemporaryConversation(request);
    const isIndividualChat = !request.conversationType;
    if (isIndividualChat) {
      await this.stored.upsert(NEW_CONVERSATION_ID, () => temporaryChat);
    }
    try {
      return await this.requestConversation(request, temporaryChat, imageData);
    } catch (error) {
      return this.handleCreateError(error, request);
    } finally {
      const isStillShown = this.stored.get(NEW_CONVERSATION_ID)?.localId === localId;
      if (isStillShown) {
        await this.stored.remove([NEW_CONVERSATION_ID]);
      }
    }
  }

  /** The conversation as the lists show it until the server has created it. */
  private buildTemporaryConversation(request: NewConversation): Conversation {
    const { userAccountId } = this.account.getCurrentUser();
    const { addressBookId } = request.club ? this.clubs.SUPPORT_USER : this.clubs.getCurrentClub();
    const now = Date.now();
    return {
      conversationId: NEW_CONVERSATION_ID,
      conversationHash: '',
      localId: request.localId,
      title: request.title,
      description: 'individual chat',
      image: request.image,
      creatorId: userAccountId,
      startDateTimestamp: now,
      conversationType: request.conversationType ?? 'Standard',
      broadcast: false,
      labels: request.labels,
      addressBookId,
      conversationUsers: request.userAccountIds.map((id) => createTemporaryUser(id, now)),
      messages: [],
      latestMessage: null,
      latestMessageId: null,
      pinnedMessageId: null,
    };
  }

  private async requestConversation(
    request: NewConversation,
    temporaryChat: Conversation,
    imageData: string | undefined,
  ): Promise<Conversation | undefined> {
    const { conversationId, conversationHash } = await this.socket.request('createConversation', request, {
      timeLimit: CREATE_CHAT_TIMEOUT_MS,
    });
    // The server may have found an existing conversation.
    const isNew = !this.stored.get(conversationId);
    if (isNew) {
      this.recordNewChat(request);
    }

    const loadedChat = await this.conversationSync.getConversationWs(conversationId, conversationHash);
    // The conversation exists now, so it is opened even if it couldn't be loaded.
    const createdChat = loadedChat || {
      ...temporaryChat,
      conversationId,
      conversationHash,
      localId: undefined,
    };
    const storedChat =
      this.stored.get(conversationId) ?? (await this.stored.upsert(conversationId, () => createdChat));
    if (isNew && storedChat.conversationType === 'Group') {
      await this.finishNewGroup(storedChat, request, imageData);
    }
    return this.stored.get(conversationId);
  }

  private recordNewChat({ contactLabelIds, checkExisting }: NewConversation): void {
    const isAutomaticChat = checkExisting;
    if (contactLabelIds && !isAutomaticChat) {
      this.userActions.record('createTeamChat');
    }
    this.userActions.recordOnce('startedChat');
  }

  /** Sends the first status message of a new group, and uploads its picture. */
  private async finishNewGroup(
    conversation: Conversation,
    { checkExisting, broadcast }: NewConversation,
    imageData?: string,
  ): Promise<void> {
    if (broadcast) return;

    const { conversationId, labels } = conversation;
    const isAutomaticChat = checkExisting;
    const status = isAutomaticChat ? ChatStatusMessage.autoGenerated : ChatStatusMessage.createdGroupChat;
    await this.sending.sendStatusMessage(status, conversationId);
    const isTeamChat = !!labels?.length;
    if (imageData && !isTeamChat) {
      await this.settings.uploadGroupImage(conversation, imageData);
    }
  }

  /**
   * Shows why a conversation couldn't be created. If it has too many members, it suggests a broadcast instead, and if an
   * adult would be alone with a child, a group with another adult. Returns the group if the person creates it.
   */
  private async handleCreateError(
    error: unknown,
    { description, userAccountIds }: NewConversation,
  ): Promise<Conversation | undefined> {
    if (!(error instanceof RequestError)) throw error;
    if (needsOtherAdult(error)) return this.offerGroup(error.message, userAccountIds);

    const refusal = error.data as { message?: string } | undefined;
    const hasTooManyMembers = refusal?.message?.includes('256 users');
    if (hasTooManyMembers) {
      await this.offerBroadcast();
      return undefined;
    }
    const isPersonWaiting = description !== DEFAULT_TEAM_CHAT_DESCRIPTION;
    if (isPersonWaiting && error.reason !== 'signedOut') {
      void this.toasts.presentError(CREATE_ERROR_TOAST, error.message, 'chatView.errorCreating');
    }
    return undefined;
  }

  private async offerGroup(explanation: string, userAccountIds: number[]): Promise<Conversation | undefined> {
    const wantsGroup = await this.alerts.confirm(
      'chatView.needsOtherAdult.header',
      explanation,
      'chatView.needsOtherAdult.newGroup',
    );
    const group = wantsGroup ? await this.utils.chooseGroupMembers(userAccountIds) : undefined;
    return group && this.createOrFindConversation(group);
  }

  private async offerBroadcast(): Promise<void> {
    const text = (key: string) => this.language.text(`chatView.tooMany.${key}`);
    const wantsBroadcast = await this.alerts.confirm(
      undefined,
      markup`<strong>${text('header')}</strong><br/><br/>${text('limit')}<br/><br/>${text('advice')}`,
      'chatView.tooMany.broadcast',
      'Cancel',
      { backdropDismiss: false },
    );
    if (wantsBroadcast) {
      await this.utils.startNew(ChatType.BROADCAST, this.account.getCurrentUser());
    }
  }
}

/** A participant of a conversation that the server hasn't created yet. */
const createTemporaryUser = (userAccountId: number, joinedDateTimestamp: number): ConversationUser => ({
  conversationUserId: -1,
  conversationId: NEW_CONVERSATION_ID,
  userAccountId,
  firstName: '',
  deleted: NOT_DELETED,
  joinedDateTimestamp,
  removedDateTimestamp: -1,
  sentId: 0,
  sentDateTimestamp: -1,
  deliveredId: 0,
  deliveredDateTimestamp: -1,
  viewedId: 0,
  viewedDateTimestamp: -1,
});
