/*
 * Turns one chat message and its surroundings into the state that the template shows, and carries
 * out what the person does with it. The inputs feed a chain of computed signals: the sender is
 * looked up first, the text is then built with its placeholders filled in, and its length and
 * format follow from that. Clicks and menu choices either call a service or are emitted for the
 * parent to handle, such as quoting and deleting. Attachments become tiles with a kind, and
 * unfinished tiles start a delayed check whose result flows back into the tiles or to the chat
 * service.
 */
import { NgTemplateOutlet } from '@angular/common';
import { booleanAttribute, Component, computed, effect, inject, input, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { OpenChatService } from '@app/home/data/open-chat.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { inAppPath, toMediaUrl } from '@app/platform/data/urls';
import { ClubService } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { BotMessageComponent } from '@app/shared/components/bot-message.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { isImageUrl } from '@app/shared/data/files/thumbnails';
import { ignoreNextClick } from '@app/shared/data/ignore-release';
import { linkText } from '@app/shared/data/link-text';
import type { Person } from '@app/shared/data/person';
import { StoreImageDirective } from '@app/shared/directives/store-image.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService, sidePanel } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { imagePreview, videoPlayer } from '@app/shared/shared.screens';
import { canWriteIn, isDeletedMessage, isInConversation } from '@common/conversations';
import { Environment } from '@common/environment';
import { fullName } from '@common/members';
import {
  POLL_TIME_MESSAGE,
  type Attachment,
  type BotAction,
  type BotOptions,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
  type SessionData,
  type SketchData,
} from '@common/wire/chats';
import type { Branding } from '@common/wire/club';
import type { CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { deletedMessageViewer, forwardMessage, messageInfo, pollDetails } from '../chats.screens';
import { parseBotAnswer } from '../data/bot-answer';
import { ChatAttachmentsService } from '../data/chat-attachments.service';
import { ChatService } from '../data/chat.service';
import { isBroadcastOutbox } from '../data/conversation-display';
import { JoinTeamService } from '../data/join-team.service';
import { linkTargets } from '../data/link-targets';
import { plainText } from '../data/message-text';
import {
  areShownTogether,
  disputedStatementId,
  fileKey,
  fillPlaceholders,
  findAddressee,
  isFewEmojis,
  marksMessagesByHand,
  userColour,
  usersWithReceipt,
} from '../data/message-view';
import { ModerationService } from '../data/moderation.service';
import { isChat } from '../data/recipients';
import { DisputeMessageComponent } from './dispute-message.component';
import { MessageOptionsComponent, type MessageOption } from './message-options.component';
import { MessageTouch } from './message-touch';
import { PollMessageComponent } from './poll-message.component';
import { ReadByComponent } from './read-by.component';
import { UsersViewedComponent } from './users-viewed.component';

/** Longer messages are cut off, with a button to read more. */
const MAX_UNFOLDED_LENGTH = 900;
/** The time after which the app asks whether the server has finished processing a file. */
const FILE_CHECK_DELAY_MS = 2000;

/**
 * Limits the names in the popover of readers. The rest are passed on as a number, so 14 readers
 * give 10 names and 4 others.
 */
const MAX_LISTED_READERS = 10;

/** The functions of the app that a button on an assistant's card may call. */
const allowedBotFunctions = [
  'achievements',
  'doRefresh',
  'switchClub',
  'myProfile',
  'brivelPay',
  'addEvent',
  'addContact',
  'support',
  'startChat',
  'appDesign',
  'homeTeams',
  'homeClubFixtures',
];

/**
 * The state of an attachment's tile. It isn't stored anywhere: `attachmentState` works it out from
 * the data each time the tiles are computed, so new file data is enough to change it.
 */
type AttachmentState = 'photo' | 'video' | 'document' | 'waiting' | 'uploadFailed' | 'processing';

/** A message in a chat. It also shows quotes, and previews of messages that aren't sent yet. */
@Component({
  selector: 'app-chat-message',
  imports: [
    ionic,
    BotMessageComponent,
    DisputeMessageComponent,
    NgTemplateOutlet,
    PollMessageComponent,
    SafePipe,
    StoreImageDirective,
    TranslatePipe,
    UserImageComponent,
    UsersViewedComponent,
  ],
  templateUrl: './chat-message.component.html',
  styleUrl: './chat-message.component.css',
  host: {
    '[class.quoting]': 'quotedFooter() || quotedInline()',
    '[style.--hue]': 'senderHue()',
    '(click)': 'textClicked($event)',
  },
})
export class ChatMessageComponent {
  private readonly account = inject(UserAccountService);
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly attaching = inject(ChatAttachmentsService);
  private readonly chats = inject(ChatService);
  private readonly chatOpener = inject(OpenChatService);
  private readonly clipboard = inject(ClipboardService);
  private readonly clubs = inject(ClubService);
  private readonly modals = inject(ModalService);
  private readonly moderation = inject(ModerationService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly pageOpener = inject(GotoPageService);
  private readonly popovers = inject(PopoverController);
  private readonly dates = inject(DateTimeService);
  private readonly joining = inject(JoinTeamService);
  private readonly router = inject(Router);

  readonly message = input.required<ConversationMessage>();
  readonly convUsers = input<readonly ConversationUser[]>([]);
  readonly conversation = input.required<Conversation>();
  readonly currentUser = input.required<CurrentUser>();
  /**
   * The address book, keyed by user account id. It may lack a person who is in `convUsers`, so
   * each lookup here has to cope with a missing entry.
   */
  readonly usersMap = input<ReadonlyMap<number, Person>>(new Map());
  /** The previous and the next message in the list. */
  readonly previousMessage = input<ConversationMessage>();
  readonly nextMessage = input<ConversationMessage>();
  /** Options that are sent to the support's assistant when it answers. */
  readonly bot = input<BotOptions>();
  /** True if the message is shown above the text field, because the person is answering it. */
  readonly quotedFooter = input(false, { transform: booleanAttribute });
  /** True if the message is shown as a quote in the answer to it. */
  readonly quotedInline = input(false, { transform: booleanAttribute });
  /** True if the message is only displayed, without any actions. */
  readonly inViewer = input(false, { transform: booleanAttribute });
  readonly branding = input<Branding | ''>('');
  /** Attachments of a message that isn't sent yet. Each has a button to remove it. */
  readonly attachments = input<readonly Attachment[]>();
  /** True if the whole text of a long message is shown. */
  readonly isExpanded = input(false);
  readonly inPushPreview = input(false, { transform: booleanAttribute });

  /**
   * Emitted both by the menu option and by the touch handler. This component keeps no quote
   * itself, so the parent has to react.
   */
  readonly quoteMe = output<void>();
  readonly goBot = output<void>();
  readonly joinTeam = output<{
    message: ConversationMessage;
    convUsers: readonly ConversationUser[];
    link: string;
  }>();
  /**
   * Emitted when "delete" is chosen in the menu. Nothing is deleted here.
   */
  readonly markDeleted = output<ConversationMessage>();
  readonly messageResolved = output<ConversationMessage>();
  /**
   * Asks the parent to show the whole text. The text stays cut off until the parent sets
   * `isExpanded` to true, because no such state is kept here.
   */
  readonly unfoldedClicked = output<ConversationMessage>();
  /** The index of the attachment to remove. */
  readonly removeAttachment = output<number>();
  readonly clearQuoted = output<void>();

  /**
   * False when the chat has no data about the current user, so deleting and answering aren't
   * offered then.
   */
  private readonly isInChat = computed(() => {
    const own = this.conversation().userConversationData;
    return !!own && isInConversation(own);
  });
  /**
   * Needs three things at once: the person is in the chat, may write in it, and the chat isn't the
   * outbox of a broadcast. Both the swipe or touch action for quoting and the "quote" option rely
   * on it.
   */
  private readonly canAnswer = computed(() => {
    const chat = this.conversation();
    return this.isInChat() && canWriteIn(chat, this.currentUser().userAccountId) && !isBroadcastOutbox(chat);
  });
  /**
   * Guards `messageOptions` against opening a second menu. It is a plain field, because it is read
   * and written in that method alone.
   */
  private isMenuOpen = false;
  /**
   * The conditions are passed as functions, so they are evaluated at the time of a touch. Reading
   * the required inputs directly in this initialiser would throw, since they have no value until
   * the component is bound.
   */
  protected readonly touch = new MessageTouch({
    isEnabled: () => !this.quotedFooter() && !this.quotedInline() && !this.inViewer() && !this.isDeleted(),
    canQuote: () => this.isSent() && this.canAnswer(),
    canShowDetails: () => this.isSent() && this.fromCurrentUser(),
    openMenu: (event) => void this.messageOptions(event),
    quote: () => this.quoteMe.emit(),
    showDetails: () => void this.openMessageDetail(),
  });
  protected readonly isImageUrl = isImageUrl;

  /**
   * Matched by the id within the conversation, not by the account id. It is undefined if the
   * sender isn't in `convUsers`, and the signals below then fall back on the message itself.
   */
  protected readonly convUser = computed(() =>
    this.convUsers().find(
      ({ conversationUserId }) => conversationUserId === this.message().conversationUserId,
    ),
  );
  /**
   * The account id from the conversation's list wins over the one in the message. The name, the
   * colour and the question of whether the message is the person's own all depend on this value.
   */
  protected readonly senderId = computed(
    () => this.convUser()?.userAccountId ?? this.message().userAccountId,
  );
  protected readonly fromCurrentUser = computed(() => this.senderId() === this.currentUser().userAccountId);
  protected readonly userFromMap = computed(() => this.usersMap().get(this.senderId()));
  /** Until the address book is loaded, only the first name is known. */
  protected readonly sender = computed(
    () =>
      this.userFromMap() ?? {
        userAccountId: this.senderId(),
        firstName: this.convUser()?.firstName ?? '',
        lastName: '',
      },
  );
  /**
   * Tries the full name from the address book, then the first name from the conversation. If the
   * sender is in neither, a non-breaking space takes the place of the name.
   */
  protected readonly senderName = computed(() => {
    const sender = this.userFromMap();
    return sender ? fullName(sender) : (this.convUser()?.firstName ?? '\u00a0');
  });
  protected readonly senderHue = computed(() => userColour(this.senderId()));
  /**
   * The older message is passed first, both here and in `lastMessageFromUser`. Together the two
   * signals mark the start and the end of a run of messages that are shown as one block.
   */
  protected readonly firstMessageFromUser = computed(
    () => !areShownTogether(this.previousMessage(), this.message()),
  );
  protected readonly lastMessageFromUser = computed(
    () => !areShownTogether(this.message(), this.nextMessage()),
  );
  /** In a chat between two people, messages show no names. `convUsers` also contains people who have left. */
  protected readonly isGroup = computed(() => this.convUsers().length > 2);

  protected readonly sentTime = computed(() => this.dates.toFormat(this.message().sentTimestamp, 'HH:mm'));
  protected readonly isDeleted = computed(() => isDeletedMessage(this.message()));
  protected readonly deletedByMe = computed(
    () => this.message().deletorId === this.currentUser().userAccountId,
  );
  private readonly isWithSupport = computed(
    () => this.conversation().addressBookId === this.clubs.SUPPORT_USER.addressBookId,
  );
  /** The server only sends the content of a deleted message to people who may still see it. */
  protected readonly canViewDeleted = computed(() => {
    const { message, attachments } = this.message();
    return !!message || attachments.length > 0;
  });
  /**
   * Empty unless the message is marked as a status message and also has text. The sender comes
   * from the address book if possible, otherwise from the conversation's list.
   */
  protected readonly statusMessageText = computed(() => {
    const { statusMessage, message } = this.message();
    if (!statusMessage || !message) return '';
    const sender = this.userFromMap() ?? this.convUser();
    return this.chats.prepareStatusMessage(message, this.conversation(), sender, this.fromCurrentUser());
  });

  /**
   * An answer of the support's assistant, which can contain a card with buttons. In other chats such cards are ignored,
   * because their buttons can open things in the app.
   */
  private readonly assistantAnswer = computed(() => {
    const { message, userAccountId } = this.message();
    // Both conditions are needed: the sender is the support account, and the chat is the one with
    // the support. A message containing `<!--` from somebody else is therefore never parsed as a
    // card, and is handled as ordinary text.
    const isFromSupport = userAccountId === this.clubs.SUPPORT_USER.userAccountId && this.isWithSupport();
    const hasCard = isFromSupport && message?.includes('<!--');
    return hasCard ? parseBotAnswer(message) : undefined;
  });
  protected readonly isDisputeMessage = computed(() => !!disputedStatementId(this.message()));
  protected readonly botMessage = computed(() => this.assistantAnswer()?.card);
  /**
   * Turns a fraction into a whole percentage for support users, so 0.874 becomes 87. A confidence
   * that is missing or 0 gives undefined.
   */
  protected readonly botConfidence = computed(() => {
    const { confidence } = this.assistantAnswer() ?? {};
    return this.isSupport() && confidence ? Math.round(100 * confidence) : undefined;
  });
  /**
   * The text that everything else builds on: formatting, length, emoji check, copying and the
   * "copy" option. The text beside an assistant's card replaces the raw message, so the card's own
   * markup isn't shown or copied.
   */
  private readonly messageText = computed(() => {
    const message = this.assistantAnswer()?.text ?? this.message().message;
    // This text merely announces a poll. Returning an empty string makes `hasText` false, so
    // "copy" isn't offered for it.
    if (message === POLL_TIME_MESSAGE) return '';

    const addressee = findAddressee(this.senderId(), this.convUsers(), this.currentUser());
    // The entry in the address book is preferred as it has the full name. Without one, the
    // addressee from the conversation fills the placeholders.
    const addresseeWithFullName = addressee && this.usersMap().get(addressee.userAccountId);
    const clubName = this.clubs.getCurrentClub().title;
    return fillPlaceholders(message ?? '', addresseeWithFullName ?? addressee, clubName);
  });
  /**
   * The text if it is free of markup, links and emphasis. Most messages are like that, and don't have to be sanitised.
   */
  protected readonly textWithoutMarkup = computed(() =>
    /[<&.@:]/.test(this.messageText()) ? undefined : this.messageText(),
  );
  protected readonly formattedText = computed(() => linkText(this.messageText(), 'andFormat'));
  protected readonly hasText = computed(() => !!this.messageText());
  /**
   * A text of exactly 900 characters is shown whole, and one of 901 is cut off. The viewer has no
   * actions, so it shows the whole text at any length.
   */
  protected readonly isShortened = computed(
    () => this.messageText().length > MAX_UNFOLDED_LENGTH && !this.isExpanded() && !this.inViewer(),
  );
  protected readonly shortEmojiMessage = computed(() => isFewEmojis(this.messageText()));
  /**
   * Compares the raw message, because `messageText` is already empty for polls. It becomes false
   * as soon as the poll's data is in the message.
   */
  protected readonly isPollLoading = computed(
    () => this.message().message === POLL_TIME_MESSAGE && !this.message().poll,
  );

  /** The files of an unsent message that the server has finished processing, by their `fileKey`. */
  private readonly processedFiles = signal<ReadonlyMap<string, Partial<Attachment>>>(new Map());
  /**
   * The `attachments` input wins over the files in the message, even if it is an empty list.
   */
  protected readonly attachmentTiles = computed(() => {
    const attachments = this.attachments() ?? this.message().attachments ?? [];
    return attachments.map((attachment) => {
      const processedData = this.processedFiles().get(fileKey(attachment));
      // The order of the spreads matters: data that the server delivered later must overwrite the
      // fields of the original attachment. The kind is worked out from the merged result, so a
      // processed file changes from "processing" to "photo" or "video" by itself.
      const displayedAttachment = { ...withDisplayData(attachment), ...processedData };
      return { attachment: displayedAttachment, kind: attachmentState(displayedAttachment) };
    });
  });
  protected readonly quotedMessage = computed(() => this.message().quotedMessage);

  protected readonly sendFailed = computed(() => !!this.message().sendFailed);
  /**
   * Messages that aren't sent yet have an id of 0 or less. Most options in the menu depend on
   * this, as does the place where processed file data is stored.
   */
  protected readonly isSent = computed(() => this.message().conversationMessageId > 0);
  protected readonly viewed = computed(
    () => usersWithReceipt(this.message(), this.convUsers(), 'viewedId').length > 0,
  );
  /**
   * A viewed message counts as delivered too, even if no receipt of delivery is found.
   */
  protected readonly isDelivered = computed(
    () => this.viewed() || usersWithReceipt(this.message(), this.convUsers(), 'deliveredId').length > 0,
  );
  /**
   * The order of the checks decides. A message with id 0 whose sending failed would also match
   * "waiting", so the failure is checked first. In the same way "read" comes before "delivered",
   * because a read message is both.
   */
  protected readonly deliveryState = computed(() => {
    if (this.sendFailed()) return 'failed';
    if (!this.isSent()) return 'waiting';
    if (this.viewed()) return 'read';
    return this.isDelivered() ? 'delivered' : 'sent';
  });
  /**
   * Pairs each reader with their contact for the popover and the row of readers. The current user
   * is left out, and so is anybody missing from the address book, so this list can be shorter than
   * the one behind `viewed`.
   */
  private readonly readers = computed(() =>
    usersWithReceipt(this.message(), this.convUsers(), 'viewedId')
      .filter(({ userAccountId }) => userAccountId !== this.currentUser().userAccountId)
      .flatMap((conversationUser) => {
        const contact = this.usersMap().get(conversationUser.userAccountId);
        return contact ? [{ contact, data: conversationUser }] : [];
      }),
  );
  /** The people who have read the person's own latest message in a group. */
  protected readonly usersViewed = computed(() => {
    // A message without a successor is taken to be the latest. The list therefore has to pass
    // `nextMessage`, or each of the person's own messages in a group would show its readers.
    const isLatestMessage = !this.nextMessage() && !this.inViewer();
    const showsReaders = this.fromCurrentUser() && this.isGroup() && isLatestMessage;
    return showsReaders ? this.readers().map(({ contact }) => contact) : [];
  });

  protected readonly isSupport = computed(() => !!this.currentUser() && this.account.isSupportUser());
  /**
   * Shown to support users only. A dash means that the sender's settings aren't known, while an
   * empty text means that the settings are there but contain no versions.
   */
  protected readonly appVersionsText = computed(() => {
    if (!this.isSupport()) return '';
    const contact = this.userFromMap() as Partial<CurrentUser> | undefined;
    if (!contact?.brivelSettings) return '–';
    const { appVersions } = contact.brivelSettings;
    return appVersions ? JSON.stringify(appVersions) : '';
  });
  /**
   * Applies to people who mark messages by hand. With a `viewedId` of 40, message 42 from somebody
   * else can be resolved, but message 40 can't, because it already counts as read.
   */
  protected readonly canResolve = computed(() => {
    const reader = this.conversation().userConversationData;
    if (!reader || !marksMessagesByHand(this.currentUser())) return false;

    const { conversationMessageId, conversationUserId } = this.message();
    const isUnread = reader.viewedId < conversationMessageId;
    const isFromSomebodyElse = reader.conversationUserId !== conversationUserId;
    return isUnread && isFromSomebodyElse;
  });

  constructor() {
    // Runs again whenever the tiles change. The cleanup stops the earlier timer before that and
    // when the component is destroyed, so at most one timer is waiting. With no unfinished tile,
    // no timer is started.
    effect((onCleanup) => {
      if (!this.attachmentTiles().some(isBeingProcessed)) return;
      const timer = setTimeout(() => void this.checkUnfinishedFiles(), FILE_CHECK_DELAY_MS);
      onCleanup(() => clearTimeout(timer));
    });
  }

  /** Runs the action of a button on the assistant's card. */
  protected async runCardAction({ funcName, appPath, externalLink = '' }: BotAction): Promise<void> {
    const isAllowedFunction = allowedBotFunctions.includes(funcName ?? '');
    // A function that isn't in the list is replaced by undefined rather than ending the method, so
    // the button's `appPath` or web address can still be used.
    const appLink = { funcName: isAllowedFunction ? funcName : undefined, appPath };
    const isWebAddress = /^https?:\/\//i.test(externalLink);
    if (this.pageOpener.canOpen(appLink)) {
      await this.pageOpener.open(appLink);
    } else if (isWebAddress) {
      await this.browser.openUrl(externalLink);
    }
  }

  /** Opens the menu with everything that the person can do with the message. */
  protected async messageOptions(event: Event): Promise<void> {
    // Comes before the check below, so that a second event for the same press is also kept from
    // the browser and from parent elements.
    event.preventDefault();
    event.stopPropagation();
    // Some devices report a long press as a second event, so the menu may already be open.
    if (this.inViewer() || this.isDeleted() || this.isMenuOpen) return;

    // Set before the first `await`. Creating the menu takes time, and a second event that arrives
    // meanwhile would otherwise open another one.
    this.isMenuOpen = true;
    const isLongPress = event.type !== 'click';
    // Without this, lifting the finger after the long press would close the menu at once.
    if (isLongPress) {
      ignoreNextClick();
    }
    const menu = await this.popovers.create({
      component: MessageOptionsComponent,
      componentProps: { options: this.availableOptions(), copyText: () => this.copyText() },
      event,
      // After a long press the menu opens at the finger, because there may be no room below a long message.
      reference: isLongPress ? 'event' : 'trigger',
    });
    await menu.present();
    const { data: chosenOption } = await menu.onDidDismiss<MessageOption>();
    // Reset before the option runs, so a slow action, such as a forwarding dialog that stays open,
    // doesn't block the menu.
    this.isMenuOpen = false;
    if (chosenOption) {
      await this.runOption(chosenOption);
    }
  }

  /**
   * Lists the options in the order in which they are returned. A text message that failed to send
   * gives "copy" and "removeUnsent". The person's own sent text, in a chat where they may write,
   * gives "quote", "copy", "forward", "info" and "delete".
   */
  private availableOptions(): MessageOption[] {
    const { poll } = this.message();
    const isOwn = this.fromCurrentUser();
    const isSent = this.isSent();
    // Own messages can be deleted by their sender, and those of others by a moderator. Either way
    // the message must be sent and the person must still be in the chat.
    const canDelete =
      isSent && this.isInChat() && (isOwn || this.moderation.canModerate(this.conversation()));
    const options: { option: MessageOption; isAvailable: boolean }[] = [
      { option: 'testBot', isAvailable: this.isSupport() && isSent && this.isWithSupport() },
      { option: 'pollDetails', isAvailable: !!poll },
      { option: 'quote', isAvailable: isSent && this.canAnswer() },
      { option: 'copy', isAvailable: this.hasText() },
      { option: 'markUnread', isAvailable: isSent && !isOwn },
      { option: 'forward', isAvailable: isSent && !poll },
      { option: 'removeUnsent', isAvailable: !isSent && this.sendFailed() },
      { option: 'info', isAvailable: isSent && isOwn },
      { option: 'delete', isAvailable: canDelete },
    ];
    return options.filter(({ isAvailable }) => isAvailable).map(({ option }) => option);
  }

  private async runOption(option: MessageOption): Promise<void> {
    const message = this.message();
    // The `Record` type requires an entry for each `MessageOption`, so adding an option without an
    // action fails to compile. Some actions return a promise and others nothing, and `await` below
    // handles both.
    const actions: Record<MessageOption, () => unknown> = {
      testBot: () => this.goBot.emit(),
      pollDetails: () => this.openPollDetails(),
      quote: () => this.quoteMe.emit(),
      copy: () => undefined, // the menu has already copied the text
      markUnread: () => this.chats.markUnread(message.conversationId),
      forward: () => this.forwardMessage(),
      removeUnsent: () => this.attaching.removeUnsent(message),
      info: () => this.openMessageDetail(),
      delete: () => this.markDeleted.emit(message),
    };
    const runAction = actions[option];
    await runAction();
  }

  private async openPollDetails(): Promise<void> {
    const { poll } = this.message();
    if (poll) {
      await this.modals.open(pollDetails, { poll, usersMap: this.usersMap() });
    }
  }

  private async copyText(): Promise<void> {
    // The clipboard gets the text without markup, after the placeholders have been filled in.
    const text = plainText(this.messageText());
    await this.clipboard.write({ string: text }, text);
  }

  private async forwardMessage(): Promise<void> {
    const inputs = { forwardMessage: this.message(), fromShare: true };
    const style = { ...bottomSheet, backdropDismiss: false };
    const result = await this.modals.open(forwardMessage, inputs, style);
    // A dialog closed without a result gives an empty list, and then no chat is opened.
    const [firstRecipient, ...otherRecipients] = result?.messageRecipients ?? [];
    const isOnlyRecipient = !otherRecipients.length;
    // Opens the chat if the message went to exactly one recipient and that recipient is an
    // existing chat. With two or more recipients there is no single chat to go to, so the person
    // stays here.
    if (firstRecipient && isChat(firstRecipient) && isOnlyRecipient) {
      await this.chatOpener.openConversation(firstRecipient.conversationId);
    }
  }

  protected textClicked(event: Event): void {
    // The click may land on an element inside the link, so the nearest enclosing link is looked
    // up. Other clicks, including those on ordinary links, are left alone.
    const link = (event.target as Element).closest('a.internalLink');
    if (!link) return;

    event.preventDefault();
    event.stopPropagation();
    const path = inAppPath(link.getAttribute('data-href')) ?? '';
    // A path with ".." could lead out of `/app` after it is resolved, so it isn't passed to the
    // router. Such a link is handled by its `data-link` instead, like one without a path.
    const isPageOfApp = path.startsWith('/app') && !path.includes('..');
    if (isPageOfApp) {
      void this.router.navigateByUrl(path);
    } else {
      void this.openInternalLink(link.getAttribute('data-link') ?? '');
    }
  }

  protected unfold(event: Event): void {
    event.stopPropagation();
    this.unfoldedClicked.emit(this.message());
  }

  protected async openPreview(event: Event, { sketchData }: Attachment): Promise<void> {
    event.stopPropagation();
    const { imageSource = '', title = '' } = sketchData ?? {};
    const inputs = { imageSource: toMediaUrl(imageSource), description: title };
    await this.modals.open(imagePreview, inputs, { cssClass: 'image-preview-modal' });
  }

  protected async playVideo(event: Event, { sketchData }: Attachment): Promise<void> {
    event.stopPropagation();
    if (!sketchData) return;

    const { externalFilePath, imageSource = '', title = '' } = sketchData;
    const source = `${Environment.mediaStorage}/${externalFilePath}`;
    const video = { source, poster: toMediaUrl(imageSource), title };
    await this.modals.open(videoPlayer, video, { cssClass: 'image-preview-modal' });
  }

  protected async openViewer(event: Event, { sessionData }: Attachment): Promise<void> {
    event.stopPropagation();
    event.preventDefault();
    // The PDF is preferred to the stored file. `||` is used, so an empty PDF address also falls
    // back on `resourceLocation`. If both are missing, a message tells the person that the
    // document can't be opened.
    const documentPath = sessionData?.pdfUrl || sessionData?.resourceLocation;
    if (documentPath) {
      await this.browser.openUrl(`${Environment.clubFiles}/${documentPath}`, sessionData?.title);
    } else {
      await this.alerts.showMessage(undefined, 'chatView.cantEnlarge', 'Ok', { backdropDismiss: false });
    }
  }

  protected uploadError(event: Event): Promise<void> {
    return this.explainFileError(event, 'uploadFailed');
  }

  protected processingError(event: Event): Promise<void> {
    return this.explainFileError(event, 'processingFailed');
  }

  protected async resend(event: Event): Promise<void> {
    event.stopPropagation();
    await this.attaching.resend(this.message(), this.conversation());
  }

  protected async showRead(event: Event): Promise<void> {
    event.stopPropagation();
    const readers = this.readers();
    const listedReaders = readers.slice(0, MAX_LISTED_READERS);
    const popover = await this.popovers.create({
      component: ReadByComponent,
      componentProps: { whoReadThis: listedReaders, others: readers.length - listedReaders.length },
      event,
    });
    await popover.present();
  }

  protected async viewDeleted(event: Event): Promise<void> {
    event.stopPropagation();
    const inputs = { message: this.message(), conversation: this.conversation() };
    const chatToOpen = await this.modals.open(deletedMessageViewer, inputs, bottomSheet);
    // The viewer returns a chat only if the person wants to go to one. It may not exist yet, which
    // is why it is found or created before it is opened.
    if (!chatToOpen) return;

    const chat = await this.chats.createOrFindConversation(chatToOpen);
    if (chat) {
      await this.chatOpener.openConversation(chat.conversationId);
    }
  }

  private async openMessageDetail(): Promise<void> {
    if (!this.fromCurrentUser()) return;
    const inputs = { message: this.message(), conversation: this.conversation() };
    await this.modals.open(messageInfo, inputs, sidePanel);
  }

  /**
   * Tries the kinds of links in turn, and the first match ends the method. A link that matches
   * none of them is ignored.
   */
  private async openInternalLink(link: string): Promise<void> {
    if (link === 'contact:myProfile') {
      await this.joining.openProfileInChat(this.conversation());
      return;
    }
    // Known targets are compared with the whole link. One that can't be opened at the moment is
    // dropped, and isn't tried as another kind of link.
    const linkTarget = linkTargets.find(({ ourUrl }) => ourUrl === link);
    if (linkTarget) {
      if (this.pageOpener.canOpen(linkTarget)) {
        await this.pageOpener.open(linkTarget);
      }
      return;
    }
    // `calendar/events/123` gives the number 123. The fallback to an empty list lets the
    // destructuring work when nothing matches.
    const [, eventFixtureId] = /^calendar\/events\/(\d+)$/.exec(link) ?? [];
    if (eventFixtureId) {
      await this.chatOpener.navToParamFake({ event: Number(eventFixtureId) });
      return;
    }
    // Splits at the first colon after one of the three names: `report:12` gives "report" and "12".
    // The name itself becomes the function to open, so it has to be one that the page service
    // knows.
    const [, reportType, reportId] = /^(reportedPost|report|editreport):(.+)$/.exec(link) ?? [];
    if (reportType) {
      await this.pageOpener.open({ funcName: reportType, funcData: reportId });
      return;
    }
    const isTeamInvitation = /^join:team.\d+$/.test(link);
    if (isTeamInvitation) {
      // For a link like `join:team.45`. The parent handles joining, and gets the message and the
      // members along with the link.
      this.joinTeam.emit({ message: this.message(), convUsers: this.convUsers(), link });
    }
  }

  private async explainFileError(event: Event, errorKey: 'uploadFailed' | 'processingFailed'): Promise<void> {
    event.stopPropagation();
    void this.alerts.showMessage(`chatView.${errorKey}.header`, `chatView.${errorKey}.message`);
  }

  private async checkUnfinishedFiles(): Promise<void> {
    const message = this.message();
    // The list is taken before the first request. The tiles can be recomputed while the loop
    // waits, without changing which files are asked about.
    const unfinishedTiles = this.attachmentTiles().filter(isBeingProcessed);
    for (const { attachment } of unfinishedTiles) {
      // The file has no id until it is uploaded.
      const isUploaded = attachment.contentId > 0;
      if (isUploaded) {
        await this.updateProcessedFile(attachment, message);
      }
    }
  }

  /** Asks the server for the data of a file, and shows the file if the server has finished processing it. */
  private async updateProcessedFile(attachment: Attachment, message: ConversationMessage): Promise<void> {
    const { sketch, session } = await this.loadFileData(attachment);
    // A picture or video counts as processed once it has a file path, and a document once it has a
    // `resourceLocation`. Until then nothing is stored, and the tile stays as it is.
    const isProcessed = !!sketch?.externalFilePath || !!session?.resourceLocation;
    if (!isProcessed) return;

    // The data of a sent message goes to the chat service, identified by conversation, message and
    // file. An unsent message has no valid id yet, so its data stays in this component.
    if (this.isSent()) {
      const { conversationId, conversationMessageId } = message;
      const messageAndFile = { conversationId, conversationMessageId, contentId: attachment.contentId };
      await this.chats.processAttachmentData(messageAndFile, sketch, session);
    } else {
      const processedData = sketch ? { sketchData: sketch } : { sessionData: session };
      // A new map is needed, because a signal ignores an update that returns the same object. The
      // new entry comes last and replaces an older one for the same file. The tiles then
      // recompute, and if the picture still isn't ready, the effect starts another timer.
      this.processedFiles.update((files) => new Map([...files, [fileKey(attachment), processedData]]));
    }
  }

  private loadFileData(file: Attachment): Promise<{ sketch?: SketchData; session?: SessionData }> {
    const isDocument = file.contentType === 'SessionEntity';
    if (isDocument) return this.chats.getSessionEntityJson(file.contentId);
    // Pictures and videos.
    return this.chats.getCustomPracticeJson(file.contentId);
  }
}

/** Fills in the fields that the template shows. A file that was just picked has the same data in other fields. */
function withDisplayData(attachment: Attachment): Attachment {
  // `contentData` holds either kind of data, and `contentType` tells which. Named fields win over
  // it: a document with nothing but `contentData` gets that as `sessionData`, and no `sketchData`.
  // The final `?? undefined` turns null into undefined.
  const { sketchData, sketch, sessionData, session, contentData, contentType } = attachment;
  const isPictureOrVideo = contentType === 'CustomPractice';
  const pictureData = isPictureOrVideo ? (contentData as Attachment['sketchData']) : undefined;
  const documentData = isPictureOrVideo ? undefined : (contentData as Attachment['sessionData']);
  return {
    ...attachment,
    sketchData: sketchData ?? sketch ?? pictureData ?? undefined,
    sessionData: sessionData ?? session ?? documentData ?? undefined,
  };
}

/** Whether the server may still be creating the picture of an attachment. */
function isBeingProcessed(tile: { attachment: Attachment; kind: AttachmentState }): boolean {
  const { sessionData } = tile.attachment;
  const hasNoPictureYet = !!sessionData?.externalFilePath && !sessionData.resourceLocation;
  const isUnfinishedDocument = tile.kind === 'document' && hasNoPictureYet;
  // "uploadFailed" is included because it only means that the file path is missing, and the server
  // may supply that path later.
  return tile.kind === 'processing' || tile.kind === 'uploadFailed' || isUnfinishedDocument;
}

/**
 * Picture data is checked before document data, so an attachment with both is a picture or video.
 * With neither, it is still waiting. The file path is checked before the image source, because
 * without a file there is nothing to show.
 */
function attachmentState({ sketchData, sessionData }: Attachment): AttachmentState {
  if (!sketchData) return sessionData ? 'document' : 'waiting';
  if (!sketchData.externalFilePath) return 'uploadFailed';
  const hasOnlyPlaceholder = sketchData.imageSource?.includes('/cp');
  if (hasOnlyPlaceholder) return 'processing';
  return sketchData.mimeType.includes('video') ? 'video' : 'photo';
}
