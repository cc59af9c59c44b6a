import { computed, DestroyRef, inject, Injectable, signal } from '@angular/core';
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
import type { BotFinding, BotOptions, Conversation, ConversationMessage } from '@common/wire/chats';
import { Subscription } from 'rxjs';
import { isSent } from './message-merge';
import { plainText } from './message-text';
import { SupportBotService } from './support-bot.service';

/** After this many questions without an answer, the support staff take over from the assistant. */
const MAX_UNANSWERED_QUESTIONS = 3;
const NOTICE_DELAY_MS = 1000;
/** If the assistant hasn't answered after this time, the message that it is thinking disappears. */
const THINKING_TIMEOUT_MS = 15_000;
const THREAD_ATTRIBUTE = 'usedBrivelAIBot';

/**
 * Adds the assistant and the support's hours to an open chat with Brivel's support. Each chat page has its own
 * instance.
 */
@Injectable()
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
  /** Tells below the messages when the support staff will answer. */
  readonly notice = computed(() => (this.showSupportMessage() ? this.supportMessage() : ''));

  private conversation?: Conversation;
  private maxedOutBot = false;
  private subscriptions?: Subscription;
  private thinkingTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => {
      this.botUnsubscribe();
      document.documentElement.classList.remove('supportBrivel');
    });
  }

  /** Called when the conversation changes. Starts the assistant if it should answer here. */
  updateConversation(conversation: Conversation): void {
    this.conversation = conversation;
    if (!this.isActivateBot()) return;
    if (!this.subscriptions) {
      this.doUseBot();
    }
  }

  /** Called when the person has sent a message. */
  handleSentMessage(): void {
    if (!this.bot()) return void this.showReplyTime();
    this.showSupportMessage.set(false);
    this.botThinking.set(true);
    clearTimeout(this.thinkingTimer);
    this.thinkingTimer = setTimeout(() => this.botThinking.set(false), THINKING_TIMEOUT_MS);
  }

  /** For support staff: selects the club of the member who asks, so that the administration page shows it. */
  async doSupportLoad(): Promise<void> {
    const others = this.otherParticipants();
    const [asking] = others;
    if (!asking || !this.account.isSupportUser()) return;

    const { userAccountId } = asking;
    const find = () => this.addressBook.getContactSync(userAccountId, true);
    if (!find()) {
      await this.addressBook.getMissingSupportContact(userAccountId, true);
      await wait(NOTICE_DELAY_MS);
    }
    // Another chat was opened in the meantime.
    if (this.otherParticipants()[0]?.userAccountId !== userAccountId) return;

    const [voucher] = find()?.dravoVouchers ?? [];
    this.admin.setVoucherCode(voucher?.club ?? 'none');
    await this.addressBook.updateUserActivity(others.map((user) => user.userAccountId));
  }

  /**
   * For support staff: shows how the AI assistant would answer a message. It continues the previous thread with this
   * member.
   */
  async goBot({ userAccountId, message }: ConversationMessage): Promise<void> {
    const sender = userAccountId > 0 ? this.addressBook.getContactSync(userAccountId) : undefined;
    if (!sender || !this.account.isSupportUser()) return;

    const rows = (await firstDefinedValue(this.attributes.hasAttribute(THREAD_ATTRIBUTE))) || [];
    const [known] = rows
      .filter((row) => row.userAccountId === userAccountId)
      .sort((one, other) => other.edited - one.edited);
    this.botService.setThreadId(known?.value);
    const instructions = `Always call the user ${sender.firstName}.`;
    const thread = await this.loader.withLoader(() =>
      this.botService.sendMessage(plainText(message), instructions),
    );
    if (!thread) return;

    const messages = [...thread].reverse();
    const question = messages.map(({ role }) => role).lastIndexOf('user');
    if (question >= 0) {
      const alert = await this.alerts.create({
        header: 'chatView.bot.results',
        inputs: messages.slice(question + 1).map(({ content: [first] }, value) => ({
          type: 'checkbox',
          disabled: true,
          value,
          label: first?.type === 'text' ? (first.text?.value ?? '') : '',
        })),
        buttons: ['Ok'],
      });
      await alert.present();
      await alert.onDidDismiss();
    }
    const value = messages.at(-1)?.thread_id;
    if (!value || value === 'undefined') return;
    await this.attributes.record({
      attributeId: known?.attributeId ?? -1,
      userAccountId,
      dravoVoucherId: this.clubs.getCurrentClub().dravoVoucherId,
      created: -1,
      edited: -1,
      name: THREAD_ATTRIBUTE,
      value,
    });
  }

  private get supportId(): number {
    return this.clubs.SUPPORT_USER.userAccountId;
  }

  private otherParticipants() {
    return (this.conversation?.conversationUsers ?? []).filter(
      ({ userAccountId }) => userAccountId !== this.supportId,
    );
  }

  private get isStaffClub(): boolean {
    return !!Environment.staffClub && this.clubs.getCurrentClub().club === Environment.staffClub;
  }

  private isActivateBot(): boolean {
    const isSupportHere = this.conversation?.conversationUsers.some(
      (user) => user.userAccountId === this.supportId && isInConversation(user),
    );
    if (!isSupportHere || this.maxedOutBot) {
      this.botUnsubscribe();
      return false;
    }
    if (this.isStaffClub || this.clubs.getCurrentClub().club === SUPPORT_CLUB) {
      document.documentElement.classList.add('supportBrivel');
    }
    return this.account.getCurrentUser().userAccountId !== this.supportId && !this.account.isSupportUser();
  }

  private doUseBot(): void {
    this.bot.set({
      attempt: 0,
      requiredConfidence: 0.75,
      sendToBot: true,
      supportDravoVoucherId: this.clubs.getCurrentClub().dravoVoucherId,
    });
    this.subscriptions = new Subscription();
    this.subscriptions.add(
      this.botService.getBotDefaulted().subscribe((miss) => void this.handleUnansweredQuestion(miss)),
    );
    this.subscriptions.add(
      this.botService.getBotAnswered().subscribe(() => {
        this.bot.update((bot) => bot && { ...bot, attempt: 0 });
        this.botThinking.set(false);
        this.showSupportMessage.set(false);
      }),
    );
  }

  private botUnsubscribe(): void {
    clearTimeout(this.thinkingTimer);
    this.subscriptions?.unsubscribe();
    this.subscriptions = undefined;
    this.bot.set(undefined);
  }

  private async handleUnansweredQuestion({ userAccountId, queryResult }: BotFinding): Promise<void> {
    if (this.isStaffClub) {
      void this.showAssistantResult(queryResult);
    }
    const bot = this.bot();
    const isCounted = !!userAccountId && !!bot;
    if (isCounted) {
      this.bot.set({ ...bot, attempt: bot.attempt + 1 });
    }
    await wait(NOTICE_DELAY_MS);
    this.botThinking.set(false);
    if (!isCounted) return;

    this.maxedOutBot = bot.attempt + 1 >= MAX_UNANSWERED_QUESTIONS;
    if (this.maxedOutBot) {
      this.botUnsubscribe();
    }
    await this.showBotDefaulted();
  }

  private async showAssistantResult(found: BotFinding['queryResult']): Promise<void> {
    void this.alerts.showMessage(
      found ? `Bot found ~${found.intentDetectionConfidence} but not shown` : 'No match - from bot',
      found ? found.intent.displayName : 'Only seeing this in brivel club',
    );
  }

  /** Shows when the support staff will answer, unless they have just done so. */
  private async showBotDefaulted(): Promise<void> {
    if (this.isLastMessageSupport()) return;
    const hours = this.language.text(`chatView.bot.${this.isWorkHours() ? 'isWorkHours' : 'isNotWorkHours'}`);
    await this.showNotice(`${hours} ${await this.supportLastActiveText()}`);
  }

  /** Does the same when the person writes to the support staff without the assistant. */
  private async showReplyTime(): Promise<void> {
    const isSupportHere = this.conversation?.conversationUsers.some(
      ({ userAccountId }) => userAccountId === this.supportId,
    );
    const isStaff = this.account.isSupportUser() || this.clubs.getCurrentClub().club === SUPPORT_CLUB;
    if (!isSupportHere || isStaff) return;
    const reply = this.language.text(
      `chatView.${this.isWorkHours() ? 'supportQuickReply' : 'supportLongReply'}`,
    );
    await this.showNotice(`${await this.supportLastActiveText()} ${reply}`);
  }

  private async showNotice(text: string): Promise<void> {
    this.supportMessage.set(text.trim());
    await wait(NOTICE_DELAY_MS);
    if (!this.isLastMessageSupport()) {
      this.showSupportMessage.set(true);
    }
  }

  private async supportLastActiveText(): Promise<string> {
    const found = await this.addressBook.updateUserActivity([this.supportId]).catch(() => []);
    const { lastActive = 0 } = found.find(({ userAccountId }) => userAccountId === this.supportId) ?? {};
    if (!(lastActive > 1000)) return '';
    return this.language.text('chatView.supportLastActive', {
      lastActive: this.dates.toRelative(lastActive),
    });
  }

  private isLastMessageSupport(): boolean {
    const last = this.conversation?.messages.filter(isSent).at(-1);
    return !last || last.userAccountId === this.supportId;
  }

  private isWorkHours(): boolean {
    const { weekday, hour } = this.dates.getLocal('Europe/London');
    return weekday <= 5 && hour >= 9 && hour < 17;
  }
}
