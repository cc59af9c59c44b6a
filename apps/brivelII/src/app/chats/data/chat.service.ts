import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { RequestError } from '@app/session/data/websocket.service';
import { isInConversation } from '@common/conversations';
import { fullName } from '@common/members';
import { MINUTE_MS } from '@common/time';
import {
  ChatStatusMessage,
  ChatType,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
  type NewConversation,
} from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ResourceTag } from '@common/wire/media';
import type { CurrentUser } from '@common/wire/session';
import { distinctUntilChanged, firstValueFrom, map, type Observable } from 'rxjs';
import { NEW_CONVERSATION_ID } from './chat-list';
import { findOwnChatPartner } from './conversation-display';
import { conversationKey } from './conversations';
import { isSent } from './message-merge';
import { needsOtherAdult, Sending } from './sending';

/** Describes a chat. `ChatService.createOrFindConversation()` finds it, or creates it if there is none. */
export type ConversationInput =
  /** A group of members. If it was already created, `createdChatId` is its id. */
  | { subject: string; userIdArray: number[]; imageData?: string; createdChatId?: number }
  /** The chat of a match. */
  | { conversationType: 'SelectedTeam'; eventFixtureId: number }
  /** A team's chat. */
  | { contactLabel: ContactLabel; subject: string; imageData?: string; createdChatId?: number };

/** How long the answers of `getResources()` are cached. */
const RESOURCES_CACHE_MS = MINUTE_MS;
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
/** `lastChatWithSupport()` returns this time if nobody has written to the support yet. */
const NO_MESSAGE_TIMESTAMP = 1;
/** The value of `deleted` for something that isn't deleted. */
const NOT_DELETED = -1;

/** The values with which the server archives or restores a chat, or switches between the two. */
export const ARCHIVE_CHAT = 1;
export const RESTORE_CHAT = 2;
const SWITCH_ARCHIVED = -1;

/**
 * All chats of the signed-in person, in all their clubs. If the server refuses a request, the person sees the reason.
 */
@Service()
export class ChatService extends Sending {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly offlineCheck = inject(OfflineCheckService);

  /** The authors of the latest messages in chats with more than two people, by their `conversationUserId`. */
  readonly lastMessageUsersMap: Observable<Map<number, Contact>> = this.getViewConversations().pipe(
    map((conversations) => this.updateClubConversationLastMessageUsersMap(conversations ?? [])),
  );

  constructor() {
    super();
    // Somebody has joined or left a conversation.
    this.socket
      .pushes('movedInConversation', { everyClub: true })
      .subscribe(({ conversationId, conversationUsers }) => {
        const isOnDevice = !!this.stored.get(conversationId);
        if (isOnDevice) {
          this.runInBackground(this.updateParticipants(conversationId, conversationUsers));
        } else if (this.stored.isLoaded && !this.adminLogin) {
          void this.getConversationWs(conversationId);
        }
      });
  }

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

  /** Finds a conversation on the device. It is loaded from the server if it isn't there, or if `reload` is set. */
  async getConversation(conversationId: number, reload = false): Promise<{ chat?: Conversation }> {
    const storedChat = this.stored.get(conversationId);
    if (storedChat && !reload) return { chat: storedChat };

    const loadedChat = await this.getConversationWs(conversationId);
    return { chat: loadedChat || undefined };
  }

  /**
   * When the last message was sent in a chat with the support. The result is 1 if there was none, and false if there are
   * no chats at all.
   */
  lastChatWithSupport(): number | false {
    const chats = this.stored.list;
    if (!chats.length) return false;

    const supportId = this.clubs.SUPPORT_USER.userAccountId;
    const supportChats = chats.filter(({ conversationUsers }) =>
      conversationUsers.some(({ userAccountId }) => userAccountId === supportId),
    );
    const lastTimestamps = supportChats.map(
      ({ latestMessage }) => latestMessage?.sentTimestamp ?? NO_MESSAGE_TIMESTAMP,
    );
    return Math.max(NO_MESSAGE_TIMESTAMP, ...lastTimestamps);
  }

  async updateConversation(title: string, description: string, conversationId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const changes = { title, description };
    const conversation = this.stored.get(conversationId);
    const options = conversation && this.clubOf(conversation);
    const request = this.socket.request('updateConversation', { conversationId, ...changes }, options);
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.stored.change(conversationId, (chat) => ({ ...chat, ...changes }));
    return true;
  }

  /** Adds a member to a conversation. Returns everybody who was added, including the member's guardians. */
  async conversationAddUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<ConversationUser[] | false> {
    const { conversationId } = conversation;
    const request = this.socket.request(
      'conversationAddUser',
      { ...conversationKey(conversation), targetUserAccountId },
      this.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    const { conversationUser, guardianConversationUsers = [] } = answer;
    const addedUsers = [conversationUser, ...guardianConversationUsers].map((user) => ({
      ...user,
      deleted: NOT_DELETED,
    }));
    await this.updateParticipants(conversationId, addedUsers);
    const { firstName } = conversationUser;
    await this.sendStatusMessage(ChatStatusMessage.addUserToGroup, conversationId, firstName);
    return addedUsers;
  }

  async conversationRemoveUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<'success' | false> {
    const request = this.socket.request(
      'conversationRemoveUser',
      { ...conversationKey(conversation), targetUserAccountId },
      this.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.updateParticipants(conversation.conversationId, [answer.conversationUser]);
    return 'success';
  }

  /** The members of a conversation by their id. Emits again when the address book changes. */
  makeUserArray({ conversationUsers }: Conversation): Observable<Map<number, Contact | CurrentUser>> {
    const currentUser = this.account.getCurrentUser();
    return this.addressBook.viewAddressBook.pipe(
      map(() => {
        const contactsById = new Map<number, Contact | CurrentUser>();
        for (const { userAccountId } of conversationUsers) {
          const contact = this.findContact(userAccountId, currentUser);
          if (contact) {
            contactsById.set(userAccountId, contact);
          }
        }
        return contactsById;
      }),
      distinctUntilChanged(hasSameEntries),
    );
  }

  private findContact(userAccountId: number, currentUser: CurrentUser): Contact | CurrentUser | undefined {
    if (userAccountId === currentUser.userAccountId) return currentUser;
    if (userAccountId === this.clubs.SUPPORT_USER.userAccountId) return this.utils.supportContact;

    if (this.account.isSupportUser()) {
      void this.addressBook.getMissingSupportContact(userAccountId);
    }
    return this.addressBook.getContactSync(userAccountId);
  }

  /** Archives or restores a conversation. By default it switches between the two. */
  async toggleArchiveChat(
    conversation: Conversation,
    overrideToggle: typeof ARCHIVE_CHAT | typeof RESTORE_CHAT | typeof SWITCH_ARCHIVED = SWITCH_ARCHIVED,
  ): Promise<boolean> {
    const request = { ...conversationKey(conversation), overrideToggle };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('toggleArchiveConversation', request, this.clubOf(conversation)),
    );
  }

  /** Mutes a conversation until the given time. With -1 it is no longer muted. */
  async muteConversation(conversation: Conversation, muteUntil: number): Promise<boolean> {
    if (!conversation.userConversationData) return false;

    const request = { ...conversationKey(conversation), muteUntil, silenceConversation: false };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('muteConversation', request, this.clubOf(conversation)),
    );
  }

  /** Mutes a conversation without a time limit, or ends this. By default it switches between the two. */
  async toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    const ownEntry = conversation.userConversationData;
    if (!ownEntry) return false;

    const silenceConversation = silence ?? !ownEntry.silent;
    const request = { ...conversationKey(conversation), silenceConversation };
    return this.changeOwnSettings(conversation, () =>
      this.socket.request('toggleSilenceConversation', request, this.clubOf(conversation)),
    );
  }

  async reportConversation(conversationId: number, description: string): Promise<'success' | false> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const request = this.socket.request('reportConversation', { conversationId, description });
    const answer = await toastOnError(this.toasts, request);
    return answer && answer.conversationReported ? 'success' : false;
  }

  async markUnread(conversationId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const targetUserAccountId = this.account.getCurrentUser().userAccountId;
    const request = this.socket.request('markUnread', { conversationId, targetUserAccountId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    const latestMessageId = this.latestMessageIdIn(conversationId);
    const isOpen = conversationId === this.openChatIdSubject.value;
    if (isOpen && latestMessageId) {
      this.markedAsUnread.set(conversationId, latestMessageId);
    }
    void this.toasts.presentToast('chatView.markedUnread');
    await this.updateUserConversationData(conversationId, answer.conversationUser, { newMessages: 1 });
    return true;
  }

  /** Marks an open chat as read when the person taps it in the list, even if they had marked it as unread. */
  async markAsReadAgain(conversationId: number): Promise<void> {
    const latestMessageId = this.markedAsUnread.get(conversationId);
    const conversation = this.stored.get(conversationId);
    this.markedAsUnread.delete(conversationId);
    if (!latestMessageId || !conversation) return;

    // The message may have been reported as read just before the chat was marked as unread. It has to be reported
    // again.
    this.viewReportedAt.delete(latestMessageId);
    await this.viewedMessage(conversation, latestMessageId);
  }

  override closeConversation(conversationId: number): void {
    this.markedAsUnread.delete(conversationId);
    super.closeConversation(conversationId);
  }

  /** Deletes a message for everybody. It reappears if the server refuses. */
  async markAsDeleted(message: ConversationMessage, conversation: Conversation): Promise<boolean> {
    const { conversationMessageId } = message;
    const deletorId = this.account.getCurrentUser().userAccountId;
    await this.changeMessage(message, conversation, { deleted: Date.now(), deletorId });

    const request = this.socket.request(
      'deleteMessage',
      { ...conversationKey(conversation), conversationMessageId },
      this.clubOf(conversation),
    );
    const answer = await toastOnError(this.toasts, request);
    const notDeleted = { deleted: NOT_DELETED, deletorId: undefined };
    const changedChat = answer
      ? await this.stored.mergeMessages(conversation.conversationId, [answer.conversationMessage])
      : await this.changeMessage(message, conversation, notDeleted);
    if (changedChat) {
      this.runInBackground(this.loadMissingContent(changedChat));
    }
    return !!answer;
  }

  private changeMessage(
    { conversationMessageId }: ConversationMessage,
    { conversationId }: Conversation,
    changes: Partial<ConversationMessage>,
  ): Promise<Conversation | undefined> {
    return this.stored.changeMessages(conversationId, (message) => {
      const isChangedMessage = message.conversationMessageId === conversationMessageId;
      return isChangedMessage ? { ...message, ...changes } : undefined;
    });
  }

  /**
   * Deletes the message of a poll that the person gave up after an error, as the message may have arrived without its
   * question.
   */
  async deleteAbandonedPoll(conversationId: number): Promise<void> {
    const pollMessage = this.unfinishedPolls.get(conversationId);
    if (!pollMessage) return;

    this.unfinishedPolls.delete(conversationId);
    await this.loadMissedMessages(conversationId).catch((error: unknown) => this.logUnexpectedError(error));
    const chat = this.stored.get(conversationId);
    const sentMessage = chat?.messages.find(
      (message) => isSent(message) && message.sentLocal === pollMessage.sentLocal && !message.poll,
    );
    if (chat && sentMessage) {
      await this.markAsDeleted(sentMessage, chat);
    }
  }

  /**
   * Loads everything that is linked to a record. If this was done in the last minute, returns the same answer again,
   * unless `ignoresCache` is set.
   */
  async getResources(
    targetId: number,
    targetType: string,
    ignoresCache = false,
    refreshOnServer = false,
  ): Promise<ResourceTag[]> {
    const request = { targets: [{ targetType, targetId }], refresh: refreshOnServer };
    const cacheKey = `${targetType}_${targetId}`;
    const maxAgeMs = ignoresCache ? 0 : RESOURCES_CACHE_MS;
    const { resources } = await this.cache.request('getResources', request, cacheKey, maxAgeMs);
    return resources;
  }

  updateClubConversationLastMessageUsersMap(conversations: readonly Conversation[]): Map<number, Contact> {
    return this.findLatestAuthors(conversations);
  }

  /** Finds the authors of the latest messages in groups, by their `conversationUserId`. The person is left out. */
  private findLatestAuthors(conversations: readonly Conversation[]): Map<number, Contact> {
    const authorsById = new Map<number, Contact>();
    for (const { conversationUsers, latestMessage, userConversationData } of conversations) {
      const authorId = latestMessage?.conversationUserId;
      const isOwnMessage = authorId === userConversationData?.conversationUserId;
      const isGroup = conversationUsers.filter(isInConversation).length > 2;
      if (!authorId || isOwnMessage || !isGroup) continue;

      const author = conversationUsers.find((user) => user.conversationUserId === authorId);
      const contact = author && this.addressBook.getLoadedContact(author.userAccountId);
      if (contact) {
        authorsById.set(authorId, contact);
      }
    }
    return authorsById;
  }

  /** For support staff: shows the clubs of a conversation's members, and their versions of the app. */
  async conversationsUsersAppVersions(conversationId: number): Promise<void> {
    const conversations = await firstValueFrom(this.getViewConversations());
    const conversation = conversations?.find((other) => other.conversationId === conversationId);
    if (!conversation) {
      void this.toasts.presentToastWithOptions('chatView.noConversations');
      return;
    }

    const supportId = this.clubs.SUPPORT_USER.userAccountId;
    const members = conversation.conversationUsers
      .filter(({ userAccountId }) => userAccountId !== supportId)
      .flatMap(({ userAccountId }) => this.addressBook.getContactSync(userAccountId) ?? []);
    if (!members.length) {
      await this.toasts.presentToast('chatView.noData');
      return;
    }
    const lines = members.map(describeAppVersions);
    await this.toasts.presentToastWithOptions(lines.join('\n'), 'chatView.appVersions', 'top');
  }

  redisNewMessagesCount(userAccountId: number, action: 'reset'): void {
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (isOwn && action === 'reset') {
      this.updateNewMessageCount();
    }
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

    const loadedChat = await this.getConversationWs(conversationId, conversationHash);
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

  private recordNewChat({ contactLabelIds, checkExisting }: NewConversation): void {
    const isAutomaticChat = checkExisting;
    if (contactLabelIds && !isAutomaticChat) {
      this.userActions.record('createTeamChat');
    }
    this.userActions.recordOnce('startedChat');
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
    await this.sendStatusMessage(status, conversationId);
    const isTeamChat = !!labels?.length;
    if (imageData && !isTeamChat) {
      await this.uploadGroupImage(conversation, imageData);
    }
  }

  /** Uploads the picture of a group, a PNG in base64. */
  async uploadGroupImage(conversation: Conversation, imageData: string): Promise<void> {
    const { conversationId } = conversation;
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const fields = {
      ...conversationKey(conversation),
      imageData: encodeURIComponent(imageData.replace('data:image/png;base64,', '')),
      userAccountId,
      userHash: encodeURIComponent(userHash),
    };
    const path = '/brivel/Conversation/UpdateConversationImage.do?dec=none';
    try {
      const answer = await firstValueFrom(this.http.brivelPost(path, fields));
      const image: string = JSON.parse(answer).conversationImageUrl;
      await this.stored.change(conversationId, (chat) => ({ ...chat, image, localImage: undefined }));
      await this.sendStatusMessage(ChatStatusMessage.changedGroupImage, conversationId);
    } catch (error) {
      console.warn('The picture of the group was not taken', error);
      void this.toasts.presentToast('chatView.imageFailed');
    }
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

  /** Adds members to a conversation, or replaces those that are already there. */
  private async updateParticipants(conversationId: number, users: ConversationUser[]): Promise<void> {
    await this.stored.change(conversationId, (chat) => {
      // Everybody keeps their place, because the two people of a one-to-one chat have to come first.
      const usersById = new Map(
        [...chat.conversationUsers, ...users].map((user) => [user.conversationUserId, user]),
      );
      const changed: Conversation = { ...chat, conversationUsers: [...usersById.values()] };
      const ownEntry = chat.userConversationData;
      const newOwnEntry = users.find((user) => user.conversationUserId === ownEntry?.conversationUserId);
      // The signed-in person may be one of the changed members. If they have left, they can't write in the chat any
      // more.
      if (newOwnEntry) {
        changed.userConversationData = { ...ownEntry, ...newOwnEntry };
      }
      return changed;
    });
  }

  /** Sends a request that changes the person's own settings for a conversation, and stores the result. */
  private async changeOwnSettings(
    { conversationId }: Conversation,
    sendRequest: () => Promise<{ conversationUser: ConversationUser }>,
  ): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const answer = await toastOnError(this.toasts, sendRequest());
    if (answer) {
      await this.updateUserConversationData(conversationId, answer.conversationUser);
    }
    return !!answer;
  }

  private async updateUserConversationData(
    conversationId: number,
    ownEntry: ConversationUser,
    otherChanges: Partial<Conversation> = {},
  ): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      ...otherChanges,
      userConversationData: { ...chat.userConversationData, ...ownEntry },
    }));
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

/** A line with a member's clubs and the versions of the app that they use. */
function describeAppVersions({ firstName, lastName, dravoVouchers = [], brivelSettings }: Contact): string {
  const clubs = dravoVouchers.map(({ club }) => club).join(', ');
  const versions = Object.entries(brivelSettings?.['appVersions'] ?? {})
    .filter(([, version]) => version)
    .map(([appName, version]) => `${appName}>>${version}`);
  return `${firstName} ${lastName} : ${clubs} ${versions.join(', ')}`;
}

function hasSameEntries<Key, Value>(
  first: ReadonlyMap<Key, Value>,
  second: ReadonlyMap<Key, Value>,
): boolean {
  return first.size === second.size && [...first].every(([key, value]) => second.get(key) === value);
}
