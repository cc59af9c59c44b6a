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
import { quietly } from '@app/session/data/quietly';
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
  type Observable,
  of,
  pairwise,
  race,
  shareReplay,
  startWith,
  switchMap,
  timer,
} from 'rxjs';
import { ChatUtilsService } from './chat-utils.service';
import { partnerIn, type Surroundings } from './conversation-display';
import { isSent } from './message-merge';
import { pollIdOf } from './poll-view';
import { StoredConversationsService } from './stored-conversations.service';

/** A second sync of the same changes within this time would bring nothing. */
const SYNC_PAUSE = 2000;
/** So long after the start, the address book goes before all chats. */
const START_UP = MINUTE_MS;
/** Chats without a word for so long are idle; the server still has them. */
const IDLE = 365 * DAY_MS;

/** Nothing when they couldn't be had. */
type News = (conversations?: Conversation[]) => void;

/** The conversations of all clubs: on the device, in step with the server, and counted. */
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

  private readonly ready = new BehaviorSubject(false);
  private readonly ready2022 = new BehaviorSubject(false);

  /** True once the device's conversations are read. */
  readonly chatsReady: Observable<boolean> = this.ready.pipe(distinctUntilChanged());
  /** True once the list is worth being shown. */
  readonly chatsReady2022: Observable<boolean> = this.ready2022.pipe(distinctUntilChanged());
  /** The conversation on the screen. */
  readonly openChatIdSubject = new BehaviorSubject<number | undefined>(undefined);
  readonly viewConversation: Observable<{ chat: Conversation } | undefined> = this.openChatIdSubject.pipe(
    switchMap((id) => (id === undefined ? of(undefined) : this.watchConversation(id))),
    map((chat) => chat && { chat }),
  );
  /** How many messages of all clubs the person has not seen. */
  readonly unreadTotal = new BehaviorSubject(0);
  /** How many of their own have yet to reach the server. */
  readonly unsentTotal = this.stored.conversations.pipe(
    map((chats = []) => chats.flatMap(({ messages }) => messages.filter((one) => !isSent(one))).length),
    distinctUntilChanged(),
  );

  /** True while somebody looks at the chats. */
  private readonly awaited = new BehaviorSubject(false);

  /** When old and idle chats were last tidied up; 0 has it done again. */
  lastCleared = Date.now();

  /** Who and what the names of chats speak of, anew after every change. */
  private readonly around = combineLatest([
    this.account.currentUser,
    this.storedLabels.labels,
    this.addressBook.viewAddressBook,
    inject(StoredEventsService).events,
    toObservable(this.language.current).pipe(startWith(this.language.current()), distinctUntilChanged()),
  ]).pipe(
    map(([user, labels]) => this.utils.surroundings(user, labels ?? [])),
    shareReplay(1),
  );
  private readonly shownBefore = new WeakMap<Conversation, { around: Surroundings; chat: Conversation }>();
  private readonly view = combineLatest([
    this.stored.conversations,
    this.clubs.currentClub,
    this.around,
  ]).pipe(
    map(([chats, club, around]) => {
      const ofClub = chats && this.utils.conversationClubFilter(chats, club);
      return ofClub?.map((chat) => this.shown(chat, around));
    }),
    shareReplay(1),
  );
  private readonly failed = new BehaviorSubject(false);
  /** The last sync brought no answer. */
  readonly hasFailed = this.failed.asObservable();
  private loading?: Promise<void>;
  private lastSync?: { at: number; syncTimestamp: number; answer: Promise<Conversation[] | undefined> };
  /** Nothing was missed since the last sync: the connection has been there. */
  private doneSyncSinceResume = false;
  /** The clubs whose chats are here. */
  private syncedClubs?: string[];
  private blockedUserAccountIds?: number[];
  private readonly deliveredToday = new Set<number>();

  constructor() {
    this.store.isLoaded.pipe(filter((isLoaded) => !isLoaded)).subscribe(() => this.forget());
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

  /** An administrator looks at the app as a member does: the member's chats stay private. */
  get adminLogin(): boolean {
    return this.account.isAssumed;
  }

  /** All that the device knows now. */
  get known(): Conversation[] {
    return this.stored.list;
  }

  /** Those of the current club and with the support, the latest first; undefined until they are known. */
  getViewConversations(): Observable<Conversation[] | undefined> {
    return this.view;
  }

  /** Whether the device knows of all chats. A new one has to hear of them first. */
  async isComplete(): Promise<boolean> {
    if (this.ready2022.value) return true;
    this.awaited.next(true);
    return !!(await this.wsSyncConversations(true));
  }

  /** A conversation of any club, now and after every change; undefined while it isn't held. */
  watchConversation(conversationId: number): Observable<Conversation | undefined> {
    return combineLatest([this.stored.conversations, this.around]).pipe(
      map(([, around]) => {
        const chat = this.stored.get(conversationId);
        return chat && this.shown(chat, around);
      }),
      distinctUntilChanged(),
    );
  }

  getStoredConversation(conversationId: number): Promise<Conversation | undefined> {
    return this.stored.open(conversationId);
  }

  /** Puts a conversation into the place of the one with its number; the messages of both stay. */
  async upsertConversation(conversation: Conversation): Promise<Conversation> {
    return this.stored.replace(conversation.conversationId, () => conversation);
  }

  /** Tells from an address which chat it shows. */
  openChatChecker(address: string): void {
    this.awaited.next(address.startsWith('/app/chats'));
    const [, parameter, path] = /chatId=(.*)$|chats\/open(?:-md)?\/([^?]*)/.exec(address) ?? [];
    const [id] = (parameter ?? path ?? '').split('/');
    this.openChatIdSubject.next(Number(id) || undefined);
  }

  /**
   * Asks for the conversations that changed: since the last time, of the last day when that isn't known and `lastDay`
   * is set, or all. With both `full` and `lastDay`, of the last day at least. `news` gets those that came.
   */
  async wsSyncConversations(
    full = false,
    lastDay = false,
    news?: News,
    noDuplicates = true,
  ): Promise<Conversation[] | undefined> {
    try {
      await firstValueFrom(this.ready.pipe(filter(Boolean)));
      if (this.adminLogin || this.publishing.showPuppet()) return undefined;
      await this.store.whenReady(StoreCollection.CONTACTS);
      await firstValueFrom(this.clubs.clubsSubscriber.pipe(filter(({ length }) => length > 0)));

      const stored = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
      const base = this.doneSyncSinceResume ? stored : await this.calcResumeTime();
      const dayAgo = Date.now() - DAY_MS;
      const since = full && lastDay ? base && Math.min(base, dayAgo) : !full && (base || (lastDay && dayAgo));
      // The chats of a club that is new to the person may be older than the last sync.
      const { syncedClubs, lastSync } = this;
      const isJoining = !!syncedClubs && this.clubCodes().some((code) => !syncedClubs.includes(code));
      const syncTimestamp = (!isJoining && since) || -1;
      const isRepeated =
        !isJoining && lastSync?.syncTimestamp === syncTimestamp && Date.now() - lastSync.at < SYNC_PAUSE;
      const answer = isRepeated ? lastSync.answer : this.sync(syncTimestamp, noDuplicates && !isJoining);
      if (!isRepeated) {
        this.lastSync = { at: Date.now(), syncTimestamp, answer };
      }
      this.failed.next(false);
      const conversations = await answer;
      news?.(conversations ?? []);
      return conversations;
    } catch (error) {
      this.failed.next(true);
      // Who tries again gets another answer.
      this.lastSync = undefined;
      news?.();
      return this.giveUp(error);
    }
  }

  /** From when on something may have been missed: clocks differ, and a message may have come while others got lost. */
  async calcResumeTime(): Promise<number | undefined> {
    const stored = await this.store.getGlobalSyncTime(SyncTimeKey.conversationsSyncTime);
    const times = this.stored.list.map(({ latestMessage }) => latestMessage?.sentTimestamp ?? 1);
    if (!stored || !times.length) return stored;
    return Math.min(stored, Math.max(...times));
  }

  /** Fetches everything afresh. What the person has written and not sent stays. */
  async reSyncAll(news?: News): Promise<void> {
    try {
      await firstValueFrom(this.ready.pipe(filter(Boolean)));
      // One that begins meanwhile isn't gone.
      const before = new Set(this.stored.list.map(({ conversationId }) => conversationId));
      const conversations = await this.sync(-1, false);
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
      this.giveUp(error);
    }
  }

  /** Takes over conversations as the server has them. */
  async mergeConversations(conversations: readonly Conversation[]): Promise<Conversation[]> {
    return Promise.all(
      conversations.map((sent) => this.stored.replace(sent.conversationId, (held) => updated(sent, held))),
    );
  }

  /** Leaves out what nobody wrote in for a year, for who wants that. */
  cleanConversations(conversations: readonly Conversation[]): Conversation[] {
    if (!this.account.getCurrentUser().brivelSettings?.optimiseChats) return [...conversations];
    this.lastCleared = Date.now();
    const idleSince = Date.now() - IDLE;
    return conversations.filter(
      ({ conversationId, latestMessage, startDateTimestamp, newMessages, messages, ...draft }) =>
        !!newMessages ||
        // The server doesn't have what is being written.
        !!(draft.pendingMessageText || draft.pendingMarkup || draft.pendingDocuments?.length) ||
        conversationId === this.openChatIdSubject.value ||
        (latestMessage?.sentTimestamp ?? startDateTimestamp) > idleSince ||
        messages.some((message) => !message.conversationMessageId),
    );
  }

  /** Counts for each club what the person has not seen; the support's chat belongs to every club. */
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
    // The clubs may bring their counts along from before a restart, the total starts anew.
    const total = counted.reduce((sum, { unreadChatCount }) => sum + unreadChatCount, 0);
    if (total !== this.unreadTotal.value) {
      this.unreadTotal.next(total);
    }
  }

  /** Tells the sender that the latest message has arrived here. */
  protected reportDelivered(conversation: Conversation): void {
    const { latestMessage, userConversationData: own } = conversation;
    if (!latestMessage || latestMessage.conversationMessageId <= (own?.deliveredId ?? 0)) return;
    if (own && latestMessage.conversationUserId === own.conversationUserId) return;
    this.registeredDelivered(conversation, latestMessage.conversationMessageId);
  }

  registeredDelivered(conversation: Conversation, conversationMessageId: number): void {
    const isWatched =
      this.account.getCurrentUser().adminQr && this.clubs.getCurrentClub().club !== SUPPORT_CLUB;
    if (isWatched || this.deliveredToday.has(conversationMessageId)) return;
    this.deliveredToday.add(conversationMessageId);
    const key = keyOf(conversation);
    this.wss.push('deliveredMessage', { ...key, conversationMessageId }, this.clubOf(conversation));
  }

  /** A conversation belongs to its club, whichever the app shows: answers come even when that changes. */
  clubOf({ addressBookId }: Pick<Conversation, 'addressBookId'>): { club: string } {
    const club = this.clubs.getClubs().find((other) => other.addressBookId === addressBookId);
    return { club: club?.club ?? SUPPORT_CLUB };
  }

  /** A refusal, and what was asked for another session, only mean that there is nothing new. */
  protected giveUp(error: unknown): undefined {
    if (!(error instanceof RequestError)) {
      console.error('The chats failed', error);
    }
  }

  /** Brings an open chat up to date after the connection was lost. */
  protected abstract catchUp(conversationId: number): Promise<unknown>;

  /** Adds the last message in a line. */
  abstract updateRecentMessage(conversation: Conversation): Conversation;

  /** What was written before the app was closed, or another tab, goes out in its order. */
  protected abstract sendWaiting(messages: readonly ConversationMessage[]): void;

  private currentClubSubscribe(): void {
    this.clubs.currentClubChanges.subscribe(() => {
      if (this.adminLogin) {
        void this.toasts.presentToast('chat.disabledForPrivacy');
      } else {
        quietly(this.loadStoredChats(), 'The chats');
      }
    });
  }

  /** Whom a person blocks changes which chats the server shows them. */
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
          void this.leaveOut(blocked, !before);
        }
      });
  }

  /** At the start, who is blocked is mostly known. It may have been done on another device, or as this one was closed. */
  private async leaveOut(blocked: readonly number[], isStart: boolean): Promise<void> {
    await firstValueFrom(this.ready.pipe(filter(Boolean)));
    const isBlocked = (chat: Conversation) => this.isWith(blocked, chat);
    if (!isStart || this.stored.list.some(isBlocked)) {
      await this.reSyncAll();
    }
  }

  /** One to one with somebody whom the person has blocked. */
  protected isBlocked(conversation: Conversation): boolean {
    const { contactsFilter } = this.account.getCurrentUser().brivelSettings ?? {};
    return this.isWith(contactsFilter?.blockedUserAccountIds ?? [], conversation);
  }

  private isWith(userAccountIds: readonly number[], conversation: Conversation): boolean {
    const partner = partnerIn(conversation, this.account.getCurrentUser());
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
        quietly(this.resume(), 'The chats');
      }
    });
    inject(AppStateService)
      .paused.pipe(pairwise())
      .subscribe(([, isPaused]) => {
        if (!isPaused && this.stored.isLoaded) {
          quietly(this.resume(), 'The chats');
        }
      });
  }

  private async resume(): Promise<void> {
    await this.wsSyncConversations();
    this.sendWaiting(await this.stored.takeUnsent());
    const open = this.openChatIdSubject.value;
    if (open) {
      await this.catchUp(open);
    }
  }

  private async loadStoredChats(): Promise<void> {
    await this.store.whenReady(StoreCollection.CONVERSATIONS);
    this.loading ??= this.readStored();
    await this.loading;
    await this.wsSyncConversations();
  }

  private async readStored(): Promise<void> {
    await this.stored.load();
    // A chat that was started here and never got its number has nothing in it.
    if (this.stored.get(-1)) {
      await this.stored.remove([-1]);
    }
    if (this.stored.list.length > 5) {
      this.ready2022.next(true);
    }
    await this.tidyUp();
    this.ready.next(true);
    this.sendWaiting(this.stored.list.flatMap(({ messages }) => messages));
  }

  /** The list of chats says where they went, once it is remembered when that was. */
  private async tidyUp(): Promise<void> {
    const { list } = this.stored;
    const kept = new Set(this.cleanConversations(list));
    const idle = list.filter((chat) => !kept.has(chat));
    if (!idle.length) return;

    await this.stored.remove(idle.map(({ conversationId }) => conversationId));
    const isKnown = firstValueFrom(this.account.currentUser.pipe(filter(({ address }) => !!address)));
    quietly(
      isKnown.then(() => this.addressBook.saveOptimiseChats()),
      'The chats',
    );
  }

  private async sync(syncTimestamp: number, noDuplicates: boolean): Promise<Conversation[] | undefined> {
    const { start } = this.addressBook.addressBook;
    // Other start-up work goes first, unless somebody waits for the chats.
    if (syncTimestamp === -1 && Date.now() - start < START_UP) {
      await firstValueFrom(race(timer(5000), this.awaited.pipe(filter(Boolean))));
    }
    const codes = this.clubCodes();
    const sent = Date.now();
    const { conversations } = await this.wss.request(
      'syncConversations',
      { syncTimestamp: this.inReach(syncTimestamp), timezoneOffset: 0, clubs: [...codes, SUPPORT_CLUB] },
      { noDuplicates },
    );
    const merged = await this.mergeConversations(conversations);
    for (const conversation of merged) {
      this.reportDelivered(conversation);
    }
    // The person has just asked for it.
    if (!this.lastCleared) {
      await this.tidyUp();
    }
    // What changed while the server answered comes with the next sync.
    await this.store.setGlobalSyncTime(SyncTimeKey.conversationsSyncTime, false, sent);
    this.doneSyncSinceResume = true;
    this.syncedClubs = codes;
    this.ready2022.next(true);
    return merged;
  }

  /** Support staff talk to everybody: they look back some weeks at most. */
  private inReach(syncTimestamp: number): number {
    if (!this.account.isSupportUser()) return syncTimestamp;
    return Math.max(syncTimestamp, Date.now() - this.account.lastActive * DAY_MS);
  }

  /** As the person sees it; the same record as long as nothing about it changed. */
  private shown(conversation: Conversation, around: Surroundings): Conversation {
    const before = this.shownBefore.get(conversation);
    if (before?.around === around) return before.chat;

    const named = this.utils.updateConversationUserProfiles(conversation, around);
    const chat = this.updateRecentMessage(this.utils.injectLatestMessage(named));
    this.shownBefore.set(conversation, { around, chat });
    return chat;
  }

  private forget(): void {
    this.loading = undefined;
    this.lastSync = undefined;
    this.syncedClubs = undefined;
    this.doneSyncSinceResume = false;
    this.blockedUserAccountIds = undefined;
    this.ready.next(false);
    this.ready2022.next(false);
  }
}

export const keyOf = ({ conversationId, conversationHash }: Conversation) => ({
  conversationId,
  conversationHash,
});

/** What the server sent, with what only the device knows, and with marks that are on their way to the server. */
function updated(sent: Conversation, held: Conversation | undefined): Conversation {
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

  const marks = latestMarks(userConversationData, own);
  const isSeen = marks.viewedId > userConversationData.viewedId;
  const count = { newMessages: held.newMessages, countedId: held.countedId };
  return { ...merged, userConversationData: marks, ...(isSeen && count) };
}

function latestMarks(sent: ConversationUser, held: ConversationUser): ConversationUser {
  const { viewedId, viewedDateTimestamp, deliveredId, deliveredDateTimestamp } = held;
  return {
    ...sent,
    ...(viewedId > sent.viewedId && { viewedId, viewedDateTimestamp }),
    ...(deliveredId > sent.deliveredId && { deliveredId, deliveredDateTimestamp }),
  };
}
