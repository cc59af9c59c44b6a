/*
 * Collects an expected number of players and a purpose, and sends them as a plain text message
 * through `FeedbackService`. It doesn't create a lottery itself. `isSent` and `hasFailed` steer
 * the template: success replaces the form with a confirmation, while a failure shows an alert and
 * leaves the form open for another try.
 */
import { Component, inject, input, signal } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { FeedbackService } from '@app/shared/data/feedback.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';

/** Asks Brivel's team to set up a lottery for the club. */
@Component({
  selector: 'app-lottery-set-up',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'fundraising.setUp.title' | translate" />
    <ion-content>
      @if (isSent()) {
        <div class="empty">
          <ion-icon name="ticket-outline" aria-hidden="true" />
          <h2>{{ 'fundraising.setUp.sent' | translate }}</h2>
          <p>{{ 'fundraising.setUp.sentText' | translate: { email: currentUser().email } }}</p>
        </div>
      } @else {
        <p>{{ 'fundraising.setUp.text' | translate }}</p>
        <ion-input
          type="number"
          inputmode="numeric"
          min="1"
          labelPlacement="stacked"
          [label]="'fundraising.setUp.players' | translate"
          [value]="expectedPlayers()"
          (ionInput)="expectedPlayers.set($event.detail.value ?? '')"
        />
        <ion-textarea
          autoGrow
          labelPlacement="stacked"
          [rows]="3"
          [label]="'fundraising.setUp.purpose' | translate"
          [placeholder]="'fundraising.setUp.example' | translate"
          [value]="purpose()"
          (ionInput)="purpose.set($event.detail.value ?? '')"
        />
        @if (hasFailed()) {
          <p role="alert">{{ 'fundraising.setUp.failed' | translate }}</p>
        }
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (isSent()) {
          <ion-button expand="block" (click)="close()">{{ 'Close' | translate }}</ion-button>
        } @else {
          <ion-button
            expand="block"
            [disabled]="!purpose().trim() || sendRequest.running()"
            (click)="sendRequest.run()"
            >{{ 'fundraising.setUp.send' | translate }}</ion-button
          >
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .empty ion-icon {
      font-size: 64px;
    }
    [role='alert'] {
      color: var(--no);
    }
  `,
})
export class LotterySetUpComponent extends ModalScreen<void> {
  private readonly feedback = inject(FeedbackService);

  readonly currentUser = input.required<CurrentUser>();
  readonly clubCode = input.required<string>();

  /**
   * Text rather than a number, because the input event delivers a string or null, and the template
   * turns null into an empty text. This field is optional.
   */
  protected readonly expectedPlayers = signal('');
  /**
   * Required: the button stays disabled while this holds nothing but spaces.
   */
  protected readonly purpose = signal('');
  protected readonly hasFailed = signal(false);
  /**
   * Never goes back to false, so each opening of the modal sends at most one successful request.
   */
  protected readonly isSent = signal(false);

  protected readonly sendRequest = new Task(async () => {
    const { firstName, lastName, email } = this.currentUser();
    // One line for each part. If the number is left out and the purpose is " New kits ", the
    // message ends with "Expected players: not known" and "New kits".
    const message = [
      `Club: ${this.clubCode()}`,
      `From: ${firstName} ${lastName} <${email}>`,
      `Expected players: ${this.expectedPlayers() || 'not known'}`,
      this.purpose().trim(),
    ].join('\n');
    // Removes the alert of an earlier attempt while the new one is running.
    this.hasFailed.set(false);
    try {
      await this.feedback.send(`Lottery for ${this.clubCode()}`, message);
      // Reached only if `send` doesn't throw. After an error the typed texts are untouched, so the
      // user can simply send again.
      this.isSent.set(true);
    } catch {
      this.hasFailed.set(true);
    }
  });
}
