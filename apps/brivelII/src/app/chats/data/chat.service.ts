import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HttpService } from '@app/platform/data/http.service';
import { markup } from '@app/platform/data/markup';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { quietly } from '@app/session/data/quietly';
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
import { partnerIn } from './conversation-display';
import { keyOf } from './conversations';
import { isSent } from './message-merge';
import { Sending } from './sending';

/** What a new chat is made of, or found by. */
export type ConversationInput =
  /** A group of members. `made` is its number once it is there. */
  | { subject: string; userIdArray: number[]; imageData?: string; made?: number }
  /** The chat of a match day. */
  | { conversationType: 'SelectedTeam'; eventFixtureId: number }
  /** A team's chat. */
  | { contactLabel: ContactLabel; subject: string; imageData?: string; made?: number };

/** What is tied to a record is asked for again after this time. */
const RESOURCES_HOLD = MINUTE_MS;
/** The server's own name for a team's first chat: nobody waits for it. */
const DEFAULT_TEAM_CHAT = 'chatPages.defaultTeamChat';
/** Who has named a group waits for it. Another try finds the one that was made in vain. */
const CREATING = 15_000;
const notCreated = 'chat-refused';

/** The chats of the signed-in person, in all their clubs. What the server refuses, the person is told. */
@Injectable({ providedIn: 'root' })
export class ChatService extends Sending {
  private readonly alerts = inject(AlertsService);
  private readonly http = inject(HttpService);
  private readonly cache = inject(SocketSubjectCacheService);
  private readonly offlineCheck = inject(OfflineCheckService);

  /** Who wrote the latest message of larger chats, by their place in the conversation. */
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
          quietly(this.replaceUsers(conversationId, conversationUsers), 'The chats');
        } else if (this.stored.isLoaded && !this.adminLogin) {
          void this.getConversationWs(conversationId);
        }
      });
  }

  /** The chat with a member, or with the support, which begins when there is none. */
  async standardChat(userAccountId: number): Promise<Conversation | undefined> {
    return this.oneToOne(userAccountId) ?? (await this.processCreateFindSingle(userAccountId));
  }

  /** The one that exists, or a new one; nothing when it can't be had, which the person was told. */
  async createOrFindConversation(input: ConversationInput): Promise<Conversation | undefined> {
    if ('made' in input && input.made) return this.stored.get(input.made);
    if ('eventFixtureId' in input) {
      const { eventFixtureId } = input;
      const known = this.stored.list.find((chat) => chat.eventFixtureId === eventFixtureId);
      return known ?? this.create({ ...input, checkExisting: true });
    }

    const { subject: title, imageData } = input;
    if ('userIdArray' in input) {
      return this.create({ title, userAccountIds: input.userIdArray, conversationType: 'Group' }, imageData);
    }

    const { contactLabelId } = input.contactLabel;
    const labels = [{ contactLabelId }];
    return this.create({ title, labels, contactLabelIds: [contactLabelId], conversationType: 'Group' });
  }

  /** The conversation as `chat`, asked for when it isn't held, or must be `fresh`. */
  async getConversation(conversationId: number, fresh = false): Promise<{ chat?: Conversation }> {
    const held = this.stored.get(conversationId);
    if (held && !fresh) return { chat: held };
    return { chat: (await this.getConversationWs(conversationId)) || undefined };
  }

  /** When somebody last wrote in the chat with the support: 1 for never, false without any chats. */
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
    if (!(await this.asked('updateConversation', conversationId, change))) return false;
    await this.stored.change(conversationId, (chat) => ({ ...chat, ...change }));
    return true;
  }

  /** Who was added, with their guardians. */
  async conversationAddUser(
    conversation: Conversation,
    targetUserAccountId: number,
  ): Promise<ConversationUser[] | false> {
    const { conversationId } = conversation;
    const request = { ...keyOf(conversation), targetUserAccountId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('conversationAddUser', request, this.clubOf(conversation)),
    );
    if (!answer) return false;

    const { conversationUser, guardianConversationUsers = [] } = answer;
    const added = [conversationUser, ...guardianConversationUsers].map((user) => ({ ...user, deleted: -1 }));
    await this.replaceUsers(conversationId, added);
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
    const request = { ...keyOf(conversation), targetUserAccountId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('conversationRemoveUser', request, this.clubOf(conversation)),
    );
    if (!answer) return false;
    await this.replaceUsers(conversation.conversationId, [answer.conversationUser]);
    return 'success';
  }

  /** The members of a conversation by their id, again after every change of the address book. */
  makeUserArray({ conversationUsers }: Conversation): Observable<Map<number, Contact | CurrentUser>> {
    const own = this.account.getCurrentUser();
    return this.addressBook.viewAddressBook.pipe(
      map(() => {
        const found = conversationUsers.flatMap(({ userAccountId }): [number, Contact | CurrentUser][] => {
          const contact = this.contactOf(userAccountId, own);
          return contact ? [[userAccountId, contact]] : [];
        });
        return new Map(found);
      }),
      distinctUntilChanged(isSameMap),
    );
  }

  /** Puts a conversation away (1), takes it back (2), or does what it wasn't (-1). */
  async toggleArchiveChat(conversation: Conversation, overrideToggle: -1 | 1 | 2 = -1): Promise<boolean> {
    const request = { ...keyOf(conversation), overrideToggle };
    return this.keepMarks(conversation, () =>
      this.wss.request('toggleArchiveConversation', request, this.clubOf(conversation)),
    );
  }

  /** Until that time; -1 ends it. */
  async muteConversation(conversation: Conversation, muteUntil: number): Promise<boolean> {
    if (!conversation.userConversationData) return false;
    const request = { ...keyOf(conversation), muteUntil, silenceConversation: false };
    return this.keepMarks(conversation, () =>
      this.wss.request('muteConversation', request, this.clubOf(conversation)),
    );
  }

  /** Without an end. */
  async toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    const own = conversation.userConversationData;
    if (!own) return false;
    const request = { ...keyOf(conversation), silenceConversation: silence ?? !own.silent };
    return this.keepMarks(conversation, () =>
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

    const latest = this.latestIn(conversationId);
    if (conversationId === this.openChatIdSubject.value && latest) {
      this.keptUnread.set(conversationId, latest);
    }
    void this.toasts.presentToast('chatView.markedUnread');
    await this.updateUserConversationData(conversationId, answer.conversationUser, { newMessages: 1 });
    return true;
  }

  /** Who taps an open chat in the list has read it after all. */
  async readAgain(conversationId: number): Promise<void> {
    const latest = this.keptUnread.get(conversationId);
    const conversation = this.stored.get(conversationId);
    this.keptUnread.delete(conversationId);
    if (!latest || !conversation) return;

    // It may have been seen a moment ago, before it was marked.
    this.viewedAt.delete(latest);
    await this.viewedMessage(conversation, latest);
  }

  override closeConversation(conversationId: number): void {
    this.keptUnread.delete(conversationId);
    super.closeConversation(conversationId);
  }

  /** Deletes a message for everybody. It comes back when the server refuses. */
  async markAsDeleted(message: ConversationMessage, conversation: Conversation): Promise<boolean> {
    const { conversationId } = conversation;
    const { conversationMessageId } = message;
    const deletorId = this.account.getCurrentUser().userAccountId;
    const show = (deleted: Partial<ConversationMessage>) =>
      this.stored.changeMessages(conversationId, (other) =>
        other.conversationMessageId === conversationMessageId ? { ...other, ...deleted } : undefined,
      );
    await show({ deleted: Date.now(), deletorId });
    const request = { ...keyOf(conversation), conversationMessageId };
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('deleteMessage', request, this.clubOf(conversation)),
    );
    const changed = await (answer
      ? this.stored.merge(conversationId, [answer.conversationMessage])
      : show({ deleted: -1, deletorId: undefined }));
    if (changed) {
      quietly(this.complete(changed), 'The chats');
    }
    return !!answer;
  }

  /** Who gives up asking a poll leaves no message without a question: it may have arrived after all. */
  async takeBackPoll(conversationId: number): Promise<void> {
    const asked = this.unansweredPolls.get(conversationId);
    if (!this.unansweredPolls.delete(conversationId)) return;

    await this.catchUp(conversationId).catch((error: unknown) => this.giveUp(error));
    const chat = this.stored.get(conversationId);
    const arrived = chat?.messages.find(
      (message) => isSent(message) && message.sentLocal === asked?.sentLocal && !message.poll,
    );
    if (chat && arrived) {
      await this.markAsDeleted(arrived, chat);
    }
  }

  /** What is tied to a record. An answer of the last minute holds unless `noCache` is set. */
  async getResources(
    targetId: number,
    targetType: string,
    noCache = false,
    refresh = false,
  ): Promise<ResourceTag[]> {
    const request = { targets: [{ targetType, targetId }], refresh };
    const key = `${targetType}_${targetId}`;
    const answer = await this.cache.request('getResources', request, key, noCache ? 0 : RESOURCES_HOLD);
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

  /** For support staff: in which clubs the members of a conversation are, and with which versions of the app. */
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

  /** Counts afresh what the person has not seen. */
  redisNewMessagesCount(userAccountId: number, action: 'reset'): void {
    const isOwn = userAccountId === this.account.getCurrentUser().userAccountId;
    if (isOwn && action === 'reset') {
      this.updateNewMessageCount();
    }
  }

  /** The conversation with one member, or with the support. */
  private oneToOne(userAccountId: number): Conversation | undefined {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const { addressBookId } = isSupport ? this.clubs.SUPPORT_USER : this.clubs.getCurrentClub();
    return this.stored.list.find((chat) => {
      const isStandard = chat.conversationType === 'Standard' && !chat.broadcast && chat.conversationId > 0;
      if (!isStandard || chat.addressBookId !== addressBookId) return false;
      const other = partnerIn(chat, this.account.getCurrentUser());
      return other?.userAccountId === userAccountId && isInConversation(other);
    });
  }

  /** Starts the chat with a member. It stands in the lists while the server makes it. */
  private async processCreateFindSingle(userAccountId: number): Promise<Conversation | undefined> {
    const isSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId;
    const contact = isSupport ? this.utils.supportContact : await this.utils.missingContact(userAccountId);
    if (!contact) {
      void this.toasts.presentToast('chatView.noSuchMember');
      return undefined;
    }

    const own = this.account.getCurrentUser().userAccountId;
    const isInSupportClub = this.clubs.getCurrentClub().club === SUPPORT_CLUB;
    return this.create({
      title: fullName(contact),
      image: contact.portraitSource,
      userAccountIds: [...(isInSupportClub ? [] : [own]), ...(isSupport ? [] : [userAccountId])],
      ...(isSupport && { club: SUPPORT_CLUB }),
    });
  }

  /** Asks the server for a conversation, and finishes what makes a group one. */
  private async create(
    wish: Partial<NewConversation>,
    imageData?: string,
  ): Promise<Conversation | undefined> {
    if ((await this.offlineCheck.checkNow()).offline) return undefined;

    void this.toasts.dismiss(notCreated);
    const localId = 1 + Math.floor(Math.random() * 100_000);
    const request: NewConversation = {
      localId,
      userAccountIds: [],
      title: '',
      image: '',
      labels: null,
      ...wish,
    };
    const local = this.localConversation(request);
    if (!request.conversationType) {
      await this.stored.replace(-1, () => local);
    }
    try {
      const { conversationId, conversationHash } = await this.wss.request('createConversation', request, {
        timeLimit: CREATING,
      });
      const isKnown = !!this.stored.get(conversationId);
      if (!isKnown) {
        if (wish.contactLabelIds && !wish.checkExisting) {
          this.userActions.record('createTeamChat');
        }
        this.userActions.recordOnce('startedChat');
      }
      const fetched = await this.getConversationWs(conversationId, conversationHash);
      // It exists, so who asked for it gets in even when its copy didn't come.
      const made = fetched || { ...local, conversationId, conversationHash, localId: undefined };
      const conversation =
        this.stored.get(conversationId) ?? (await this.stored.replace(conversationId, () => made));
      if (!isKnown && conversation.conversationType === 'Group') {
        await this.finishGroup(conversation, request, imageData);
      }
      return this.stored.get(conversationId);
    } catch (error) {
      return this.refused(error, request);
    } finally {
      if (this.stored.get(-1)?.localId === localId) {
        await this.stored.remove([-1]);
      }
    }
  }

  private localConversation({ userAccountIds, localId, ...wish }: NewConversation): Conversation {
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

  private async finishGroup(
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
      await this.uploadImage(conversation, imageData);
    }
  }

  /** Gives a group its picture, a PNG as base64. */
  async uploadImage(conversation: Conversation, imageData: string): Promise<void> {
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const fields = {
      ...keyOf(conversation),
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

  private async refused(error: unknown, { description }: NewConversation): Promise<undefined> {
    if (!(error instanceof RequestError)) throw error;

    const isTooLarge = (error.data as { message?: string } | undefined)?.message?.includes('256 users');
    if (!isTooLarge) {
      if (description !== DEFAULT_TEAM_CHAT && error.reason !== 'signedOut') {
        void this.toasts.presentRefusal(notCreated, error.message, 'chatView.errorCreating');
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

  private async asked(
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

  private contactOf(userAccountId: number, own: CurrentUser): Contact | CurrentUser | undefined {
    if (userAccountId === own.userAccountId) return own;
    if (userAccountId === this.clubs.SUPPORT_USER.userAccountId) return this.utils.supportContact;
    if (this.account.isSupportUser()) {
      void this.addressBook.getMissingSupportContact(userAccountId);
    }
    return this.addressBook.getContactSync(userAccountId);
  }

  private async replaceUsers(conversationId: number, users: ConversationUser[]): Promise<void> {
    const ids = new Set(users.map(({ conversationUserId }) => conversationUserId));
    await this.stored.change(conversationId, (chat) => {
      const known = chat.userConversationData;
      // Who leaves can't write there any more.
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

  private async keepMarks(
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

function isSameMap<Key, Value>(one: ReadonlyMap<Key, Value>, other: ReadonlyMap<Key, Value>): boolean {
  return one.size === other.size && [...one].every(([key, value]) => other.get(key) === value);
}
