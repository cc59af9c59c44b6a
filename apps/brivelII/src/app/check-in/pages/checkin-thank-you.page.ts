/*
 * Thanks the person in a modal, with the title of the venue's club in the text, and offers one or
 * two ways to go on. The venue is read once when the modal is created, while the sign-in state is
 * followed as a signal that decides which buttons appear. Both buttons close the modal without a
 * result, and one of them then leaves the check-in.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { escapeMarkup } from '@app/platform/data/markup';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { KestroLogoComponent } from '../components/kestro-logo.component';
import { CheckInService } from '../data/check-in.service';

/** Confirms the check-in, and offers to check in others who came along. */
@Component({
  selector: 'app-checkin-thank-you',
  imports: [ionic, KestroLogoComponent, SafePipe, TranslatePipe],
  template: `
    <ion-content>
      <div class="empty">
        <app-kestro-logo />
        <ion-icon name="checkmark-circle" />
        <h1 [innerHTML]="'kestro.thankyou.heading' | translate | safe: 'html'"></h1>
        <p [innerHTML]="'kestro.thankyou.p1' | translate | safe: 'html'"></p>
        <p [innerHTML]="'kestro.thankyou.p2' | translate: { title } | safe: 'html'"></p>
      </div>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [fill]="loggedIn() ? 'outline' : 'solid'" (click)="another()">{{
          'kestro.thankyou.checkInAnother' | translate
        }}</ion-button>
        @if (loggedIn()) {
          <ion-button expand="block" (click)="goToBrivel()">{{
            'kestro.thankyou.backToApp' | translate
          }}</ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .empty {
      --behind: var(--page);
      align-content: center;
      min-block-size: 100%;
    }
    .empty > ion-icon {
      color: var(--yes);
      font-size: 96px;
    }
    h1 {
      font: var(--kit-page);
    }
    ion-button + ion-button {
      margin-block-start: var(--space-2);
    }
  `,
})
export class CheckinThankYouPage extends ModalScreen<void> {
  private readonly checkIns = inject(CheckInService);
  private readonly user = toSignal(inject(UserAccountService).currentUser);

  protected readonly theData = this.checkIns.getLocationData();
  protected readonly club = this.theData?.club;
  /**
   * The template puts this title into a translation that is rendered as HTML through innerHTML, so
   * markup characters in it must be escaped here. Without a club it is an empty string.
   */
  protected readonly title = escapeMarkup(this.club?.title ?? '');
  /**
   * False until currentUser emits, and also for a user whose userAccountId is 0 or absent.
   */
  protected readonly loggedIn = computed(() => !!this.user()?.userAccountId);

  /**
   * Resets no answers itself: CheckinPage does that in ionViewWillEnter, once the finished record
   * is gone.
   */
  protected async another(): Promise<void> {
    await this.close();
  }

  protected async goToBrivel(): Promise<void> {
    // Wait for the modal to close before navigating; if closing fails, the dashboard isn't opened.
    await this.close();
    await this.checkIns.returnToDashboard();
  }
}
