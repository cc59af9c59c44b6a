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

/** If the list is pulled this much further than necessary, all data is loaded again. */
const BIG_PULL = 3;
/** The minimum time between two refreshes. The indicator also disappears after it. */
const PULL_PAUSE = 15_000;
/** After this time the list is shown again, even if it isn't completely loaded. */
const PATIENCE = 10_000;
const NEWS_TIME = 2000;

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

  protected readonly row = rowHeight(28, 48);
  protected readonly isMobile = inject(ResolutionService).isMobileResolution;
  /** True while an administrator views the app as another member. That member's chats stay private. */
  protected readonly showPrivacy = this.chats.adminLogin;
  protected readonly supportUser = this.utils.supportContact;
  protected readonly lastMessageUsersMap = this.chats.lastMessageUsersMap;

  private readonly user = toSignal(this.addressBook.getCurrentUserAddressLabels());
  protected readonly isSupportUser = computed(() => !!this.user()?.isSupportUser);
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  private readonly clubCode = computed(() => this.club().club);
  protected readonly ready = toSignal(this.chats.chatsReady2022, { initialValue: false });
  private readonly failed = toSignal(this.chats.hasSyncFailed, { initialValue: false });
  /** True if the list of chats couldn't be loaded. */
  protected readonly isUnknown = computed(
    () => this.failed() && !this.ready() && !this.conversations()?.length,
  );
  private readonly known = toSignal(this.chats.getViewConversations());
  protected readonly openChatId = toSignal(this.chats.openChatIdSubject);
  protected readonly openChat = computed(() =>
    this.known()?.find(({ conversationId }) => conversationId === this.openChatId()),
  );
  protected readonly chatProfileOpen = signal(true);

  /** True while all chats are loaded again. */
  private readonly reloading = signal(false);
  protected readonly updateMessage = signal('');
  private readonly isDrawn = renderedSignal();
  protected readonly conversations = computed(() =>
    this.reloading() || !this.isDrawn() ? undefined : this.known(),
  );
  protected readonly loading = computed(
    () => !this.conversations() || !this.ready() || !!this.updateMessage(),
  );

  private readonly archived = computed(() => (this.conversations() ?? []).filter(isArchivedConversation));
  protected readonly archiveMessagesCount = computed(() => this.archived().length);
  protected readonly archiveUnreadCount = computed(() =>
    this.archived().reduce((sum, { newMessages = 0 }) => sum + newMessages, 0),
  );
  private readonly wantsArchive = signal(false);
  protected readonly isArchiveView = computed(() => this.wantsArchive() && this.archiveMessagesCount() > 0);

  protected readonly filterOn = signal(false);
  protected readonly searched = signal('');
  /**
   * The chats in which the searched text was found. This searches the device's storage, because only the latest message
   * of each chat is in memory.
   */
  protected readonly said = resource({
    params: () =>
      this.searched().trim() ? { text: this.searched(), chats: untracked(this.known) ?? [] } : undefined,
    loader: ({ params, abortSignal }) => this.chats.findChatsWithText(params.chats, params.text, abortSignal),
  });
  protected readonly unreadBubble = signal<{ event: Event; count: number } | undefined>(undefined);
  protected readonly viewConversations = computed(() => {
    const all = this.conversations() ?? [];
    // The open chat stays in the list, even once it is read.
    const isNew = ({ newMessages, conversationId }: Conversation) =>
      !!newMessages || conversationId === this.openChatId();
    if (this.filterOn()) return all.filter(isNew);
    // The search also finds archived chats.
    if (this.searched().trim()) {
      const said = this.said.hasValue() ? this.said.value() : undefined;
      return searchConversations(
        [...archivedOrActiveChats(all), ...archivedOrActiveChats(all, true)],
        this.searched(),
        said,
      );
    }

    const chats = archivedOrActiveChats(all, this.isArchiveView());
    // A broadcast is listed only once. The separate chats with its recipients appear when they answer.
    return chats.filter((chat) => chat.conversationId === this.openChatId() || !hasOnlyOwnBroadcasts(chat));
  });

  protected readonly hasTools = computed(() => {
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
  protected readonly modeFrom = signal<Event | undefined>(undefined);
  protected readonly modes = [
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
  private readonly askedMembers = new Set<number>();
  private readonly askedPolls = new Set<number | null>();
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly archive = viewChild('archive', { read: ElementRef<HTMLElement> });
  private readonly viewport = viewChild(CdkVirtualScrollViewport);
  private readonly refresher = viewChild(IonRefresher);

  constructor() {
    addIcons({ filter: filterIcon });
    if (this.showPrivacy) return;

    effect(() => {
      if (this.clubCode()) {
        untracked(() => void this.enterClub());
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
      untracked(() => this.fetchQuestions(polls));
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

  protected readonly byId = (_: number, { conversationId }: Conversation) => conversationId;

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
    this.wantsArchive.set(!this.isArchiveView());
    this.filterOn.set(false);
    this.searched.set('');
  }

  protected filterUnRead(event: Event): void {
    this.searched.set('');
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
      this.unreadBubble.set({ event, count });
    }
  }

  protected filterConversations(text: string): void {
    this.filterOn.set(false);
    this.searched.set(text);
  }

  protected async updateMode(messageMode: 'read' | 'resolve'): Promise<void> {
    this.modeFrom.set(undefined);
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
    // This suggests to ask the club's administrators first, unless the person is one of them.
    const target = await this.utils.startNew(ChatType.SUPPORT, this.account.getCurrentUser());
    if (target) {
      await this.startChatWithSupport();
    }
  }

  protected async bigPull({ target }: Event): Promise<void> {
    const progress = await (target as HTMLIonRefresherElement).getProgress();
    this.doingBigPull.set(progress > BIG_PULL);
  }

  protected async doRefresh({ target }: RefresherCustomEvent): Promise<void> {
    if (this.doRefreshOnce) return target.complete();

    this.doRefreshOnce = true;
    const isBig = (await target.getProgress()) > BIG_PULL;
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
        // A big pull loads all chats, so those that haven't changed don't count as news.
        conversations?.filter((chat) => before.get(chat.conversationId) !== chat.latestMessageId),
      );
    if (isBig) {
      void this.reload(news);
    } else {
      await this.chats.wsSyncConversations(false, false, news, false);
    }
    setTimeout(() => {
      this.doRefreshOnce = false;
      void target.complete();
    }, PULL_PAUSE);
  }

  protected lookAgain(): void {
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
      await this.restoreAll();
    }
  }

  private async restoreAll(): Promise<void> {
    const restore = async () => {
      if (await this.addressBook.saveOptimiseChats(false)) {
        await this.reload();
      }
    };
    try {
      const message = 'chatsPage.optimised.restoring';
      await this.loader.withLoader(restore, PATIENCE, { message, backdropDismiss: true });
    } catch (error) {
      if (!(error instanceof TimeOutError)) throw error;
    }
  }

  /** Loads all chats again. The list shows placeholders until this is done or takes too long. */
  private async reload(news?: (conversations?: Conversation[]) => void): Promise<void> {
    this.reloading.set(true);
    this.updateMessage.set(this.language.text('chatsPage.fullReloadTriggered'));
    const done = this.chats.reSyncAll(news).then(() => wait(NEWS_TIME));
    await withTimeout(done, PATIENCE);
    this.updateMessage.set('');
    this.reloading.set(false);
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
    await wait(NEWS_TIME);
    this.updateMessage.set('');
  }

  private async enterClub(): Promise<void> {
    this.scrollOnce = false;
    this.wantsArchive.set(false);
    this.filterOn.set(false);
    this.searched.set('');
    await this.chats.wsSyncConversations();
    this.chats.redisNewMessagesCount(this.account.getCurrentUser().userAccountId, 'reset');
  }

  /** Scrolls past the link to the archive, because it is seldom needed. It appears when the person scrolls up. */
  private checkScrollPosition(): void {
    setTimeout(() => {
      const element = this.scroller()?.nativeElement;
      const archive: HTMLElement | undefined = this.archive()?.nativeElement;
      const next = archive?.nextElementSibling ?? archive?.parentElement?.nextElementSibling;
      const height = archive && next ? (next as HTMLElement).offsetTop - archive.offsetTop : 0;
      if (!element || !height || !this.viewport() || this.scrollOnce) return;

      this.scrollOnce = true;
      if (element.scrollTop < height) {
        element.scrollTop = height;
      }
    }, 300);
  }

  /** For support staff: loads the names and pictures of people from other clubs, who aren't in the address book. */
  private async runMissingUserCheck(conversations: readonly Conversation[]): Promise<void> {
    await firstValueFrom(this.addressBook.full2022AddressBookReady.pipe(filter(Boolean)));
    const { userAccountId: own } = this.account.getCurrentUser();
    for (const { conversationUsers } of conversations) {
      const id = conversationUsers.find(({ userAccountId }) => userAccountId !== own)?.userAccountId;
      if (!id || this.askedMembers.has(id) || this.addressBook.getContactSync(id)) continue;
      this.askedMembers.add(id);
      await this.addressBook.getMissingSupportContact(id, true);
    }
  }

  private fetchQuestions(conversations: readonly Conversation[]): void {
    for (const conversation of conversations) {
      if (this.askedPolls.has(conversation.latestMessageId)) continue;
      this.askedPolls.add(conversation.latestMessageId);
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

    const top = list.offsetTop + at * this.row;
    const isInSight = top >= element.scrollTop && top + this.row <= element.scrollTop + element.clientHeight;
    if (!isInSight) {
      element.scrollTo({ top, behavior: 'smooth' });
    }
  }
}
