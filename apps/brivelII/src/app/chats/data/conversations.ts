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
import { ChatUtilsService } from './chat-utils.service';
import { findOwnChatPartner, type DisplayContext } from './conversation-display';
import { isSent } from './message-merge';
import { pollIdOf } from './poll-view';
import { StoredConversationsService } from './stored-conversations.service';

/** If the same changes are requested again within this time, the first answer is used. */
const SYNC_REUSE_MS = 2000;
/** During this time after the start, the address book is loaded before the complete list of chats. */
const STARTUP_MS = MINUTE_MS;
/** Chats without messages for this long can be removed from the device. The server keeps them. */
const IDLE_CHAT_MS = 365 * DAY_MS;

/** Receives the changed conversations, or undefined if they couldn't be loaded. */
type SyncCallback = (conversations?: Conversation[]) => void;

/** Keeps the conversations of all clubs on the device up to date, and counts unread messages. */
export abstract class Conversations {
  protected readonly wss = inject(WebsocketService);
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
    map((chats = []) => chats.flatMap(({ messages }) => messages.filter((one) => !isSent(one))).length),
    distinctUntilChanged(),
  );

  /** True while the person is looking at the area of chats. */
  private readonly isViewingChats = new BehaviorSubject(false);

  /** When idle chats were last removed from the device. Set it to 0 to have this done at the next sync. */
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
  private readonly displayedChats = new WeakMap<
    Conversation,
    { around: DisplayContext; chat: Conversation }
  >();
  private readonly clubConversations = combineLatest([
    this.stored.conversations,
    this.clubs.currentClub,
    this.displayContext,
  ]).pipe(
    map(([chats, club, around]) => {
      const ofClub = chats && this.utils.conversationClubFilter(chats, club);
      return ofClub?.map((chat) => this.withDisplayData(chat, around));
    }),
    shareReplay(1),
  );
  private readonly hasLastSyncFailed = new BehaviorSubject(false);
  /** True if the last sync failed. */
  readonly hasSyncFailed = this.hasLastSyncFailed.asObservable();
  private storedChatsLoading?: Promise<void>;
  private lastSync?: { at: number; syncTimestamp: number; answer: Promise<Conversation[] | undefined> };
  /** True if the connection has lasted since the last sync, so that nothing was missed. */
  private doneSyncSinceResume = false;
  /** The clubs whose chats were loaded. */
  private syncedClubs?: string[];
  private blockedUserAccountIds?: number[];
  private readonly reportedDeliveries = new Set<number>();

  constructor() {
    this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded)).subscribe(() => this.resetState());
    this.currentClubSubscribe();
    this.currentUserSubscribe();
    this.clubsSubscribe();
    this.connectionSubscribe();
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
  async isComplete(): Promise<boolean> {
    if (this.isListReady.value) return true;
    this.isViewingChats.next(true);
    return !!(await this.wsSyncConversations(true));
  }

  /** A conversation of any club. Emits again after each change, and undefined while it isn't on the device. */
  watchConversation(conversationId: number): Observable<Conversation | undefined> {
    return combineLatest([this.stored.conversations, this.displayContext]).pipe(
      map(([, around]) => {
        const chat = this.stored.get(conversationId);
        return chat && this.withDisplayData(chat, around);
      }),
      distinctUntilChanged(),
    );
  }

  getStoredConversation(conversationId: number): Promise<Conversation | undefined> {
    return this.stored.loadNewestMessages(conversationId);
  }

  /** Stores a conversation. If there is already one with this id, the messages of both are kept. */
  async upsertConversation(conversation: Conversation): Promise<Conversation> {
    return this.stored.replace(conversation.conversationId, () => conversation);
  }

  /** Reads the id of the open chat from the page's address. */
  openChatChecker(address: string): void {
    this.isViewingChats.next(address.startsWith('/app/chats'));
    const [, parameter, path] = /chatId=(.*)$|chats\/open(?:-md)?\/([^?]*)/.exec(address) ?? [];
    const [id] = (parameter ?? path ?? '').split('/');
    this.openChatIdSubject.next(Number(id) || undefined);
  }

  /**
   * Loads the conversations that have changed since the last sync. If there was none, it loads those of the last day
   * with `lastDay`, or else all. With `full` it loads all, and with both options the changes of at least the last day.
   * `news` receives the result.
   */
  async wsSyncConversations(
    full = false,
    lastDay = false,
    news?: SyncCallback,
    noDuplicates = true,
  ): Promise<Conversation[] | undefined> {
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      if (this.adminLogin || this.publishing.showPuppet()) return undefined;
      await this.store.whenReady(StoreCollection.CONTACTS);
      await firstValueFrom(this.clubs.clubsSubscriber.pipe(filter(({ length }) => length > 0)));

      const stored = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
      const base = this.doneSyncSinceResume ? stored : await this.calcResumeTime();
      const dayAgo = Date.now() - DAY_MS;
      const since = full && lastDay ? base && Math.min(base, dayAgo) : !full && (base || (lastDay && dayAgo));
      // If the person has joined another club, its chats may be older than the last sync.
      const { syncedClubs, lastSync } = this;
      const isJoining = !!syncedClubs && this.clubCodes().some((code) => !syncedClubs.includes(code));
      const syncTimestamp = (!isJoining && since) || -1;
      const isRepeated =
        !isJoining && lastSync?.syncTimestamp === syncTimestamp && Date.now() - lastSync.at < SYNC_REUSE_MS;
      const answer = isRepeated
        ? lastSync.answer
        : this.loadChangesSince(syncTimestamp, noDuplicates && !isJoining);
      if (!isRepeated) {
        this.lastSync = { at: Date.now(), syncTimestamp, answer };
      }
      this.hasLastSyncFailed.next(false);
      const conversations = await answer;
      news?.(conversations ?? []);
      return conversations;
    } catch (error) {
      this.hasLastSyncFailed.next(true);
      // The next attempt has to send a new request.
      this.lastSync = undefined;
      news?.();
      return this.logUnexpectedError(error);
    }
  }

  /**
   * The time from which messages may be missing. It is that of the last sync or of the latest message, whichever is
   * earlier, because clocks differ and single messages can get lost.
   */
  async calcResumeTime(): Promise<number | undefined> {
    const stored = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
    const times = this.stored.list.map(({ latestMessage }) => latestMessage?.sentTimestamp ?? 1);
    if (!stored || !times.length) return stored;
    return Math.min(stored, Math.max(...times));
  }

  /** Loads all conversations again. Unsent messages are kept. */
  async reSyncAll(news?: SyncCallback): Promise<void> {
    try {
      await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
      // A conversation that begins during the request is missing in the answer, but must not be removed.
      const before = new Set(this.stored.list.map(({ conversationId }) => conversationId));
      const conversations = await this.loadChangesSince(-1, false);
      const there = new Set(conversations?.map(({ conversationId }) => conversationId));
      const gone = this.stored.list.filter(
        ({ conversationId, messages }) =>
          before.has(conversationId) &&
          !there.has(conversationId) &&
          messages.every((message) => message.conversationMessageId > 0),
      );
      if (conversations) {
        await this.stored.remove(gone.map(({ conversationId }) => conversationId));
      }
      news?.(conversations ?? []);
    } catch (error) {
      news?.();
      this.logUnexpectedError(error);
    }
  }

  /** Stores conversations from the server. */
  async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    return Promise.all(
      conversations.map((sent) =>
        this.stored.replace(sent.conversationId, (held) => mergeServerVersion(sent, held)),
      ),
    );
  }

  /** Leaves out chats that were idle for a year, if the person has chosen this in the settings. */
  cleanConversations(conversations: readonly Conversation[]): Conversation[] {
    if (!this.account.getCurrentUser().brivelSettings?.optimiseChats) return [...conversations];
    this.lastCleared = Date.now();
    const idleSince = Date.now() - IDLE_CHAT_MS;
    return conversations.filter(
      ({ conversationId, latestMessage, startDateTimestamp, newMessages, messages, ...draft }) =>
        !!newMessages ||
        // Chats with a draft are kept, because the server doesn't have it.
        !!(draft.pendingMessageText || draft.pendingMarkup || draft.pendingDocuments?.length) ||
        conversationId === this.openChatIdSubject.value ||
        (latestMessage?.sentTimestamp ?? startDateTimestamp) > idleSince ||
        messages.some((message) => !message.conversationMessageId),
    );
  }

  /** Counts the unread messages of each club. The chat with the support counts for every club. */
  updateNewMessageCount(): void {
    const clubs = this.clubs.getClubs();
    if (!clubs.length || !this.stored.isLoaded) return;

    const { list } = this.stored;
    const counted = clubs.map((club) => {
      const chats = this.utils
        .conversationClubFilter(list, club)
        .filter((chat) => !isArchivedConversation(chat));
      return { ...club, unreadChatCount: chats.reduce((sum, { newMessages = 0 }) => sum + newMessages, 0) };
    });
    const isChanged = counted.some(
      ({ unreadChatCount }, at) => unreadChatCount !== (clubs[at]?.unreadChatCount ?? 0),
    );
    if (isChanged) {
      this.clubs.setClubs(counted);
    }
    // After a restart the clubs may already have the right numbers, but the total still has to be set.
    const total = counted.reduce((sum, { unreadChatCount }) => sum + unreadChatCount, 0);
    if (total !== this.unreadTotal.value) {
      this.unreadTotal.next(total);
    }
  }

  /** Reports to the server that the latest message has arrived on this device. */
  protected reportDelivered(conversation: Conversation): void {
    const { latestMessage, userConversationData: own } = conversation;
    if (!latestMessage || latestMessage.conversationMessageId <= (own?.deliveredId ?? 0)) return;
    if (own && latestMessage.conversationUserId === own.conversationUserId) return;
    this.registeredDelivered(conversation, latestMessage.conversationMessageId);
  }

  registeredDelivered(conversation: Conversation, conversationMessageId: number): void {
    const isWatched =
      this.account.getCurrentUser().adminQr && this.clubs.getCurrentClub().club !== SUPPORT_CLUB;
    if (isWatched || this.reportedDeliveries.has(conversationMessageId)) return;
    this.reportedDeliveries.add(conversationMessageId);
    const key = conversationKey(conversation);
    this.wss.push('deliveredMessage', { ...key, conversationMessageId }, this.clubOf(conversation));
  }

  /**
   * The club of a conversation. Requests name it, so that they are answered even if the person changes to another club.
   */
  clubOf({ addressBookId }: Pick<Conversation, 'addressBookId'>): { club: string } {
    const club = this.clubs.getClubs().find((other) => other.addressBookId === addressBookId);
    return { club: club?.club ?? SUPPORT_CLUB };
  }

  /** Handles a failed request. A `RequestError` only means that there is nothing new, so it isn't logged. */
  protected logUnexpectedError(error: unknown): undefined {
    if (!(error instanceof RequestError)) {
      console.error('The chats failed', error);
    }
  }

  /** Loads what an open chat has missed while there was no connection. */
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
        runInBackground(this.loadStoredChats(), 'The chats');
      }
    });
  }

  /**
   * Loads the chats again when the person blocks or unblocks somebody, because the server then shows them other chats.
   */
  private currentUserSubscribe(): void {
    this.account.currentUser
      .pipe(
        filter(({ userAccountId }) => userAccountId > 0),
        map(({ brivelSettings }) => brivelSettings?.contactsFilter?.blockedUserAccountIds),
      )
      .subscribe((blocked) => {
        const before = this.blockedUserAccountIds;
        this.blockedUserAccountIds = blocked ?? [];
        if (blocked && blocked.join() !== before?.join()) {
          void this.reloadWithoutBlockedPeople(blocked, !before);
        }
      });
  }

  /**
   * Loads all chats again without blocked people. At the start this is only necessary if one of their chats is still on
   * the device.
   */
  private async reloadWithoutBlockedPeople(blocked: readonly number[], isStart: boolean): Promise<void> {
    await firstValueFrom(this.areStoredChatsLoaded.pipe(filter(Boolean)));
    const isBlocked = (chat: Conversation) => this.isChatWithAny(blocked, chat);
    if (!isStart || this.stored.list.some(isBlocked)) {
      await this.reSyncAll();
    }
  }

  /** Whether this is a chat with a single person whom the user has blocked. */
  protected isWithBlockedPerson(conversation: Conversation): boolean {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    return this.isChatWithAny(contactsFilter?.blockedUserAccountIds ?? [], conversation);
  }

  private isChatWithAny(userAccountIds: readonly number[], conversation: Conversation): boolean {
    const partner = findOwnChatPartner(conversation, this.account.getCurrentUser());
    return (
      conversation.conversationType === 'Standard' &&
      !!partner &&
      userAccountIds.includes(partner.userAccountId)
    );
  }

  private clubsSubscribe(): void {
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

  private connectionSubscribe(): void {
    const isOpen = this.wss.socketConnected.pipe(
      map((state) => state === 'isOpenWs'),
      distinctUntilChanged(),
    );
    isOpen.pipe(pairwise()).subscribe(([, isBack]) => {
      this.doneSyncSinceResume = false;
      if (isBack && this.stored.isLoaded) {
        runInBackground(this.syncAfterInterruption(), 'The chats');
      }
    });
    inject(AppStateService)
      .paused.pipe(pairwise())
      .subscribe(([, isPaused]) => {
        if (!isPaused && this.stored.isLoaded) {
          runInBackground(this.syncAfterInterruption(), 'The chats');
        }
      });
  }

  private async syncAfterInterruption(): Promise<void> {
    await this.wsSyncConversations();
    this.sendUnsentMessages(await this.stored.loadUnsentOfAllTabs());
    const open = this.openChatIdSubject.value;
    if (open) {
      await this.loadMissedMessages(open);
    }
  }

  private async loadStoredChats(): Promise<void> {
    await this.store.whenReady(StoreCollection.CONVERSATIONS);
    this.storedChatsLoading ??= this.readStoredChats();
    await this.storedChatsLoading;
    await this.wsSyncConversations();
  }

  private async readStoredChats(): Promise<void> {
    await this.stored.load();
    // This chat was never created on the server, so it has no messages.
    if (this.stored.get(-1)) {
      await this.stored.remove([-1]);
    }
    if (this.stored.list.length > 5) {
      this.isListReady.next(true);
    }
    await this.removeIdleChats();
    this.areStoredChatsLoaded.next(true);
    this.sendUnsentMessages(this.stored.list.flatMap(({ messages }) => messages));
  }

  /**
   * Removes idle chats from the device and stores when this was done. The list of chats then explains where they are.
   */
  private async removeIdleChats(): Promise<void> {
    const { list } = this.stored;
    const kept = new Set(this.cleanConversations(list));
    const idle = list.filter((chat) => !kept.has(chat));
    if (!idle.length) return;

    await this.stored.remove(idle.map(({ conversationId }) => conversationId));
    const isKnown = firstValueFrom(this.account.currentUser.pipe(filter(({ address }) => !!address)));
    runInBackground(
      isKnown.then(() => this.addressBook.saveOptimiseChats()),
      'The chats',
    );
  }

  private async loadChangesSince(
    syncTimestamp: number,
    noDuplicates: boolean,
  ): Promise<Conversation[] | undefined> {
    const { start } = this.addressBook.addressBook;
    // Right after the start, other data is loaded first, unless the person is already waiting for the chats.
    if (syncTimestamp === -1 && Date.now() - start < STARTUP_MS) {
      await firstValueFrom(race(timer(5000), this.isViewingChats.pipe(filter(Boolean))));
    }
    const codes = this.clubCodes();
    const sent = Date.now();
    const { conversations } = await this.wss.request(
      'syncConversations',
      {
        syncTimestamp: this.limitForSupportStaff(syncTimestamp),
        timezoneOffset: 0,
        clubs: [...codes, SUPPORT_CLUB],
      },
      { noDuplicates },
    );
    const merged = await this.mergeConversations(conversations);
    for (const conversation of merged) {
      this.reportDelivered(conversation);
    }
    // The person has just chosen to remove idle chats.
    if (!this.lastCleared) {
      await this.removeIdleChats();
    }
    // The time of the request is stored, and not that of the answer. So the next sync includes changes from in between.
    await this.store.setGlobalSyncTime(SyncTimeKey.conversationsSyncTime, false, sent);
    this.doneSyncSinceResume = true;
    this.syncedClubs = codes;
    this.isListReady.next(true);
    return merged;
  }

  /** Support staff have chats with very many people, so they only load those of the last weeks. */
  private limitForSupportStaff(syncTimestamp: number): number {
    if (!this.account.isSupportUser()) return syncTimestamp;
    return Math.max(syncTimestamp, Date.now() - this.account.lastActive * DAY_MS);
  }

  /** The conversation as this person sees it. Returns the same object until something changes. */
  private withDisplayData(conversation: Conversation, around: DisplayContext): Conversation {
    const before = this.displayedChats.get(conversation);
    if (before?.around === around) return before.chat;

    const named = this.utils.updateConversationUserProfiles(conversation, around);
    const chat = this.updateRecentMessage(this.utils.injectLatestMessage(named));
    this.displayedChats.set(conversation, { around, chat });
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

export const conversationKey = ({ conversationId, conversationHash }: Conversation) => ({
  conversationId,
  conversationHash,
});

/**
 * Combines a conversation from the server with data that only the device has, and with changes that are still being
 * sent.
 */
function mergeServerVersion(sent: Conversation, held: Conversation | undefined): Conversation {
  const { latestMessage, userConversationData } = sent;
  const { latestMessage: known, userConversationData: own } = held ?? {};
  const isNew =
    latestMessage?.conversationMessageId !== known?.conversationMessageId ||
    latestMessage?.deleted !== known?.deleted ||
    (latestMessage && pollIdOf(latestMessage)) !== (known && pollIdOf(known));
  const messages = [...(sent.messages ?? []), ...(latestMessage && isNew ? [latestMessage] : [])];
  const countedId = sent.latestMessageId ?? 0;
  if (!held) return { ...sent, messages, countedId };

  const { pendingMessageText, pendingMarkup, pendingDocuments, pendingQuotedMessage, image, localImage } =
    held;
  const merged: Conversation = {
    ...sent,
    messages,
    countedId,
    pendingMessageText,
    pendingMarkup,
    pendingDocuments,
    pendingQuotedMessage,
    ...(image === sent.image && { localImage }),
  };
  if (!own || !userConversationData) return merged;

  const marks = latestReceipts(userConversationData, own);
  const isSeen = marks.viewedId > userConversationData.viewedId;
  const count = { newMessages: held.newMessages, countedId: held.countedId };
  return { ...merged, userConversationData: marks, ...(isSeen && count) };
}

function latestReceipts(sent: ConversationUser, held: ConversationUser): ConversationUser {
  const { viewedId, viewedDateTimestamp, deliveredId, deliveredDateTimestamp } = held;
  return {
    ...sent,
    ...(viewedId > sent.viewedId && { viewedId, viewedDateTimestamp }),
    ...(deliveredId > sent.deliveredId && { deliveredId, deliveredDateTimestamp }),
  };
}
