/*
 * Lets an administrator edit the invitation and send it to the given members. The modal starts
 * with a suggested text for the club, and one task sends it, confirms it, stores the time and
 * closes with true. If the sending doesn't succeed, the task stops there, and the modal stays open
 * with the text.
 */
import { Component, computed, inject, input, linkedSignal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { rewardsSettingsOf } from '@common/rewards';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { RewardsPromptsService } from '../data/rewards-prompts.service';

/**
 * How long the confirmation stays visible. It is counted from the moment when the alert has been
 * presented.
 */
const CONFIRMATION_MS = 3000;

/** Writes the notification that invites members to the rewards. */
@Component({
  selector: 'app-rewards-prompt',
  imports: [ionic, ModalHeadComponent, DateTimePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'rewardsAdmin.prompt.notification' | translate" />
    <ion-content>
      <section>
        <ion-textarea
          autoGrow
          labelPlacement="stacked"
          [rows]="3"
          [label]="'rewardsAdmin.prompt.text' | translate"
          [value]="promptText()"
          (ionInput)="promptText.set($event.detail.value ?? '')"
        />
        <p class="soft">{{ 'rewardsAdmin.prompt.to' | translate: { count: promptIds().length } }}</p>
        @if (lastNotifiedAt(); as last) {
          <p class="soft">{{ 'rewardsAdmin.prompt.last' | translate }} {{ last | dateTime: 'toRelative' }}</p>
        }
      </section>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="sendInvitation.running()" (click)="sendInvitation.run()">{{
          'rewardsAdmin.prompt.sendNotification' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class RewardsPromptModalComponent extends ModalScreen<boolean> {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly prompts = inject(RewardsPromptsService);

  readonly promptIds = input.required<number[]>();
  readonly currentClub = input.required<ClubRecord>();

  /**
   * A linkedSignal can be edited like a normal signal, but starts from a computed value. If the
   * club input changes, the suggestion is computed again and replaces what was typed.
   */
  protected readonly promptText = linkedSignal(() =>
    this.language.text('rewardsAdmin.prompt.suggestion', { club: this.currentClub().title }),
  );
  /**
   * Undefined if the club has no settings or no stored time; the template then leaves the line
   * out.
   */
  protected readonly lastNotifiedAt = computed(
    () => rewardsSettingsOf(this.currentClub())?.lastNotifiedMembers,
  );

  /**
   * The order matters: the time is stored only after a successful sending, and the modal closes
   * only after the time is stored. The button is disabled while the task runs, so a second tap
   * doesn't send the message twice.
   */
  protected readonly sendInvitation = new Task(async () => {
    const club = this.currentClub();
    const isSent = await this.prompts.sendInvitation(this.promptText(), this.promptIds(), club);
    if (!isSent) return;

    await this.showConfirmation();
    await this.prompts.storeTime(this.currentClub(), 'lastNotifiedMembers');
    await this.close(true);
  });

  /**
   * Resolves as soon as the alert is visible, not when it disappears. Storing the time and closing
   * the modal therefore go on behind it.
   */
  private async showConfirmation(): Promise<void> {
    const text = this.language.text('rewardsAdmin.prompt.notificationsSent');
    const alert = await this.alerts.create({
      message: markup`<ion-icon name="checkmark-circle"></ion-icon><br>${text}`,
      buttons: [],
    });
    await alert.present();
    // The alert has no buttons, so this timer takes it away. The timer isn't awaited and keeps
    // running after the modal has closed.
    setTimeout(() => void alert.dismiss(), CONFIRMATION_MS);
  }
}
