import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, signal } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks an administrator or a member for the consent to exchange data with Play-Cricket. */
@Component({
  selector: 'app-play-cricket-opt-in',
  imports: [ionic, ModalHeadComponent, NgTemplateOutlet, TranslatePipe],
  templateUrl: './play-cricket-opt-in.page.html',
  styleUrl: './play-cricket-opt-in.page.css',
})
export class PlayCricketOptInComponent extends ModalScreen<'yes'> {
  private readonly account = inject(UserAccountService);
  private readonly attributes = inject(UserAttributesService);

  readonly isUser = input(false);
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUser = input.required<CurrentUser>();

  protected readonly ecbAnswer = signal<'yes' | 'no' | undefined>(undefined);
  protected readonly textsKey = computed(() => `playCricket.${this.isUser() ? 'member' : 'club'}`);
  protected readonly benefits = ['syncing', 'scores', 'stats', 'tables', 'website'];
  protected readonly privacyPolicy = Environment.ecbPrivacyPolicy;

  protected readonly save = new Task(async () => {
    const yes = this.ecbAnswer() === 'yes';
    const saved = this.isUser() ? await this.saveMemberConsent(yes) : await this.saveClubConsent(yes);
    if (!saved) {
      this.save.showError('playCricket.notSaved');
    } else {
      await this.close(yes && !this.isUser() ? 'yes' : undefined);
    }
  });

  private async saveMemberConsent(yes: boolean): Promise<boolean> {
    return !!(await this.attributes.recordAttribute(yes ? 'ecbOptIn' : 'ecbOptOut', 'true'));
  }

  private async saveClubConsent(yes: boolean): Promise<boolean> {
    const answer = { ecbOptIn: yes, ecbOptOut: !yes };
    return !!(await this.account.editClub(this.currentClub().club, ({ registrationSettings }) => ({
      registrationSettings: { ...registrationSettings, ...answer },
    })));
  }
}
