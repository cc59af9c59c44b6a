import { inject, Injectable } from '@angular/core';
import { MembersService } from '@app/contacts/data/members.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup, type Markup } from '@app/platform/data/markup';
import '@app/shared/icons';
import { wait } from '@common/wait';
import type { ClubRecord } from '@common/wire/session';
import { ClubRewardsService } from './club-rewards.service';
import { rewardsSettingsOf } from './rewards.service';

/** Sends members a notification that invites them to the rewards. */
@Injectable({ providedIn: 'root' })
export class RewardsPromptsService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly clubRewards = inject(ClubRewardsService);

  /** Returns whether the notification was sent. */
  async sendInvitation(text: string, promptIds: number[], club: ClubRecord): Promise<boolean> {
    if (!promptIds.length) return this.explainProblem('noRecipients');

    const question = this.language.text('rewardsAdmin.prompt.confirm', { count: promptIds.length });
    if (
      !(await this.alerts.confirm('rewardsAdmin.prompt.header', emphasiseRewardsName(question), SEND_BUTTON))
    )
      return false;

    const message = text.replace(/\s/g, ' ').trim();
    if (!message) return this.explainProblem('noMessage');

    const push = { message, icon: club.groupIcon, targetUrl: 'brivel:rewards', silent: false };
    return this.loader.withLoader(() => this.members.sendDirectMessage(push, promptIds));
  }

  /**
   * Stores when members were last notified, or when that was skipped. An error here doesn't matter, because the
   * notification has been sent.
   */
  async storeTime(club: ClubRecord, name: 'lastNotifiedMembers' | 'skippedPrompts'): Promise<void> {
    if (!rewardsSettingsOf(club)) return;
    await this.clubRewards.changeRewardsSettings(club.club, (known) => ({ ...known, [name]: Date.now() }));
  }

  /** Shows a paper plane for a moment. */
  async showSentAnimation(): Promise<void> {
    await this.loader.withLoader(() => wait(2000), 10_000, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
  }

  private async explainProblem(what: 'noRecipients' | 'noMessage'): Promise<false> {
    void this.alerts.showMessage(`rewardsAdmin.prompt.${what}`, `rewardsAdmin.prompt.${what}Text`);
    return false;
  }
}

const SEND_BUTTON = 'rewardsAdmin.prompt.sendNow';
const REWARDS_NAME = 'Brivel Rewards';

/** Emphasises the name "Brivel Rewards". */
function emphasiseRewardsName(question: string): Markup {
  const [before = '', ...after] = question.split(REWARDS_NAME);
  return after.length
    ? markup`${before}<strong>${REWARDS_NAME}</strong>${after.join(REWARDS_NAME)}`
    : markup`${question}`;
}
