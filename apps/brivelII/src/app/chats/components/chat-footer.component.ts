/*
 * Lets a person compose a message for the open conversation and hands it to
 * ChatAttachmentsService. The unsent message lives in three signals, for typed text, markup and
 * club documents. A draft fills them when another chat opens or when draftChanges reports one for
 * this chat, and edits go back to the draft service through saveDraft. Picked files stay with the
 * picker, and their state is read here to decide whether sending is possible. Sending composes the
 * text from the signals first and empties them afterwards, so that order matters.
 */
import {
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toObservable, toSignal } from '@angular/core/rxjs-interop';
import type { FolderFile } from '@app/club-folders/data/folder.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { UploadPreviewComponent } from '@app/shared/components/upload-progress.component';
import { AttachmentPickerService } from '@app/shared/data/attachments/attachment-picker.service';
import type { Person } from '@app/shared/data/person';
import { GrowsDirective } from '@app/shared/directives/grows.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { explainClubDocuments } from '@app/shared/shared.screens';
import {
  type Attachment,
  type BotOptions,
  ChatType,
  type Conversation,
  type Draft,
} from '@common/wire/chats';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, switchMap } from 'rxjs';
import { AttachmentSheetService } from '../data/attachment-sheet.service';
import { ChatAttachmentsService } from '../data/chat-attachments.service';
import { ChatDraftsService } from '../data/chat-drafts.service';
import { toAttachment } from '../data/club-document';
import { escapeTypedText, splitDraft } from '../data/message-text';
import { PollsService } from '../data/polls.service';
import { TypingStatusService } from '../data/typing-status.service';
import { ChatMessageComponent } from './chat-message.component';
import { EmojiPanelComponent } from './emoji-panel.component';
import { PollsPromptComponent } from './polls-prompt.component';
import { PreparedTextComponent } from './prepared-text.component';

/** The field at the bottom of an open chat in which people write messages. */
@Component({
  selector: 'app-chat-footer',
  imports: [
    ionic,
    ChatMessageComponent,
    EmojiPanelComponent,
    GrowsDirective,
    PreparedTextComponent,
    TranslatePipe,
    UploadPreviewComponent,
  ],
  templateUrl: './chat-footer.component.html',
  styleUrl: './chat-footer.component.css',
})
export class ChatFooterComponent {
  private readonly attaching = inject(ChatAttachmentsService);
  private readonly typing = inject(TypingStatusService);
  private readonly drafts = inject(ChatDraftsService);
  private readonly modals = inject(ModalService);
  private readonly picker = inject(AttachmentPickerService);
  private readonly polls = inject(PollsService);
  private readonly popovers = inject(PopoverController);
  private readonly sheet = inject(AttachmentSheetService);

  readonly chat = input.required<Conversation>();
  readonly currentUaId = input.required<number>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly usersMap = input<ReadonlyMap<number, Person>>(new Map());
  /**
   * Defaults to true, so Enter doesn't send unless the parent passes false.
   */
  readonly isMobile = input(true);
  readonly disableSend = input(false);
  /** Options that are sent with each message to the support's assistant. */
  readonly bot = input<BotOptions>();

  readonly messageSent = output<void>();
  readonly pollSent = output<void>();
  /** Emitted when the height of the footer may have changed. */
  readonly footerResize = output<void>();

  private readonly attachButton = viewChild.required<ElementRef<HTMLElement>>('attachBut');
  private readonly messageField = viewChild.required<ElementRef<HTMLTextAreaElement>>('field');
  /**
   * A computed notifies its readers only when the id itself changes. The chat object can therefore
   * be replaced, for example after a new message, without reloading the draft or switching the
   * picked files.
   */
  private readonly conversationId = computed(() => this.chat().conversationId);
  protected readonly typedText = signal('');
  /** Markup that is sent with the typed text, such as a GIF. */
  protected readonly preText = signal('');
  /** Documents of the club that are sent with the message. */
  protected readonly pendingAttachments = signal<Attachment[]>([]);
  protected readonly showUploadDetail = signal(true);
  protected readonly emojiOpen = signal(false);
  protected readonly acceptedFileTypes = 'image/*,video/*,application/pdf';
  /** The native app shows no emoji panel, because the device's keyboard has emojis. */
  protected readonly onCap = inject(PlatformService).isNative;
  /**
   * When the id changes, switchMap drops the stream of the previous chat. The empty initial value
   * lets sendButtonActive call some() before the picker has emitted.
   */
  private readonly pickedFiles = toSignal(
    toObservable(this.conversationId).pipe(switchMap((id) => this.picker.getChatFiles(id))),
    { initialValue: [] },
  );
  /**
   * Spaces alone don't count as text, but one club document is enough. A picked file counts only
   * while it has no sendIdent, so if the sole file already has one and everything else is empty,
   * the result is false.
   */
  protected readonly sendButtonActive = computed(
    () =>
      !!this.typedText().trim() ||
      !!this.preText() ||
      this.pendingAttachments().length > 0 ||
      this.pickedFiles().some(({ sendIdent }) => !sendIdent),
  );

  constructor() {
    // This method and the next create effects and use takeUntilDestroyed without arguments, which
    // need an injection context. They must be called from the constructor, not from a later event.
    this.showDraftOfOpenChat();
    this.offerPollsPrompt();
    // Puts the cursor into the field when the person quotes a message to answer it.
    const quotedMessageId = computed(() => this.chat().pendingQuotedMessage?.conversationMessageId);
    // Depends on the quoted message's id alone, so other changes to the chat don't pull the focus
    // back into the field.
    effect(() => {
      if (quotedMessageId()) {
        this.messageField().nativeElement.focus();
      }
    });
  }

  private showDraftOfOpenChat(): void {
    effect(() => {
      // Shows the draft only when another chat opens. A new message must not overwrite what the person is typing.
      this.conversationId();
      // Without untracked, reading chat() here would make the effect run on each change of the
      // chat.
      untracked(() => this.showDraft(this.chat()));
    });
    // Drafts that the service reports for the open chat replace all three signals, even if the
    // person has already typed something. Those for other conversations are ignored.
    this.drafts.draftChanges
      .pipe(
        filter(({ conversationId }) => conversationId === this.conversationId()),
        takeUntilDestroyed(),
      )
      .subscribe(({ draft }) => this.showDraft(draft));
  }

  private offerPollsPrompt(): void {
    effect(() => {
      const user = this.currentUser();
      // People who write to the support need help, so they aren't shown a tip about polls.
      const isSupport = this.chat().chatType === ChatType.SUPPORT;
      // An account id of 0 or below skips the check. The call is untracked so that signals read
      // inside checkForPrompt can't rerun this effect.
      if (user.userAccountId > 0 && !isSupport) {
        untracked(() => void this.polls.checkForPrompt(user));
      }
    });
    // A prompt that becomes due during typing isn't lost: toShowPrompt stays true, and the effect
    // runs again once the field is empty.
    effect(() => {
      // The prompt would close the keyboard, so it isn't shown while somebody is writing.
      if (this.polls.toShowPrompt() && !this.typedText()) {
        untracked(() => void this.showPollsPrompt());
      }
    });
  }

  /** Shows the tip about polls beside the button that opens them. */
  private async showPollsPrompt(): Promise<void> {
    // Reset before the first await. Otherwise, typing and clearing the field while the popover is
    // open would run the effect again and open a second one.
    this.polls.toShowPrompt.set(false);
    const button = this.attachButton().nativeElement;
    // No real click exists here, so an object with only a target stands in for the event. Together
    // with the 'trigger' reference it anchors the popover to the button.
    const popover = await this.popovers.create({
      component: PollsPromptComponent,
      cssClass: 'pollsPrompt',
      event: { target: button } as unknown as Event,
      reference: 'trigger',
      side: 'top',
    });
    button.classList.add('highlight');
    await popover.present();
    // Waits until the popover is closed, so the button stays highlighted for as long as the tip is
    // visible.
    await popover.onDidDismiss();
    button.classList.remove('highlight');
  }

  /**
   * Missing fields fall back to empty values, so markup and documents of the previous chat don't
   * remain. The prepared part of the text goes into preText, in front of the markup, and only the
   * rest appears in the field.
   */
  private showDraft({ pendingMessageText, pendingMarkup = '', pendingDocuments = [] }: Draft): void {
    const { preparedMessage, otherText: typedText } = splitDraft(pendingMessageText);
    this.typedText.set(typedText);
    this.preText.set(preparedMessage + pendingMarkup);
    this.pendingAttachments.set(pendingDocuments);
  }

  /**
   * An emptied field isn't reported as typing, but it is still saved, so that the old draft text
   * doesn't come back.
   */
  protected changeInput(text: string): void {
    this.typedText.set(text);
    if (text) {
      this.typing.typingMessage(this.chat());
    }
    this.saveDraft();
  }

  /**
   * Reverses showDraft: the prepared part leaves preText and goes back in front of the typed text.
   * Empty parts are filtered out, so "Hi" without a prepared message is stored as "Hi", with no
   * leading space.
   */
  private saveDraft(): void {
    const { preparedMessage, otherText: pendingMarkup } = splitDraft(this.preText());
    const pendingMessageText = [preparedMessage, this.typedText()].filter(Boolean).join(' ');
    const pendingDocuments = this.pendingAttachments();
    this.drafts.updateDraft(this.conversationId(), { pendingMessageText, pendingMarkup, pendingDocuments });
  }

  /** On a computer, Enter sends the message, and Shift+Enter begins a new line. */
  protected sendOnEnter(event: KeyboardEvent): void {
    // While an input method is composing, Enter confirms the suggested characters and must not
    // send.
    const isPlainEnter = event.key === 'Enter' && !event.shiftKey && !event.isComposing;
    if (this.isMobile() || !isPlainEnter) return;

    event.preventDefault();
    void this.sendMessage();
  }

  protected openActionSheet(event: Event, fileInput: HTMLInputElement): Promise<void> {
    // Goes through changeInput, so inserted text also reports typing and saves the draft. "Hi "
    // plus "there" becomes "Hi there".
    const appendText = (text: string) =>
      this.changeInput([this.typedText().trim(), text].filter(Boolean).join(' '));
    const appendMarkup = (markup: string) => {
      this.preText.update((previousMarkup) => previousMarkup + markup);
      this.saveDraft();
    };
    return this.sheet.openActionSheet({
      purpose: 'Upload to Chat',
      targetIds: { currentChatId: this.conversationId(), currentClubName: this.currentClub().club },
      event,
      fileInput,
      insertText: appendText,
      currentClub: this.currentClub(),
      unsentText: this.typedText() + this.preText(),
      insertMarkup: appendMarkup,
      onPollPosted: () => this.pollSent.emit(),
      onClubDocument: (document) => this.attachClubDocument(document),
    });
  }

  protected fileSelected(change: Event): void {
    // The files are filed under the conversation's id, the same key with which pickedFiles asks
    // for them.
    this.picker.fileSelected({ currentChatId: this.conversationId() }, change);
    this.messageField().nativeElement.focus();
  }

  protected removeAttachment(removedIndex: number): void {
    // Removes by position, so if a document was attached twice, only the chosen entry goes: index
    // 2 of [A, B, A] leaves [A, B].
    this.pendingAttachments.update((attachments) => attachments.filter((_, index) => index !== removedIndex));
    this.saveDraft();
  }

  protected clearPreText(): void {
    this.preText.set('');
    this.saveDraft();
  }

  protected emojiClick({ emoji, staysOpen }: { emoji: string; staysOpen: boolean }): void {
    const field = this.messageField().nativeElement;
    // Replaces the selected text, or inserts at the cursor if nothing is selected, and puts the
    // cursor behind the emoji. A change made by script fires no input event, so changeInput is
    // called by hand below.
    field.setRangeText(emoji, field.selectionStart, field.selectionEnd, 'end');
    this.changeInput(field.value);
    this.emojiOpen.set(staysOpen);
    if (!staysOpen) {
      field.focus();
    }
  }

  protected async clearQuoted(): Promise<void> {
    await this.drafts.setQuotedMessage(this.conversationId(), undefined);
  }

  protected async sendMessage(): Promise<void> {
    // Enter calls this method without going through the button, so the conditions are checked here
    // too.
    if (!this.sendButtonActive() || this.disableSend()) return;

    const chat = this.chat();
    // Not awaited yet, so the field empties at once instead of after the upload. The text and
    // documents are read for this call before the signals are cleared.
    const sending = this.attaching.sendMessage(chat, this.composeMessage(), {
      bot: this.bot(),
      preUploadedAttachments: this.pendingAttachments(),
      onShown: () => this.messageSent.emit(),
    });
    this.typedText.set('');
    this.preText.set('');
    this.pendingAttachments.set([]);
    this.messageField().nativeElement.focus();
    // Must follow the clearing above, or the message just sent would be stored as the draft again.
    this.saveDraft();
    if (chat.pendingQuotedMessage) {
      void this.clearQuoted();
    }
    await sending;
  }

  private composeMessage(): string {
    // Only the typed text is escaped. The markup has to keep its tags and is passed on as it is.
    const typedText = escapeTypedText(this.typedText().trim());
    const markup = this.preText();
    // A prepared answer is sent before the typed text, and a GIF after it.
    const isPreparedAnswer = !!splitDraft(markup).preparedMessage;
    const parts = isPreparedAnswer ? [markup, typedText] : [typedText, markup];
    return parts.filter(Boolean).join(' ');
  }

  private attachClubDocument(document: FolderFile | 'explain'): void {
    if (document === 'explain') {
      const inputs = { currentClub: this.currentClub() };
      void this.modals.open(explainClubDocuments, inputs, { backdropDismiss: false });
      return;
    }
    // Builds a new array, because a signal compares by reference and wouldn't notify its readers
    // after a push.
    this.pendingAttachments.update((attachments) => [...attachments, toAttachment(document)]);
    this.saveDraft();
  }
}
