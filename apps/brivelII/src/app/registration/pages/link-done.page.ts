import { Component, computed, inject, input, type OnInit } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LogOutService } from '@app/session/data/log-out.service';
import { loginFormParamsFor } from '@app/session/data/signed-out-page';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';

/**
 * The last page for people who have opened the club's questions with a link from an email. The link gives access to
 * nothing else.
 */
@Component({
  selector: 'app-link-done',
  imports: [ionic, ClubHeadComponent, TranslatePipe],
  template: `
    <ion-content>
      @if (club(); as club) {
        <app-club-head [club]="club" />
      }
      <div class="done">
        <h2>{{ heading() | translate }}</h2>
        @if (hasOpenQuestions()) {
          <p>{{ 'regForms.linkOpenText' | translate }}</p>
        }
        @if (account.loggedInUsingAssume) {
          <ion-button expand="block" (click)="logOut.logout()">{{ 'Close' | translate }}</ion-button>
        } @else {
          <p>{{ 'regForms.linkDoneText' | translate }}</p>
          <ion-button
            expand="block"
            (click)="
              logOut.logOutAndOpenWelcomePage({
                showToast: false,
                navigation: loginFormParamsFor(club()?.club ?? ''),
              })
            "
            >{{ 'signUp.logIn' | translate }}</ion-button
          >
        }
      </div>
    </ion-content>
  `,
  styles: `
    ion-content {
      --padding-start: 0;
      --padding-end: 0;
      --padding-top: 0;
    }
    .done {
      display: grid;
      gap: var(--space-4);
      max-inline-size: var(--column);
      margin: var(--space-5) auto 0;
      padding-inline: var(--space-4);
      text-align: center;
    }
    h2 {
      font: var(--kit-page);
      text-wrap: balance;
    }
  `,
})
export class LinkDonePage implements OnInit {
  protected readonly account = inject(UserAccountService);
  protected readonly logOut = inject(LogOutService);
  protected readonly loginFormParamsFor = loginFormParamsFor;
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly navigation = inject(NavController);

  /**
   * Set if the person was only asked whether they stay for the season. It is "said" if they have answered, and "open"
   * if not.
   */
  readonly season = input<string>();

  /** Set if there were no questions to answer. */
  readonly nothingAsked = input<string>();

  /** True if the person has left the form before answering everything. */
  protected readonly hasOpenQuestions = computed(() => {
    const season = this.season();
    if (season) return season === 'open';
    return !!this.registrationOptions.regFormRequired.value?.length;
  });
  protected readonly heading = computed(() => {
    if (this.hasOpenQuestions()) return 'regForms.linkOpen';
    return this.nothingAsked() ? 'regForms.linkNothing' : 'regForms.linkDone';
  });
  protected readonly club = toSignal(this.account.clubService.currentClub);

  async ngOnInit(): Promise<void> {
    // After a reload, the sign-in by link is gone. People with their own sign-in continue to the home page.
    if (!this.account.isSignedInByLink) {
      await this.navigation.navigateRoot('/app/dashboard');
    }
  }
}
