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
  archivedOrActiveChats,
  hasOnlyOwnBroadcasts,
  isLatestPollMissing,
  searchConversations,
} from '../data/chat-list';
import { ChatTargetService } from '../data/chat-target.service';
import { ChatUtilsService } from '../data/chat-utils.service';
import { ChatService } from '../data/chat.service';
import { OpenChatService } from '../data/open-chat.service';

/** All chats are loaded again if somebody pulls the list down this many times as far as necessary for a refresh. */
const BIG_PULL_PROGRESS = 3;
/** After a refresh, the list can't be refreshed again for this time. */
const REFRESH_INTERVAL_MS = 15_000;
/** If loading all chats takes longer than this, the list is shown although some chats may be missing. */
const RELOAD_TIMEOUT_MS = 10_000;
const UPDATE_MESSAGE_MS = 2000;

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
  private readonly chatOpener = inject(OpenChatService);
  private readonly contactUtils = inject(ContactUtilsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly targets = inject(ChatTargetService);
  private readonly utils = inject(ChatUtilsService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  protected readonly rowHeightPx = rowHeight(28, 48);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /** True while an administrator views the app as another member. That member's chats stay private. */
  protected readonly showPrivacy = this.chats.adminLogin;
  protected readonly supportUser = this.utils.supportContact;
  protected readonly lastMessageUsersMap = this.chats.lastMessageUsersMap;

  private readonly user = toSignal(this.addressBook.getCurrentUserAddressLabels());
  protected readonly isSupportUser = computed(() => !!this.user()?.isSupportUser);
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly clubCode = computed(() => this.club().club);
  protected readonly areChatsReady = toSignal(this.chats.chatsReady2022, { initialValue: false });
  private readonly hasSyncFailed = toSignal(this.chats.hasSyncFailed, { initialValue: false });
  /** True if the list of chats couldn't be loaded. */
  protected readonly isListUnavailable = computed(
    () => this.hasSyncFailed() && !this.areChatsReady() && !this.conversations()?.length,
  );
  private readonly allConversations = toSignal(this.chats.getViewConversations());
  protected readonly openChatId = toSignal(this.chats.openChatIdSubject);
  protected readonly openChat = computed(() =>
    this.allConversations()?.find(({ conversationId }) => conversationId === this.openChatId()),
  );
  protected readonly chatProfileOpen = signal(true);

  /** True while all chats are loaded again. */
  private readonly isReloading = signal(false);
  protected readonly updateMessage = signal('');
  private readonly isPageRendered = renderedSignal();
  protected readonly conversations = computed(() =>
    this.isReloading() || !this.isPageRendered() ? undefined : this.allConversations(),
  );
  protected readonly isLoading = computed(
    () => !this.conversations() || !this.areChatsReady() || !!this.updateMessage(),
  );

  private readonly archivedChats = computed(() =>
    (this.conversations() ?? []).filter(isArchivedConversation),
  );
  protected readonly archiveMessagesCount = computed(() => this.archivedChats().length);
  protected readonly archiveUnreadCount = computed(() =>
    this.archivedChats().reduce((sum, { newMessages = 0 }) => sum + newMessages, 0),
  );
  private readonly isArchiveRequested = signal(false);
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
    params: () =>
      this.searchText().trim()
        ? { text: this.searchText(), chats: untracked(this.allConversations) ?? [] }
        : undefined,
    loader: ({ params, abortSignal }) => this.chats.findChatsWithText(params.chats, params.text, abortSignal),
  });
  protected readonly unreadCountPopover = signal<{ event: Event; count: number } | undefined>(undefined);
  protected readonly viewConversations = computed(() => {
    const all = this.conversations() ?? [];
    // The open chat stays in the list of unread chats, although it counts as read once it is open.
    const isNew = ({ newMessages, conversationId }: Conversation) =>
      !!newMessages || conversationId === this.openChatId();
    if (this.filterOn()) return all.filter(isNew);
    // The search also finds archived chats.
    if (this.searchText().trim()) {
      const said = this.chatsWithText.hasValue() ? this.chatsWithText.value() : undefined;
      return searchConversations(
        [...archivedOrActiveChats(all), ...archivedOrActiveChats(all, true)],
        this.searchText(),
        said,
      );
    }

    const chats = archivedOrActiveChats(all, this.isArchiveView());
    // Besides the broadcast itself, its sender has a separate chat with each recipient. These chats are hidden until
    // the recipient answers.
    return chats.filter((chat) => chat.conversationId === this.openChatId() || !hasOnlyOwnBroadcasts(chat));
  });

  protected readonly showsTools = computed(() => {
    const user = this.user();
    const count = this.conversations()?.length ?? 0;
    const isMany = count > 20 || (!!user && this.rights().clubAdmin);
    const hasOne = !this.isMobile || this.showResolveMode();
    return !!user && count > 2 && isMany && hasOne && !this.isArchiveView();
  });
  protected readonly showResolveMode = computed(
    () =>
      this.isSupportUser() ||
      !!this.club().clientSettings?.['resolveModeEnabled'] ||
      !!this.user()?.brivelSettings?.['resolveModeEnabled'],
  );
  protected readonly messageMode = computed(() =>
    this.user()?.brivelSettings?.contactsFilter?.['messageMode'] === 'resolve' ? 'resolve' : 'read',
  );
  protected readonly modePopoverEvent = signal<Event | undefined>(undefined);
  protected readonly messageModes = [
    ['read', 'checkmark-done-outline'],
    ['resolve', 'bookmark-outline'],
  ] as const;

  protected readonly noSupportChat = computed(
    () =>
      !this.isSupportUser() && !this.conversations()?.some(({ chatType }) => chatType === ChatType.SUPPORT),
  );
  protected readonly isOptimised = computed(() => {
    const { lastOptimisedChats = 0, optimiseChats } = this.user()?.brivelSettings ?? {};
    return lastOptimisedChats > 0 && optimiseChats !== false;
  });

  protected readonly doingBigPull = signal(false);
  private doRefreshOnce = false;
  private scrollOnce = false;
  private readonly requestedMemberIds = new Set<number>();
  private readonly requestedPollMessageIds = new Set<number | null>();
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly archiveButton = viewChild('archive', { read: ElementRef<HTMLElement> });
  private readonly viewport = viewChild(CdkVirtualScrollViewport);
  private readonly refresher = viewChild(IonRefresher);

  constructor() {
    addIcons({ filter: filterIcon });
    if (this.showPrivacy) return;

    effect(() => {
      if (this.clubCode()) {
        untracked(() => void this.resetForCurrentClub());
      }
    });
    effect(() => {
      if (this.viewport() && this.archiveMessagesCount() > 0) {
        untracked(() => this.checkScrollPosition());
      }
    });
    effect(() => {
      // When all chats are read, the filter is switched off, so that the list isn't empty.
      if (this.filterOn() && this.conversations() && !this.viewConversations().length) {
        this.filterOn.set(false);
      }
    });
    const injector = inject(Injector);
    effect(() => {
      // The titles of match chats come from the calendar. Creating this service loads it, if no other page has done so.
      const isOfMatch = ({ eventFixtureId = 0 }: Conversation) => eventFixtureId > 0;
      if (this.conversations()?.some(isOfMatch)) {
        untracked(() => injector.get(EventFixtureService));
      }
    });
    effect(() => {
      const polls = (this.conversations() ?? []).filter(isLatestPollMissing);
      untracked(() => this.loadPolls(polls));
    });
    effect(() => {
      const conversations = this.conversations();
      if (this.isSupportUser() && conversations) {
        untracked(() => void this.runMissingUserCheck(conversations));
      }
    });
  }

  ionViewDidEnter(): void {
    this.checkScrollPosition();
    void this.scrollToOpenChat();
  }

  protected readonly trackByConversationId = (_: number, { conversationId }: Conversation) => conversationId;

  protected async updateOpenChat(conversationId: number): Promise<void> {
    if (conversationId === this.openChatId()) {
      void this.chats.markAsReadAgain(conversationId);
    }
    if (this.isMobile) {
      await this.navigation.navigateForward(`/app/chats/open/${conversationId}`);
    } else {
      await this.navigation.navigateRoot(`/app/chats/open-md/${conversationId}`);
    }
  }

  protected toggleIsArchive(): void {
    this.isArchiveRequested.set(!this.isArchiveView());
    this.filterOn.set(false);
    this.searchText.set('');
  }

  protected filterUnRead(event: Event): void {
    this.searchText.set('');
    if (this.filterOn()) {
      this.filterOn.set(false);
      return void this.toasts.presentToast('chatsPage.byLastMessage');
    }

    const count = (this.conversations() ?? []).filter(({ newMessages }) => newMessages).length;
    if (!count) return void this.toasts.presentToast('chatsPage.noUnread');

    this.filterOn.set(true);
    if (event.isTrusted) {
      void this.toasts.presentToast('chatsPage.byUnread');
    } else {
      this.unreadCountPopover.set({ event, count });
    }
  }

  protected filterConversations(text: string): void {
    this.filterOn.set(false);
    this.searchText.set(text);
  }

  protected async updateMode(messageMode: 'read' | 'resolve'): Promise<void> {
    this.modePopoverEvent.set(undefined);
    const user = this.user();
    if (!user || messageMode === this.messageMode()) return;
    await this.addressBook.saveContactsFilter({
      ...this.contactUtils.setFirstContactsFilter(user),
      messageMode,
    });
  }

  protected async showNewChatOptions(): Promise<void> {
    await this.targets.openTarget(await this.utils.showNewChatOptions(this.account.getCurrentUser()));
  }

  protected startChatWithSupport(): Promise<void> {
    return this.chatOpener.openSupportChat(false);
  }

  protected async newSupportChat(): Promise<void> {
    // First suggests that the person asks the club's administrators, unless they are an administrator themselves.
    const target = await this.utils.startNew(ChatType.SUPPORT, this.account.getCurrentUser());
    if (target) {
      await this.startChatWithSupport();
    }
  }

  protected async bigPull({ target }: Event): Promise<void> {
    const progress = await (target as HTMLIonRefresherElement).getProgress();
    this.doingBigPull.set(progress > BIG_PULL_PROGRESS);
  }

  protected async doRefresh({ target }: RefresherCustomEvent): Promise<void> {
    if (this.doRefreshOnce) return target.complete();

    this.doRefreshOnce = true;
    const isBig = (await target.getProgress()) > BIG_PULL_PROGRESS;
    const check = this.wss.superConnectCheck('socketErrors.unavailablePleaseReconnect');
    if (!(await firstValueFrom(check))) {
      void this.toasts.presentToast('chatsPage.noConnection');
      this.doRefreshOnce = false;
      return target.complete();
    }

    const before = new Map(
      this.chats.storedConversations.map((chat) => [chat.conversationId, chat.latestMessageId]),
    );
    const news = (conversations?: Conversation[]) =>
      void this.refresherCallback(
        // After a big pull, the list contains all chats. Only those with a new latest message count as news.
        conversations?.filter((chat) => before.get(chat.conversationId) !== chat.latestMessageId),
      );
    if (isBig) {
      void this.reloadAllChats(news);
    } else {
      await this.chats.wsSyncConversations(false, false, news, false);
    }
    setTimeout(() => {
      this.doRefreshOnce = false;
      void target.complete();
    }, REFRESH_INTERVAL_MS);
  }

  protected retryLoading(): void {
    void this.chats.wsSyncConversations(true);
  }

  protected async explainOptimised(): Promise<void> {
    const text = (key: string) => this.language.text(`chatsPage.optimised.${key}`);
    const name = (key: string) => markup`<strong>${text(key)}</strong>`;
    const way = await this.alerts.ask(
      'chatsPage.optimised.title',
      markup`<p>${text('removed')}</p><p>${text('missing')}</p>
        <p>${text('goTo')} ${name('settings')} ${text('toChange')}</p>
        <p>${text('click')} ${name('restore')} ${text('toRestore')}</p>`,
      {
        cancel: 'Ok',
        settings: 'chatsPage.optimised.settings',
        restore: 'chatsPage.optimised.restoreAll',
      },
    );
    if (way === 'settings') {
      await this.navigation.navigateForward('/app/settings');
    }
    if (way === 'restore') {
      await this.restoreAllChats();
    }
  }

  private async restoreAllChats(): Promise<void> {
    const restore = async () => {
      if (await this.addressBook.saveOptimiseChats(false)) {
        await this.reloadAllChats();
      }
    };
    try {
      const message = 'chatsPage.optimised.restoring';
      await this.loader.withLoader(restore, RELOAD_TIMEOUT_MS, { message, backdropDismiss: true });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  /** Loads all chats again. The list shows placeholders until this is done or takes too long. */
  private async reloadAllChats(news?: (conversations?: Conversation[]) => void): Promise<void> {
    this.isReloading.set(true);
    this.updateMessage.set(this.language.text('chatsPage.fullReloadTriggered'));
    const done = this.chats.reSyncAll(news).then(() => wait(UPDATE_MESSAGE_MS));
    await withTimeout(done, RELOAD_TIMEOUT_MS);
    this.updateMessage.set('');
    this.isReloading.set(false);
  }

  private async refresherCallback(conversations?: readonly Conversation[]): Promise<void> {
    const { addressBookId } = this.club();
    const count = conversations?.filter((chat) => chat.addressBookId === addressBookId).length;
    const text = count
      ? 'chatsPage.xNewMessages'
      : conversations
        ? 'chatsPage.noNew'
        : 'chatsPage.notAnswered';
    this.updateMessage.set(this.language.text(text, { count }));
    void this.refresher()?.complete();
    await wait(UPDATE_MESSAGE_MS);
    this.updateMessage.set('');
  }

  private async resetForCurrentClub(): Promise<void> {
    this.scrollOnce = false;
    this.isArchiveRequested.set(false);
    this.filterOn.set(false);
    this.searchText.set('');
    await this.chats.wsSyncConversations();
    this.chats.redisNewMessagesCount(this.account.getCurrentUser().userAccountId, 'reset');
  }

  /**
   * Hides the button for archived chats, which is seldom needed, by scrolling past it. It appears when the person
   * scrolls up.
   */
  private checkScrollPosition(): void {
    setTimeout(() => {
      const element = this.scroller()?.nativeElement;
      const archive: HTMLElement | undefined = this.archiveButton()?.nativeElement;
      const next = archive?.nextElementSibling ?? archive?.parentElement?.nextElementSibling;
      const height = archive && next ? (next as HTMLElement).offsetTop - archive.offsetTop : 0;
      if (!element || !height || !this.viewport() || this.scrollOnce) return;

      this.scrollOnce = true;
      if (element.scrollTop < height) {
        element.scrollTop = height;
      }
    }, 300);
  }

  /**
   * For support staff: loads the names and photos of people from other clubs, because they aren't in the address book.
   */
  private async runMissingUserCheck(conversations: readonly Conversation[]): Promise<void> {
    await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    const { userAccountId: own } = this.account.getCurrentUser();
    for (const { conversationUsers } of conversations) {
      const id = conversationUsers.find(({ userAccountId }) => userAccountId !== own)?.userAccountId;
      if (!id || this.requestedMemberIds.has(id) || this.addressBook.getContactSync(id)) continue;
      this.requestedMemberIds.add(id);
      await this.addressBook.getMissingSupportContact(id, true);
    }
  }

  private loadPolls(conversations: readonly Conversation[]): void {
    for (const conversation of conversations) {
      if (this.requestedPollMessageIds.has(conversation.latestMessageId)) continue;
      this.requestedPollMessageIds.add(conversation.latestMessageId);
      void this.chats.fetchPollsData(conversation);
    }
  }

  private async scrollToOpenChat(): Promise<void> {
    const id = this.openChatId();
    if (!id || this.isMobile) return;

    await wait(400);
    const element = this.scroller()?.nativeElement;
    const list = this.viewport()?.elementRef.nativeElement;
    const at = this.viewConversations().findIndex(({ conversationId }) => conversationId === id);
    if (!element || !list || at < 0) return;

    const top = list.offsetTop + at * this.rowHeightPx;
    const isInSight =
      top >= element.scrollTop && top + this.rowHeightPx <= element.scrollTop + element.clientHeight;
    if (!isInSight) {
      element.scrollTo({ top, behavior: 'smooth' });
    }
  }
}
