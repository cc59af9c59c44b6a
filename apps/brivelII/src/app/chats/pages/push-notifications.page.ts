import { NgTemplateOutlet } from '@angular/common';
import {
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  linkedSignal,
  type OnDestroy,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { FolderFile } from '@app/club-folders/data/folder.service';
import { memberPicker } from '@app/contacts/contacts.screens';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ChooseTeamService } from '@app/contacts/data/choose-team.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ConnectionBannerService } from '@app/home/data/connection-banner.service';
import { MassDeleteService } from '@app/member/data/mass-delete.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toWebUrl } from '@app/platform/data/urls';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UploadPreviewComponent } from '@app/shared/components/upload-progress.component';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { RightPaneService } from '@app/shared/data/right-pane.service';
import { GrowsDirective } from '@app/shared/directives/grows.directive';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { bottomSheet, ModalService } from '@app/shared/modal.service';
import { explainClubDocuments } from '@app/shared/shared.screens';
import { Task } from '@app/shared/task';
import { SponsorsService } from '@app/website/data/sponsors.service';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { fullName, guardianIdsOf } from '@common/members';
import { wait } from '@common/wait';
import { type Attachment, BROADCAST_CHAT_ID, ChatType, type Conversation } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import { IonNav } from '@ionic/angular/ion-nav';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { type AdminSource, chooseRecipients, mailPreview, type SavedList } from '../chats.screens';
import { ChatMessageComponent } from '../components/chat-message.component';
import { EmojiPanelComponent } from '../components/emoji-panel.component';
import { PreparedTextComponent } from '../components/prepared-text.component';
import { RecipientChipsComponent } from '../components/recipient-chips.component';
import { AttachmentSheetService } from '../data/attachment-sheet.service';
import { type BroadcastRecipients, BroadcastService } from '../data/broadcast.service';
import { ChatService } from '../data/chat.service';
import { toAttachment } from '../data/club-document';
import { internalLink, type LinkTarget, linkTargets, notificationLink } from '../data/link-targets';
import { escapeTypedText, plainText, replaceItalicsIfNotUrlOrEmail } from '../data/message-text';
import { isChat, isPerson, personRecipient, type Recipient } from '../data/recipients';
import { itemAttachments, previewOfItem, type SharingItem, sharingText } from '../data/sharing-item';

const broadcastTarget = { currentChatId: BROADCAST_CHAT_ID };
/** The delay before the chat opens, so that the person can read that the message was sent. */
const OPEN_CHAT_DELAY_MS = 3000;
/** The id of the message that sending has failed. With this id, it is removed when the person tries again. */
const SEND_ERROR_TOAST = 'message-refused';

const clubMailLink = () => {
  const { clubMailPage } = Environment;
  return clubMailPage
    ? markup`<a href="${clubMailPage}" target="_system" rel="noopener noreferrer">Brivelmail</a>`
    : 'Brivelmail';
};

const findLinkTarget = (wanted: string) =>
  linkTargets.find(({ value }) => value === wanted) ?? (linkTargets[0] as LinkTarget);

/**
 * Writes to many people at once: a chat message to each of them, or only a notification. Beside a table of members,
 * this page can also delete the selected members.
 */
@Component({
  selector: 'app-push-notifications',
  imports: [
    ionic,
    ChatMessageComponent,
    DateTimePipe,
    EmojiPanelComponent,
    GrowsDirective,
    InvalidDirective,
    ModalHeadComponent,
    NgTemplateOutlet,
    PreparedTextComponent,
    RecipientChipsComponent,
    TranslatePipe,
    UploadPreviewComponent,
  ],
  templateUrl: './push-notifications.page.html',
  styleUrl: './push-notifications.page.css',
})
export class PushNotificationsComponent extends FormScreen<boolean> implements OnDestroy {
  private readonly addressBook = inject(AddressBookService);
  private readonly broadcasts = inject(BroadcastService);
  private readonly chats = inject(ChatService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly labels = inject(ContactLabelService);
  private readonly language = inject(LanguageService);
  private readonly massDelete = inject(MassDeleteService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly products = inject(ClubProductsService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly resolution = inject(ResolutionService);
  private readonly sheet = inject(AttachmentSheetService);
  private readonly sponsors = inject(SponsorsService);
  private readonly stack = inject(IonNav, { optional: true });
  private readonly teams = inject(ChooseTeamService);
  private readonly toasts = inject(ToastService);

  readonly sendType = input<'broadcast' | 'notification'>('broadcast');
  /** Whether the person can switch between a message and a notification. */
  readonly showChoice = input(true);
  readonly isModal = input(false);
  /** Recipients that were chosen before this page was opened. The person can't change them. */
  readonly recipientUserAccounts = input<Contact[]>();
  /** A saved list of recipients, to write to them again. The list is then saved again with the same name. */
  readonly savedList = input<SavedList>();
  readonly event = input<EventFixture>();
  /** Which of the event's participants receive the message, such as "available". */
  readonly messageType = input<string>();
  readonly sharingItem = input<SharingItem>();
  readonly suggestedMessage = input<string>();
  readonly suggestedLink = input<string>();
  readonly forFines = input<boolean>();
  readonly forDonations = input<boolean>();
  /** Which table or page has opened this one. */
  readonly adminSource = input<AdminSource>();
  /** The members who get the message while no row of the table is selected. */
  readonly userAccountsIds = input<number[]>();
  /** True if this page deletes the members that are selected in the table, instead of writing to them. */
  readonly isMassDelete = input<boolean>();
  /** Called when this page is beside a table and the person closes it. */
  readonly callBack = input<() => unknown>();

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly isSupportUser = inject(UserAccountService).isSupportUser();
  /** Phones and tablets have emojis on their own keyboard. */
  protected readonly showsEmojiButton =
    !this.resolution.isMobileResolution && !inject(PlatformService).isNative;
  protected readonly emojiOpen = signal(false);
  private readonly messageField = viewChild<ElementRef<HTMLTextAreaElement>>('field');

  protected readonly type = linkedSignal(() => this.sendType());
  /**
   * True if this page was opened from the form for a fine or a donation, which only happens on phones. Closing the page
   * then leads back to that form.
   */
  protected get isInForm(): boolean {
    return !!this.stack && this.resolution.isMobileResolution && !!(this.forFines() || this.forDonations());
  }
  protected readonly isBroadcast = computed(() => this.type() === 'broadcast');
  protected readonly title = computed(() => {
    if (this.isMassDelete()) return 'massDelete.title';
    return `sendNotifications.title.${this.sharingItem() ? 'share' : this.type()}`;
  });
  private readonly selectedInTable = toSignal(this.products.getSelectedUsers(), { initialValue: [] });
  /** True if the message goes to the members that are selected in the table beside this page. */
  protected readonly usesTableSelection = computed(
    () => !!this.adminSource() && !this.recipientUserAccounts(),
  );
  private readonly ownUserAccountId = computed(() => this.currentUser().userAccountId);
  /**
   * The recipients. They depend on the sender's id and not on the whole user, because a change of other data would
   * reset them.
   */
  protected readonly recipients = linkedSignal<Recipient[]>(() => {
    const given = this.recipientUserAccounts() ?? this.savedList()?.members;
    const contacts = given ?? (this.usesTableSelection() ? this.selectedInTable() : []);
    const own = this.ownUserAccountId();
    // People can't write to themselves, but they can be among the members to delete.
    const others = contacts.filter(({ userAccountId }) => userAccountId !== own || this.isMassDelete());
    const teams = (!this.recipientUserAccounts() && this.savedList()?.teams) || [];
    return [...teams, ...others.map((contact) => personRecipient(contact))];
  });
  protected readonly defaultUserAccountIds = computed(
    () => (!this.recipients().length && this.userAccountsIds()) || [],
  );
  protected readonly showSearchTerm = signal('');
  /** The number of people who will get the message. Undefined if nobody is chosen, and until it is calculated. */
  protected readonly totalRecipients = signal<number | undefined>(undefined);

  protected readonly eventKind = computed(() => {
    const { eventType = '' } = this.event() ?? {};
    return ['Fixture', 'Training'].includes(eventType) ? eventType : 'other';
  });
  /** A text that fits the event, so that managers don't have to write the same question each time. */
  private readonly suggestedText = computed(() => {
    const suggested = this.suggestedMessage();
    if (suggested) return suggested;
    const event = this.event();
    if (!event || this.isBroadcast()) return '';
    return this.language.text(`sendNotifications.suggested.${this.eventKind()}`, { title: event.title });
  });
  protected readonly messageText = linkedSignal(() => this.suggestedText());
  /** Markup that is sent with the text, such as the cards of a prepared answer. */
  protected readonly preparedText = signal('');
  protected readonly items = linkTargets;
  private readonly defaultLinkType = computed(() => {
    const isAboutMoney = ['paymentsCenter', 'chasePayments'].includes(this.adminSource() ?? '');
    return isAboutMoney || this.forFines() ? 'payments' : 'webAddress';
  });
  protected readonly selectedLink = linkedSignal<string, LinkTarget>({
    source: this.defaultLinkType,
    computation: (first, before) => before?.value ?? findLinkTarget(first),
  });
  protected readonly canChooseLink = computed(
    () => !this.event() && !this.sharingItem() && !this.forDonations(),
  );
  protected readonly webAddress = linkedSignal(() => this.suggestedLink() ?? '');
  protected readonly teamToJoin = signal<ContactLabel | undefined>(undefined);
  protected readonly isInvalidWebAddress = computed(
    () => !!this.webAddress().trim() && !toWebUrl(this.webAddress()),
  );
  protected readonly showNotification = signal(true);
  protected readonly copyViaEmail = signal(false);
  protected readonly saveList = linkedSignal(() => !!this.savedList());
  protected readonly saveListName = linkedSignal(() => this.savedList()?.title ?? '');
  /** True if the message only goes to existing chats. Then there is no need to save the recipients as a list. */
  protected readonly hasOnlyChatRecipients = computed(
    () => this.recipients().length > 0 && this.recipients().every(isChat),
  );
  private readonly savesRecipientsAsList = computed(() => this.saveList() && !this.hasOnlyChatRecipients());
  protected readonly attachments = signal<Attachment[]>([]);
  private readonly pickedFiles = toSignal(this.picker.getChatFiles(BROADCAST_CHAT_ID), { initialValue: [] });
  /** The number of files that aren't sent, because a notification only contains text. */
  protected readonly unsentFileCount = computed(() =>
    this.isBroadcast() ? 0 : this.attachments().length + this.pickedFiles().length,
  );
  /** Empty while no message is being sent. */
  protected readonly sendingStep = signal<'' | 'uploading' | 'sending'>('');
  private readonly connection = toSignal(inject(ConnectionBannerService).status);
  protected readonly isOffline = computed(() => !['', 'scheduled', 'slow'].includes(this.connection() ?? ''));
  private isClosed = false;
  private readonly pane = inject(RightPaneService);
  private readonly closePage = () => this.onCancel();
  protected readonly acceptedFileTypes = 'image/*,video/*,application/pdf';

  protected readonly sharedItemPreview = computed(() => {
    const item = this.sharingItem();
    return item && previewOfItem(item);
  });
  private readonly sharedItemAttachments = computed(() => itemAttachments(this.sharingItem()));
  private readonly sharedItemMarkup = computed(() => {
    const item = this.sharingItem();
    const { firstName, lastName } = this.currentUser();
    const text = (key: string, values: object) =>
      this.language.text(`sendNotifications.sharing.${key}`, { ...values });
    return item ? sharingText(item, fullName({ firstName, lastName }), text) : '';
  });
  protected readonly sharedItemText = computed(() => plainText(this.sharedItemMarkup()));

  /** The link at the end of the message. */
  private readonly messageLink = computed(() => {
    const { value, ourUrl } = this.selectedLink();
    const team = this.teamToJoin();
    const event = this.event();
    const name = (key: string, values = {}) =>
      this.language.text(`sendNotifications.linkText.${key}`, values);
    return this.sharedItemMarkup()
      ? this.sharedItemMarkup()
      : event
        ? internalLink(`calendar/events/${event.eventFixtureId}`, event.title)
        : value === 'webAddress'
          ? toWebUrl(this.webAddress())
          : value === 'joinTeam'
            ? team && internalLink(`join:team:${team.contactLabelId}`, name(value, { name: team.name }))
            : internalLink(ourUrl, name(value));
  });
  /** The complete message, as its recipients will see it. */
  private readonly composedMessage = computed(() => {
    const text = [escapeTypedText(this.messageText().trim()), this.preparedText()].filter(Boolean).join(' ');
    return [text, this.messageLink()].filter(Boolean).join('\n');
  });
  protected readonly preview = computed(() => ({
    ...this.chats.newMessage(replaceItalicsIfNotUrlOrEmail(this.composedMessage())),
    attachments: this.attachments(),
  }));
  protected readonly previewChat = computed(
    () =>
      ({
        conversationId: BROADCAST_CHAT_ID,
        chatType: ChatType.BROADCAST,
        addressBookId: this.currentClub().addressBookId,
        conversationUsers: [],
        messages: [],
        title: '',
        broadcast: true,
      }) as unknown as Conversation,
  );
  protected readonly isReady = computed(
    () =>
      (!!this.messageText().trim() || !!this.sharingItem()) &&
      (this.recipients().length > 0 || this.defaultUserAccountIds().length > 0) &&
      !this.isInvalidWebAddress() &&
      (this.selectedLink().value !== 'joinTeam' || !!this.teamToJoin()) &&
      (!this.savesRecipientsAsList() || !!this.saveListName().trim()),
  );

  /** The data from which the recipients are calculated. An invitation to join a team only goes to players. */
  private readonly recipientQuery = computed(() => ({
    recipients: this.recipients(),
    listed: this.defaultUserAccountIds(),
    playersOnly: this.selectedLink().value === 'joinTeam',
  }));

  constructor() {
    super();
    void inject(KeyboardService).showAccessoryBar(true);
    effect(() => {
      const asked = this.recipientQuery();
      untracked(() => void this.updateRecipientCount(asked));
    });
    effect(() => {
      if (!this.isModal() && this.adminSource()) {
        this.pane.closeTopPage = this.closePage;
      }
    });
  }

  /** Removes the files when the page is closed, so that they aren't sent with the next message. */
  ngOnDestroy(): void {
    this.isClosed = true;
    if (this.pane.closeTopPage === this.closePage) {
      this.pane.closeTopPage = undefined;
    }
    this.picker.removeFilesFor(broadcastTarget);
  }

  protected async selectTeamsGroups1(): Promise<void> {
    if (this.isSupportUser) {
      const inputs = { action: 'newGroup', isSupport: true, allowMultiple: true } as const;
      const picked = await this.modals.open(memberPicker, inputs);
      if (typeof picked === 'object') {
        this.recipients.set(picked.contacts.map((contact) => personRecipient(contact)));
      }
      return;
    }

    const inputs = {
      recipients: [...this.recipients()],
      showSearchTerm: this.showSearchTerm(),
      fromShare: !!this.sharingItem(),
    };
    const chosen = await this.modals.open(chooseRecipients, inputs, {
      ...bottomSheet,
      backdropDismiss: false,
    });
    if (!chosen) return;

    this.recipients.set(chosen.recipients);
    this.showSearchTerm.set(chosen.showSearchTerm);
  }

  private removeSearch(): void {
    this.showSearchTerm.set('');
    this.recipients.set([]);
  }

  protected async selectTeamToJoin(): Promise<void> {
    const [team] = (await this.teams.chooseTeam(this.currentUser(), 'push', { allSections: true })) ?? [];
    if (team) {
      this.teamToJoin.set(team);
    }
  }

  /** Highlights the checkboxes in the table beside this page. */
  protected promptWithHighlight(): void {
    const boxes = document.querySelectorAll<HTMLElement>('app-centre-table [type=checkbox]');
    for (const box of boxes) {
      const shades = [{ boxShadow: '0 0 0 0 var(--first-text)' }, { boxShadow: '0 0 0 8px transparent' }];
      box.animate(shades, { duration: 700, iterations: 3 });
    }
  }

  protected insertEmoji({ emoji, staysOpen }: { emoji: string; staysOpen: boolean }): void {
    const field = this.messageField()?.nativeElement;
    if (!field) return;

    field.setRangeText(emoji, field.selectionStart, field.selectionEnd, 'end');
    this.messageText.set(field.value);
    this.emojiOpen.set(staysOpen);
    if (!staysOpen) {
      field.focus();
    }
  }

  private hasSent = false;

  protected override resultOnDismiss(): boolean {
    return this.hasSent;
  }

  private hasWrittenText(): boolean {
    const text = this.messageText().trim();
    return !!text && text !== this.suggestedText().trim();
  }

  /** Whether something would be lost by closing the page. A message that is already being sent isn't lost. */
  protected readonly hasChanges = () =>
    this.sendingStep() !== 'sending' &&
    !this.isMassDelete() &&
    (this.hasWrittenText() ||
      !!this.preparedText() ||
      this.attachments().length + this.pickedFiles().length > 0);

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'sendNotifications.leave.header',
      'sendNotifications.leave.message',
      'sendNotifications.leave.yes',
    );
  }

  /** Closes the modal, or goes back to the page beside the table or to the club's administration. */
  protected async onCancel(): Promise<void> {
    const isPage = !this.isModal() && !this.adminSource();
    // If this is neither a modal nor beside a table, the router already asks whether to discard changes.
    if (!isPage && !(await this.canLeave())) return;
    if (this.isModal()) {
      if (this.isInForm && (await this.stack?.canGoBack())) {
        await this.stack?.pop();
      } else {
        await this.close();
      }
    } else if (this.adminSource()) {
      await this.stack?.popToRoot();
      this.callBack()?.();
    } else {
      await this.navigation.navigateBack('/app/manage');
    }
  }

  protected readonly doMassDelete = new Task(async () => {
    const members = this.recipients()
      .filter(isPerson)
      .map(({ contact }) => contact);
    if (await this.massDelete.doMassDelete(members)) {
      await this.onCancel();
    }
  });

  protected explainWhy(event: Event, key: string): void {
    const heading = `sendNotifications.${key}`;
    void this.moreInfo.moreInfo(event, { heading, message: `${heading}Explain` });
  }

  /**
   * Asks for confirmation before the message is also sent by email, because many emails at once may be treated as spam.
   * The switch only turns on if the person agrees.
   */
  protected async spamWaring(toggle: IonToggle): Promise<void> {
    if (!toggle.checked) return this.copyViaEmail.set(false);

    toggle.checked = false;
    const text = (key: string) => this.language.text(`sendNotifications.urgent.${key}`);
    const sure = await this.alerts.confirm(
      'sendNotifications.urgent.header',
      markup`<p>${text('spam')}</p><p>${text('blocked')}</p><p>${text('circulars')} ${clubMailLink()}</p>`,
      'sendNotifications.urgent.yes',
    );
    toggle.checked = sure;
    this.copyViaEmail.set(sure);
  }

  protected async previewEmail(): Promise<void> {
    const files = await firstDefinedValue(this.picker.getChatFiles(BROADCAST_CHAT_ID));
    const names = [
      ...files.map(({ name }) => name),
      ...[...this.sharedItemAttachments(), ...this.attachments()].map(
        ({ contentData }) => contentData?.title ?? '',
      ),
    ];
    const [id = 0] = (await this.findRecipients())?.userAccountIds ?? [];
    const firstName = this.addressBook.getContactSync(id)?.firstName ?? '';
    const text = [this.messageText().trim(), plainText(this.messageLink() ?? '')].filter(Boolean).join('\n');
    const foot = await this.sponsors.mailFoot(this.currentClub());
    if (foot === undefined) return;

    const mail = await this.broadcasts.previewEmail(text, firstName, names, foot);
    if (mail) {
      await this.modals.open(mailPreview, mail);
    }
  }

  protected async openActionSheet(event: Event, fileInput: HTMLInputElement): Promise<void> {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const hasTeams = labels.filter(({ displayTeam }) => displayTeam).length > 1;
    await this.sheet.openActionSheet({
      purpose: 'Upload to Chat',
      ids: { ...broadcastTarget, currentClubName: this.currentClub().club },
      broadcast: true,
      currentClub: this.currentClub(),
      event,
      fileInput,
      insertText: (text) => this.messageText.set(text),
      unsentText: this.messageText() + this.preparedText(),
      textCallback: (markup) => this.preparedText.update((before) => before + markup),
      onClubDocument: hasTeams ? (document) => this.clubDocsCallback(document) : undefined,
    });
  }

  protected fileSelected(change: Event): void {
    this.picker.fileSelected(broadcastTarget, change);
  }

  protected removeAttachment(index: number): void {
    this.attachments.update((attachments) => attachments.filter((_, at) => at !== index));
  }

  protected readonly send = new Task(async () => {
    if (!this.isReady()) return;

    const found = await this.findRecipients();
    if (!found) return;

    // Notifications can't be sent to chats, so they go to the members of the chosen chats.
    const reached = this.isBroadcast() ? found : this.broadcasts.withChatMembersAsRecipients(found);
    const count = reached.userAccountIds.length + reached.chats.length;
    const isTest = !count;
    if (!(await (isTest ? this.offerTest() : this.confirmSending(reached)))) return;

    const receivers = isTest ? this.broadcasts.senderAsRecipient() : reached;
    void this.toasts.dismiss(SEND_ERROR_TOAST);
    try {
      if (this.isBroadcast()) {
        await this.sendBroadcast(receivers, isTest);
      } else {
        await this.sendNotification(receivers.userAccountIds, isTest);
      }
    } catch (error) {
      if (!(error instanceof RequestError || error instanceof UploadError)) throw error;
      void this.toasts.presentError(SEND_ERROR_TOAST, error.message, 'sendNotifications.notSent');
    } finally {
      this.sendingStep.set('');
    }
  });

  private confirmSending({ userAccountIds, chats }: BroadcastRecipients): Promise<boolean> {
    const text = (key: string, count: number) =>
      this.language.text(`sendNotifications.sendNow.${key}`, { count });
    const count = userAccountIds.length + chats.length;
    const message = [text(chats.length ? 'peopleAndChats' : 'people', count)];
    const isMailed = this.isBroadcast() && this.copyViaEmail();
    const notMailed = isMailed ? userAccountIds.filter((id) => this.hasNeverOpenedClub(id)).length : 0;
    if (notMailed) {
      message.push(text('notMailed', notMailed));
    }
    return this.alerts.confirm(
      `sendNotifications.sendNow.${this.type()}`,
      message.join(' '),
      'sendNotifications.sendNow.yes',
    );
  }

  /** Whether neither the member nor a guardian has ever opened the club. The club can only send them invitations. */
  private hasNeverOpenedClub(userAccountId: number): boolean {
    const find = (id: number) => this.addressBook.getContactSync(id, true);
    const contact = find(userAccountId);
    if (!contact?.address.contactAccount) return false;
    const guardians = guardianIdsOf(contact, contact.addressBookId);
    return guardians.every((id) => !!find(id)?.address.contactAccount);
  }

  /** If there are no recipients, for example because a team has no members yet, offers to send a test. */
  private offerTest(): Promise<boolean> {
    return this.alerts.confirm(
      'sendNotifications.nobody.header',
      'sendNotifications.nobody.message',
      'sendNotifications.nobody.continue',
    );
  }

  private async sendBroadcast(reached: BroadcastRecipients, isTest: boolean): Promise<void> {
    this.sendingStep.set('uploading');
    const files = await this.picker.broadcastMessageAttachmentChecker();
    // The files were removed when the person closed the page, so there is nothing to send.
    if (this.isClosed) return;

    // Keeps the uploaded files, so that they don't have to be uploaded again if sending fails.
    this.attachments.update((attachments) => [...attachments, ...files]);
    const message = {
      ...this.chats.newMessage(this.composedMessage()),
      preUploadedAttachments: [...this.sharedItemAttachments(), ...this.attachments()],
    };
    this.sendingStep.set('sending');
    const { conversationId, sentTo, missed } = await this.broadcasts.sendBroadcast(message, reached, {
      listName: this.savesRecipientsAsList() && !isTest ? this.saveListName().trim() : undefined,
      copyViaEmail: this.copyViaEmail(),
      eventFixtureId: this.event()?.eventFixtureId,
    });
    this.hasSent ||= !isTest;
    this.sendingStep.set('');
    const left = missed && this.language.text('sendNotifications.missed', { sentTo, missed });
    const isRead = await this.alerts.ask('sendNotifications.sent', left || undefined, {
      cancel: '',
      ok: 'Ok',
    });
    if (!isTest) {
      this.resetForm(!!isRead);
    }
    if (!conversationId) return;

    await wait(OPEN_CHAT_DELAY_MS);
    const opens = await this.alerts.confirm(
      'sendNotifications.openChat',
      'sendNotifications.openChatText',
      'Ok',
    );
    if (!opens) return;

    if (this.isModal()) {
      await this.close();
    }
    const suffix = this.resolution.isMobileResolution ? '' : '-md';
    await this.navigation.navigateRoot(`/app/chats/open${suffix}/${conversationId}`);
  }

  private async sendNotification(userAccountIds: number[], isTest: boolean): Promise<void> {
    const { eventFixtureId } = this.event() ?? {};
    const link = notificationLink(this.selectedLink(), this.teamToJoin()?.contactLabelId);
    const address = toWebUrl(this.webAddress());
    const isAddress = this.selectedLink().value === 'webAddress' && address;
    const text = this.messageText().trim() + (isAddress ? `\n${address}` : '');
    this.sendingStep.set('sending');
    await this.broadcasts.sendNotification(userAccountIds, text, {
      targetUrl: eventFixtureId ? `calendar/events/${eventFixtureId}` : link,
      showNotification: this.showNotification(),
      eventFixtureId,
    });
    this.hasSent ||= !isTest;
    void this.toasts.presentToast('sendNotifications.notified');
    if (isTest) return;
    if (this.isModal()) {
      await this.close();
    } else {
      this.resetForm();
    }
  }

  private resetForm(clearsRecipients = true): void {
    this.messageText.set('');
    this.preparedText.set('');
    this.attachments.set([]);
    this.picker.removeFilesFor(broadcastTarget);
    this.copyViaEmail.set(false);
    this.selectedLink.set(findLinkTarget(this.defaultLinkType()));
    this.webAddress.set('');
    this.teamToJoin.set(undefined);
    if (!clearsRecipients) return;

    // Otherwise the recipients of the next message would replace those of the saved list.
    this.saveList.set(false);
    this.saveListName.set('');
    // Recipients that were selected in the table can only be removed there.
    if (!this.usesTableSelection()) {
      this.removeSearch();
    }
  }

  private async findRecipients(
    { recipients, listed, playersOnly } = this.recipientQuery(),
  ): Promise<BroadcastRecipients | undefined> {
    return recipients.length
      ? this.broadcasts.findRecipients(recipients, playersOnly)
      : this.broadcasts.recipientsWithIds(listed);
  }

  private async updateRecipientCount(asked: ReturnType<typeof this.recipientQuery>): Promise<void> {
    const reached = await this.findRecipients(asked);
    if (asked !== this.recipientQuery()) return;
    const isAnybody = asked.recipients.length > 0 || asked.listed.length > 0;
    this.totalRecipients.set(isAnybody ? (reached?.peopleCount ?? 0) : undefined);
  }

  private clubDocsCallback(document: FolderFile | 'explain'): void {
    if (document === 'explain') {
      const inputs = { currentClub: this.currentClub() };
      void this.modals.open(explainClubDocuments, inputs, { backdropDismiss: false });
    } else {
      this.attachments.update((attachments) => [...attachments, toAttachment(document)]);
    }
  }
}
