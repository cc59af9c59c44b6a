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
import { rewardsOf } from './rewards.service';

/** Sends members a notification that invites them to the rewards. */
@Injectable({ providedIn: 'root' })
export class RewardsPromptsService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly members = inject(MembersService);
  private readonly settings = inject(ClubRewardsService);

  /** Returns whether the notification was sent. */
  async send(text: string, promptIds: number[], club: ClubRecord): Promise<boolean> {
    if (!promptIds.length) return this.tell('noRecipients');

    const question = this.language.text('rewardsAdmin.prompt.confirm', { count: promptIds.length });
    if (!(await this.alerts.confirm('rewardsAdmin.prompt.header', withName(question), SEND))) return false;

    const message = text.replace(/\s/g, ' ').trim();
    if (!message) return this.tell('noMessage');

    const push = { message, icon: club.groupIcon, targetUrl: 'brivel:rewards', silent: false };
    return this.loader.withLoader(() => this.members.sendDirectMessage(push, promptIds));
  }

  /**
   * Stores when members were last notified, or when that was skipped. An error here doesn't matter, because the
   * notification has been sent.
   */
  async keepTime(club: ClubRecord, name: 'lastNotifiedMembers' | 'skippedPrompts'): Promise<void> {
    if (!rewardsOf(club)) return;
    await this.settings.saveRewards(club.club, (known) => ({ ...known, [name]: Date.now() }));
  }

  /** Shows a paper plane for a moment. */
  async showSent(): Promise<void> {
    await this.loader.withLoader(() => wait(2000), 10_000, {
      offline: true,
      spinner: null,
      translucent: true,
      message: markup`<ion-icon name="paper-plane"></ion-icon>`,
    });
  }

  private async tell(what: 'noRecipients' | 'noMessage'): Promise<false> {
    void this.alerts.showMessage(`rewardsAdmin.prompt.${what}`, `rewardsAdmin.prompt.${what}Text`);
    return false;
  }
}

const SEND = 'rewardsAdmin.prompt.sendNow';
const NAME = 'Brivel Rewards';

/** Emphasises the name "Brivel Rewards". */
function withName(question: string): Markup {
  const [before = '', ...after] = question.split(NAME);
  return after.length ? markup`${before}<strong>${NAME}</strong>${after.join(NAME)}` : markup`${question}`;
}
