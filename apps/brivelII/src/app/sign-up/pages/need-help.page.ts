/*
 * Collects an email address and a question, and sends both as one feedback message together with
 * the page the person came from. The two signals hold what is typed, and the button stays disabled
 * until both are usable or while a message is being sent.
 */
import { Component, computed, inject, input, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FeedbackService } from '@app/shared/data/feedback.service';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isMailAddress } from '@common/mail-address';
import { TranslatePipe } from '@ngx-translate/core';

/** Sends a question to Brivel's support. People who aren't signed in can use it, too. */
@Component({
  selector: 'app-need-help',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'createClub.needHelp' | translate" />
    <ion-content>
      <p>{{ 'needHelp.explain' | translate }}</p>
      <ion-input
        type="email"
        inputmode="email"
        autocomplete="email"
        labelPlacement="stacked"
        [label]="'needHelp.email' | translate"
        [value]="email()"
        (ionInput)="email.set($event.detail.value ?? '')"
      />
      <ion-textarea
        autoGrow
        labelPlacement="stacked"
        [label]="'needHelp.question' | translate"
        [value]="question()"
        (ionInput)="question.set($event.detail.value ?? '')"
      />
      <p class="trouble" role="alert">{{ send.error() }}</p>
      <ion-button expand="block" [disabled]="!isReady() || send.running()" (click)="send.run()">{{
        'Send' | translate
      }}</ion-button>
    </ion-content>
  `,
})
export class NeedHelpComponent extends ModalScreen<void> {
  private readonly feedback = inject(FeedbackService);
  private readonly toasts = inject(ToastService);

  /** Tells the support on which page the person has asked for help. */
  readonly fromPage = input('');

  /**
   * Filled in for people whose account has an address, and empty for the others. It remains
   * editable in both cases.
   */
  protected readonly email = signal(inject(UserAccountService).getCurrentUser().email ?? '');
  protected readonly question = signal('');
  /**
   * Both values are trimmed here and again on sending, so the check applies to the text that is
   * really sent. A question of spaces only counts as empty.
   */
  protected readonly isReady = computed(() => isMailAddress(this.email().trim()) && !!this.question().trim());

  protected readonly send = new Task(async () => {
    // The address is put in front of the question, because the message has no separate field for
    // it here.
    const question = `${this.email().trim()}: ${this.question().trim()}`;
    await this.feedback.send(`NEED HELP: ${this.fromPage()}`, question);
    // Reached only after the message was sent. If sending fails, the screen stays open with the
    // text still in it.
    void this.toasts.presentToast('needHelp.sent');
    await this.close();
  });
}
