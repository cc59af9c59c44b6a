import { inject } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { StoredEventsService } from '@app/events/data/stored-events.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/quietly';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isArchivedConversation } from '@common/conversations';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import type { ClubRecord } from '@common/wire/session';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  of,
  pairwise,
  race,
  shareReplay,
  startWith,
  switchMap,
  timer,
  type Observable,
} from 'rxjs';
import { NEW_CONVERSATION_ID } from './chat-list';
import { ChatUtilsService } from './chat-utils.service';
import { findOwnChatPartner, type DisplayContext } from './conversation-display';
import { isSent } from './message-merge';
import { pollIdOf } from './poll-view';
import { pickDraft, StoredConversationsService } from './stored-conversations.service';

/** If the same changes are requested again within this time, the first answer is used. */
const SYNC_REUSE_MS = 2000;
/** If the chats are loaded within this time after the start, their complete list waits until other data is loaded. */
const STARTUP_MS = MINUTE_MS;
/** The complete list of chats waits for at most this long while the app starts. */
const STARTUP_DELAY_MS = 5000;
/** Chats without messages for this long can be removed from the device. The server keeps them. */
const IDLE_CHAT_MS = 365 * DAY_MS;
/** If the device has at least this many chats, the list is shown before the server has sent the others. */
const MIN_CHATS_FOR_LIST = 6;
/** Requests all conversations, and not only those that changed after a certain time. */
const EVERYTHING = -1;

/** Receives the changed conversations, or undefined if they couldn't be loaded. */
type SyncCallback = (conversations?: Conversation[]) => void;

/** Keeps the conversations of all clubs on the device up to date, and counts unread messages. */
export abstract class Conversations {
  protected readonly socket = inject(WebsocketService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly clubs = inject(ClubService);
  protected readonly account = inject(UserAccountService);
  protected readonly addressBook = inject(AddressBookService);
  protected readonly labels = inject(ContactLabelService);
  protected readonly storedLabels = inject(StoredLabelsService);
  protected readonly language = inject(LanguageService);
  protected readonly toasts = inject(ToastService);
  protected readonly utils = inject(ChatUtilsService);
  protected readonly stored = inject(StoredConversationsService);
  protected readonly router = inject(Router);
  private readonly publishing = inject(EventPublishService);

  private readonly areStoredChatsLoaded = new BehaviorSubject(false);
  private readonly isListReady = new BehaviorSubject(false);

  /** True once the conversations on the device are loaded. */
  readonly chatsReady: Observable<boolean> = this.areStoredChatsLoaded.pipe(distinctUntilChanged());
  /** True once there are enough chats to show the list. */
  readonly chatsReady2022: Observable<boolean> = this.isListReady.pipe(distinctUntilChanged());
  /** The id of the open conversation. */
  readonly openChatIdSubject = new BehaviorSubject<number | undefined>(undefined);
  readonly viewConversation: Observable<{ chat: Conversation } | undefined> = this.openChatIdSubject.pipe(
    switchMap((id) => (id === undefined ? of(undefined) : this.watchConversation(id))),
    map((chat) => chat && { chat }),
  );
  /** The number of unread messages in all clubs. */
  readonly unreadTotal = new BehaviorSubject(0);
  /** The number of the person's own messages that aren't sent yet. */
  readonly unsentTotal = this.stored.conversations.pipe(
    map((chats = []) => {
      const messages = chats.flatMap((chat) => chat.messages);
      return messages.filter((message) => !isSent(message)).length;
    }),
    distinctUntilChanged(),
  );

  /** True if the person is looking at the chats. The complete list is then loaded at once. */
  private readonly areChatsNeeded = new BehaviorSubject(false);

  /** When idle chats were last removed from the device. If it is 0, the next sync does this again. */
  lastCleared = Date.now();

  /** The data for the titles and pictures of chats. Emits again after each change. */
  private readonly displayContext = combineLatest([
    this.account.currentUser,
    this.storedLabels.labels,
    this.addressBook.viewAddressBook,
    inject(StoredEventsService).events,
    toObservable(this.language.current).pipe(startWith(this.language.current()), distinctUntilChanged()),
  ]).pipe(
    map(([user, labels]) => this.utils.createDisplayContext(user, labels ?? [])),
    shareReplay(1),
  );
  /** The result of `withDisplayData()` for each stored conversation, and the data from which it was made. */
  private readonly displayedChats = new WeakMap<
    Conversation,
    { context: DisplayContext; chat: Conversation }
  >();
  private readonly clubConversations = combineLatest([
    this.stored.conversations,
    this.clubs.currentClub,
    this.displayContext,
  ]).pipe(
    map(([chats, club, context]) => {
      const clubChats = chats && this.utils.conversationClubFilter(chats, club);
      return clubChats?.map((chat) => this.withDisplayData(chat, context));
    }),
    shareReplay(1),
  );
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
  /** The ids of the messages that this device has already reported as delivered. */
  private readonly reportedDeliveries = new Set<number>();

  constructor() {
    this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded)).subscribe(() => this.resetState());
    this.currentClubSubscribe();
    this.currentUserSubscribe();
    this.reloadWhenClubsChange();
    this.syncAfterInterruptions();
    this.stored.conversations.subscribe(() => this.updateNewMessageCount());
    this.openChatChecker(this.router.url);
    this.router.events
      .pipe(filter((event) => event instanceof NavigationEnd))
      .subscribe(({ urlAfterRedirects }) => this.openChatChecker(urlAfterRedirects));
  }

  /** True while an administrator views the app as another member. That member's chats stay private. */
  get adminLogin(): boolean {
    return this.account.isAdministratorAsMember;
  }

  /** All conversations on the device. */
  get storedConversations(): Conversation[] {
    return this.stored.list;
  }

  /** The chats of the current club and with the support, with the latest first. Undefined until they are loaded. */
  getViewConversations(): Observable<Conversation[] | undefined> {
    return this.clubConversations;
  }

  /** Whether all chats are on the device. On a new device, this loads them first. */
  async ensureAllChatsAreLoaded(): Promise<boolean> {
    if (this.isListReady.value) return true;

    this.areChatsNeeded.next(true);
    const isFullSync = true;
    const conversations = await this.wsSyncConversations(isFullSync);
    return !!conversations;
  }

  /** A conversation of any club. Emits again after each change, and undefined while it isn't on the device. */
  watchConversation(conversationId: number): Observable<Conversation | undefined> {
    return combineLatest([this.stored.conversations, this.displayContext]).pipe(
      map(([, context]) => {
        const chat = this.stored.get(conversationId);
        return chat && this.withDisplayData(chat, context);
      }),
      distinctUntilChanged(),
    );
  }

  getStoredConversation(conversationId: number): Promise<Conversation | undefined> {
    return this.stored.loadNewestMessages(conversationId);
  }

  /** Stores a conversation. If there is already one with this id, the messages of both are kept. */
  async upsertConversation(conversation: Conversation): Promise<Conversation> {
    return this.stored.upsert(conversation.conversationId, () => conversation);
  }

  /** Reads the id of the open chat from the page's URL. */
  openChatChecker(address: string): void {
    this.areChatsNeeded.next(address.startsWith('/app/chats'));
    this.openChatIdSubject.next(findChatIdInUrl(address));
  }

  /**
   * Loads the conversations that have changed, and passes them to `onResult`. The options decide which ones:
   * - without options: those that have changed since the last sync, or all if there was none
   * - `lastDay`: the same, but if there was no sync yet, only those of the last 24 hours
   * - `full`: all conversations
   * - `full` and `lastDay`: those that have changed since the last sync, and at least those of the last 24 hours
   */
  async wsSyncConversations(
    full = false,
    lastDay = false,
    onResult?: SyncCallback,
    canReuseRequest = true,
  ): Promise<Conversation[] | undefined> {
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      if (this.adminLogin || this.publishing.showPuppet()) return undefined;

      await this.store.whenReady(StoreCollection.CONTACTS);
      await firstValueFrom(this.clubs.clubsSubscriber.pipe(filter((clubs) => clubs.length > 0)));

      const syncTimestamp = await this.chooseSyncTimestamp(full, lastDay);
      const answer = this.loadChangesOrReuseAnswer(syncTimestamp, canReuseRequest);
      this.lastSyncFailed.next(false);
      const conversations = await answer;
      onResult?.(conversations);
      return conversations;
    } catch (error) {
      this.lastSyncFailed.next(true);
      // The next attempt has to send a new request.
      this.lastSync = undefined;
      onResult?.();
      return this.logUnexpectedError(error);
    }
  }

  /** The time after which changes have to be loaded. See `wsSyncConversations()` for the parameters. */
  private async chooseSyncTimestamp(isFullSync: boolean, includesLastDay: boolean): Promise<number> {
    const storedSyncTime = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
    const lastSyncTime = this.doneSyncSinceResume ? storedSyncTime : await this.calcResumeTime();
    const dayAgo = Date.now() - DAY_MS;
    if (isFullSync && !includesLastDay) return EVERYTHING;
    if (isFullSync) return lastSyncTime ? Math.min(lastSyncTime, dayAgo) : EVERYTHING;
    if (lastSyncTime) return lastSyncTime;
    return includesLastDay ? dayAgo : EVERYTHING;
  }

  /** Loads the changes after a certain time. If the same changes were requested just before, it uses that answer. */
  private loadChangesOrReuseAnswer(syncTimestamp: number, canReuseRequest: boolean): Promise<Conversation[]> {
    if (this.hasJoinedClubSinceSync()) {
      // The chats of a new club may be older than the last sync.
      const canReuseOlderRequest = false;
      return this.startSync(EVERYTHING, canReuseOlderRequest);
    }

    const { lastSync } = this;
    const isSameSync = lastSync?.syncTimestamp === syncTimestamp;
    const isRecent = isSameSync && Date.now() - lastSync.requestedAt < SYNC_REUSE_MS;
    return isRecent ? lastSync.answer : this.startSync(syncTimestamp, canReuseRequest);
  }

  private hasJoinedClubSinceSync(): boolean {
    const { syncedClubs } = this;
    return !!syncedClubs && this.clubCodes().some((code) => !syncedClubs.includes(code));
  }

  private startSync(syncTimestamp: number, canReuseRequest: boolean): Promise<Conversation[]> {
    const answer = this.loadChangesSince(syncTimestamp, canReuseRequest);
    this.lastSync = { requestedAt: Date.now(), syncTimestamp, answer };
    return answer;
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

  /** Loads all conversations again, and removes those that the server no longer has. Unsent messages are kept. */
  async reSyncAll(onResult?: SyncCallback): Promise<void> {
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      // A conversation that begins during the request is missing in the answer, but must not be removed.
      const idsBefore = new Set(this.stored.list.map(({ conversationId }) => conversationId));
      const canReuseRequest = false;
      const conversations = await this.loadChangesSince(EVERYTHING, canReuseRequest);
      const idsOnServer = new Set(conversations.map(({ conversationId }) => conversationId));
      const removedIds = this.stored.list
        .filter(({ messages }) => messages.every(isSent))
        .map(({ conversationId }) => conversationId)
        .filter((id) => idsBefore.has(id) && !idsOnServer.has(id));
      await this.stored.remove(removedIds);
      onResult?.(conversations);
    } catch (error) {
      onResult?.();
      this.logUnexpectedError(error);
    }
  }

  /** Stores conversations from the server. */
  async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    return Promise.all(
      conversations.map((serverVersion) =>
        this.stored.upsert(serverVersion.conversationId, (storedVersion) =>
          mergeServerVersion(serverVersion, storedVersion),
        ),
      ),
    );
  }

  /** Leaves out chats that were idle for a year, if the person has chosen this in the settings. */
  cleanConversations(conversations: readonly Conversation[]): Conversation[] {
    const removesIdleChats = this.account.getCurrentUser().brivelSettings?.optimiseChats;
    if (!removesIdleChats) return [...conversations];

    this.lastCleared = Date.now();
    const idleSince = Date.now() - IDLE_CHAT_MS;
    return conversations.filter((chat) => {
      const lastTimestamp = chat.latestMessage?.sentTimestamp ?? chat.startDateTimestamp;
      return lastTimestamp > idleSince || this.isInUse(chat);
    });
  }

  /** Whether the chat is open, or has something that the person hasn't read or sent yet. */
  private isInUse(chat: Conversation): boolean {
    const { pendingMessageText, pendingMarkup, pendingDocuments } = chat;
    const hasDraft = !!(pendingMessageText || pendingMarkup || pendingDocuments?.length);
    const hasUnsentMessage = chat.messages.some((message) => !message.conversationMessageId);
    const isOpen = chat.conversationId === this.openChatIdSubject.value;
    return isOpen || !!chat.newMessages || hasDraft || hasUnsentMessage;
  }

  /** Counts the unread messages of each club. The chat with the support counts for every club. */
  updateNewMessageCount(): void {
    const clubs = this.clubs.getClubs();
    if (!clubs.length || !this.stored.isLoaded) return;

    const countedClubs = clubs.map((club) => ({ ...club, unreadChatCount: this.countUnreadMessages(club) }));
    const isChanged = countedClubs.some(
      ({ unreadChatCount }, index) => unreadChatCount !== (clubs[index]?.unreadChatCount ?? 0),
    );
    if (isChanged) {
      this.clubs.setClubs(countedClubs);
    }
    // After a restart the clubs may already have the right numbers, but the total still has to be set.
    const total = countedClubs.reduce((sum, { unreadChatCount }) => sum + unreadChatCount, 0);
    if (total !== this.unreadTotal.value) {
      this.unreadTotal.next(total);
    }
  }

  private countUnreadMessages(club: ClubRecord): number {
    return this.utils
      .conversationClubFilter(this.stored.list, club)
      .filter((chat) => !isArchivedConversation(chat))
      .reduce((sum, { newMessages = 0 }) => sum + newMessages, 0);
  }

  /** Reports to the server that the latest message has arrived on this device. */
  protected reportDelivered(conversation: Conversation): void {
    const { latestMessage, userConversationData: ownEntry } = conversation;
    if (!latestMessage) return;

    const { conversationMessageId, conversationUserId } = latestMessage;
    const isAlreadyReported = conversationMessageId <= (ownEntry?.deliveredId ?? 0);
    const isOwnMessage = conversationUserId === ownEntry?.conversationUserId;
    if (!isAlreadyReported && !isOwnMessage) {
      this.registeredDelivered(conversation, conversationMessageId);
    }
  }

  registeredDelivered(conversation: Conversation, conversationMessageId: number): void {
    this.sendDeliveryReceipt(conversation, conversationMessageId);
  }

  /** Tells the server once that a message has arrived on this device. */
  private sendDeliveryReceipt(conversation: Conversation, conversationMessageId: number): void {
    // While support staff use the app as a member, that member hasn't received anything.
    const isSupportActingAsMember =
      this.account.getCurrentUser().adminQr && this.clubs.getCurrentClub().club !== SUPPORT_CLUB;
    if (isSupportActingAsMember || this.reportedDeliveries.has(conversationMessageId)) return;

    this.reportedDeliveries.add(conversationMessageId);
    const receipt = { ...conversationKey(conversation), conversationMessageId };
    this.socket.push('deliveredMessage', receipt, this.clubOf(conversation));
  }

  /**
   * The club of a conversation. Requests name it, so that they are answered even if the person changes to another club.
   */
  clubOf({ addressBookId }: Pick<Conversation, 'addressBookId'>): { club: string } {
    const clubRecord = this.clubs.getClubs().find((club) => club.addressBookId === addressBookId);
    return { club: clubRecord?.club ?? SUPPORT_CLUB };
  }

  /** Does work for which nobody waits. Its errors are logged. */
  protected runInBackground(work: Promise<unknown>): void {
    runInBackground(work, 'The chats');
  }

  /** Logs an error, unless it is a `RequestError`. These are common, for example without a connection. */
  protected logUnexpectedError(error: unknown): undefined {
    if (!(error instanceof RequestError)) {
      console.error('The chats failed', error);
    }
  }

  /** Loads the messages that an open chat has missed while there was no connection. */
  protected abstract loadMissedMessages(conversationId: number): Promise<unknown>;

  /** Adds the latest message as a single line of text for the list. */
  abstract updateRecentMessage(conversation: Conversation): Conversation;

  /** Sends messages that were still waiting when the app or another tab was closed, in the right order. */
  protected abstract sendUnsentMessages(messages: readonly ConversationMessage[]): void;

  private currentClubSubscribe(): void {
    this.clubs.currentClubChanges.subscribe(() => {
      if (this.adminLogin) {
        void this.toasts.presentToast('chat.disabledForPrivacy');
      } else {
        this.runInBackground(this.loadStoredChats());
      }
    });
  }

  private async loadStoredChats(): Promise<void> {
    await this.store.whenReady(StoreCollection.CONVERSATIONS);
    this.storedChatsLoading ??= this.readStoredChats();
    await this.storedChatsLoading;
    await this.wsSyncConversations();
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
    await this.removeIdleChats();
    this.areStoredChatsLoaded.next(true);
    this.sendUnsentMessages(this.stored.list.flatMap(({ messages }) => messages));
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

  /** Whether this is a chat with a single person whom the user has blocked. */
  protected isWithBlockedPerson(conversation: Conversation): boolean {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    return this.isChatWithAny(contactsFilter?.blockedUserAccountIds ?? [], conversation);
  }

  /** Whether this is the user's own chat with one of these people. */
  private isChatWithAny(userAccountIds: readonly number[], conversation: Conversation): boolean {
    if (conversation.conversationType !== 'Standard') return false;

    const partner = findOwnChatPartner(conversation, this.account.getCurrentUser());
    return !!partner && userAccountIds.includes(partner.userAccountId);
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
          void this.wsSyncConversations();
        }
      });
  }

  private clubCodes(): string[] {
    return this.clubs.getClubs().flatMap(({ club }) => club || []);
  }

  /** Loads what was missed when the connection is restored, and when the person returns to the app. */
  private syncAfterInterruptions(): void {
    const syncIfLoaded = () => {
      if (this.stored.isLoaded) {
        this.runInBackground(this.loadMissedChanges());
      }
    };
    const isConnected = this.socket.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    isConnected.pipe(pairwise()).subscribe(([, isConnectedNow]) => {
      this.doneSyncSinceResume = false;
      if (isConnectedNow) {
        syncIfLoaded();
      }
    });
    inject(AppStateService)
      .paused.pipe(pairwise())
      .subscribe(([, isPausedNow]) => {
        if (!isPausedNow) {
          syncIfLoaded();
        }
      });
  }

  private async loadMissedChanges(): Promise<void> {
    await this.wsSyncConversations();
    const unsentMessages = await this.stored.loadUnsentOfAllTabs();
    this.sendUnsentMessages(unsentMessages);
    const openChatId = this.openChatIdSubject.value;
    if (openChatId) {
      await this.loadMissedMessages(openChatId);
    }
  }

  /**
   * Removes idle chats from the device. It also saves when this was done, so that the list of chats can explain where
   * they are.
   */
  private async removeIdleChats(): Promise<void> {
    const allChats = this.stored.list;
    const remainingChats = new Set(this.cleanConversations(allChats));
    const idleChats = allChats.filter((chat) => !remainingChats.has(chat));
    if (!idleChats.length) return;

    await this.stored.remove(idleChats.map(({ conversationId }) => conversationId));
    this.runInBackground(this.saveCleaningTime());
  }

  private async saveCleaningTime(): Promise<void> {
    // The time is saved in the person's record, which may still be loading.
    const loadedUser = this.account.currentUser.pipe(filter(({ address }) => !!address));
    await firstValueFrom(loadedUser);
    await this.addressBook.saveOptimiseChats();
  }

  private async loadChangesSince(syncTimestamp: number, canReuseRequest: boolean): Promise<Conversation[]> {
    const hasJustStarted = Date.now() - this.addressBook.addressBook.start < STARTUP_MS;
    if (syncTimestamp === EVERYTHING && hasJustStarted) {
      // Other data is loaded first, unless the person is already waiting for the chats.
      const chatsNeeded = this.areChatsNeeded.pipe(filter(Boolean));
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
      this.reportDelivered(conversation);
    }
    // The person has just chosen in the settings to remove idle chats.
    if (this.lastCleared === 0) {
      await this.removeIdleChats();
    }
    // The next sync has to include changes from the time between the request and its answer.
    const reset = false;
    await this.store.setGlobalSyncTime(SyncTimeKey.conversationsSyncTime, reset, requestedAt);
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

  /** The conversation as this person sees it. Returns the same object until something changes. */
  private withDisplayData(conversation: Conversation, context: DisplayContext): Conversation {
    const previous = this.displayedChats.get(conversation);
    if (previous?.context === context) return previous.chat;

    const withTitle = this.utils.updateConversationUserProfiles(conversation, context);
    const chat = this.updateRecentMessage(this.utils.injectLatestMessage(withTitle));
    this.displayedChats.set(conversation, { context, chat });
    return chat;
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

/** Finds the id of the open chat in a URL such as "/app/chats/open/5". Returns undefined if no chat is open. */
function findChatIdInUrl(url: string): number | undefined {
  const [, textAfterParameter, pathOfChat] = /chatId=(.*)$|chats\/open(?:-md)?\/([^?]*)/.exec(url) ?? [];
  const [chatId] = (textAfterParameter ?? pathOfChat ?? '').split('/');
  return Number(chatId) || undefined;
}

/** The fields with which a request names a conversation. */
export const conversationKey = ({ conversationId, conversationHash }: Conversation) => ({
  conversationId,
  conversationHash,
});

/**
 * Combines a conversation from the server with data that only the device has, and with changes that are still being
 * sent.
 */
function mergeServerVersion(
  serverVersion: Conversation,
  storedVersion: Conversation | undefined,
): Conversation {
  const { latestMessage, latestMessageId, userConversationData: serverEntry } = serverVersion;
  const messages = [...(serverVersion.messages ?? [])];
  if (latestMessage && !isSameMessage(latestMessage, storedVersion?.latestMessage)) {
    messages.push(latestMessage);
  }
  const merged: Conversation = { ...serverVersion, messages, countedId: latestMessageId ?? 0 };
  if (!storedVersion) return merged;

  Object.assign(merged, pickDraft(storedVersion));
  if (storedVersion.image === serverVersion.image) {
    merged.localImage = storedVersion.localImage;
  }
  const storedEntry = storedVersion.userConversationData;
  if (!storedEntry || !serverEntry) return merged;

  merged.userConversationData = mergeReceipts(serverEntry, storedEntry);
  const hasReadMoreHere = storedEntry.viewedId > serverEntry.viewedId;
  if (hasReadMoreHere) {
    // The server has counted messages as unread that the person has already read on this device.
    merged.newMessages = storedVersion.newMessages;
    merged.countedId = storedVersion.countedId;
  }
  return merged;
}

/** Whether two versions of a message are the same. A message can be deleted, and it can get its poll later. */
function isSameMessage(
  message: ConversationMessage,
  storedMessage: ConversationMessage | null | undefined,
): boolean {
  return (
    !!storedMessage &&
    message.conversationMessageId === storedMessage.conversationMessageId &&
    message.deleted === storedMessage.deleted &&
    pollIdOf(message) === pollIdOf(storedMessage)
  );
}

/** Combines what the server and this device know about the messages that the person has received and read. */
function mergeReceipts(serverEntry: ConversationUser, storedEntry: ConversationUser): ConversationUser {
  const entry = { ...serverEntry };
  if (storedEntry.viewedId > serverEntry.viewedId) {
    entry.viewedId = storedEntry.viewedId;
    entry.viewedDateTimestamp = storedEntry.viewedDateTimestamp;
  }
  if (storedEntry.deliveredId > serverEntry.deliveredId) {
    entry.deliveredId = storedEntry.deliveredId;
    entry.deliveredDateTimestamp = storedEntry.deliveredDateTimestamp;
  }
  return entry;
}
