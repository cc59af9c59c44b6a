import { computed, DestroyRef, inject, Service, signal } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { AdminService } from '@app/shared/data/admin.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { isInConversation } from '@common/conversations';
import { Environment } from '@common/environment';
import { firstDefinedValue } from '@common/loadable';
import { wait } from '@common/wait';
import type {
  AssistantMessage,
  BotFinding,
  BotOptions,
  Conversation,
  ConversationMessage,
  ConversationUser,
} from '@common/wire/chats';
import type { Contact } from '@common/wire/contacts';
import { Subscription } from 'rxjs';
import { isSent } from './message-merge';
import { plainText } from './message-text';
import { SupportBotService } from './support-bot.service';

/** After this many questions without an answer, the support staff take over from the assistant. */
const MAX_UNANSWERED_QUESTIONS = 3;
/** The assistant only sends an answer if its confidence is at least this high. The highest confidence is 1. */
const REQUIRED_CONFIDENCE = 0.75;
/** The text about the support's hours appears after this time, unless somebody has answered by then. */
const NOTICE_DELAY_MS = 1000;
/** After this time, a contact that was just loaded is in the address book. */
const CONTACT_UPDATE_MS = 1000;
/** If the assistant hasn't answered after this time, the message that it is thinking disappears. */
const THINKING_TIMEOUT_MS = 15_000;
/** The name under which the id of a member's last thread with the AI assistant is stored. */
const THREAD_ATTRIBUTE = 'usedBrivelAIBot';
/** The hours at which the support staff answer, in British time. */
const WORK_HOURS = { start: 9, end: 17 };
const FRIDAY = 5;
/** Times before this one don't come from a real activity. */
const EARLIEST_ACTIVITY = 1000;

/**
 * Adds the assistant and the support's hours to an open chat with Brivel's support. Each chat page has its own
 * instance.
 */
@Service({ autoProvided: false })
export class SupportAssistantService {
  private readonly account = inject(UserAccountService);
  private readonly admin = inject(AdminService);
  private readonly alerts = inject(AlertsService);
  private readonly attributes = inject(UserAttributesService);
  private readonly addressBook = inject(AddressBookService);
  private readonly botService = inject(SupportBotService);
  private readonly clubs = inject(ClubService);
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);

  /** Options that are sent with each message while the assistant answers. Undefined when people answer. */
  readonly bot = signal<BotOptions | undefined>(undefined);
  readonly botThinking = signal(false);
  private readonly supportMessage = signal('');
  private readonly showSupportMessage = signal(false);
  /** A text below the messages that tells when the support staff will answer. */
  readonly supportHoursNotice = computed(() => (this.showSupportMessage() ? this.supportMessage() : ''));

  private conversation?: Conversation;
  /** True once the assistant has failed to answer too often, so that support staff answer instead. */
  private maxedOutBot = false;
  private subscriptions?: Subscription;
  private thinkingTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => {
      this.botUnsubscribe();
      document.documentElement.classList.remove('supportBrivel');
    });
  }

  /** Call this when the conversation changes. It starts the assistant if it should answer in this chat. */
  updateConversation(conversation: Conversation): void {
    this.conversation = conversation;
    if (this.isLastMessageSupport()) {
      this.showSupportMessage.set(false);
    }
    if (!this.isSupportInChat() || this.maxedOutBot) {
      this.botUnsubscribe();
      return;
    }

    if (this.isStaffClub || this.clubs.getCurrentClub().club === SUPPORT_CLUB) {
      document.documentElement.classList.add('supportBrivel');
    }
    const isAlreadyActive = !!this.subscriptions;
    if (this.isActivateBot() && !isAlreadyActive) {
      this.doUseBot();
    }
  }

  private isSupportInChat(): boolean {
    const participants = this.conversation?.conversationUsers ?? [];
    return participants.some((user) => user.userAccountId === this.supportId && isInConversation(user));
  }

  /** The assistant answers members, but not the support staff. */
  private isActivateBot(): boolean {
    const isSupportAccount = this.account.getCurrentUser().userAccountId === this.supportId;
    return !isSupportAccount && !this.account.isSupportUser();
  }

  private doUseBot(): void {
    this.bot.set({
      attempt: 0,
      requiredConfidence: REQUIRED_CONFIDENCE,
      sendToBot: true,
      supportDravoVoucherId: this.clubs.getCurrentClub().dravoVoucherId,
    });
    this.subscriptions = new Subscription();
    this.subscriptions.add(
      this.botService.getBotDefaulted().subscribe((finding) => void this.handleUnansweredQuestion(finding)),
    );
    this.subscriptions.add(this.botService.getBotAnswered().subscribe(() => this.handleAnswer()));
  }

  private async handleUnansweredQuestion({ userAccountId, queryResult }: BotFinding): Promise<void> {
    if (this.isStaffClub) {
      this.showAssistantResult(queryResult);
    }
    const bot = this.bot();
    const unansweredQuestions = (bot?.attempt ?? 0) + 1;
    const isBotStillAnswering = !!userAccountId && !!bot;
    if (isBotStillAnswering) {
      this.bot.set({ ...bot, attempt: unansweredQuestions });
    }
    await wait(NOTICE_DELAY_MS);
    this.botThinking.set(false);
    if (!isBotStillAnswering) return;

    this.maxedOutBot = unansweredQuestions >= MAX_UNANSWERED_QUESTIONS;
    if (this.maxedOutBot) {
      this.botUnsubscribe();
    }
    await this.showBotDefaulted();
  }

  /** In the club of Brivel's own staff, this shows what the assistant has found but not sent. */
  private showAssistantResult(result: BotFinding['queryResult']): void {
    if (result) {
      const { intentDetectionConfidence, intent } = result;
      const header = `Bot found ~${intentDetectionConfidence} but not shown`;
      void this.alerts.showMessage(header, intent.displayName);
    } else {
      void this.alerts.showMessage('No match - from bot', 'Only seeing this in brivel club');
    }
  }

  /** When the assistant has no answer, this shows when the support staff will answer, unless they have just done so. */
  private async showBotDefaulted(): Promise<void> {
    if (this.isLastMessageSupport()) return;

    const hoursKey = this.areSupportStaffWorking()
      ? 'chatView.bot.isWorkHours'
      : 'chatView.bot.isNotWorkHours';
    const hours = this.language.text(hoursKey);
    const lastActive = await this.describeSupportActivity();
    await this.showNotice(`${hours} ${lastActive}`);
  }

  private handleAnswer(): void {
    this.bot.update((bot) => bot && { ...bot, attempt: 0 });
    this.botThinking.set(false);
    this.showSupportMessage.set(false);
  }

  /**
   * Shows that the assistant is thinking, after the person has sent a message. If the assistant isn't active, shows how
   * soon the support staff will answer.
   */
  showThinkingOrReplyTime(): void {
    if (!this.bot()) {
      void this.showReplyTime();
      return;
    }
    this.showSupportMessage.set(false);
    this.botThinking.set(true);
    clearTimeout(this.thinkingTimer);
    this.thinkingTimer = setTimeout(() => this.botThinking.set(false), THINKING_TIMEOUT_MS);
  }

  /** When the person writes to the support staff without the assistant, this shows how soon they will answer. */
  private async showReplyTime(): Promise<void> {
    const participants = this.conversation?.conversationUsers ?? [];
    const isSupportHere = participants.some(({ userAccountId }) => userAccountId === this.supportId);
    const isStaff = this.account.isSupportUser() || this.clubs.getCurrentClub().club === SUPPORT_CLUB;
    if (!isSupportHere || isStaff) return;

    const replyKey = this.areSupportStaffWorking()
      ? 'chatView.supportQuickReply'
      : 'chatView.supportLongReply';
    const replyTime = this.language.text(replyKey);
    const lastActive = await this.describeSupportActivity();
    await this.showNotice(`${lastActive} ${replyTime}`);
  }

  /** For support staff: selects the club of the member who asks, so that the administration page shows it. */
  async doSupportLoad(): Promise<void> {
    const participants = this.participantsWithoutSupport();
    const [member] = participants;
    if (!member || !this.account.isSupportUser()) return;

    const { userAccountId } = member;
    const contact = await this.loadMember(userAccountId);
    const isStillOpen = this.participantsWithoutSupport()[0]?.userAccountId === userAccountId;
    if (!isStillOpen) return;

    const [clubOfMember] = contact?.dravoVouchers ?? [];
    this.admin.setVoucherCode(clubOfMember?.club ?? 'none');
    await this.addressBook.updateUserActivity(participants.map((user) => user.userAccountId));
  }

  /** Loads a member who writes to the support. They may belong to a club that isn't in the address book. */
  private async loadMember(userAccountId: number): Promise<Contact | undefined> {
    const storedContact = this.addressBook.getLoadedContact(userAccountId);
    if (storedContact) return storedContact;

    await this.addressBook.loadSupportContactNow(userAccountId);
    await wait(CONTACT_UPDATE_MS);
    return this.addressBook.getLoadedContact(userAccountId);
  }

  /**
   * For support staff: shows how the AI assistant would answer a message. It continues the previous thread with this
   * member.
   */
  async goBot({ userAccountId, message }: ConversationMessage): Promise<void> {
    const sender = userAccountId > 0 ? this.addressBook.getContactSync(userAccountId) : undefined;
    if (!sender || !this.account.isSupportUser()) return;

    const previousThread = await this.findLastThread(userAccountId);
    this.botService.setThreadId(previousThread?.value);
    const instructions = `Always call the user ${sender.firstName}.`;
    const newestFirst = await this.loader.withLoader(() =>
      this.botService.sendMessage(plainText(message), instructions),
    );
    if (!newestFirst) return;

    const messages = [...newestFirst].reverse();
    await this.showAnswers(messages);
    const threadId = messages.at(-1)?.thread_id;
    if (threadId && threadId !== 'undefined') {
      await this.saveThread(userAccountId, threadId, previousThread?.attributeId);
    }
  }

  /** Saves the id of a member's last thread. It replaces the one in the attribute with the id `attributeId`. */
  private async saveThread(userAccountId: number, threadId: string, attributeId = -1): Promise<void> {
    await this.attributes.record({
      attributeId,
      userAccountId,
      dravoVoucherId: this.clubs.getCurrentClub().dravoVoucherId,
      created: -1,
      edited: -1,
      name: THREAD_ATTRIBUTE,
      value: threadId,
    });
  }

  private async findLastThread(userAccountId: number) {
    const threads = await firstDefinedValue(this.attributes.hasAttribute(THREAD_ATTRIBUTE));
    const [lastThread] = (threads || [])
      .filter((thread) => thread.userAccountId === userAccountId)
      .sort((first, second) => second.edited - first.edited);
    return lastThread;
  }

  /** Shows the assistant's answers to the last question of a thread. */
  private async showAnswers(messages: readonly AssistantMessage[]): Promise<void> {
    const lastQuestion = messages.map(({ role }) => role).lastIndexOf('user');
    if (lastQuestion === -1) return;

    const answers = messages.slice(lastQuestion + 1);
    const alert = await this.alerts.create({
      header: 'chatView.bot.results',
      inputs: answers.map(({ content: [content] }, index) => ({
        type: 'checkbox',
        disabled: true,
        value: index,
        label: content?.type === 'text' ? (content.text?.value ?? '') : '',
      })),
      buttons: ['Ok'],
    });
    await alert.present();
    await alert.onDidDismiss();
  }

  private get supportId(): number {
    return this.clubs.SUPPORT_USER.userAccountId;
  }

  private participantsWithoutSupport(): ConversationUser[] {
    const participants = this.conversation?.conversationUsers ?? [];
    return participants.filter(({ userAccountId }) => userAccountId !== this.supportId);
  }

  private get isStaffClub(): boolean {
    return !!Environment.staffClub && this.clubs.getCurrentClub().club === Environment.staffClub;
  }

  private botUnsubscribe(): void {
    clearTimeout(this.thinkingTimer);
    this.subscriptions?.unsubscribe();
    this.subscriptions = undefined;
    this.bot.set(undefined);
  }

  private async showNotice(text: string): Promise<void> {
    this.supportMessage.set(text.trim());
    await wait(NOTICE_DELAY_MS);
    if (!this.isLastMessageSupport()) {
      this.showSupportMessage.set(true);
    }
  }

  /** Tells when the support staff last used the app. Empty if this isn't known. */
  private async describeSupportActivity(): Promise<string> {
    const activities = await this.addressBook.updateUserActivity([this.supportId]).catch(() => []);
    const supportActivity = activities.find(({ userAccountId }) => userAccountId === this.supportId);
    const lastActive = supportActivity?.lastActive ?? 0;
    const isKnown = lastActive > EARLIEST_ACTIVITY;
    if (!isKnown) return '';

    const relativeTime = this.dates.toRelative(lastActive);
    return this.language.text('chatView.supportLastActive', { lastActive: relativeTime });
  }

  private isLastMessageSupport(): boolean {
    const lastMessage = this.conversation?.messages.filter(isSent).at(-1);
    return !lastMessage || lastMessage.userAccountId === this.supportId;
  }

  private areSupportStaffWorking(): boolean {
    const { weekday, hour } = this.dates.getLocal('Europe/London');
    return weekday <= FRIDAY && hour >= WORK_HOURS.start && hour < WORK_HOURS.end;
  }
}
