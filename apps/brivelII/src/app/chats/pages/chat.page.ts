import {
  afterNextRender,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute } from '@angular/router';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import type { EventFixtureService } from '@app/events/data/event-fixture.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RequestError } from '@app/session/data/request-error';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { NoAlertBannerPage } from '@app/shared/no-alert-banner-page';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { canWriteIn, isInConversation } from '@common/conversations';
import { Environment } from '@common/environment';
import { isDeletedMember } from '@common/members';
import { wait } from '@common/wait';
import {
  ChatType,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
} from '@common/wire/chats';
import { IonModalToken } from '@ionic/angular/ion-modal-token';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import {
  distinctUntilChanged,
  filter,
  firstValueFrom,
  fromEvent,
  map,
  of,
  race,
  startWith,
  switchMap,
  timer,
} from 'rxjs';
import { conversationDetails } from '../chats.screens';
import { ChatFooterComponent } from '../components/chat-footer.component';
import { ChatIconComponent } from '../components/chat-icon.component';
import { ChatMessageComponent } from '../components/chat-message.component';
import { ChatProfileComponent } from '../components/chat-profile.component';
import { MessageBlockComponent } from '../components/message-block.component';
import { SupportMessageComponent } from '../components/support-message.component';
import { lateJoinTimestamp } from '../data/chat-list';
import { ChatUtilsService } from '../data/chat-utils.service';
import { ChatService } from '../data/chat.service';
import { findOwnChatPartner, guardiansReadingAlong, isBroadcastOutbox } from '../data/conversation-display';
import { JoinTeamService } from '../data/join-team.service';
import { MessageBlocks, messageKey, type MessageBlock } from '../data/message-blocks';
import { isSent } from '../data/message-merge';
import { firstUnreadMessageId } from '../data/message-view';
import { OpenChatService } from '../data/open-chat.service';
import { SupportAssistantService } from '../data/support-assistant.service';

/** If the chat is scrolled to the end, or at most this many pixels away, it shows new messages by itself. */
const NEAR_BOTTOM = 120;
/** Older messages are loaded when the beginning of the list is less than this many pixels away. */
const AHEAD = 1200;
const PATIENCE = 1500;
/** How long to wait after older messages couldn't be loaded, in milliseconds. */
const REFUSED_FOR = 5000;
/**
 * How often older messages are loaded to reach the first unread one. With several hundred new messages, the chat opens
 * in the middle of them.
 */
const MOST_BATCHES = 6;
const ACTIVITY_STEP = 2000;
/** From this width on, there is room for the list, the chat and the other person's profile. */
const ROOM_FOR_PROFILE = 1440;

/** An open chat, with the newest message at the bottom. */
@Component({
  selector: 'app-chat',
  imports: [
    ionic,
    ChatFooterComponent,
    ChatIconComponent,
    ChatMessageComponent,
    ChatProfileComponent,
    MessageBlockComponent,
    SafePipe,
    SupportMessageComponent,
    TranslatePipe,
  ],
  providers: [SupportAssistantService],
  templateUrl: './chat.page.html',
  styleUrl: './chat.page.css',
})
export class ChatPage extends NoAlertBannerPage {
  private readonly account = inject(UserAccountService);
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly injector = inject(Injector);
  private readonly joining = inject(JoinTeamService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly route = inject(ActivatedRoute, { optional: true });
  private readonly state = inject(AppStateService);
  private readonly utils = inject(ChatUtilsService);
  protected readonly assistant = inject(SupportAssistantService);

  /** The id from the path, or from the page that opens this chat as a modal. */
  readonly conversationId = input<string | number>();
  /** The id of a message to scroll to. */
  readonly conversationMessageId = input<string | number>();

  protected readonly helpCenter = Environment.publicSite;
  protected readonly isModal = !!inject(IonModalToken, { optional: true });
  protected readonly isMobile = this.resolution.isMobileResolution;
  protected readonly id = computed(
    () => Number(this.conversationId() ?? 0) || Number(this.utils.findGetParameter('chatId') ?? 0),
  );
  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(this.clubs.currentClub, { initialValue: noClub });
  protected readonly conversation = toSignal(
    toObservable(this.id).pipe(switchMap((id) => this.chats.watchConversation(id))),
  );
  protected readonly userMap = toSignal(
    toObservable(this.conversation).pipe(
      filter((chat) => !!chat),
      switchMap((chat) => this.chats.makeUserArray(chat)),
    ),
    { initialValue: new Map() },
  );

  /**
   * The conversation for the message components. It only changes with the data that they need, so that they aren't
   * rendered again for each new message.
   */
  protected readonly frame = computed(() => this.conversation(), { equal: isSameFrame });
  private readonly blocksOf = new MessageBlocks();
  protected readonly viewMessages = computed(() => this.conversation()?.messages ?? []);
  protected readonly blocks = computed(() => this.blocksOf.divide(this.viewMessages()));
  private readonly dayHeaders = computed(() => this.utils.dayHeaders(this.viewMessages()));
  /** True once the messages are loaded from the device. Until then there would only be the latest one. */
  protected readonly messagesReady = signal(false);

  protected readonly isSupport = computed(() => !!this.currentUser().isSupportUser);
  /** A placeholder for the answer while the support's assistant is thinking. */
  protected readonly fakeBotThinkingMessage = computed(() => {
    const chat = this.conversation();
    const { userAccountId } = this.clubs.SUPPORT_USER;
    const support = chat?.conversationUsers.find((user) => user.userAccountId === userAccountId);
    const question = chat?.messages.at(-1);
    if (!chat || !question || !isSent(question) || !this.assistant.botThinking()) return undefined;

    const message = this.chats.newMessage(this.language.text('chatView.bot.thinking'), chat);
    const { conversationUserId = -1 } = support ?? {};
    return { ...message, userAccountId, conversationUserId, quotedMessageId: -1 };
  });

  /** True if there is room for the other person's profile beside the chat. */
  private readonly isVeryWide = toSignal(
    fromEvent(window, 'resize').pipe(
      startWith(undefined),
      map(() => window.innerWidth >= ROOM_FOR_PROFILE),
      distinctUntilChanged(),
    ),
  );
  protected readonly isProfileClosed = signal(false);
  protected readonly profileId = computed(() => {
    const { conversationType, chatType, conversationUsers = [] } = this.conversation() ?? {};
    const isOneToOne = conversationType === 'Standard' && chatType !== ChatType.SUPPORT;
    if (this.isModal || !this.isVeryWide() || this.isProfileClosed() || !isOneToOne) return undefined;
    // Support staff have their tools in this place.
    if (this.isSupport()) return undefined;

    const others = conversationUsers.filter(
      ({ userAccountId }) => userAccountId !== this.currentUser().userAccountId,
    );
    return (others.find(({ primaryUser }) => primaryUser) ?? others[0])?.userAccountId;
  });

  /** The conversation for the icon, which shows no unread messages here because the chat is open. */
  protected readonly icon = computed(() => {
    const chat = this.conversation();
    return chat && { ...chat, eventFixture: this.eventFixture(), newMessages: 0, latestMessage: null };
  });
  protected readonly members = computed(
    () => this.conversation()?.conversationUsers.filter(isInConversation) ?? [],
  );
  /**
   * True if all others have left the chat. Copies of broadcasts don't count, because their recipients are listed
   * separately.
   */
  protected readonly isAlone = computed(() => {
    const [one, another] = this.members();
    return (
      one?.userAccountId === this.currentUser().userAccountId && !another && !this.conversation()?.broadcast
    );
  });
  /**
   * The first name of the other person if they have left the club. They may not read an answer, because they can only
   * open the chat with a link.
   */
  protected readonly partnerLeft = computed(() => {
    const chat = this.conversation();
    const partner =
      chat?.conversationType === 'Standard' ? findOwnChatPartner(chat, this.currentUser()) : undefined;
    const contact = partner && this.userMap().get(partner.userAccountId);
    return contact && isDeletedMember(contact) ? contact.firstName : '';
  });
  /** Tells people who write to a child which guardians can read the messages, too. */
  protected readonly readsAlong = computed(() => {
    const chat = this.conversation();
    const readers = chat ? guardiansReadingAlong(chat, this.currentUser()) : [];
    const names = new Intl.ListFormat(this.language.locale()).format(
      readers.map(({ firstName }) => firstName),
    );
    return names && this.language.text('chatView.readsAlong', { names, count: readers.length });
  });
  /** The event of a match's chat. It is loaded here if the person has opened the chat directly. */
  private readonly askedEvent = toSignal(
    toObservable(computed(() => this.conversation()?.eventFixtureId ?? 0)).pipe(
      // Without a connection, the code of this service can't be loaded. The chat then doesn't show the event.
      switchMap(async (id) => id > 0 && (await this.eventService().catch(() => undefined))?.getEvent(id)),
      switchMap((event) => event || of(undefined)),
    ),
  );
  protected readonly eventFixture = computed(
    () => this.conversation()?.eventFixture ?? (this.askedEvent() || undefined),
  );
  protected readonly homeOrAway = computed(() => {
    const side = this.eventFixture()?.homeFixture;
    return side === 'Unknown' ? undefined : side;
  });
  private readonly own = computed(() => this.conversation()?.userConversationData);
  protected readonly notInConversation = computed(() => {
    const own = this.own();
    return !!this.conversation() && (!own || !isInConversation(own));
  });
  protected readonly onlyReads = computed(() => {
    const chat = this.conversation();
    return !!chat && !canWriteIn(chat, this.currentUser().userAccountId);
  });
  /** A note with the date on which the person joined. It takes the place of older messages. */
  protected readonly youJoined = computed(() => {
    const chat = this.conversation();
    const joined = chat && !this.notInConversation() && lateJoinTimestamp(chat);
    return joined ? this.chats.youJoined(joined) : undefined;
  });
  /** The text that invites the person to write the first message. */
  protected readonly invitation = computed(() => {
    if (this.notInConversation() || this.onlyReads() || this.isOutbox()) return undefined;
    const isWithSupport = this.conversation()?.chatType === ChatType.SUPPORT && !this.isSupport();
    return `chatView.begin.${isWithSupport ? 'support' : 'chat'}`;
  });
  protected readonly isOutbox = computed(() => {
    const chat = this.conversation();
    return !!chat && isBroadcastOutbox(chat);
  });
  /** The member who sends the news in a chat that others can only read. */
  protected readonly sender = computed(() =>
    this.members().find(({ userAccountId }) => userAccountId === this.conversation()?.creatorId),
  );
  protected readonly brandedChat = computed(() => this.currentClub().branding.brandedChat !== false);
  protected readonly showBroadcastExplanation = signal(false);
  private readonly labels = toSignal(inject(StoredLabelsService).labels);
  /** The names of the teams to which the person has sent this broadcast. */
  protected readonly linkedTeams = computed(() => {
    const ids = this.conversation()?.linkedTeams?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const teams = this.labels()?.filter(({ contactLabelId }) => ids.includes(contactLabelId)) ?? [];
    return teams.map(({ name }) => name).join(', ');
  });

  protected readonly activity = signal('');
  protected readonly info = computed(() => {
    const { info } = this.conversation() ?? {};
    return info?.style ? info.message : this.activity();
  });

  /** The id of the first unread message when the chat was opened. It has a heading. */
  protected readonly unreadHeading = signal<number | undefined>(undefined);
  /** The id of the message to which the chat is scrolling. */
  protected readonly sought = signal<number | undefined>(undefined);
  protected readonly isNearToBottom = signal(true);
  /** True once the new messages are loaded, or couldn't be. */
  private readonly isCaughtUp = signal(false);
  /** True once the chat has scrolled to the right place. Before that, no message is reported as read. */
  private readonly isPlaced = signal(false);
  private readonly openChatId = toSignal(this.chats.openChatIdSubject);
  /** False while another page covers this one. */
  private readonly isOpen = computed(() => this.openChatId() === this.id());
  private readonly isAtNewest = computed(
    () => this.isOpen() && this.isCaughtUp() && this.isPlaced() && this.isNearToBottom(),
  );
  protected readonly hasOlder = signal(true);
  private isFetchingPrevious = false;
  /** True while the chat is opening and the person hasn't done anything yet. */
  private readonly isArriving = signal(true);
  /** True once the person has scrolled. The chat then no longer scrolls by itself. */
  private goesOwnWay = false;
  /** The id of the last message that was read before the chat was opened. */
  private viewedBefore?: number;

  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  private readonly destroyRef = inject(DestroyRef);

  constructor() {
    super();
    effect(() => {
      const chat = this.conversation();
      if (chat?.chatType === ChatType.SUPPORT || this.isSupport()) {
        untracked(() => chat && this.assistant.updateConversation(chat));
      }
    });
    effect(() => {
      const newest = this.viewMessages().at(-1);
      if (newest && this.messagesReady()) {
        untracked(() => this.checkNewest(newest));
      }
    });
    effect(() => {
      const id = this.id();
      if (id) {
        untracked(() => void this.enter(id));
      }
    });
    const isKnown = toSignal(this.chats.chatsReady);
    let wasThere = false;
    effect(() => {
      const isThere = !!this.conversation();
      // After a new sign-in, all chats are loaded again. Then this one isn't gone for good.
      const isGone = wasThere && !isThere && !!isKnown();
      wasThere = isThere;
      if (isGone && untracked(this.isOpen)) {
        untracked(() => void this.leave());
      }
    });
    // Keeps the visible messages in their place when others are added.
    effect(() => {
      this.blocks();
      untracked(() => this.maintainScrollPosition());
    });
    effect(() => {
      const messages = this.viewMessages();
      untracked(() => void this.checkMissingMessages(messages));
    });
    effect(() => {
      const chat = this.isArriving() && this.messagesReady() && this.conversation();
      if (chat) {
        untracked(() => this.show(chat));
      }
    });
    // This has to be the last effect, because new messages may first make the chat scroll to another place.
    effect(() => {
      const latest = this.viewMessages().filter(isSent).at(-1);
      if (latest && this.isAtNewest()) {
        untracked(() => void this.reportViewed());
      }
    });
    this.state.paused
      .pipe(
        filter((paused) => !paused),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.reportViewed());
    this.destroyRef.onDestroy(() => {
      this.chats.closeConversation(this.id());
      if (this.isModal) {
        this.chats.openChatChecker(location.pathname);
      }
    });
  }

  protected readonly keyOf = messageKey;

  protected dayHeader({ messageIndex = 0 }: ConversationMessage): string {
    return this.dayHeaders().get(messageIndex) ?? '';
  }

  protected neighbour(
    { messageIndex = 0 }: ConversationMessage,
    step: 1 | -1,
  ): ConversationMessage | undefined {
    return this.viewMessages()[messageIndex + step];
  }

  protected scrolled(): void {
    const element = this.scroller()?.nativeElement;
    if (!element) return;
    const { scrollTop, scrollHeight, clientHeight } = element;
    // The list grows upwards, so `scrollTop` is 0 at its end and negative above.
    this.isNearToBottom.set(-scrollTop <= NEAR_BOTTOM);
    if (scrollHeight - clientHeight + scrollTop < AHEAD) {
      void this.loadDataStart();
    }
  }

  protected goOwnWay(): void {
    this.goesOwnWay = true;
    this.sought.set(undefined);
    this.isArriving.set(false);
  }

  protected scrollToBottom(): void {
    this.goOwnWay();
    this.scroller()?.nativeElement.scrollTo({ top: 0, behavior: 'smooth' });
  }

  protected messageSent(): void {
    if (this.conversation()?.chatType === ChatType.SUPPORT) {
      this.assistant.handleSentMessage();
    }
    this.showOwn();
  }

  protected showOwn(): void {
    this.goOwnWay();
    // The person has written a message, so later ones aren't marked as unread any more.
    this.viewedBefore = Infinity;
    this.scroller()?.nativeElement.scrollTo({ top: 0 });
  }

  protected async quoteMessage(message: ConversationMessage): Promise<void> {
    await this.chats.setQuotedMessage(this.id(), message);
  }

  protected async markAsDeleted(message: ConversationMessage): Promise<void> {
    const conversation = this.conversation();
    if (conversation) {
      await this.chats.markAsDeleted(message, conversation);
    }
  }

  protected async resolved({ conversationMessageId }: ConversationMessage): Promise<void> {
    const conversation = this.conversation();
    if (conversation) {
      await this.chats.viewedMessage(conversation, conversationMessageId);
    }
  }

  /** Long messages that the person has opened completely. They stay open when the messages are rendered again. */
  protected readonly unfolded = signal<ReadonlySet<string>>(new Set());

  protected unfold(message: ConversationMessage): void {
    this.unfolded.update((others) => new Set([...others, messageKey(message)]));
  }

  protected joinTeam(asked: { message: ConversationMessage; link: string }): Promise<void> {
    return this.joining.joinTeamAlert(asked.message, asked.link, this.conversation());
  }

  /** Opens the event of a match's chat, or the details of other chats. */
  protected async titleTapped(): Promise<void> {
    const eventFixture = this.eventFixture();
    if (!eventFixture) return this.openDetails();

    const { eventFixtureId } = eventFixture;
    if (!this.isModal) return this.chatOpener.navToParamFake({ event: eventFixtureId });
    // If the chat was opened from the event's page, it closes to show that page.
    if (!/events\/(details|open)/.test(location.pathname)) return undefined;

    await this.close();
    const suffix = window.innerWidth > 568 ? '-md' : '';
    await this.navigation.navigateBack(`/app/events/open${suffix}/${eventFixtureId}`);
  }

  protected async answer({ userAccountId }: ConversationUser): Promise<void> {
    await this.chatOpener.findAndOpenStandardChat(userAccountId, this.isModal);
  }

  protected async writeToMany(): Promise<void> {
    const chat = this.conversation();
    if (chat?.sentTo?.length) {
      await this.utils.writeToSavedList(this.currentUser(), chat);
    } else {
      await this.utils.startNew(ChatType.BROADCAST, this.currentUser());
    }
  }

  /** For support staff: shows which versions of the app the members have. */
  protected showVersions(): Promise<void> {
    return this.chats.conversationsUsersAppVersions(this.id());
  }

  protected async openDetails(): Promise<void> {
    const conversation = this.conversation();
    if (!conversation) return;
    const inputs = { conversationId: conversation.conversationId, currentUser: this.currentUser() };
    if ((await this.modals.open(conversationDetails, inputs, sidePanel)) === 'blocked') {
      await this.leave();
    }
  }

  /**
   * Closes the page, because the chat was removed from the list. This happens when the other person is blocked, here or
   * on another device.
   */
  private async leave(): Promise<void> {
    if (this.hasLeft) return;
    this.hasLeft = true;
    await (this.isModal ? this.close() : this.back());
  }

  protected async back(): Promise<void> {
    const { from = '/app/chats' } = (history.state ?? {}) as { from?: string };
    // If the app has changed to the chat's club, the previous page may belong to another club and can't be opened.
    await this.navigation.navigateBack(this.hasChangedClub ? '/app/chats' : from);
  }

  /** Loads older messages before the person reaches the first one. */
  protected async loadDataStart(): Promise<void> {
    if (this.isFetchingPrevious || !this.messagesReady() || !this.hasOlder()) return;
    this.isFetchingPrevious = true;
    try {
      this.hasOlder.set(await this.chats.wsPreviousMessages(this.id()));
    } catch {
      // The page would try again at once, which would be too much for a server with problems. So it waits first.
      await wait(REFUSED_FOR);
    } finally {
      this.isFetchingPrevious = false;
    }
    this.onceDrawn(() => this.scrolled());
  }

  private async eventService(): Promise<EventFixtureService> {
    const events = await import('@app/events/data/event-fixture.service');
    return this.injector.get(events.EventFixtureService);
  }

  private hasLeft = false;
  /** True if the app has changed to another club to show this chat. */
  private hasChangedClub = false;
  private newestKey = '';

  private checkNewest(message: ConversationMessage): void {
    const key = messageKey(message);
    if (key === this.newestKey) return;
    this.newestKey = key;
    this.utils.checkEasterEgg(message);
  }

  private async enter(id: number): Promise<void> {
    if (this.isModal) {
      this.chats.openChatIdSubject.next(id);
    }
    const stored = await this.chats.loadStoredConversationMessages(id);
    if (!stored) return;

    // If only the latest message is on the device, the chat waits a moment for the others.
    if (stored.messages.length > 1) {
      this.show(stored);
    }
    const patience = setTimeout(() => {
      this.show(stored);
      this.isCaughtUp.set(true);
    }, PATIENCE);
    try {
      await this.chats.loadMissedMessages(id);
      await this.reachUnread(id);
    } catch (error) {
      // Without an answer, the messages on the device can still be read.
      if (!(error instanceof RequestError)) throw error;
    }
    clearTimeout(patience);
    // If the page was closed in the meantime, the messages don't count as read.
    if (this.destroyRef.destroyed) return;

    const conversation = (await this.chats.getConversation(id)).chat ?? stored;
    this.show(conversation);
    this.isCaughtUp.set(true);
    // New messages may not be in the list yet.
    setTimeout(() => this.isArriving.set(false), PATIENCE);
    await this.changeClub(conversation);
    void this.chats.wsSyncConversations();
    await this.chats.openedConversation(conversation);
    void this.doActivityCheck(conversation);
    if (this.isSupport()) {
      void this.assistant.doSupportLoad();
    }
    if (this.route?.snapshot.queryParamMap.has('detail')) {
      void this.openDetails();
    }
  }

  /**
   * Loads older messages until the first unread one is there. On a new device, not all unread messages arrive at once.
   */
  private async reachUnread(id: number): Promise<void> {
    for (let times = 0; times < MOST_BATCHES && !this.destroyRef.destroyed; times++) {
      const chat = (await this.chats.getConversation(id)).chat;
      const viewed = this.viewedBefore ?? chat?.userConversationData?.viewedId ?? 0;
      const before = chat?.messages.find(isSent)?.previousMessageId ?? 0;
      if (before <= viewed || !(await this.chats.wsPreviousMessages(id))) return;
    }
  }

  private onceDrawn(work: () => void): void {
    if (!this.destroyRef.destroyed) {
      afterNextRender(work, { injector: this.injector });
    }
  }

  private show(conversation: Conversation): void {
    this.viewedBefore ??= conversation.userConversationData?.viewedId;
    const first = firstUnreadMessageId(conversation, this.viewedBefore);
    // New messages may have moved the first unread one, or there may be an earlier one now. Then the chat scrolls
    // again, unless the person is already reading elsewhere.
    const isThere = !this.isNearToBottom() && (!this.isArriving() || first === this.unreadHeading());
    if (this.messagesReady() && (!first || isThere || this.goesOwnWay)) return;

    this.unreadHeading.set(first);
    this.messagesReady.set(true);
    this.isPlaced.set(false);
    this.onceDrawn(() => void this.place());
  }

  /** Scrolls to the requested message or to the first unread one. Without these, it shows the newest message. */
  private async place(): Promise<void> {
    const named = Number(this.conversationMessageId() ?? 0);
    const id = named || this.unreadHeading();
    if (!id) return this.begin();
    // The chat is already scrolling to this message.
    if (this.sought() === id) return;

    // Loads older messages until this one is there, unless the person begins to scroll.
    const isFurtherBack = () => (this.viewMessages().find(isSent)?.conversationMessageId ?? 0) > id;
    while (isFurtherBack() && !this.goesOwnWay && !this.destroyRef.destroyed) {
      if (!(await this.chats.wsPreviousMessages(this.id()))) break;
    }
    if (this.goesOwnWay) return this.begin();

    this.sought.set(id);
    await new Promise<void>((drawn) => this.onceDrawn(drawn));
    const element = this.scroller()?.nativeElement;
    const row = this.rowOf(id);
    if (element && row) {
      const { top } = row.getBoundingClientRect();
      const isInSight = top >= element.getBoundingClientRect().top;
      if (named || !isInSight) {
        await this.bringTo(id);
      }
    }
    if (this.sought() === id) {
      this.sought.set(undefined);
    }
    this.begin();
  }

  private begin(): void {
    this.scrolled();
    this.isPlaced.set(true);
  }

  /**
   * Scrolls to a message again until it stays in place, because messages that are rendered on the way change the height
   * of the list.
   */
  private async bringTo(id: number): Promise<void> {
    for (let times = 0, stayed = 0; times < 100 && stayed < 20; times++) {
      // The person has begun to scroll.
      if (this.sought() !== id) return;
      this.rowOf(id)?.scrollIntoView({ block: 'start' });
      const { top } = this.rowOf(id)?.getBoundingClientRect() ?? {};
      await wait(150);
      stayed = top === this.rowOf(id)?.getBoundingClientRect().top ? stayed + 1 : 0;
    }
  }

  protected holds({ messages }: MessageBlock, id: number | undefined): boolean {
    return !!id && messages.some(({ conversationMessageId }) => conversationMessageId === id);
  }

  /**
   * Loads missing messages, beginning with the newest gap. After this, the messages change and the next gap is filled.
   */
  private async checkMissingMessages(messages: readonly ConversationMessage[]): Promise<void> {
    const message = this.newestAfterGap(messages);
    if (!message) return;
    await this.chats.getMissingPrevious(message.conversationMessageId, this.id());
    // If no message was missing after all, the messages don't change, so they have to be reported as read here.
    if (!this.destroyRef.destroyed) {
      await this.reportViewed();
    }
  }

  /** The newest message with missing messages before it. Gaps that couldn't be filled are ignored. */
  private newestAfterGap(messages: readonly ConversationMessage[]): ConversationMessage | undefined {
    for (let at = messages.length - 1; at > 0; at--) {
      const message = messages[at] as ConversationMessage;
      const { previousMessageId, conversationMessageId } = message;
      const before = messages[at - 1]?.conversationMessageId ?? 0;
      // Unsent messages have no id, so there is no gap after them.
      const isGap = before > 0 && previousMessageId > 0 && previousMessageId !== before;
      if (isGap && !this.chats.areEarlierMessagesLoaded(conversationMessageId)) return message;
    }
    return undefined;
  }

  private rowOf(conversationMessageId: number): Element | null {
    const element = this.scroller()?.nativeElement;
    return element?.querySelector(`[data-message="${conversationMessageId}"]`) ?? null;
  }

  private maintainScrollPosition(): void {
    const element = this.scroller()?.nativeElement;
    if (!element || this.isNearToBottom()) return;

    const { top } = element.getBoundingClientRect();
    const row = [...element.querySelectorAll('[data-message]')].find(
      (other) => other.getBoundingClientRect().bottom > top,
    );
    const before = row?.getBoundingClientRect().top ?? 0;
    this.onceDrawn(() => {
      if (!row?.isConnected) return;
      const moved = row.getBoundingClientRect().top - before;
      if (Math.abs(moved) > 1) {
        element.scrollTop += moved;
      }
    });
  }

  private async reportViewed(): Promise<void> {
    const conversation = this.conversation();
    const latest = conversation?.messages.filter(isSent).at(-1);
    const seen = conversation?.userConversationData?.viewedId ?? 0;
    if (!conversation || !latest || this.state.isPaused || !this.isAtNewest()) return;
    if (this.chats.isKeptUnread(conversation.conversationId)) return;
    // The latest message may have arrived with the list of chats while earlier ones are still missing. Then it doesn't
    // count as read yet.
    if ((this.newestAfterGap(conversation.messages)?.previousMessageId ?? 0) > seen) return;

    const isNews = seen < latest.conversationMessageId || !!conversation.newMessages;
    const works = this.currentUser().brivelSettings?.contactsFilter?.['messageMode'] === 'resolve';
    if (isNews && !works) {
      await this.chats.viewedMessage(conversation, latest.conversationMessageId);
    }
  }

  /** Changes to the club of this chat, if another one is open. */
  private async changeClub({ addressBookId }: Conversation): Promise<void> {
    const known = this.clubs.currentClub.pipe(filter((club) => club.addressBookId > 0));
    const club = await firstValueFrom(race(known, timer(10_000)));
    if (!club) return;

    const isLeft =
      addressBookId !== club.addressBookId && addressBookId !== Environment.excludedAddressBookId;
    if (!isLeft || this.account.isSupportUser()) return;

    this.hasChangedClub = true;
    this.clubs.changeClub(addressBookId);
  }

  /** Shows for a moment when the other person was last active, or who is in the group. */
  private async doActivityCheck(chat: Conversation): Promise<void> {
    const { conversationType, conversationUsers, eventFixtureId = 0, addressBookId } = chat;
    const others = conversationUsers.filter(
      (user) => isInConversation(user) && user.userAccountId !== this.currentUser().userAccountId,
    );
    const [other] = others;
    if (!other) return;

    if (conversationType === 'Standard') {
      const [found] = await this.addressBook.updateUserActivity([other.userAccountId]);
      const time = found?.lastActive ?? 0;
      // The support's assistant is always available, so the last activity doesn't matter.
      const isWithSupport = addressBookId === this.clubs.SUPPORT_USER.addressBookId && !this.isSupport();
      if (time <= 0 && isWithSupport) return;
      this.activity.set(
        time > 0
          ? this.language.text('chatView.lastActive', { time: this.dates.toRelative(time) })
          : this.language.text('chatView.notActive'),
      );
    } else {
      // In a match's chat, a tap on the title opens the event and not the details of the group.
      if (!(eventFixtureId > 0)) {
        this.activity.set(`>>> ${this.language.text('chatView.groupDetails')}`);
        await wait(ACTIVITY_STEP);
      }
      const names = others.map(({ firstName }) => firstName);
      this.activity.set(new Intl.ListFormat(this.language.locale()).format(names));
    }
    await wait(ACTIVITY_STEP);
    this.activity.set('');
  }
}

function isSameFrame(one: Conversation | undefined, other: Conversation | undefined): boolean {
  if (!one || !other) return one === other;
  return (
    one.conversationId === other.conversationId &&
    one.conversationUsers === other.conversationUsers &&
    one.userConversationData === other.userConversationData &&
    one.title === other.title
  );
}
