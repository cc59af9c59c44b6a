import { NgTemplateOutlet } from '@angular/common';
import {
  afterNextRender,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  Injector,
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
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ConnectionBannerService } from '@app/home/data/connection-banner.service';
import { MassDeleteService } from '@app/member/data/mass-delete.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { UploadError } from '@app/platform/data/background-uploader.service';
import { injectLater } from '@app/platform/data/inject-later';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { focusField } from '@app/platform/data/physical-keyboard';
import { PlatformService } from '@app/platform/data/platform.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UploadPreviewComponent } from '@app/shared/components/upload-progress.component';
import { internalLink } from '@app/shared/data/app-links';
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
import { Environment } from '@common/environment';
import { deadlinePassed, isUpcoming } from '@common/events';
import { firstDefinedValue } from '@common/loadable';
import { fullName } from '@common/members';
import { type Attachment, BROADCAST_CHAT_ID, ChatType, type Conversation } from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { IonInput } from '@ionic/angular/ion-input';
import { IonNav } from '@ionic/angular/ion-nav';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, fromEvent, map, merge, timer } from 'rxjs';
import { type AdminSource, chooseRecipients, mailPreview, type SavedList } from '../chats.screens';
import { ChatMessageComponent } from '../components/chat-message.component';
import { EmojiPanelComponent } from '../components/emoji-panel.component';
import { PreparedTextComponent } from '../components/prepared-text.component';
import { RecipientChipsComponent } from '../components/recipient-chips.component';
import { AttachmentSheetService } from '../data/attachment-sheet.service';
import { type BroadcastRecipients, BroadcastService } from '../data/broadcast.service';
import { ChatService } from '../data/chat.service';
import { toAttachment } from '../data/club-document';
import { escapeTypedText, plainText, replaceItalicsIfNotUrlOrEmail } from '../data/message-text';
import { isChat, isPerson, personRecipient, type Recipient } from '../data/recipients';
import { itemAttachments, previewOfItem, type SharingItem, sharingText } from '../data/sharing-item';
import { MessageLink } from './message-link';

const broadcastTarget = { currentChatId: BROADCAST_CHAT_ID };

/** The delay before the chat opens, so that the person can read that the message was sent. */
const OPEN_CHAT_DELAY_MS = 3000;

/** The id of the toast that says that sending has failed. The toast is removed when the person tries again. */
const SEND_ERROR_TOAST = 'message-refused';

const clubMailLink = () => {
  const { clubMailPage } = Environment;
  return clubMailPage
    ? markup`<a href="${clubMailPage}" target="_system" rel="noopener noreferrer">Brivelmail</a>`
    : 'Brivelmail';
};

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
  private readonly loadSponsors = injectLater(async () => {
    const { SponsorsService } = await import('@app/website/data/sponsors.service');
    return SponsorsService;
  });
  private readonly stack = inject(IonNav, { optional: true });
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
  /** The members who get the message, in place of those that are selected in a table. */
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
  private readonly listNameField = viewChild<IonInput>('listNameField');
  private readonly injector = inject(Injector);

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
    const presetContacts = this.recipientUserAccounts();
    const savedList = presetContacts ? undefined : this.savedList();
    const contacts = presetContacts ?? savedList?.members ?? this.membersSelectedInTable();
    const ownId = this.ownUserAccountId();
    // People can't write to themselves, but they can be among the members to delete.
    const people = contacts.filter(({ userAccountId }) => userAccountId !== ownId || this.isMassDelete());
    const teams = savedList?.teams ?? [];
    return [...teams, ...people.map((contact) => personRecipient(contact))];
  });
  protected readonly defaultUserAccountIds = computed(() => {
    const hasRecipients = this.recipients().length > 0;
    return hasRecipients ? [] : (this.userAccountsIds() ?? []);
  });
  protected readonly showSearchTerm = signal('');
  /** The number of people who will get the message. Undefined if nobody is chosen, and until it is calculated. */
  protected readonly totalRecipients = signal<number | undefined>(undefined);

  protected readonly eventKind = computed(() => {
    const { eventType = '' } = this.event() ?? {};
    return ['Fixture', 'Training'].includes(eventType) ? eventType : 'other';
  });
  /** Whether the recipients haven't answered an invitation, and can't do so any more. */
  protected readonly isTooLateToAnswer = computed(() => {
    const event = this.event();
    const haveNotAnswered = this.messageType() === 'unknown';
    return !!event && haveNotAnswered && isUpcoming(event) && deadlinePassed(event);
  });
  /** A text that fits the event, so that managers don't have to write the same question each time. */
  private readonly suggestedText = computed(() => {
    const suggestedMessage = this.suggestedMessage();
    if (suggestedMessage) return suggestedMessage;

    const event = this.event();
    if (!event || this.isBroadcast()) return '';
    return this.language.text(`sendNotifications.suggested.${this.eventKind()}`, { title: event.title });
  });
  readonly messageText = linkedSignal(() => this.suggestedText());
  /** Markup that is sent with the text, such as the cards of a prepared answer. */
  protected readonly preparedText = signal('');
  private readonly isAboutMoney = computed(
    () => ['paymentsCenter', 'chasePayments'].includes(this.adminSource() ?? '') || !!this.forFines(),
  );
  protected readonly link = new MessageLink({
    isAboutMoney: this.isAboutMoney,
    suggestedLink: this.suggestedLink,
  });
  protected readonly canChooseLink = computed(
    () => !this.event() && !this.sharingItem() && !this.forDonations(),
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
    if (!item) return '';

    const { firstName, lastName } = this.currentUser();
    const senderName = fullName({ firstName, lastName });
    const translate = (key: string, values: object) =>
      this.language.text(`sendNotifications.sharing.${key}`, { ...values });
    return sharingText(item, senderName, translate);
  });
  protected readonly sharedItemText = computed(() => plainText(this.sharedItemMarkup()));

  /** The link at the end of the message. */
  private readonly messageLink = computed(() => {
    const sharedItem = this.sharedItemMarkup();
    if (sharedItem) return sharedItem;

    const event = this.event();
    if (event) return internalLink(`calendar/events/${event.eventFixtureId}`, event.title);
    return this.link.markup();
  });
  /** The complete message, as its recipients will see it. */
  private readonly composedMessage = computed(() => {
    const typedText = escapeTypedText(this.messageText().trim());
    const text = [typedText, this.preparedText()].filter(Boolean).join(' ');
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
  protected readonly isReady = computed(() => {
    const hasContent = !!this.messageText().trim() || !!this.sharingItem();
    const hasRecipients = this.recipients().length > 0 || this.defaultUserAccountIds().length > 0;
    const isListNameMissing = this.savesRecipientsAsList() && !this.saveListName().trim();
    const isComplete = !isListNameMissing && this.link.isComplete();
    return hasContent && hasRecipients && isComplete;
  });

  /** The data from which the recipients are calculated. An invitation to join a team only goes to players. */
  private readonly recipientQuery = computed(() => ({
    recipients: this.recipients(),
    defaultUserAccountIds: this.defaultUserAccountIds(),
    playersOnly: this.link.invitesToTeam(),
  }));

  constructor() {
    super();
    void inject(KeyboardService).showAccessoryBar(true);
    effect(() => {
      const recipientQuery = this.recipientQuery();
      untracked(() => void this.updateRecipientCount(recipientQuery));
    });
    effect(() => {
      const isBesideTable = !this.isModal() && !!this.adminSource();
      if (isBesideTable) {
        this.pane.closeTopPage = this.closePage;
      }
    });
  }

  private membersSelectedInTable(): Contact[] {
    // Another table can still have a selection.
    const usesSelection = this.usesTableSelection() && !this.userAccountsIds();
    return usesSelection ? this.selectedInTable() : [];
  }

  /** Removes the files when the page is closed, so that they aren't sent with the next message. */
  ngOnDestroy(): void {
    this.isClosed = true;
    if (this.pane.closeTopPage === this.closePage) {
      this.pane.closeTopPage = undefined;
    }
    this.picker.removeFilesFor(broadcastTarget);
  }

  /** Lets the person choose the recipients. */
  protected async selectTeamsGroups1(): Promise<void> {
    if (this.isSupportUser) {
      await this.selectMembersAsSupport();
      return;
    }

    const inputs = {
      recipients: [...this.recipients()],
      showSearchTerm: this.showSearchTerm(),
      fromShare: !!this.sharingItem(),
    };
    const style = { ...bottomSheet, backdropDismiss: false };
    const chosen = await this.modals.open(chooseRecipients, inputs, style);
    if (chosen) {
      this.recipients.set(chosen.recipients);
      this.showSearchTerm.set(chosen.showSearchTerm);
    }
  }

  private async selectMembersAsSupport(): Promise<void> {
    const inputs = { action: 'newGroup', isSupport: true, allowMultiple: true } as const;
    const result = await this.modals.open(memberPicker, inputs);
    if (typeof result === 'object') {
      this.recipients.set(result.contacts.map((contact) => personRecipient(contact)));
    }
  }

  /** Highlights the checkboxes in the table beside this page. */
  protected promptWithHighlight(): void {
    const checkboxes = document.querySelectorAll<HTMLElement>('app-centre-table [type=checkbox]');
    const growingShadow = [
      { boxShadow: '0 0 0 0 var(--first-text)' },
      { boxShadow: '0 0 0 8px transparent' },
    ];
    for (const checkbox of checkboxes) {
      checkbox.animate(growingShadow, { duration: 700, iterations: 3 });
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
    const isSuggestion = text === this.suggestedText().trim();
    return !!text && !isSuggestion;
  }

  /** Whether something would be lost by closing the page. A message that is already being sent isn't lost. */
  protected readonly hasChanges = () => {
    const fileCount = this.attachments().length + this.pickedFiles().length;
    const hasContent = this.hasWrittenText() || !!this.preparedText() || fileCount > 0;
    const isBeingSent = this.sendingStep() === 'sending';
    return hasContent && !isBeingSent && !this.isMassDelete();
  };

  protected override confirmDiscard(): Promise<boolean> {
    return this.alerts.confirm(
      'sendNotifications.leave.header',
      'sendNotifications.leave.message',
      'sendNotifications.leave.yes',
    );
  }

  /** Closes the modal, or goes back to the page beside the table or to the club's administration. */
  protected async onCancel(): Promise<void> {
    const isBesideTable = !this.isModal() && !!this.adminSource();
    const isSeparatePage = !this.isModal() && !isBesideTable;
    if (isSeparatePage) {
      // The router asks whether to discard changes.
      await this.navigation.navigateBack('/app/manage');
      return;
    }

    const canLeave = await this.canLeave();
    if (!canLeave) return;

    if (isBesideTable) {
      await this.stack?.popToRoot();
      this.callBack()?.();
    } else {
      await this.closeOrReturnToForm();
    }
  }

  private async closeOrReturnToForm(): Promise<void> {
    if (this.isInForm) {
      const canReturnToForm = await this.stack?.canGoBack();
      if (canReturnToForm) {
        await this.stack?.pop();
        return;
      }
    }
    await this.close();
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
    if (!toggle.checked) {
      this.copyViaEmail.set(false);
      return;
    }

    toggle.checked = false;
    const text = (key: string) => this.language.text(`sendNotifications.urgent.${key}`);
    const isConfirmed = await this.alerts.confirm(
      'sendNotifications.urgent.header',
      markup`<p>${text('spam')}</p><p>${text('blocked')}</p><p>${text('circulars')} ${clubMailLink()}</p>`,
      'sendNotifications.urgent.yes',
    );
    toggle.checked = isConfirmed;
    this.copyViaEmail.set(isConfirmed);
  }

  /** Chooses whether to save the recipients as a list. Its name is required, so the field for it is scrolled into view. */
  protected toggleSaveList(saveList: boolean): void {
    this.saveList.set(saveList);
    if (saveList) {
      afterNextRender(() => void focusField(this.listNameField()), { injector: this.injector });
    }
  }

  protected async previewEmail(): Promise<void> {
    const pickedFiles = await firstDefinedValue(this.picker.getChatFiles(BROADCAST_CHAT_ID));
    const attachments = [...this.sharedItemAttachments(), ...this.attachments()];
    const fileNames = [
      ...pickedFiles.map(({ name }) => name),
      ...attachments.map(({ contentData }) => contentData?.title ?? ''),
    ];
    const recipients = await this.findRecipients();
    const [firstRecipientId = 0] = recipients?.userAccountIds ?? [];
    const firstName = this.addressBook.getContactSync(firstRecipientId)?.firstName ?? '';
    const linkText = plainText(this.messageLink() ?? '');
    const text = [this.messageText().trim(), linkText].filter(Boolean).join('\n');
    const sponsors = await this.loadSponsors();
    const footer = await sponsors.createEmailFooter(this.currentClub());
    if (footer === undefined) return;

    const email = await this.broadcasts.previewEmail(text, firstName, fileNames, footer);
    if (email) {
      await this.modals.open(mailPreview, email);
    }
  }

  protected async openActionSheet(event: Event, fileInput: HTMLInputElement): Promise<void> {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const hasSeveralTeams = labels.filter(({ displayTeam }) => displayTeam).length > 1;
    await this.sheet.openActionSheet({
      purpose: 'Upload to Chat',
      targetIds: { ...broadcastTarget, currentClubName: this.currentClub().club },
      broadcast: true,
      currentClub: this.currentClub(),
      event,
      fileInput,
      insertText: (text) => this.messageText.set(text),
      unsentText: this.messageText() + this.preparedText(),
      insertMarkup: (markup) => this.preparedText.update((previousMarkup) => previousMarkup + markup),
      onClubDocument: hasSeveralTeams ? (document) => this.clubDocsCallback(document) : undefined,
    });
  }

  private clubDocsCallback(document: FolderFile | 'explain'): void {
    if (document === 'explain') {
      const inputs = { currentClub: this.currentClub() };
      void this.modals.open(explainClubDocuments, inputs, { backdropDismiss: false });
    } else {
      this.attachments.update((attachments) => [...attachments, toAttachment(document)]);
    }
  }

  protected fileSelected(change: Event): void {
    this.picker.fileSelected(broadcastTarget, change);
  }

  protected removeAttachment(removedIndex: number): void {
    this.attachments.update((attachments) => attachments.filter((_, index) => index !== removedIndex));
  }

  protected readonly send = new Task(async () => {
    if (!this.isReady()) return;

    const foundRecipients = await this.findRecipients();
    if (!foundRecipients) return;

    // Notifications can't be sent to chats, so they go to the members of the chosen chats.
    const recipients = this.isBroadcast()
      ? foundRecipients
      : this.broadcasts.withChatMembersAsRecipients(foundRecipients);
    const isTest = !recipients.userAccountIds.length && !recipients.chats.length;
    const isConfirmed = await (isTest ? this.offerTest() : this.confirmSending(recipients));
    if (isConfirmed) {
      await this.sendTo(isTest ? this.broadcasts.senderAsRecipient() : recipients, isTest);
    }
  });

  private async sendTo(recipients: BroadcastRecipients, isTest: boolean): Promise<void> {
    void this.toasts.dismiss(SEND_ERROR_TOAST);
    try {
      if (this.isBroadcast()) {
        await this.sendBroadcast(recipients, isTest);
      } else {
        await this.sendNotification(recipients.userAccountIds, isTest);
      }
    } catch (error) {
      if (!(error instanceof RequestError || error instanceof UploadError)) throw error;
      void this.toasts.presentError(SEND_ERROR_TOAST, error.message, 'sendNotifications.notSent');
    } finally {
      this.sendingStep.set('');
    }
  }

  private async sendNotification(userAccountIds: number[], isTest: boolean): Promise<void> {
    const { eventFixtureId } = this.event() ?? {};
    this.sendingStep.set('sending');
    await this.broadcasts.sendNotification(userAccountIds, this.composeNotificationText(), {
      targetUrl: eventFixtureId ? `calendar/events/${eventFixtureId}` : this.link.notificationTarget(),
      showNotification: this.showNotification(),
      eventFixtureId,
    });
    void this.toasts.presentToast('sendNotifications.notified');
    if (isTest) return;

    this.hasSent = true;
    if (this.isModal()) {
      await this.close();
    } else {
      this.resetForm();
    }
  }

  private composeNotificationText(): string {
    const text = this.messageText().trim();
    const webUrl = this.link.webUrl();
    return webUrl ? `${text}\n${webUrl}` : text;
  }

  private confirmSending({ userAccountIds, chats }: BroadcastRecipients): Promise<boolean> {
    const text = (key: string, count: number) =>
      this.language.text(`sendNotifications.sendNow.${key}`, { count });
    const recipientCount = userAccountIds.length + chats.length;
    const question = [text(chats.length ? 'peopleAndChats' : 'people', recipientCount)];
    const isAlsoMailed = this.isBroadcast() && this.copyViaEmail();
    const idsWithoutEmail = isAlsoMailed
      ? userAccountIds.filter((id) => this.broadcasts.getsOnlyInvitations(id))
      : [];
    if (idsWithoutEmail.length) {
      question.push(text('notMailed', idsWithoutEmail.length));
    }
    // Who writes to the whole club may be welcoming its members, also those who join later.
    const isNews = this.isBroadcast() && !this.event() && !this.isAboutMoney();
    if (isNews && this.broadcasts.reachesEverybody(userAccountIds)) {
      question.push(this.language.text('sendNotifications.sendNow.joinLater'));
    }
    return this.alerts.confirm(
      `sendNotifications.sendNow.${this.type()}`,
      question.join(' '),
      'sendNotifications.sendNow.yes',
    );
  }

  /** If there are no recipients, for example because a team has no members yet, offers to send a test. */
  private offerTest(): Promise<boolean> {
    return this.alerts.confirm(
      'sendNotifications.nobody.header',
      'sendNotifications.nobody.message',
      'sendNotifications.nobody.continue',
    );
  }

  private async sendBroadcast(recipients: BroadcastRecipients, isTest: boolean): Promise<void> {
    this.sendingStep.set('uploading');
    const uploadedFiles = await this.picker.broadcastMessageAttachmentChecker();
    // The files were removed when the person closed the page, so there is nothing to send.
    if (this.isClosed) return;

    // Keeps the uploaded files, so that they don't have to be uploaded again if sending fails.
    this.attachments.update((attachments) => [...attachments, ...uploadedFiles]);
    const message = {
      ...this.chats.newMessage(this.composedMessage()),
      preUploadedAttachments: [...this.sharedItemAttachments(), ...this.attachments()],
    };
    this.sendingStep.set('sending');
    const savesList = this.savesRecipientsAsList() && !isTest;
    const { conversationId, sentTo, missed } = await this.broadcasts.sendBroadcast(message, recipients, {
      listName: savesList ? this.saveListName().trim() : undefined,
      copyViaEmail: this.copyViaEmail(),
      eventFixtureId: this.event()?.eventFixtureId,
    });
    this.sendingStep.set('');
    await this.finishBroadcast({ sentTo, missed }, isTest);
    if (conversationId) {
      await this.offerToOpenChat(conversationId);
    }
  }

  /** Says that the message was sent, and empties the form. */
  private async finishBroadcast(
    { sentTo, missed }: { sentTo?: number; missed?: number },
    isTest: boolean,
  ): Promise<void> {
    if (!isTest) {
      this.hasSent = true;
    }
    const missedText = missed
      ? this.language.text('sendNotifications.missed', { sentTo, missed })
      : undefined;
    const buttons = { cancel: '', ok: 'Ok' };
    const pressedButton = await this.alerts.ask('sendNotifications.sent', missedText, buttons);
    if (!isTest) {
      const clearsRecipients = pressedButton === 'ok';
      this.resetForm(clearsRecipients);
    }
  }

  private async offerToOpenChat(conversationId: number): Promise<void> {
    const clicksAndKeys = merge(
      fromEvent(document, 'click', { capture: true }),
      fromEvent(document, 'keydown', { capture: true }),
    );
    const noAction = timer(OPEN_CHAT_DELAY_MS).pipe(map(() => undefined));
    const nextAction = await firstValueFrom(merge(clicksAndKeys, noAction));
    // Don’t interrupt people who already do something else.
    if (nextAction) return;

    const isConfirmed = await this.alerts.confirm(
      'sendNotifications.openChat',
      'sendNotifications.openChatText',
      'Ok',
    );
    if (!isConfirmed) return;

    if (this.isModal()) {
      await this.close();
    }
    const chatRoute = this.resolution.isMobileResolution ? 'open' : 'open-md';
    await this.navigation.navigateRoot(`/app/chats/${chatRoute}/${conversationId}`);
  }

  private resetForm(clearsRecipients = true): void {
    this.messageText.set('');
    this.preparedText.set('');
    this.attachments.set([]);
    this.picker.removeFilesFor(broadcastTarget);
    this.copyViaEmail.set(false);
    this.link.reset();
    if (!clearsRecipients) return;

    // Switches off saving. Otherwise the recipients of the next message would replace those of the list that was just
    // saved.
    this.saveList.set(false);
    this.saveListName.set('');
    if (this.usesTableSelection()) {
      // Only the table can clear its selection. Otherwise the next message would also go to these members.
      this.callBack()?.();
    } else {
      this.removeAllRecipients();
    }
  }

  private removeAllRecipients(): void {
    this.showSearchTerm.set('');
    this.recipients.set([]);
  }

  private async findRecipients(query = this.recipientQuery()): Promise<BroadcastRecipients | undefined> {
    const { recipients, defaultUserAccountIds, playersOnly } = query;
    return recipients.length
      ? this.broadcasts.findRecipients(recipients, playersOnly)
      : this.broadcasts.recipientsWithIds(defaultUserAccountIds);
  }

  private async updateRecipientCount(query: ReturnType<typeof this.recipientQuery>): Promise<void> {
    const foundRecipients = await this.findRecipients(query);
    const isOutdated = query !== this.recipientQuery();
    if (isOutdated) return;

    const isAnybodyChosen = query.recipients.length > 0 || query.defaultUserAccountIds.length > 0;
    this.totalRecipients.set(isAnybodyChosen ? (foundRecipients?.peopleCount ?? 0) : undefined);
  }
}
