import {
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
import type { EventFixtureService } from '@app/events/data/event-fixture.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RequestError } from '@app/session/data/request-error';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { NoAlertBannerPage } from '@app/shared/no-alert-banner-page';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { canWriteIn, isInConversation } from '@common/conversations';
import { Environment } from '@common/environment';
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
import { ChatDisplayService } from '../data/chat-display.service';
import { ChatDraftsService } from '../data/chat-drafts.service';
import { lateJoinTimestamp } from '../data/chat-list';
import { ChatUtilsService } from '../data/chat-utils.service';
import { ChatService } from '../data/chat.service';
import { isBroadcastOutbox } from '../data/conversation-display';
import { JoinTeamService } from '../data/join-team.service';
import { MessageBlocks, messageKey, type MessageBlock } from '../data/message-blocks';
import { isSent } from '../data/message-merge';
import { MessagePreviewService } from '../data/message-preview.service';
import { MessageSyncService } from '../data/message-sync.service';
import { marksMessagesByHand } from '../data/message-view';
import { ReadReceiptsService } from '../data/read-receipts.service';
import { SupportAssistantService } from '../data/support-assistant.service';
import { ChatScrolling } from './chat-scrolling';
import { ChatSubtitle } from './chat-subtitle';

const LOADING_TIMEOUT_MS = 1500;
/** From this window width on, the list of chats, the chat and the other person's profile fit side by side. */
const MIN_WIDTH_FOR_PROFILE_PX = 1440;

/** In a wider window, the event opens beside the list of events, which has another path. */
const MAX_PHONE_WIDTH_PX = 568;
const CLUB_TIMEOUT_MS = 10_000;

/** Whether the person has closed the profile beside a chat. It then stays closed in all chats until the app is reloaded. */
const isProfileClosed = signal(false);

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
  private readonly chats = inject(ChatService);
  private readonly previews = inject(MessagePreviewService);
  private readonly display = inject(ChatDisplayService);
  private readonly drafts = inject(ChatDraftsService);
  private readonly readReceipts = inject(ReadReceiptsService);
  private readonly messageSync = inject(MessageSyncService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clubs = inject(ClubService);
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

  /** The conversation's id, from the page's URL or from the page that opens this chat as a modal. */
  readonly conversationId = input<string | number>();
  /** The id of a message to which the chat scrolls when it opens. */
  readonly conversationMessageId = input<string | number>();

  protected readonly helpCenter = Environment.publicSite;
  protected readonly isModal = !!inject(IonModalToken, { optional: true });
  protected readonly isMobile = this.resolution.isMobileResolution;
  protected readonly chatId = computed(
    () => Number(this.conversationId() ?? 0) || Number(this.utils.findGetParameter('chatId') ?? 0),
  );
  protected readonly currentUser = toSignal(this.account.currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(this.clubs.currentClub, { initialValue: noClub });
  protected readonly conversation = toSignal(
    toObservable(this.chatId).pipe(switchMap((id) => this.display.watchConversation(id))),
  );
  protected readonly userMap = toSignal(
    toObservable(this.conversation).pipe(
      filter((chat) => !!chat),
      switchMap((chat) => this.chats.makeUserArray(chat)),
    ),
    { initialValue: new Map() },
  );

  /**
   * The conversation as the message components need it. It stays the same object when only new messages arrive, so that
   * the messages in the list aren't rendered again.
   */
  protected readonly messageContext = computed(() => this.conversation(), { equal: hasSameMessageContext });
  private readonly messageBlocks = new MessageBlocks();
  protected readonly viewMessages = computed(() => this.conversation()?.messages ?? []);
  protected readonly blocks = computed(() => this.messageBlocks.divideIntoBlocks(this.viewMessages()));
  protected readonly subtitle = new ChatSubtitle({
    conversation: this.conversation,
    currentUser: this.currentUser,
    userMap: this.userMap,
  });
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  protected readonly scrolling = new ChatScrolling({
    list: this.scroller,
    chatId: this.chatId,
    conversation: this.conversation,
    messages: this.viewMessages,
    conversationMessageId: this.conversationMessageId,
  });
  private readonly dayHeaders = computed(() => this.utils.dayHeaders(this.viewMessages()));

  protected readonly isSupport = computed(() => !!this.currentUser().isSupportUser);
  /** A placeholder for the answer, shown while the support's assistant is thinking. */
  protected readonly fakeBotThinkingMessage = computed(() => {
    const chat = this.conversation();
    const question = chat?.messages.at(-1);
    const isAnswerExpected = !!question && isSent(question) && this.assistant.botThinking();
    if (!chat || !isAnswerExpected) return undefined;

    const supportId = this.clubs.SUPPORT_USER.userAccountId;
    const supportMember = chat.conversationUsers.find(({ userAccountId }) => userAccountId === supportId);
    return {
      ...this.chats.newMessage(this.language.text('chatView.bot.thinking'), chat),
      userAccountId: supportId,
      conversationUserId: supportMember?.conversationUserId ?? -1,
      quotedMessageId: -1,
    };
  });

  private readonly hasRoomForProfile = toSignal(
    fromEvent(window, 'resize').pipe(
      startWith(undefined),
      map(() => window.innerWidth >= MIN_WIDTH_FOR_PROFILE_PX),
      distinctUntilChanged(),
    ),
  );
  protected readonly isProfileClosed = isProfileClosed;
  protected readonly profileUserAccountId = computed(() => {
    const { conversationType, chatType, conversationUsers = [] } = this.conversation() ?? {};
    const isOneToOne = conversationType === 'Standard' && chatType !== ChatType.SUPPORT;
    const canShowProfile = !this.isModal && this.hasRoomForProfile() && !this.isProfileClosed();
    // Support staff see the support tools beside the chat, and not the profile.
    if (!canShowProfile || !isOneToOne || this.isSupport()) return undefined;

    const ownId = this.currentUser().userAccountId;
    const otherMembers = conversationUsers.filter(({ userAccountId }) => userAccountId !== ownId);
    const partner = otherMembers.find(({ primaryUser }) => primaryUser) ?? otherMembers[0];
    return partner?.userAccountId;
  });

  /** The conversation for its icon, without the number of unread messages, because the chat is open. */
  protected readonly iconConversation = computed(() => {
    const chat = this.conversation();
    return chat && { ...chat, eventFixture: this.eventFixture(), newMessages: 0, latestMessage: null };
  });
  protected readonly members = computed(
    () => this.conversation()?.conversationUsers.filter(isInConversation) ?? [],
  );
  /**
   * True if everybody else has left the chat. A broadcast doesn't count, because its recipients are listed separately.
   */
  protected readonly isOnlyMember = computed(() => {
    const members = this.members();
    const ownId = this.currentUser().userAccountId;
    const isAlone = members.length === 1 && members[0]?.userAccountId === ownId;
    return isAlone && !this.conversation()?.broadcast;
  });
  /** The event of a match's chat, loaded in case that the conversation doesn't contain it yet. */
  private readonly loadedEvent = toSignal(
    toObservable(computed(() => this.conversation()?.eventFixtureId ?? 0)).pipe(
      switchMap((eventFixtureId) => this.findEvent(eventFixtureId)),
      switchMap((event) => event || of(undefined)),
    ),
  );
  protected readonly eventFixture = computed(
    () => this.conversation()?.eventFixture ?? (this.loadedEvent() || undefined),
  );
  protected readonly homeOrAway = computed(() => {
    const side = this.eventFixture()?.homeFixture;
    return side === 'Unknown' ? undefined : side;
  });
  private readonly ownConversationUser = computed(() => this.conversation()?.userConversationData);
  protected readonly notInConversation = computed(() => {
    if (!this.conversation()) return false;
    const conversationUser = this.ownConversationUser();
    return !conversationUser || !isInConversation(conversationUser);
  });
  protected readonly isReadOnly = computed(() => {
    const chat = this.conversation();
    return !!chat && !canWriteIn(chat, this.currentUser().userAccountId);
  });
  /**
   * Says since when the person has been in the chat. This is shown in place of the older messages, which they can't
   * see.
   */
  protected readonly joinedNotice = computed(() => {
    const chat = this.conversation();
    if (!chat || this.notInConversation()) return undefined;
    const joinedAt = lateJoinTimestamp(chat);
    return joinedAt ? this.previews.describeJoinDate(joinedAt) : undefined;
  });
  /** The translation key of the text that invites the person to write the first message. */
  protected readonly emptyChatTextKey = computed(() => {
    if (this.notInConversation() || this.isReadOnly() || this.isOutbox()) return undefined;
    const isWithSupport = this.conversation()?.chatType === ChatType.SUPPORT && !this.isSupport();
    return `chatView.begin.${isWithSupport ? 'support' : 'chat'}`;
  });
  protected readonly isOutbox = computed(() => {
    const chat = this.conversation();
    return !!chat && isBroadcastOutbox(chat);
  });
  /** The member who writes in a chat that all others can only read. */
  protected readonly chatCreator = computed(() =>
    this.members().find(({ userAccountId }) => userAccountId === this.conversation()?.creatorId),
  );
  protected readonly brandedChat = computed(() => this.currentClub().branding.brandedChat !== false);
  protected readonly showBroadcastExplanation = signal(false);
  private readonly labels = toSignal(inject(StoredLabelsService).labels);
  /** The names of the teams to which the person has sent this broadcast. */
  protected readonly linkedTeamNames = computed(() => {
    const ids = this.conversation()?.linkedTeams?.map(({ contactLabelId }) => contactLabelId) ?? [];
    const teams = this.labels()?.filter(({ contactLabelId }) => ids.includes(contactLabelId)) ?? [];
    return teams.map(({ name }) => name).join(', ');
  });
  /** True once the new messages are loaded, or if loading them takes too long. */
  private readonly areNewMessagesLoaded = signal(false);
  private readonly openChatId = toSignal(this.chats.openChatIdSubject);
  /** False while another page covers this chat. */
  private readonly isCurrentChat = computed(() => this.openChatId() === this.chatId());
  private readonly isNewestMessageVisible = computed(
    () =>
      this.isCurrentChat() &&
      this.areNewMessagesLoaded() &&
      this.scrolling.isInitialScrollDone() &&
      this.scrolling.isNearToBottom(),
  );

  private readonly destroyRef = inject(DestroyRef);

  constructor() {
    super();
    this.keepAssistantUpdated();
    this.watchForEasterEggs();
    this.loadOpenedChat();
    this.closeWhenChatIsRemoved();
    this.scrolling.keepVisibleMessagesInPlace();
    this.fillGapsBetweenMessages();
    this.scrolling.showMessagesWhileOpening();
    // This must stay the last effect. An earlier one may scroll up to an unread message, and then the newest message
    // isn't visible and doesn't count as read.
    this.markMessagesAsReadWhenVisible();
    this.destroyRef.onDestroy(() => {
      this.chats.closeConversation(this.chatId());
      if (this.isModal) {
        this.chats.openChatChecker(location.pathname);
      }
    });
  }

  private keepAssistantUpdated(): void {
    effect(() => {
      const chat = this.conversation();
      const needsAssistant = chat?.chatType === ChatType.SUPPORT || this.isSupport();
      if (chat && needsAssistant) {
        untracked(() => this.assistant.updateConversation(chat));
      }
    });
  }

  private watchForEasterEggs(): void {
    effect(() => {
      const newestMessage = this.viewMessages().at(-1);
      if (newestMessage && this.scrolling.messagesReady()) {
        untracked(() => this.checkForEasterEgg(newestMessage));
      }
    });
  }

  private checkForEasterEgg(message: ConversationMessage): void {
    const key = messageKey(message);
    if (key === this.checkedMessageKey) return;
    this.checkedMessageKey = key;
    this.utils.checkEasterEgg(message);
  }

  private loadOpenedChat(): void {
    effect(() => {
      const chatId = this.chatId();
      if (chatId) {
        untracked(() => void this.loadChat(chatId));
      }
    });
  }

  private async loadChat(chatId: number): Promise<void> {
    if (this.isModal) {
      this.chats.openChatIdSubject.next(chatId);
    }
    const storedChat = await this.chats.loadStoredConversationMessages(chatId);
    if (!storedChat) return;

    // If only the latest message is stored on the device, the page shows placeholders until more messages are loaded.
    if (storedChat.messages.length > 1) {
      this.scrolling.showMessages(storedChat);
    }
    await this.loadNewMessages(storedChat);
    // If the page was closed in the meantime, the messages don't count as read.
    if (this.destroyRef.destroyed) return;

    const { chat: updatedChat = storedChat } = await this.chats.getConversation(chatId);
    this.scrolling.showMessages(updatedChat);
    this.areNewMessagesLoaded.set(true);
    // Messages that were just loaded may appear in the list a moment later. Until then, the chat may still scroll to
    // the first unread one.
    setTimeout(() => this.scrolling.isOpening.set(false), LOADING_TIMEOUT_MS);
    await this.switchToClubOfChat(updatedChat);
    void this.chats.wsSyncConversations();
    await this.readReceipts.openedConversation(updatedChat);
    void this.subtitle.doActivityCheck(updatedChat);
    if (this.isSupport()) {
      void this.assistant.doSupportLoad();
    }
    if (this.route?.snapshot.queryParamMap.has('detail')) {
      void this.openDetails();
    }
  }

  /** Loads new messages. If this takes long or fails, the page shows the messages that are stored on the device. */
  private async loadNewMessages(storedChat: Conversation): Promise<void> {
    const showStoredMessages = () => {
      this.scrolling.showMessages(storedChat);
      this.areNewMessagesLoaded.set(true);
    };
    const timeout = setTimeout(showStoredMessages, LOADING_TIMEOUT_MS);
    try {
      await this.messageSync.loadMissedMessages(storedChat.conversationId);
      await this.scrolling.loadMessagesUntilUnread(storedChat.conversationId);
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
    clearTimeout(timeout);
  }

  /** If another club is open, changes the app to the club of this chat. */
  private async switchToClubOfChat({ addressBookId }: Conversation): Promise<void> {
    const loadedClub = this.clubs.currentClub.pipe(filter((club) => club.addressBookId > 0));
    const currentClub = await firstValueFrom(race(loadedClub, timer(CLUB_TIMEOUT_MS)));
    if (!currentClub || this.account.isSupportUser()) return;

    const isOtherClub = addressBookId !== currentClub.addressBookId;
    const isExcluded = addressBookId === Environment.excludedAddressBookId;
    if (!isOtherClub || isExcluded) return;

    this.hasChangedClub = true;
    this.clubs.changeClub(addressBookId);
  }

  private closeWhenChatIsRemoved(): void {
    const areChatsReady = toSignal(this.chats.chatsReady);
    let hadConversation = false;
    effect(() => {
      const hasConversation = !!this.conversation();
      // After a new sign-in, all chats are loaded again and this one is missing for a moment. That doesn't mean that it
      // was removed.
      const isRemoved = hadConversation && !hasConversation && !!areChatsReady();
      hadConversation = hasConversation;
      if (isRemoved && untracked(this.isCurrentChat)) {
        untracked(() => void this.closeRemovedChat());
      }
    });
  }

  private fillGapsBetweenMessages(): void {
    effect(() => {
      const messages = this.viewMessages();
      untracked(() => void this.loadMissingMessages(messages));
    });
  }

  /**
   * Loads the messages that are missing in the newest gap of the list. This changes the list, and then the next gap is
   * filled in the same way.
   */
  private async loadMissingMessages(messages: readonly ConversationMessage[]): Promise<void> {
    const message = this.findMessageAfterGap(messages);
    if (!message) return;
    await this.chats.getMissingPrevious(message.conversationMessageId, this.chatId());
    // If no messages were missing after all, the list doesn't change, and nothing else would mark its messages as read.
    if (!this.destroyRef.destroyed) {
      await this.markNewestMessageAsRead();
    }
  }

  /** Marks the visible messages as read, also when the person returns to the app. */
  private markMessagesAsReadWhenVisible(): void {
    effect(() => {
      const newestMessage = this.viewMessages().filter(isSent).at(-1);
      if (newestMessage && this.isNewestMessageVisible()) {
        untracked(() => void this.markNewestMessageAsRead());
      }
    });
    this.state.paused
      .pipe(
        filter((isPaused) => !isPaused),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.markNewestMessageAsRead());
  }

  protected readonly keyOf = messageKey;

  protected dayHeader({ messageIndex = 0 }: ConversationMessage): string {
    return this.dayHeaders().get(messageIndex) ?? '';
  }

  protected messageNextTo(
    { messageIndex = 0 }: ConversationMessage,
    offset: 1 | -1,
  ): ConversationMessage | undefined {
    return this.viewMessages()[messageIndex + offset];
  }

  protected handleSentMessage(): void {
    if (this.conversation()?.chatType === ChatType.SUPPORT) {
      this.assistant.showThinkingOrReplyTime();
    }
    this.scrolling.scrollToSentMessage();
  }

  protected async quoteMessage(message: ConversationMessage): Promise<void> {
    await this.drafts.setQuotedMessage(this.chatId(), message);
  }

  protected async markAsDeleted(message: ConversationMessage): Promise<void> {
    const conversation = this.conversation();
    if (conversation) {
      await this.chats.markAsDeleted(message, conversation);
    }
  }

  /** Marks a message as read. Some support staff do this by hand. */
  protected async resolved({ conversationMessageId }: ConversationMessage): Promise<void> {
    const conversation = this.conversation();
    if (conversation) {
      await this.chats.viewedMessage(conversation, conversationMessageId);
    }
  }

  /** The keys of long messages that the person has expanded. They stay expanded when they are rendered again. */
  protected readonly expandedMessageKeys = signal<ReadonlySet<string>>(new Set());

  protected unfold(message: ConversationMessage): void {
    this.expandedMessageKeys.update((keys) => new Set([...keys, messageKey(message)]));
  }

  protected joinTeam(request: { message: ConversationMessage; link: string }): Promise<void> {
    return this.joining.joinTeamAlert(request.message, request.link, this.conversation());
  }

  /** Opens the event if this is the chat of a match. For all other chats, opens their details. */
  protected async openEventOrDetails(): Promise<void> {
    const eventFixture = this.eventFixture();
    if (!eventFixture) {
      await this.openDetails();
    } else if (this.isModal) {
      await this.closeToShowEvent(eventFixture.eventFixtureId);
    } else {
      await this.chatOpener.navToParamFake({ event: eventFixture.eventFixtureId });
    }
  }

  /** Closes this modal and shows the event. This only happens if the chat was opened from the event's page. */
  private async closeToShowEvent(eventFixtureId: number): Promise<void> {
    const wasOpenedFromEvent = /events\/(details|open)/.test(location.pathname);
    if (!wasOpenedFromEvent) return;

    await this.close();
    const eventRoute = window.innerWidth > MAX_PHONE_WIDTH_PX ? 'open-md' : 'open';
    await this.navigation.navigateBack(`/app/events/${eventRoute}/${eventFixtureId}`);
  }

  protected async openChatWithMember({ userAccountId }: ConversationUser): Promise<void> {
    await this.chatOpener.findAndOpenStandardChat(userAccountId, this.isModal);
  }

  protected async startBroadcast(): Promise<void> {
    const chat = this.conversation();
    if (chat?.sentTo?.length) {
      await this.utils.writeToSavedList(this.currentUser(), chat);
    } else {
      await this.utils.startNew(ChatType.BROADCAST, this.currentUser());
    }
  }

  /** For support staff: shows which version of the app each member uses. */
  protected showAppVersions(): Promise<void> {
    return this.chats.conversationsUsersAppVersions(this.chatId());
  }

  protected async openDetails(): Promise<void> {
    const conversation = this.conversation();
    if (!conversation) return;

    const inputs = { conversationId: conversation.conversationId, currentUser: this.currentUser() };
    const result = await this.modals.open(conversationDetails, inputs, sidePanel);
    if (result === 'blocked') {
      await this.closeRemovedChat();
    }
  }

  /**
   * Closes the page after the chat was removed from the list. This happens when the other person is blocked, here or on
   * another device.
   */
  private async closeRemovedChat(): Promise<void> {
    if (this.isClosingRemovedChat) return;

    this.isClosingRemovedChat = true;
    if (this.isModal) {
      await this.close();
    } else {
      await this.goBack();
    }
  }

  protected async goBack(): Promise<void> {
    const { from: previousPage = '/app/chats' } = (history.state ?? {}) as { from?: string };
    // If the app has changed to the chat's club, the previous page may belong to another club and can't be opened.
    await this.navigation.navigateBack(this.hasChangedClub ? '/app/chats' : previousPage);
  }

  private async findEvent(eventFixtureId: number) {
    if (!(eventFixtureId > 0)) return undefined;
    // If the event service can't be loaded, for example without a connection, the chat doesn't show the event.
    const eventService = await this.loadEventService().catch(() => undefined);
    return eventService?.getEvent(eventFixtureId);
  }

  private async loadEventService(): Promise<EventFixtureService> {
    const eventModule = await import('@app/events/data/event-fixture.service');
    return this.injector.get(eventModule.EventFixtureService);
  }

  private isClosingRemovedChat = false;
  /** True if the app has changed to another club to show this chat. */
  private hasChangedClub = false;
  private checkedMessageKey = '';

  protected blockContainsMessage(block: MessageBlock, messageId: number | undefined): boolean {
    if (!messageId) return false;
    return block.messages.some(({ conversationMessageId }) => conversationMessageId === messageId);
  }

  /** Finds the newest message with a gap before it. Gaps that couldn't be filled are ignored. */
  private findMessageAfterGap(messages: readonly ConversationMessage[]): ConversationMessage | undefined {
    for (let index = messages.length - 1; index > 0; index--) {
      const message = messages[index] as ConversationMessage;
      const idAbove = messages[index - 1]?.conversationMessageId ?? 0;
      // Unsent messages have no id, so there is no gap after them.
      const areBothSent = idAbove > 0 && message.previousMessageId > 0;
      const hasGapAbove = areBothSent && message.previousMessageId !== idAbove;
      if (hasGapAbove && !this.messageSync.areEarlierMessagesLoaded(message.conversationMessageId))
        return message;
    }
    return undefined;
  }

  private async markNewestMessageAsRead(): Promise<void> {
    const conversation = this.conversation();
    const newestMessage = conversation?.messages.filter(isSent).at(-1);
    if (!conversation || !newestMessage) return;

    const isVisible = !this.state.isPaused && this.isNewestMessageVisible();
    const isKeptUnread = this.readReceipts.isKeptUnread(conversation.conversationId);
    if (!isVisible || isKeptUnread || this.areUnreadMessagesMissing(conversation)) return;

    const lastReadId = conversation.userConversationData?.viewedId ?? 0;
    const hasUnreadMessages = lastReadId < newestMessage.conversationMessageId || !!conversation.newMessages;
    if (hasUnreadMessages && !marksMessagesByHand(this.currentUser())) {
      await this.chats.viewedMessage(conversation, newestMessage.conversationMessageId);
    }
  }

  /**
   * The newest message may be loaded although unread messages before it are still missing. Then it doesn't count as read
   * yet.
   */
  private areUnreadMessagesMissing({ messages, userConversationData }: Conversation): boolean {
    const lastReadId = userConversationData?.viewedId ?? 0;
    const messageAfterGap = this.findMessageAfterGap(messages);
    const lastMissingId = messageAfterGap?.previousMessageId ?? 0;
    return lastMissingId > lastReadId;
  }
}

function hasSameMessageContext(previous: Conversation | undefined, next: Conversation | undefined): boolean {
  if (!previous || !next) return previous === next;
  return (
    previous.conversationId === next.conversationId &&
    previous.conversationUsers === next.conversationUsers &&
    previous.userConversationData === next.userConversationData &&
    previous.title === next.title
  );
}
