import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { runInBackground } from '@app/session/data/quietly';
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
import { findOwnChatPartner } from './conversation-display';
import { conversationKey } from './conversations';
import { isSent } from './message-merge';
import { Sending } from './sending';

/** The data of a new chat. It can also be used to find an existing one. */
export type ConversationInput =
  /** A group of members. `made` is the id of the chat once it was created. */
  | { subject: string; userIdArray: number[]; imageData?: string; createdChatId?: number }
  /** The chat of a match. */
  | { conversationType: 'SelectedTeam'; eventFixtureId: number }
  /** A team's chat. */
  | { contactLabel: ContactLabel; subject: string; imageData?: string; createdChatId?: number };

/** How long the answers of `getResources()` are cached. */
const RESOURCES_CACHE_MS = MINUTE_MS;
/**
 * The description of a team's default chat. If it can't be created, no error is shown, because nobody is waiting for
 * it.
 */
const DEFAULT_TEAM_CHAT_DESCRIPTION = 'chatPages.defaultTeamChat';
/**
 * The time limit for creating a chat, because the person is waiting for it. If it was created after all, the next
 * attempt finds it.
 */
const CREATE_CHAT_TIMEOUT_MS = 15_000;
const CREATE_ERROR_TOAST = 'chat-refused';

/**
 * All chats of the signed-in person, in all their clubs. If the server refuses a request, the person sees the reason.
 */
@Injectable({ providedIn: 'root' })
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
    this.wss
      .pushes('movedInConversation', { everyClub: true })
      .subscribe(({ conversationId, conversationUsers }) => {
        const isHere = !!this.stored.get(conversationId);
        if (isHere) {
          runInBackground(this.updateParticipants(conversationId, conversationUsers), 'The chats');
        } else if (this.stored.isLoaded && !this.adminLogin) {
          void this.getConversationWs(conversationId);
        }
      });
  }

  /** Finds the chat with a member or with the support, or starts it if there is none. */
  async findOrCreateChatWith(userAccountId: number): Promise<Conversation | undefined> {
    return this.findChatWith(userAccountId) ?? (await this.processCreateFindSingle(userAccountId));
  }

  /** Finds or creates a chat. Returns undefined if this fails; the person has then seen the error. */
  async createOrFindConversation(input: ConversationInput): Promise<Conversation | undefined> {
    if ('createdChatId' in input && input.createdChatId) return this.stored.get(input.createdChatId);
    if ('eventFixtureId' in input) {
      const { eventFixtureId } = input;
      const known = this.stored.list.find((chat) => chat.eventFixtureId === eventFixtureId);
      return known ?? this.createConversation({ ...input, checkExisting: true });
    }

    const { subject: title, imageData } = input;
    if ('userIdArray' in input) {
      return this.createConversation(
        { title, userAccountIds: input.userIdArray, conversationType: 'Group' },
        imageData,
      );
    }

    const { contactLabelId } = input.contactLabel;
    const labels = [{ contactLabelId }];
    return this.createConversation({
      title,
      labels,
      contactLabelIds: [contactLabelId],
      conversationType: 'Group',
    });
  }

  /** Finds a conversation on the device. It is loaded from the server if it isn't there, or if `fresh` is set. */
  async getConversation(conversationId: number, reload = false): Promise<{ chat?: Conversation }> {
    const held = this.stored.get(conversationId);
    if (held && !reload) return { chat: held };
    return { chat: (await this.getConversationWs(conversationId)) || undefined };
  }

  /**
   * When the last message was sent in a chat with the support. It is 1 if there was none, and false if there are no
   * chats at all.
   */
  lastChatWithSupport(): number | false {
    const { list } = this.stored;
    if (!list.length) return false;
    const { userAccountId } = this.clubs.SUPPORT_USER;
    const times = list
      .filter(({ conversationUsers }) =>
        conversationUsers.some((user) => user.userAccountId === userAccountId),
      )
      .map(({ latestMessage }) => latestMessage?.sentTimestamp ?? 1);
    return Math.max(1, ...times);
  }

  async updateConversation(title: string, description: string, conversationId: number): Promise<boolean> {
    const change = { title, description };
    if ((await this.offlineCheck.checkNow()).offline) return false;
    if (!(await this.requestUpdate('updateConversation', conversationId, change))) return false;
    await this.stored.change(conversationId, (chat) => ({ ...chat, ...change }));
    return true;
  }

  /** Adds a member to a conversation. Returns everybody who was added, including the member's guardians. */
  async conversationAddUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<ConversationUser[] | false> {
    const { conversationId } = conversation;
    const request = { ...conversationKey(conversation), targetUserAccountId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('conversationAddUser', request, this.clubOf(conversation)),
    );
    if (!answer) return false;

    const { conversationUser, guardianConversationUsers = [] } = answer;
    const added = [conversationUser, ...guardianConversationUsers].map((user) => ({ ...user, deleted: -1 }));
    await this.updateParticipants(conversationId, added);
    await this.sendStatusMessage(
      ChatStatusMessage.addUserToGroup,
      conversationId,
      conversationUser.firstName,
    );
    return added;
  }

  async conversationRemoveUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<'success' | false> {
    const request = { ...conversationKey(conversation), targetUserAccountId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('conversationRemoveUser', request, this.clubOf(conversation)),
    );
    if (!answer) return false;
    await this.updateParticipants(conversation.conversationId, [answer.conversationUser]);
    return 'success';
  }

  /** The members of a conversation by their id. Emits again when the address book changes. */
  makeUserArray({ conversationUsers }: Conversation): Observable<Map<number, Contact | CurrentUser>> {
    const own = this.account.getCurrentUser();
    return this.addressBook.viewAddressBook.pipe(
      map(() => {
        const found = conversationUsers.flatMap(({ userAccountId }): [number, Contact | CurrentUser][] => {
          const contact = this.findContact(userAccountId, own);
          return contact ? [[userAccountId, contact]] : [];
        });
        return new Map(found);
      }),
      distinctUntilChanged(hasSameEntries),
    );
  }

  /** Archives a conversation (1), restores it (2), or switches between the two (-1). */
  async toggleArchiveChat(conversation: Conversation, overrideToggle: -1 | 1 | 2 = -1): Promise<boolean> {
    const request = { ...conversationKey(conversation), overrideToggle };
    return this.changeOwnSettings(conversation, () =>
      this.wss.request('toggleArchiveConversation', request, this.clubOf(conversation)),
    );
  }

  /** Mutes a conversation until the given time. With -1 it is no longer muted. */
  async muteConversation(conversation: Conversation, muteUntil: number): Promise<boolean> {
    if (!conversation.userConversationData) return false;
    const request = { ...conversationKey(conversation), muteUntil, silenceConversation: false };
    return this.changeOwnSettings(conversation, () =>
      this.wss.request('muteConversation', request, this.clubOf(conversation)),
    );
  }

  /** Mutes a conversation for good, or ends this. */
  async toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    const own = conversation.userConversationData;
    if (!own) return false;
    const request = { ...conversationKey(conversation), silenceConversation: silence ?? !own.silent };
    return this.changeOwnSettings(conversation, () =>
      this.wss.request('toggleSilenceConversation', request, this.clubOf(conversation)),
    );
  }

  async reportConversation(conversationId: number, description: string): Promise<'success' | false> {
    if ((await this.offlineCheck.checkNow()).offline) return false;
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('reportConversation', { conversationId, description }),
    );
    return answer && answer.conversationReported && 'success';
  }

  async markUnread(conversationId: number): Promise<boolean> {
    if ((await this.offlineCheck.checkNow()).offline) return false;

    const targetUserAccountId = this.account.getCurrentUser().userAccountId;
    const request = this.wss.request('markUnread', { conversationId, targetUserAccountId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    const latest = this.latestMessageIdIn(conversationId);
    if (conversationId === this.openChatIdSubject.value && latest) {
      this.markedAsUnread.set(conversationId, latest);
    }
    void this.toasts.presentToast('chatView.markedUnread');
    await this.updateUserConversationData(conversationId, answer.conversationUser, { newMessages: 1 });
    return true;
  }

  /** Marks an open chat as read when the person taps it in the list, even if they had marked it as unread. */
  async markAsReadAgain(conversationId: number): Promise<void> {
    const latest = this.markedAsUnread.get(conversationId);
    const conversation = this.stored.get(conversationId);
    this.markedAsUnread.delete(conversationId);
    if (!latest || !conversation) return;

    // The message may have been reported as read just before the chat was marked as unread. It has to be reported
    // again.
    this.viewReportedAt.delete(latest);
    await this.viewedMessage(conversation, latest);
  }

  override closeConversation(conversationId: number): void {
    this.markedAsUnread.delete(conversationId);
    super.closeConversation(conversationId);
  }

  /** Deletes a message for everybody. It reappears if the server refuses. */
  async markAsDeleted(message: ConversationMessage, conversation: Conversation): Promise<boolean> {
    const { conversationId } = conversation;
    const { conversationMessageId } = message;
    const deletorId = this.account.getCurrentUser().userAccountId;
    const show = (deleted: Partial<ConversationMessage>) =>
      this.stored.changeMessages(conversationId, (other) =>
        other.conversationMessageId === conversationMessageId ? { ...other, ...deleted } : undefined,
      );
    await show({ deleted: Date.now(), deletorId });
    const request = { ...conversationKey(conversation), conversationMessageId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('deleteMessage', request, this.clubOf(conversation)),
    );
    const changed = await (answer
      ? this.stored.mergeMessages(conversationId, [answer.conversationMessage])
      : show({ deleted: -1, deletorId: undefined }));
    if (changed) {
      runInBackground(this.loadMissingContent(changed), 'The chats');
    }
    return !!answer;
  }

  /**
   * Deletes the message of a poll that the person gave up after an error, as the message may have arrived without its
   * question.
   */
  async deleteAbandonedPoll(conversationId: number): Promise<void> {
    const asked = this.unfinishedPolls.get(conversationId);
    if (!this.unfinishedPolls.delete(conversationId)) return;

    await this.loadMissedMessages(conversationId).catch((error: unknown) => this.logUnexpectedError(error));
    const chat = this.stored.get(conversationId);
    const arrived = chat?.messages.find(
      (message) => isSent(message) && message.sentLocal === asked?.sentLocal && !message.poll,
    );
    if (chat && arrived) {
      await this.markAsDeleted(arrived, chat);
    }
  }

  /** Loads everything that is linked to a record. The answer is cached for a minute, unless `noCache` is set. */
  async getResources(
    targetId: number,
    targetType: string,
    noCache = false,
    refresh = false,
  ): Promise<ResourceTag[]> {
    const request = { targets: [{ targetType, targetId }], refresh };
    const key = `${targetType}_${targetId}`;
    const answer = await this.cache.request('getResources', request, key, noCache ? 0 : RESOURCES_CACHE_MS);
    return answer.resources;
  }

  updateClubConversationLastMessageUsersMap(conversations: readonly Conversation[]): Map<number, Contact> {
    const found = conversations.flatMap(
      ({ conversationUsers, latestMessage, userConversationData }): [number, Contact][] => {
        const id = latestMessage?.conversationUserId;
        const isLarge = conversationUsers.filter(isInConversation).length > 2;
        if (!id || !isLarge || id === userConversationData?.conversationUserId) return [];

        const sender = conversationUsers.find((user) => user.conversationUserId === id);
        const contact = sender && this.addressBook.getContactSync(sender.userAccountId, true);
        return contact ? [[id, contact]] : [];
      },
    );
    return new Map(found);
  }

  /** For support staff: shows the clubs of a conversation's members, and their versions of the app. */
  async conversationsUsersAppVersions(conversationId: number): Promise<void> {
    const conversations = await firstValueFrom(this.getViewConversations());
    const chat = conversations?.find((other) => other.conversationId === conversationId);
    if (!chat) return void this.toasts.presentToastWithOptions('chatView.noConversations');

    const { userAccountId: supportId } = this.clubs.SUPPORT_USER;
    const lines = chat.conversationUsers
      .filter(({ userAccountId }) => userAccountId !== supportId)
      .flatMap(({ userAccountId }) => this.addressBook.getContactSync(userAccountId) ?? [])
      .map(({ firstName, lastName, dravoVouchers = [], brivelSettings }) => {
        const clubs = dravoVouchers.map(({ club }) => club).join(', ');
        const versions = Object.entries(brivelSettings?.['appVersions'] ?? {})
          .filter(([, version]) => version)
          .map(([name, version]) => `${name}>>${version}`);
        return `${firstName} ${lastName} : ${clubs} ${versions.join(', ')}`;
      });
    if (!lines.length) return this.toasts.presentToast('chatView.noData');
    await this.toasts.presentToastWithOptions(lines.join('\n'), 'chatView.appVersions', 'top');
  }

  redisNewMessagesCount(userAccountId: number, action: 'reset'): void {
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (isOwn && action === 'reset') {
      this.updateNewMessageCount();
    }
  }

  /** Finds the existing chat with one member or with the support. */
  private findChatWith(userAccountId: number): Conversation | undefined {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const { addressBookId } = isSupport ? this.clubs.SUPPORT_USER : this.clubs.getCurrentClub();
    return this.stored.list.find((chat) => {
      const isStandard = chat.conversationType === 'Standard' && !chat.broadcast && chat.conversationId > 0;
      if (!isStandard || chat.addressBookId !== addressBookId) return false;
      const other = findOwnChatPartner(chat, this.account.getCurrentUser());
      return other?.userAccountId === userAccountId && isInConversation(other);
    });
  }

  /** Starts a chat with a member. The lists already show it while the server creates it. */
  private async processCreateFindSingle(userAccountId: number): Promise<Conversation | undefined> {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const contact = isSupport ? this.utils.supportContact : await this.utils.missingContact(userAccountId);
    if (!contact) {
      void this.toasts.presentToast('chatView.noSuchMember');
      return undefined;
    }

    const own = this.account.getCurrentUser().userAccountId;
    const isInSupportClub = this.clubs.getCurrentClub().club === SUPPORT_CLUB;
    return this.createConversation({
      title: fullName(contact),
      image: contact.portraitSource,
      userAccountIds: [...(isInSupportClub ? [] : [own]), ...(isSupport ? [] : [userAccountId])],
      ...(isSupport && { club: SUPPORT_CLUB }),
    });
  }

  /** Creates a conversation on the server. For a new group it also does the remaining steps. */
  private async createConversation(
    wish: Partial<NewConversation>,
    imageData?: string,
  ): Promise<Conversation | undefined> {
    if ((await this.offlineCheck.checkNow()).offline) return undefined;

    void this.toasts.dismiss(CREATE_ERROR_TOAST);
    const localId = 1 + Math.floor(Math.random() * 100_000);
    const request: NewConversation = {
      localId,
      userAccountIds: [],
      title: '',
      image: '',
      labels: null,
      ...wish,
    };
    const local = this.buildTemporaryConversation(request);
    if (!request.conversationType) {
      await this.stored.replace(-1, () => local);
    }
    try {
      const { conversationId, conversationHash } = await this.wss.request('createConversation', request, {
        timeLimit: CREATE_CHAT_TIMEOUT_MS,
      });
      const isKnown = !!this.stored.get(conversationId);
      if (!isKnown) {
        if (wish.contactLabelIds && !wish.checkExisting) {
          this.userActions.record('createTeamChat');
        }
        this.userActions.recordOnce('startedChat');
      }
      const fetched = await this.getConversationWs(conversationId, conversationHash);
      // The conversation exists now, so it is opened even if it couldn't be loaded.
      const made = fetched || { ...local, conversationId, conversationHash, localId: undefined };
      const conversation =
        this.stored.get(conversationId) ?? (await this.stored.replace(conversationId, () => made));
      if (!isKnown && conversation.conversationType === 'Group') {
        await this.finishNewGroup(conversation, request, imageData);
      }
      return this.stored.get(conversationId);
    } catch (error) {
      return this.handleCreateError(error, request);
    } finally {
      if (this.stored.get(-1)?.localId === localId) {
        await this.stored.remove([-1]);
      }
    }
  }

  private buildTemporaryConversation({ userAccountIds, localId, ...wish }: NewConversation): Conversation {
    const { userAccountId } = this.account.getCurrentUser();
    const { addressBookId } = wish.club ? this.clubs.SUPPORT_USER : this.clubs.getCurrentClub();
    const now = Date.now();
    const member = { conversationUserId: -1, conversationId: -1, firstName: '', deleted: -1 };
    const marks = { sentId: 0, sentDateTimestamp: -1, deliveredId: 0, deliveredDateTimestamp: -1 };
    return {
      conversationId: -1,
      conversationHash: '',
      localId,
      title: wish.title,
      description: 'individual chat',
      image: wish.image,
      creatorId: userAccountId,
      startDateTimestamp: now,
      conversationType: wish.conversationType ?? 'Standard',
      broadcast: false,
      labels: wish.labels,
      addressBookId,
      conversationUsers: userAccountIds.map((id) => ({
        ...member,
        ...marks,
        userAccountId: id,
        joinedDateTimestamp: now,
        removedDateTimestamp: -1,
        viewedId: 0,
        viewedDateTimestamp: -1,
      })),
      messages: [],
      latestMessage: null,
      latestMessageId: null,
      pinnedMessageId: null,
    };
  }

  private async finishNewGroup(
    conversation: Conversation,
    { checkExisting, broadcast }: NewConversation,
    imageData?: string,
  ): Promise<void> {
    const { conversationId, labels } = conversation;
    if (!broadcast) {
      const said = checkExisting ? ChatStatusMessage.autoGenerated : ChatStatusMessage.createdGroupChat;
      await this.sendStatusMessage(said, conversationId);
    }
    if (imageData && !labels?.length && !broadcast) {
      await this.uploadGroupImage(conversation, imageData);
    }
  }

  /** Uploads the picture of a group, a PNG in base64. */
  async uploadGroupImage(conversation: Conversation, imageData: string): Promise<void> {
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const fields = {
      ...conversationKey(conversation),
      imageData: encodeURIComponent(imageData.replace('data:image/png;base64,', '')),
      userAccountId,
      userHash: encodeURIComponent(userHash),
    };
    const path = '/brivel/Conversation/UpdateConversationImage.do?dec=none';
    try {
      const answer = JSON.parse(await firstValueFrom(this.http.brivelPost(path, fields)));
      const image: string = answer.conversationImageUrl;
      await this.stored.change(conversation.conversationId, (chat) => ({
        ...chat,
        image,
        localImage: undefined,
      }));
      await this.sendStatusMessage(ChatStatusMessage.changedGroupImage, conversation.conversationId);
    } catch (error) {
      console.warn('The picture of the group was not taken', error);
      void this.toasts.presentToast('chatView.imageFailed');
    }
  }

  private async handleCreateError(error: unknown, { description }: NewConversation): Promise<undefined> {
    if (!(error instanceof RequestError)) throw error;

    const isTooLarge = (error.data as { message?: string } | undefined)?.message?.includes('256 users');
    if (!isTooLarge) {
      if (description !== DEFAULT_TEAM_CHAT_DESCRIPTION && error.reason !== 'signedOut') {
        void this.toasts.presentError(CREATE_ERROR_TOAST, error.message, 'chatView.errorCreating');
      }
      return undefined;
    }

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
    return undefined;
  }

  private async requestUpdate(
    method: 'updateConversation',
    conversationId: number,
    fields: { title: string; description: string },
  ): Promise<boolean> {
    const chat = this.stored.get(conversationId);
    const options = chat && this.clubOf(chat);
    return !!(await toastOnError(
      this.toasts,
      this.wss.request(method, { conversationId, ...fields }, options),
    ));
  }

  private findContact(userAccountId: number, own: CurrentUser): Contact | CurrentUser | undefined {
    if (userAccountId === own.userAccountId) return own;
    if (userAccountId === this.clubs.SUPPORT_USER.userAccountId) return this.utils.supportContact;
    if (this.account.isSupportUser()) {
      void this.addressBook.getMissingSupportContact(userAccountId);
    }
    return this.addressBook.getContactSync(userAccountId);
  }

  private async updateParticipants(conversationId: number, users: ConversationUser[]): Promise<void> {
    const ids = new Set(users.map(({ conversationUserId }) => conversationUserId));
    await this.stored.change(conversationId, (chat) => {
      const known = chat.userConversationData;
      // The person may be one of the changed members. If they have left the chat, they can't write in it any more.
      const own = known && users.find((user) => user.conversationUserId === known.conversationUserId);
      return {
        ...chat,
        ...(own && { userConversationData: { ...known, ...own } }),
        conversationUsers: [
          ...chat.conversationUsers.filter(({ conversationUserId }) => !ids.has(conversationUserId)),
          ...users,
        ],
      };
    });
  }

  private async changeOwnSettings(
    { conversationId }: Conversation,
    request: () => Promise<{ conversationUser: ConversationUser }>,
  ): Promise<boolean> {
    if ((await this.offlineCheck.checkNow()).offline) return false;
    const answer = await toastOnError(this.toasts, request());
    if (answer) {
      await this.updateUserConversationData(conversationId, answer.conversationUser);
    }
    return !!answer;
  }

  private async updateUserConversationData(
    conversationId: number,
    row: ConversationUser,
    change: Partial<Conversation> = {},
  ): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({
      ...chat,
      ...change,
      userConversationData: { ...chat.userConversationData, ...row },
    }));
  }
}

function hasSameEntries<Key, Value>(one: ReadonlyMap<Key, Value>, other: ReadonlyMap<Key, Value>): boolean {
  return one.size === other.size && [...one].every(([key, value]) => other.get(key) === value);
}
