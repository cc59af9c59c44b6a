/*
 * Shows the chats of the current club as a virtual list that can be filtered by unread chats,
 * searched, or switched to the archive, and opens the chat that is picked. The services'
 * observables become signals. From these, `conversations` hides the list while it loads, and
 * `viewConversations` picks the rows to show. Effects set up in the constructor react to the same
 * signals: they reset the view for a new club and fetch events, polls and people that the rows
 * need. Pulling the list down starts a sync or a complete reload, whose result appears for a
 * moment through `updateMessage`. While that text is set, the page counts as loading.
 */
import {
  CdkFixedSizeVirtualScroll,
  CdkVirtualForOf,
  CdkVirtualScrollableElement,
  CdkVirtualScrollViewport,
} from '@angular/cdk/scrolling';
import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  resource,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactUtilsService } from '@app/contacts/data/contact-utils.service';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService, TimeOutError } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { MobileHeaderSearchComponent } from '@app/shared/components/mobile-header-search.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { rowHeight } from '@app/shared/data/row-height';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { renderedSignal } from '@app/shared/rendered-signal';
import { isArchivedConversation } from '@common/conversations';
import { wait, withTimeout } from '@common/wait';
import { ChatType, type Conversation } from '@common/wire/chats';
import type { RefresherCustomEvent, ViewDidEnter } from '@ionic/angular';
import { IonRefresher } from '@ionic/angular/ion-refresher';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { filter as filterIcon } from 'ionicons/icons';
import { filter, firstValueFrom } from 'rxjs';
import { ChatRowComponent } from '../components/chat-row.component';
import { SupportToolsComponent } from '../components/support-tools.component';
import {
  findActiveChats,
  findArchivedChats,
  hasOnlyOwnBroadcasts,
  isLatestPollMissing,
  searchConversations,
} from '../data/chat-list';
import { ChatTargetService } from '../data/chat-target.service';
import { ChatUtilsService } from '../data/chat-utils.service';
import { ChatService } from '../data/chat.service';
import { ConversationSyncService } from '../data/conversation-sync.service';
import { MessageSearchService } from '../data/message-search.service';
import { marksMessagesByHand } from '../data/message-view';
import { ReadReceiptsService } from '../data/read-receipts.service';
import { StoredConversationsService } from '../data/stored-conversations.service';

/** Pulling the list down this many times as far as for a normal refresh loads all chats again. */
const BIG_PULL_PROGRESS = 3;
/** After a refresh, the list can't be refreshed again for this time. */
const REFRESH_INTERVAL_MS = 15_000;
/** If loading all chats takes longer than this, the list is shown although some chats may be missing. */
const RELOAD_TIMEOUT_MS = 10_000;
/**
 * How long the result of a refresh stays readable. `reloadAllChats` waits this long too, so that
 * it doesn't clear the text that its callback has just set.
 */
const UPDATE_MESSAGE_MS = 2000;

/** The time until the page and its list are rendered, so that the list can be scrolled. */
const LIST_RENDERING_MS = 300;
/**
 * `scrollToOpenChat` waits this long before it measures, so that the positions are those of the
 * page at rest.
 */
const PAGE_ANIMATION_MS = 400;
/** With more chats than this, the list can be searched. Administrators can always search it. */
const MAX_CHATS_WITHOUT_SEARCH = 20;

/** The list of the person's chats. On a wide screen, the open chat is shown beside it. */
@Component({
  selector: 'app-chats',
  imports: [
    ionic,
    CdkFixedSizeVirtualScroll,
    CdkVirtualForOf,
    CdkVirtualScrollableElement,
    CdkVirtualScrollViewport,
    ChatRowComponent,
    MobileHeaderSearchComponent,
    NotLoadedComponent,
    SupportToolsComponent,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './chats-list.page.html',
  styleUrl: './chats-list.page.css',
})
export class ChatsListPage implements ViewDidEnter {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly stored = inject(StoredConversationsService);
  private readonly conversationSync = inject(ConversationSyncService);
  private readonly messageSearch = inject(MessageSearchService);
  private readonly readReceipts = inject(ReadReceiptsService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly targets = inject(ChatTargetService);
  private readonly utils = inject(ChatUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /**
   * `scrollToOpenChat` calculates row positions from this number, so every row of the list must
   * have exactly this height.
   */
  protected readonly rowHeightPx = rowHeight(28, 48);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /** True while an administrator views the app as another member. That member's chats stay private. */
  protected readonly showPrivacy = this.chats.adminLogin;
  protected readonly supportUser = this.utils.supportContact;
  protected readonly lastMessageUsersMap = this.chats.lastMessageUsersMap;

  /**
   * Undefined until the address book first emits. Until then `isSupportUser` is false,
   * `messageMode` is 'read' and `showsTools` is false.
   */
  private readonly user = toSignal(this.addressBook.getCurrentUserAddressLabels());
  protected readonly isSupportUser = computed(() => !!this.user()?.isSupportUser);
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  /**
   * A computed value notifies its readers only when the code itself changes. A new club object
   * with the same code therefore doesn't trigger `resetWhenClubChanges`.
   */
  private readonly clubCode = computed(() => this.club().club);
  protected readonly areChatsReady = toSignal(this.chats.chatsReady2022, { initialValue: false });
  private readonly hasSyncFailed = toSignal(this.conversationSync.hasSyncFailed, { initialValue: false });
  /** True if the list of chats couldn't be loaded. */
  protected readonly isListUnavailable = computed(
    () => this.hasSyncFailed() && !this.areChatsReady() && !this.conversations()?.length,
  );
  private readonly allConversations = toSignal(this.chats.getViewConversations());
  protected readonly openChatId = toSignal(this.chats.openChatIdSubject);
  /**
   * Searches `allConversations` instead of `conversations`, so the open chat stays available while
   * the list is hidden during a reload. Undefined if no chat is open or the open one isn't among
   * the person's chats.
   */
  protected readonly openChat = computed(() =>
    this.allConversations()?.find(({ conversationId }) => conversationId === this.openChatId()),
  );
  protected readonly chatProfileOpen = signal(true);

  /** True while all chats are loaded again. */
  private readonly isReloading = signal(false);
  protected readonly updateMessage = signal('');
  private readonly isPageRendered = renderedSignal();
  /**
   * Undefined means that the list can't be shown yet, and an empty array means that there are no
   * chats. Readers that treat both as empty use `?? []`, but `isLoading` and
   * `endFilterWithoutResults` depend on the difference.
   */
  protected readonly conversations = computed(() =>
    this.isReloading() || !this.isPageRendered() ? undefined : this.allConversations(),
  );
  protected readonly isLoading = computed(
    () => !this.conversations() || !this.areChatsReady() || !!this.updateMessage(),
  );

  private readonly archivedChats = computed(() =>
    (this.conversations() ?? []).filter(isArchivedConversation),
  );
  /**
   * Counts archived chats, not their messages. It drops to 0 during a reload, because
   * `conversations` is undefined then.
   */
  protected readonly archiveMessagesCount = computed(() => this.archivedChats().length);
  /**
   * Adds up the unread messages of the archived chats. Chats without a count add 0: counts of 2,
   * undefined and 3 give 5.
   */
  protected readonly archiveUnreadCount = computed(() =>
    this.archivedChats().reduce((sum, { newMessages = 0 }) => sum + newMessages, 0),
  );
  private readonly isArchiveRequested = signal(false);
  /**
   * The request alone isn't enough: when the last archived chat leaves the archive, the page falls
   * back to the active chats instead of showing an empty archive. The request stays set, so the
   * archive view returns as soon as there is an archived chat again.
   */
  protected readonly isArchiveView = computed(
    () => this.isArchiveRequested() && this.archiveMessagesCount() > 0,
  );

  protected readonly filterOn = signal(false);
  protected readonly searchText = signal('');
  /**
   * The chats with a message that contains the searched text. All messages are searched in the device's storage,
   * because only the latest message of each chat is in memory.
   */
  protected readonly chatsWithText = resource({
    // Blank text gives undefined, which keeps the resource idle, so the storage isn't searched.
    // The chats are read untracked, so that only a change of the text starts a new search, and not
    // each message that arrives. New text aborts the search that is still running through
    // `abortSignal`.
    params: () =>
      this.searchText().trim()
        ? { text: this.searchText(), chats: untracked(this.allConversations) ?? [] }
        : undefined,
    loader: ({ params, abortSignal }) =>
      this.messageSearch.findChatsWithText(params.chats, params.text, abortSignal),
  });
  protected readonly unreadCountPopover = signal<{ event: Event; count: number } | undefined>(undefined);
  /**
   * The first matching case wins: the unread filter, then the search, then the archive or active
   * chats. The methods that set one of these reset the others where needed, because a filter left
   * on would hide the search results. The search covers active and archived chats alike.
   */
  protected readonly viewConversations = computed(() => {
    const allChats = this.conversations() ?? [];
    // The open chat stays in the list of unread chats, although it counts as read once it is open.
    if (this.filterOn()) return allChats.filter((chat) => !!chat.newMessages || this.isOpenChat(chat));
    if (this.searchText().trim()) return this.findSearchedChats(allChats);

    const chats = this.isArchiveView() ? findArchivedChats(allChats) : findActiveChats(allChats);
    // Besides the broadcast itself, its sender has a separate chat with each recipient. These chats are hidden until
    // the recipient answers.
    return chats.filter((chat) => this.isOpenChat(chat) || !hasOnlyOwnBroadcasts(chat));
  });

  /**
   * Administrators get the tools from 3 chats on, other people from 21. On a mobile screen, there
   * must also be a choice between the message modes, because otherwise there would be no tool to
   * show.
   */
  protected readonly showsTools = computed(() => {
    if (!this.user() || this.isArchiveView()) return false;

    const chatCount = this.conversations()?.length ?? 0;
    const isAdministrator = this.rights().clubAdmin;
    const hasManyChats = chatCount > MAX_CHATS_WITHOUT_SEARCH || (isAdministrator && chatCount > 2);
    const hasAnyTool = !this.isMobile || this.showResolveMode();
    return hasManyChats && hasAnyTool;
  });
  /**
   * One of three things is enough: being a support user, the club's setting or the person's own
   * setting.
   */
  protected readonly showResolveMode = computed(
    () =>
      this.isSupportUser() ||
      !!this.club().clientSettings?.['resolveModeEnabled'] ||
      !!this.user()?.brivelSettings?.['resolveModeEnabled'],
  );
  protected readonly messageMode = computed(() => {
    const user = this.user();
    return user && marksMessagesByHand(user) ? 'resolve' : 'read';
  });
  protected readonly modePopoverEvent = signal<Event | undefined>(undefined);
  protected readonly messageModes = [
    ['read', 'checkmark-done-outline'],
    ['resolve', 'bookmark-outline'],
  ] as const;

  /**
   * Also true while the chats are still loading, because no support chat is found in an undefined
   * list.
   */
  protected readonly noSupportChat = computed(
    () =>
      !this.isSupportUser() && !this.conversations()?.some(({ chatType }) => chatType === ChatType.SUPPORT),
  );
  /**
   * Chats must have been removed at least once, and the setting mustn't be switched off. A setting
   * that was never made counts as switched on, because only an explicit false ends this.
   */
  protected readonly areIdleChatsRemoved = computed(() => {
    const { lastOptimisedChats = 0, optimiseChats } = this.user()?.brivelSettings ?? {};
    return lastOptimisedChats > 0 && optimiseChats !== false;
  });

  protected readonly doingBigPull = signal(false);
  /**
   * Blocks further refreshes. It is true from the start of a refresh until `REFRESH_INTERVAL_MS`
   * after it, or until the connection turns out to be missing.
   */
  private doRefreshOnce = false;
  /**
   * True once the archive button has been scrolled out of view. It keeps later checks from moving
   * the list under a person who has scrolled up to the button. A change of club resets it.
   */
  private scrollOnce = false;
  /**
   * The ids in these two sets are never removed while the page exists. The effects run again with
   * each change of the chats, and without the sets they would request the same people and polls
   * every time.
   */
  private readonly requestedMemberIds = new Set<number>();
  private readonly requestedPollMessageIds = new Set<number | null>();
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly archiveButton = viewChild('archive', { read: ElementRef<HTMLElement> });
  private readonly viewport = viewChild(CdkVirtualScrollViewport);
  private readonly refresher = viewChild(IonRefresher);

  constructor() {
    addIcons({ filter: filterIcon });
    // In this mode no effect is registered, so the page doesn't sync, reset the message count or
    // load anything extra on behalf of the other member.
    if (this.showPrivacy) return;

    this.resetWhenClubChanges();
    this.hideArchiveButtonAtFirst();
    this.endFilterWithoutResults();
    this.loadEventsOfMatchChats();
    this.loadMissingPolls();
    this.loadMembersForSupport();
  }

  private resetWhenClubChanges(): void {
    // Runs for the first club as well as for each later one, and skips an empty code. The reset is
    // untracked, so that signals read inside it don't become triggers and throw away the person's
    // search or filter.
    effect(() => {
      if (this.clubCode()) {
        untracked(() => void this.resetForCurrentClub());
      }
    });
  }

  private async resetForCurrentClub(): Promise<void> {
    // Lets the next scroll check hide the archive button again in the list of the new club.
    this.scrollOnce = false;
    this.isArchiveRequested.set(false);
    this.filterOn.set(false);
    this.searchText.set('');
    // The view is reset before this wait, so that the filter and search of the previous club don't
    // apply to the new chats. The message count is reset only after the sync has succeeded.
    await this.chats.wsSyncConversations();
    this.chats.redisNewMessagesCount(this.account.getCurrentUser().userAccountId, 'reset');
  }

  private hideArchiveButtonAtFirst(): void {
    // Runs when the list appears or the number of archived chats changes, since the button may be
    // rendered later than the page is entered. `scrollOnce` makes repeated runs harmless.
    effect(() => {
      const hasArchiveButton = this.archiveMessagesCount() > 0;
      if (this.viewport() && hasArchiveButton) {
        untracked(() => this.checkScrollPosition());
      }
    });
  }

  /** When all chats are read, the filter for unread chats is switched off, so that the list isn't empty. */
  private endFilterWithoutResults(): void {
    effect(() => {
      // `conversations` must be checked, because during a reload the view is empty too, and the
      // filter would be lost. An open chat remains in the filtered view even when it is read, so
      // the filter stays on as long as that chat is open.
      if (this.filterOn() && this.conversations() && !this.viewConversations().length) {
        this.filterOn.set(false);
      }
    });
  }

  private loadEventsOfMatchChats(): void {
    // `inject` works only in an injection context, which is there while the constructor runs but
    // not when the effect runs later. The injector is therefore kept for the effect.
    const injector = inject(Injector);
    effect(() => {
      // The titles of match chats come from the calendar. Creating its service loads the calendar, if no other page has
      // done this.
      const isMatchChat = ({ eventFixtureId = 0 }: Conversation) => eventFixtureId > 0;
      if (this.conversations()?.some(isMatchChat)) {
        untracked(() => injector.get(EventFixtureService));
      }
    });
  }

  private loadMissingPolls(): void {
    effect(() => {
      // Only the list of chats is tracked. The loading is untracked, so that signals read by the
      // chat service don't run this effect again.
      const chatsWithUnloadedPoll = (this.conversations() ?? []).filter(isLatestPollMissing);
      untracked(() => this.loadPolls(chatsWithUnloadedPoll));
    });
  }

  private loadPolls(conversations: readonly Conversation[]): void {
    for (const conversation of conversations) {
      const pollMessageId = conversation.latestMessageId;
      if (this.requestedPollMessageIds.has(pollMessageId)) continue;

      // Noted before the request is sent, so that a change of the chats in the meantime doesn't
      // send it a second time. A newer poll in the same chat has another message id and is loaded
      // as well.
      this.requestedPollMessageIds.add(pollMessageId);
      void this.chats.fetchPollsData(conversation);
    }
  }

  private loadMembersForSupport(): void {
    effect(() => {
      const conversations = this.conversations();
      if (this.isSupportUser() && conversations) {
        untracked(() => void this.runMissingUserCheck(conversations));
      }
    });
  }

  /**
   * For support staff: loads the names and photos of people from other clubs, because they aren't in the address book.
   */
  private async runMissingUserCheck(conversations: readonly Conversation[]): Promise<void> {
    // Before the address book is complete, people who are in it would look as if they were missing
    // and would be requested needlessly.
    await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    const ownId = this.account.getCurrentUser().userAccountId;
    for (const { conversationUsers } of conversations) {
      // Only the first other member of each chat is looked up, so a group doesn't load all its
      // members. A chat with nobody else in it is skipped.
      const otherMember = conversationUsers.find(({ userAccountId }) => userAccountId !== ownId);
      if (otherMember) {
        // Awaited, so that one run requests people one after another instead of all at once.
        await this.loadMemberIfMissing(otherMember.userAccountId);
      }
    }
  }

  private async loadMemberIfMissing(userAccountId: number): Promise<void> {
    const isAlreadyRequested = this.requestedMemberIds.has(userAccountId);
    if (isAlreadyRequested || this.addressBook.getContactSync(userAccountId)) return;

    // Noted before the wait, because the effect can start another run while this one is still
    // going through the chats.
    this.requestedMemberIds.add(userAccountId);
    await this.addressBook.loadSupportContactNow(userAccountId);
  }

  private isOpenChat({ conversationId }: Conversation): boolean {
    return conversationId === this.openChatId();
  }

  private findSearchedChats(chats: Conversation[]): Conversation[] {
    const activeChatsFirst = [...findActiveChats(chats), ...findArchivedChats(chats)];
    // `hasValue` is checked first, because reading the value of a failed resource can throw. While
    // the search runs or after it has failed, undefined is passed, and the result rests on the
    // chats in memory. Once the resource has a value, `viewConversations` is calculated again.
    const chatsWithText = this.chatsWithText.hasValue() ? this.chatsWithText.value() : undefined;
    return searchConversations(activeChatsFirst, this.searchText(), chatsWithText);
  }

  /**
   * Ionic calls this each time the page is entered, also when it returns from a chat. The scroll
   * check then has no effect if the button was already hidden, but the open chat is brought into
   * view each time.
   */
  ionViewDidEnter(): void {
    this.checkScrollPosition();
    void this.scrollToOpenChat();
  }

  private async scrollToOpenChat(): Promise<void> {
    const openChatId = this.openChatId();
    // On a mobile screen no chat is shown beside the list, so there is no row to keep in view.
    if (!openChatId || this.isMobile) return;

    await wait(PAGE_ANIMATION_MS);
    const scroller = this.scroller()?.nativeElement;
    const list = this.viewport()?.elementRef.nativeElement;
    // The index is looked up in the visible rows, after the wait, because a filter or search
    // changes the positions. If the open chat isn't among them, the index is -1 and the list stays
    // where it is.
    const rowIndex = this.viewConversations().findIndex((chat) => chat.conversationId === openChatId);
    if (!scroller || !list || rowIndex < 0) return;

    // The position is calculated, because a virtual list may not have rendered this row. For
    // example, with rows of 80 px and a list that starts at 50 px, the row with index 10 spans 850
    // to 930 px. If 0 to 600 px are visible, the list scrolls to 850. A row that is only partly
    // visible is scrolled to as well.
    const rowTop = list.offsetTop + rowIndex * this.rowHeightPx;
    const rowBottom = rowTop + this.rowHeightPx;
    const visibleBottom = scroller.scrollTop + scroller.clientHeight;
    const isVisible = rowTop >= scroller.scrollTop && rowBottom <= visibleBottom;
    if (!isVisible) {
      scroller.scrollTo({ top: rowTop, behavior: 'smooth' });
    }
  }

  /**
   * Identifies rows by chat, so that a row is kept when a sync replaces the conversation object.
   */
  protected readonly trackByConversationId = (_: number, { conversationId }: Conversation) => conversationId;

  protected async updateOpenChat(conversationId: number): Promise<void> {
    const isAlreadyOpen = conversationId === this.openChatId();
    if (isAlreadyOpen) {
      // Not awaited, so that the navigation doesn't have to wait for it.
      void this.readReceipts.markAsReadAgain(conversationId);
    }
    if (this.isMobile) {
      await this.navigation.navigateForward(`/app/chats/open/${conversationId}`);
    } else {
      // Beside the list, the chat becomes the new root, so that chats picked one after another
      // don't pile up as pages to go back through. On mobile, the chat goes on top of the list
      // instead.
      await this.navigation.navigateRoot(`/app/chats/open-md/${conversationId}`);
    }
  }

  protected toggleIsArchive(): void {
    // Inverts what is shown, not what was requested. If the request is still set but the archive
    // was empty, the request stays true instead of being switched off unnoticed.
    this.isArchiveRequested.set(!this.isArchiveView());
    this.filterOn.set(false);
    this.searchText.set('');
  }

  protected filterUnRead(event: Event): void {
    // Cleared in every case, even if there turns out to be nothing unread, so the full list is
    // shown again.
    this.searchText.set('');
    if (this.filterOn()) {
      this.filterOn.set(false);
      void this.toasts.presentToast('chatsPage.byLastMessage');
      return;
    }

    const unreadChats = (this.conversations() ?? []).filter(({ newMessages }) => newMessages);
    // Without this check, the filter would be switched on and `endFilterWithoutResults` would
    // switch it off again at once, without telling the person why.
    if (!unreadChats.length) {
      void this.toasts.presentToast('chatsPage.noUnread');
      return;
    }

    this.filterOn.set(true);
    // Browsers set `isTrusted` to false for events that a script dispatches. In that case, a
    // popover with the number of unread chats is shown instead of the short message.
    const isClickedByPerson = event.isTrusted;
    if (isClickedByPerson) {
      void this.toasts.presentToast('chatsPage.byUnread');
    } else {
      this.unreadCountPopover.set({ event, count: unreadChats.length });
    }
  }

  protected filterConversations(text: string): void {
    // The unread filter takes precedence in `viewConversations`, so the text would have no effect
    // while it is on.
    this.filterOn.set(false);
    this.searchText.set(text);
  }

  protected async updateMode(messageMode: 'read' | 'resolve'): Promise<void> {
    this.modePopoverEvent.set(undefined);
    const user = this.user();
    if (!user || messageMode === this.messageMode()) return;

    // The server stores this mode together with the person's filter for the list of members.
    const currentFilter = this.contactUtils.setFirstContactsFilter(user);
    // The rest of the filter is sent along unchanged, so that saving the mode doesn't lose it. The
    // mode isn't set here: `messageMode` follows the user that the address book provides.
    const filterWithMode = { ...currentFilter, messageMode };
    await this.addressBook.saveContactsFilter(filterWithMode);
  }

  protected async showNewChatOptions(): Promise<void> {
    const chatTarget = await this.utils.showNewChatOptions(this.account.getCurrentUser());
    await this.targets.openTarget(chatTarget);
  }

  protected startChatWithSupport(): Promise<void> {
    return this.chatOpener.openSupportChat(false);
  }

  protected async newSupportChat(): Promise<void> {
    // First suggests that the person asks the club's administrators, unless they are an administrator themselves.
    const supportUserId = await this.utils.startNew(ChatType.SUPPORT, this.account.getCurrentUser());
    // Compared with undefined, because only the answer matters here. The id itself isn't used.
    const isConfirmed = supportUserId !== undefined;
    if (isConfirmed) {
      await this.startChatWithSupport();
    }
  }

  protected async bigPull({ target }: Event): Promise<void> {
    const refresher = target as HTMLIonRefresherElement;
    const pullProgress = await refresher.getProgress();
    // Only tells the page which kind of refresh is coming while the person pulls. `doRefresh`
    // measures the pull itself when it decides.
    this.doingBigPull.set(pullProgress > BIG_PULL_PROGRESS);
  }

  protected async doRefresh({ target: refresher }: RefresherCustomEvent): Promise<void> {
    if (this.doRefreshOnce) {
      await refresher.complete();
      return;
    }

    this.doRefreshOnce = true;
    // Measured before the connection check, because the pull may have ended by the time the check
    // is done.
    const pullProgress = await refresher.getProgress();
    const connection = this.socket.superConnectCheck('socketErrors.unavailablePleaseReconnect');
    const isConnected = await firstValueFrom(connection);
    if (!isConnected) {
      void this.toasts.presentToast('chatsPage.noConnection');
      // Released at once instead of after the interval, so that the person can try again as soon
      // as the connection is back.
      this.doRefreshOnce = false;
      await refresher.complete();
      return;
    }

    // Must be created before the sync starts, because it remembers the latest messages as they are
    // now. Afterwards, nothing would look new.
    const showResult = this.createRefreshCallback();
    if (pullProgress > BIG_PULL_PROGRESS) {
      // Not awaited, so the interval starts right away. After a normal refresh, it starts when the
      // sync is done.
      void this.reloadAllChats(showResult);
    } else {
      await this.conversationSync.sync({ onResult: showResult, canReuseRequest: false });
    }
    // Ends the block on refreshing. `refresherCallback` normally closes the refresher earlier, and
    // this closes it if no result has arrived.
    setTimeout(() => {
      this.doRefreshOnce = false;
      void refresher.complete();
    }, REFRESH_INTERVAL_MS);
  }

  /** Returns a function that receives the loaded chats, and says how many of them have new messages. */
  private createRefreshCallback(): (conversations?: Conversation[]) => void {
    // For example, chats 7 and 8 have the latest messages 100 and 200. If the loaded chats are 7
    // with 101, 8 with 200 and 9 with 300, then 7 and 9 count as changed: 9 isn't in the map, and
    // undefined differs from 300.
    const previousMessageIds = new Map(
      this.stored.list.map((chat) => [chat.conversationId, chat.latestMessageId]),
    );
    return (conversations) => {
      // If all chats were loaded again, the list contains every chat. Only chats with a new latest message count as
      // news.
      const changedChats = conversations?.filter(
        (chat) => previousMessageIds.get(chat.conversationId) !== chat.latestMessageId,
      );
      void this.refresherCallback(changedChats);
    };
  }

  protected retryLoading(): void {
    void this.conversationSync.sync({ full: true });
  }

  protected async explainOptimised(): Promise<void> {
    const text = (key: string) => this.language.text(`chatsPage.optimised.${key}`);
    const boldText = (key: string) => markup`<strong>${text(key)}</strong>`;
    const explanation = markup`<p>${text('removed')}</p><p>${text('missing')}</p>
        <p>${text('goTo')} ${boldText('settings')} ${text('toChange')}</p>
        <p>${text('click')} ${boldText('restore')} ${text('toRestore')}</p>`;
    const buttons = {
      cancel: 'Ok',
      settings: 'chatsPage.optimised.settings',
      restore: 'chatsPage.optimised.restoreAll',
    };
    // Any answer other than the two below just closes the explanation.
    const pressedButton = await this.alerts.ask('chatsPage.optimised.title', explanation, buttons);
    if (pressedButton === 'settings') {
      await this.navigation.navigateForward('/app/settings');
    }
    if (pressedButton === 'restore') {
      await this.restoreAllChats();
    }
  }

  private async restoreAllChats(): Promise<void> {
    const restoreChats = async () => {
      const isSaved = await this.addressBook.saveOptimiseChats(false);
      // If the setting weren't saved, loading the chats again wouldn't be worthwhile, so the list
      // is left as it is.
      if (isSaved) {
        await this.reloadAllChats();
      }
    };
    const indicator = { message: 'chatsPage.optimised.restoring', backdropDismiss: true };
    try {
      await this.loader.withLoader(restoreChats, RELOAD_TIMEOUT_MS, indicator);
    } catch (error) {
      // Running out of time is expected with many chats and isn't treated as an error. Other
      // errors are passed on.
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  /** Loads all chats again. The list shows placeholders until this is done or takes too long. */
  private async reloadAllChats(onResult?: (conversations?: Conversation[]) => void): Promise<void> {
    // Makes `conversations` undefined, which also empties the archive and the counts derived from
    // it until the reload is over.
    this.isReloading.set(true);
    this.updateMessage.set(this.language.text('chatsPage.fullReloadTriggered'));
    // The time to read the result is part of the limit. If loading takes 3 seconds, the list
    // returns after 5. If it takes 9 seconds, the limit of 10 seconds ends the wait before the
    // message has had its full time.
    const resultWasShown = this.chats.reSyncAll(onResult).then(() => wait(UPDATE_MESSAGE_MS));
    await withTimeout(resultWasShown, RELOAD_TIMEOUT_MS);
    this.updateMessage.set('');
    this.isReloading.set(false);
  }

  /** Shows for a moment how many chats of this club have new messages. */
  private async refresherCallback(changedChats?: readonly Conversation[]): Promise<void> {
    const { addressBookId } = this.club();
    const count = changedChats?.filter((chat) => chat.addressBookId === addressBookId).length;
    // Without a list, the server hasn't answered. An empty list, or one with changes in other
    // clubs only, gives a count of 0 and thus the text for no news. Two changed chats of this club
    // give the text with the number 2.
    let messageKey = 'chatsPage.notAnswered';
    if (count) {
      messageKey = 'chatsPage.xNewMessages';
    } else if (changedChats) {
      messageKey = 'chatsPage.noNew';
    }
    this.updateMessage.set(this.language.text(messageKey, { count }));
    void this.refresher()?.complete();
    await wait(UPDATE_MESSAGE_MS);
    this.updateMessage.set('');
  }

  /**
   * Hides the button for archived chats, which is seldom needed, by scrolling past it. It appears when the person
   * scrolls up.
   */
  private checkScrollPosition(): void {
    // Several of these timers may be pending, for example from entering the page and from the
    // effect. The first that finds everything rendered does the scrolling, and the others do
    // nothing.
    setTimeout(() => this.scrollPastArchiveButton(), LIST_RENDERING_MS);
  }

  private scrollPastArchiveButton(): void {
    const scroller = this.scroller()?.nativeElement;
    const buttonHeight = this.measureArchiveButton();
    const isListRendered = !!this.viewport();
    const hasAlreadyScrolled = this.scrollOnce;
    if (!scroller || !buttonHeight || !isListRendered || hasAlreadyScrolled) return;

    // Set only after all parts were found, so that an attempt made too early doesn't use up the
    // single scroll.
    this.scrollOnce = true;
    // A list that is already further down isn't moved back. With a button of 56 px, a position of
    // 0 becomes 56, but 900 stays 900.
    if (scroller.scrollTop < buttonHeight) {
      scroller.scrollTop = buttonHeight;
    }
  }

  /** The distance between the top of the button for archived chats and the element below it, in pixels. */
  private measureArchiveButton(): number {
    const button: HTMLElement | undefined = this.archiveButton()?.nativeElement;
    // If the button is the last element in its container, the element after the container is used.
    // Measuring the distance instead of the button's own height includes the margins between them.
    const elementBelow = button?.nextElementSibling ?? button?.parentElement?.nextElementSibling;
    // 0 means that there is nothing to scroll past, and `scrollPastArchiveButton` then leaves
    // `scrollOnce` unset for a later attempt.
    if (!button || !elementBelow) return 0;
    return (elementBelow as HTMLElement).offsetTop - button.offsetTop;
  }
}
