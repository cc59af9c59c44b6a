/*
 * Checks and confirms an invitation before it goes out to members, and keeps the time of the last
 * sending or skipping in the club's rewards settings. The steps are separate: sending neither
 * stores the time nor shows the animation, so the caller has to do both. The result of sending
 * tells the caller whether to go on.
 */
import { inject, Service } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup, type Markup } from '@app/platform/data/markup';
import '@app/shared/icons';
import { rewardsSettingsOf } from '@common/rewards';
import { wait } from '@common/wait';
import type { ClubRecord } from '@common/wire/session';
import { ClubRewardsService } from './club-rewards.service';

/** Sends members a notification that invites them to the rewards. */
@Service()
export class RewardsPromptsService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly clubRewards = inject(ClubRewardsService);

  /** Asks for confirmation, then sends the notification. Returns whether it was sent. */
  async sendInvitation(text: string, recipientIds: number[], club: ClubRecord): Promise<boolean> {
    // Without recipients there is nothing to confirm, so the user sees the problem instead of the
    // question.
    if (!recipientIds.length) return this.explainProblem('noRecipients');

    const count = recipientIds.length;
    const question = emphasiseRewardsName(this.language.text('rewardsAdmin.prompt.confirm', { count }));
    const isConfirmed = await this.alerts.confirm('rewardsAdmin.prompt.header', question, SEND_BUTTON);
    if (!isConfirmed) return false;

    // Each whitespace character becomes one space, so "Hi", a line break and "all " give "Hi all".
    // A text of nothing but whitespace ends up empty and isn't sent, even though the user has
    // confirmed.
    const message = text.replace(/\s/g, ' ').trim();
    if (!message) return this.explainProblem('noMessage');

    const notification = { message, icon: club.groupIcon, targetUrl: 'brivel:rewards', silent: false };
    return this.loader.withLoader(() => this.members.sendDirectMessage(notification, recipientIds));
  }

  /**
   * Stores when members were last notified, or when that was skipped. An error here doesn't matter, because the
   * notification has been sent.
   */
  async storeTime(club: ClubRecord, name: 'lastNotifiedMembers' | 'skippedPrompts'): Promise<void> {
    // A club without rewards settings gets none here, because the change below would otherwise
    // create them with only a time.
    if (!rewardsSettingsOf(club)) return;
    const now = Date.now();
    // The spread keeps the other settings, so only the time under `name` is replaced.
    await this.clubRewards.changeRewardsSettings(club.club, (settings) => ({ ...settings, [name]: now }));
  }

  /** Shows a paper plane for a moment. */
  async showSentAnimation(): Promise<void> {
    const icon = markup`<ion-icon name="paper-plane"></ion-icon>`;
    await this.loader.withLoader(() => wait(SENT_ANIMATION_MS), LOADER_TIMEOUT_MS, {
      offline: true,
      spinner: null,
      translucent: true,
      message: icon,
    });
  }

  private async explainProblem(problem: 'noRecipients' | 'noMessage'): Promise<false> {
    const header = `rewardsAdmin.prompt.${problem}`;
    // Not awaited, so the caller gets its false without waiting for the message.
    void this.alerts.showMessage(header, `${header}Text`);
    return false;
  }
}

/**
 * These constants can stand below the class because its methods read them only when called, after
 * the module has loaded.
 */
const SENT_ANIMATION_MS = 2000;
const LOADER_TIMEOUT_MS = 10_000;
const SEND_BUTTON = 'rewardsAdmin.prompt.sendNow';
const REWARDS_NAME = 'Brivel Rewards';

function emphasiseRewardsName(question: string): Markup {
  const nameStart = question.indexOf(REWARDS_NAME);
  // A translation may lack the exact name. The question is then shown without emphasis.
  if (nameStart === -1) return markup`${question}`;

  // In "Send Brivel Rewards now?" the name starts at 5 and has 14 characters, which leaves "Send "
  // and " now?" around it.
  const textBefore = question.slice(0, nameStart);
  const textAfter = question.slice(nameStart + REWARDS_NAME.length);
  return markup`${textBefore}<strong>${REWARDS_NAME}</strong>${textAfter}`;
}
