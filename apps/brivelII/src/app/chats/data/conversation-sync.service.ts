import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Conversation } from '@common/wire/chats';
import {
  BehaviorSubject,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  race,
  skip,
  timer,
  type Observable,
} from 'rxjs';
import { isLatestPollMissing, NEW_CONVERSATION_ID } from './chat-list';
import { logUnexpectedError, runInBackground } from './chat-requests';
import { ChatRouteService } from './chat-route.service';
import { ChatUtilsService } from './chat-utils.service';
import { findOwnChatPartner } from './conversation-display';
import { mergeServerVersion } from './conversation-merge';
import { DeliveryReceiptsService } from './delivery-receipts.service';
import { IdleChatsService } from './idle-chats.service';
import { isSent } from './message-merge';
import { MessagePollsService } from './message-polls.service';
import { StoredConversationsService } from './stored-conversations.service';

/** If the same changes are requested again within this time, the first answer is used. */
const SYNC_REUSE_MS = 2000;
/** If the chats are loaded within this time after the start, their complete list waits until other data is loaded. */
const STARTUP_MS = MINUTE_MS;
/** The complete list of chats waits for at most this long while the app starts. */
const STARTUP_DELAY_MS = 5000;
/** If the device has at least this many chats, the list is shown before the server has sent the others. */
const MIN_CHATS_FOR_LIST = 6;
/** Requests all conversations, and not only those that changed after a certain time. */
const EVERYTHING = -1;

/** Receives the changed conversations, or undefined if they couldn't be loaded. */
export type SyncCallback = (conversations?: Conversation[]) => void;

interface ReuseOptions {
  /** False if a request that is already on its way may be too old. */
  canReuseRequest?: boolean;
}

interface SyncOptions extends ReuseOptions {
  full?: boolean;
  lastDay?: boolean;
  onResult?: SyncCallback;
}

/** Keeps the conversations of all clubs on the device up to date. `MessageSyncService` loads their messages. */
@Service()
export class ConversationSyncService {
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly stored = inject(StoredConversationsService);
  private readonly publishing = inject(EventPublishService);
  private readonly addressBook = inject(AddressBookService);
  private readonly socket = inject(WebsocketService);
  private readonly utils = inject(ChatUtilsService);
  private readonly idleChats = inject(IdleChatsService);
  private readonly chatRoute = inject(ChatRouteService);
  private readonly deliveryReceipts = inject(DeliveryReceiptsService);
  private readonly messagePolls = inject(MessagePollsService);

  private readonly areStoredChatsLoaded = new BehaviorSubject(false);
  private readonly isListReady = new BehaviorSubject(false);
  /** True once the conversations on the device are loaded. */
  readonly chatsReady: Observable<boolean> = this.areStoredChatsLoaded.pipe(distinctUntilChanged());
  /** True once there are enough chats to show the list. */
  readonly chatsReady2022: Observable<boolean> = this.isListReady.pipe(distinctUntilChanged());
  private readonly lastSyncFailed = new BehaviorSubject(false);
  /** True if the last sync failed. */
  readonly hasSyncFailed = this.lastSyncFailed.asObservable();
  private storedChatsLoading?: Promise<void>;
  private lastSync?: { requestedAt: number; syncTimestamp: number; answer: Promise<Conversation[]> };
  /** True if the connection has lasted since the last sync, so that nothing was missed. */
  private doneSyncSinceResume = false;
  /** The clubs whose chats were loaded. */
  private syncedClubs?: string[];
  private blockedUserAccountIds?: number[];

  constructor() {
    this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded)).subscribe(() => this.resetState());
    this.currentClubSubscribe();
    this.currentUserSubscribe();
    this.reloadWhenClubsChange();
    // Without a connection, the device misses changes.
    this.socket.socketConnected
      .pipe(
        map((state) => state === 'isOpenWs'),
        distinctUntilChanged(),
        skip(1),
      )
      .subscribe(() => (this.doneSyncSinceResume = false));
  }

  private currentClubSubscribe(): void {
    this.clubs.currentClubChanges.subscribe(() => {
      if (this.account.isAdministratorAsMember) {
        void this.toasts.presentToast('chat.disabledForPrivacy');
      } else {
        runInBackground(this.loadStoredChats());
      }
    });
  }

  private async loadStoredChats(): Promise<void> {
    await this.store.whenReady(StoreCollection.CONVERSATIONS);
    this.storedChatsLoading ??= this.readStoredChats();
    await this.storedChatsLoading;
    await this.sync();
  }

  private async readStoredChats(): Promise<void> {
    await this.stored.load();
    // The app was closed before the server had created this chat, so it has no messages.
    const hasUnfinishedChat = !!this.stored.get(NEW_CONVERSATION_ID);
    if (hasUnfinishedChat) {
      await this.stored.remove([NEW_CONVERSATION_ID]);
    }
    if (this.stored.list.length >= MIN_CHATS_FOR_LIST) {
      this.isListReady.next(true);
    }
    await this.idleChats.removeIdleChats();
    this.areStoredChatsLoaded.next(true);
  }

  /**
   * Loads the chats again when the person blocks or unblocks somebody, because the server then sends them other chats.
   */
  private currentUserSubscribe(): void {
    this.account.currentUser
      .pipe(
        filter(({ userAccountId }) => userAccountId > 0),
        map(({ brivelSettings }) => brivelSettings?.contactsFilter?.blockedUserAccountIds),
      )
      .subscribe((blockedIds) => {
        const previousIds = this.blockedUserAccountIds;
        this.blockedUserAccountIds = blockedIds ?? [];
        const isStart = !previousIds;
        const hasChanged = !!blockedIds && blockedIds.join() !== previousIds?.join();
        if (hasChanged) {
          void this.reloadWithoutBlockedPeople(blockedIds, isStart);
        }
      });
  }

  /**
   * Loads all chats again without blocked people. At the start this is only necessary if one of their chats is still on
   * the device.
   */
  private async reloadWithoutBlockedPeople(blockedIds: readonly number[], isStart: boolean): Promise<void> {
    await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
    const hasBlockedChat = this.stored.list.some((chat) => this.isChatWithAny(blockedIds, chat));
    const needsReload = hasBlockedChat || !isStart;
    if (needsReload) {
      await this.reSyncAll();
    }
  }

  /** Loads the chats again when the person joins or leaves a club. */
  private reloadWhenClubsChange(): void {
    this.clubs.clubsSubscriber
      .pipe(
        map(() => this.clubCodes().join()),
        distinctUntilChanged(),
      )
      .subscribe(() => {
        if (this.syncedClubs) {
          void this.sync();
        }
      });
  }

  /** Whether all chats are on the device. On a new device, this loads them first. */
  async ensureAllChatsAreLoaded(): Promise<boolean> {
    if (this.isListReady.value) return true;

    this.chatRoute.areChatsNeeded.next(true);
    const conversations = await this.sync({ full: true });
    return !!conversations;
  }

  /**
   * Loads the conversations that have changed, and passes them to `onResult`. The options decide which ones:
   * - without options: those that have changed since the last sync, or all if there was none
   * - `lastDay`: the same, but if there was no sync yet, only those of the last 24 hours
   * - `full`: all conversations
   * - `full` and `lastDay`: those that have changed since the last sync, and at least those of the last 24 hours
   */
  async sync(options: SyncOptions = {}): Promise<Conversation[] | undefined> {
    const { onResult } = options;
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      if (this.account.isAdministratorAsMember || this.publishing.showPuppet()) return undefined;

      await this.store.whenReady(StoreCollection.CONTACTS);
      await firstValueFrom(this.clubs.clubsSubscriber.pipe(filter((clubs) => clubs.length > 0)));

      const syncTimestamp = await this.chooseSyncTimestamp(options);
      const answer = this.loadChangesOrReuseAnswer(syncTimestamp, options);
      this.lastSyncFailed.next(false);
      const conversations = await answer;
      onResult?.(conversations);
      return conversations;
    } catch (error) {
      this.lastSyncFailed.next(true);
      // The next attempt has to send a new request.
      this.lastSync = undefined;
      onResult?.();
      return logUnexpectedError(error);
    }
  }

  /** The time after which changes have to be loaded. */
  private async chooseSyncTimestamp({ full, lastDay }: SyncOptions): Promise<number> {
    const storedSyncTime = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
    const lastSyncTime = this.doneSyncSinceResume ? storedSyncTime : await this.calcResumeTime();
    const dayAgo = Date.now() - DAY_MS;
    if (full && !lastDay) return EVERYTHING;
    if (full) return lastSyncTime ? Math.min(lastSyncTime, dayAgo) : EVERYTHING;
    if (lastSyncTime) return lastSyncTime;
    return lastDay ? dayAgo : EVERYTHING;
  }

  /**
   * Messages from after this time may be missing on the device. It is the time of the last sync or of the latest
   * message, whichever is earlier.
   */
  async calcResumeTime(): Promise<number | undefined> {
    const storedSyncTime = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
    const messageTimes = this.stored.list.map(({ latestMessage }) => latestMessage?.sentTimestamp ?? 1);
    if (!storedSyncTime || !messageTimes.length) return storedSyncTime;

    const latestMessageTime = Math.max(...messageTimes);
    return Math.min(storedSyncTime, latestMessageTime);
  }

  /** Loads the changes after a certain time. If the same changes were requested just before, it uses that answer. */
  private loadChangesOrReuseAnswer(syncTimestamp: number, options: ReuseOptions): Promise<Conversation[]> {
    if (this.hasJoinedClubSinceSync()) {
      // The chats of a new club may be older than the last sync.
      return this.startSync(EVERYTHING, { canReuseRequest: false });
    }

    const { lastSync } = this;
    const isSameSync = lastSync?.syncTimestamp === syncTimestamp;
    const isRecent = isSameSync && Date.now() - lastSync.requestedAt < SYNC_REUSE_MS;
    return isRecent ? lastSync.answer : this.startSync(syncTimestamp, options);
  }

  private hasJoinedClubSinceSync(): boolean {
    const { syncedClubs } = this;
    return !!syncedClubs && this.clubCodes().some((code) => !syncedClubs.includes(code));
  }

  private startSync(syncTimestamp: number, options: ReuseOptions): Promise<Conversation[]> {
    const answer = this.loadChangesSince(syncTimestamp, options);
    this.lastSync = { requestedAt: Date.now(), syncTimestamp, answer };
    return answer;
  }

  /** Loads all conversations again, and removes those that the server no longer has. Unsent messages are kept. */
  async reSyncAll(onResult?: SyncCallback): Promise<void> {
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      // A conversation that begins during the request is missing in the answer, but must not be removed.
      const idsBefore = new Set(this.stored.list.map(({ conversationId }) => conversationId));
      const conversations = await this.loadChangesSince(EVERYTHING, { canReuseRequest: false });
      const idsOnServer = new Set(conversations.map(({ conversationId }) => conversationId));
      const removedIds = this.stored.list
        .filter(({ messages }) => messages.every(isSent))
        .map(({ conversationId }) => conversationId)
        .filter((id) => idsBefore.has(id) && !idsOnServer.has(id));
      await this.stored.remove(removedIds);
      onResult?.(conversations);
    } catch (error) {
      onResult?.();
      logUnexpectedError(error);
    }
  }

  private async loadChangesSince(
    syncTimestamp: number,
    { canReuseRequest = true }: ReuseOptions,
  ): Promise<Conversation[]> {
    const hasJustStarted = Date.now() - this.addressBook.addressBook.start < STARTUP_MS;
    if (syncTimestamp === EVERYTHING && hasJustStarted) {
      // Other data is loaded first, unless the person is already waiting for the chats.
      const chatsNeeded = this.chatRoute.areChatsNeeded.pipe(filter(Boolean));
      await firstValueFrom(race(timer(STARTUP_DELAY_MS), chatsNeeded));
    }

    const clubCodes = this.clubCodes();
    const requestedAt = Date.now();
    const { conversations } = await this.socket.request(
      'syncConversations',
      {
        syncTimestamp: this.limitForSupportStaff(syncTimestamp),
        timezoneOffset: 0,
        clubs: [...clubCodes, SUPPORT_CLUB],
      },
      { noDuplicates: canReuseRequest },
    );
    const mergedConversations = await this.mergeConversations(conversations);
    for (const conversation of mergedConversations) {
      this.deliveryReceipts.reportDelivered(conversation);
    }
    // The person has just chosen in the settings to remove idle chats.
    if (this.idleChats.lastCleared === 0) {
      await this.idleChats.removeIdleChats();
    }
    // The next sync has to include changes from the time between the request and its answer.
    await this.store.storeGlobalSyncTime(SyncTimeKey.conversationsSyncTime, requestedAt);
    this.doneSyncSinceResume = true;
    this.syncedClubs = clubCodes;
    this.isListReady.next(true);
    return mergedConversations;
  }

  /** Support staff have chats with very many people, so they only load those of the last weeks. */
  private limitForSupportStaff(syncTimestamp: number): number {
    if (!this.account.isSupportUser()) return syncTimestamp;

    const daysToLoad = this.account.lastActive;
    const earliestTimestamp = Date.now() - daysToLoad * DAY_MS;
    return Math.max(syncTimestamp, earliestTimestamp);
  }

  private clubCodes(): string[] {
    return this.clubs.getClubs().flatMap(({ club }) => club || []);
  }

  /** Loads the current conversation from the server. Returns false if this fails. */
  async getConversationWs(conversationId: number, conversationHash?: string): Promise<Conversation | false> {
    try {
      const conversation = await this.loadConversation(conversationId, conversationHash);
      return conversation ?? false;
    } catch (error) {
      logUnexpectedError(error);
      return false;
    }
  }

  async loadConversation(
    conversationId: number,
    conversationHash?: string,
  ): Promise<Conversation | undefined> {
    const storedVersion = this.stored.get(conversationId);
    const currentClub = { club: this.clubs.getCurrentClub().club || SUPPORT_CLUB };
    // The request names the club, because the person may change to another club meanwhile.
    const options = storedVersion ? this.utils.clubOf(storedVersion) : currentClub;
    const request = { conversationId, conversationHash };
    const conversation = await this.socket.request('getConversation', request, options);
    // A page may still be open for the chat of a person whom the user has blocked. Its request fails here. When the
    // user writes to this person again, the request contains the `conversationHash`, and the chat is loaded.
    const hasUserStartedChat = !!conversationHash;
    if (!hasUserStartedChat && this.isWithBlockedPerson(conversation)) {
      throw new RequestError('They are blocked', 'refused');
    }
    const [merged] = await this.mergeConversations([conversation]);
    return merged;
  }

  /** Whether this is a chat with a single person whom the user has blocked. */
  private isWithBlockedPerson(conversation: Conversation): boolean {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    return this.isChatWithAny(contactsFilter?.blockedUserAccountIds ?? [], conversation);
  }

  /** Whether this is the user's own chat with one of these people. */
  private isChatWithAny(userAccountIds: readonly number[], conversation: Conversation): boolean {
    if (conversation.conversationType !== 'Standard') return false;

    const partner = findOwnChatPartner(conversation, this.account.getCurrentUser());
    return !!partner && userAccountIds.includes(partner.userAccountId);
  }

  /** Stores conversations from the server. The list shows their latest message, so if this is a poll, it is loaded. */
  async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    const merged = await Promise.all(
      conversations.map((serverVersion) =>
        this.stored.upsert(serverVersion.conversationId, (storedVersion) =>
          mergeServerVersion(serverVersion, storedVersion),
        ),
      ),
    );
    for (const conversation of merged.filter(isLatestPollMissing)) {
      runInBackground(this.messagePolls.fetchPollsData(conversation));
    }
    return merged;
  }

  private resetState(): void {
    this.storedChatsLoading = undefined;
    this.lastSync = undefined;
    this.syncedClubs = undefined;
    this.doneSyncSinceResume = false;
    this.blockedUserAccountIds = undefined;
    this.areStoredChatsLoaded.next(false);
    this.isListReady.next(false);
  }
}
