/*
 * Records a yes or no to the data exchange, either for a member or for the whole club. `isUser`
 * decides both the texts and the place of storage: a user attribute for a member, the registration
 * settings for a club. Both save methods reduce their outcome to a boolean, so the `save` task can
 * treat failures alike: it shows an error and leaves the modal open.
 */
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

  /**
   * This is undefined until the person chooses. An answer is needed before `save` runs, because
   * that task counts anything except "yes" as a refusal.
   */
  protected readonly ecbAnswer = signal<'yes' | 'no' | undefined>(undefined);
  protected readonly textsKey = computed(() => `playCricket.${this.isUser() ? 'member' : 'club'}`);
  protected readonly benefits = ['syncing', 'scores', 'stats', 'tables', 'website'];
  protected readonly privacyPolicy = Environment.ecbPrivacyPolicy;

  protected readonly save = new Task(async () => {
    const hasAgreed = this.ecbAnswer() === 'yes';
    const isSaved = this.isUser()
      ? await this.saveMemberConsent(hasAgreed)
      : await this.saveClubConsent(hasAgreed);
    if (!isSaved) {
      this.save.showError('playCricket.notSaved');
      return;
    }
    // Only a club's consent is reported to the opener. A member who agrees closes the modal with
    // undefined, just like someone who refuses.
    const hasClubAgreed = hasAgreed && !this.isUser();
    await this.close(hasClubAgreed ? 'yes' : undefined);
  });

  private async saveMemberConsent(hasAgreed: boolean): Promise<boolean> {
    // The answer is in the attribute's name, and its value is "true" in both cases. A refusal is
    // therefore recorded as `ecbOptOut` with "true", not as `ecbOptIn` with "false".
    const attributeName = hasAgreed ? 'ecbOptIn' : 'ecbOptOut';
    const savedAttribute = await this.attributes.recordAttribute(attributeName, 'true');
    return !!savedAttribute;
  }

  private async saveClubConsent(hasAgreed: boolean): Promise<boolean> {
    // Both flags are written together as opposites, so a new answer replaces the earlier one
    // completely. A refusal gives `ecbOptIn: false` and `ecbOptOut: true`. The spread keeps the
    // club's other registration settings.
    const addConsent = ({ registrationSettings }: ClubRecord) => ({
      registrationSettings: { ...registrationSettings, ecbOptIn: hasAgreed, ecbOptOut: !hasAgreed },
    });
    const savedClub = await this.account.editClub(this.currentClub().club, addConsent);
    return !!savedClub;
  }
}
