/*
 * Ends the registration when the page opens, and then shows the club's head with the buttons for
 * the app and the login form. The club is taken from memory if it is already loaded, and a spinner
 * stays until there is one. Confetti depends on a timer that starts when the page is entered and
 * is stopped when it is left, so each visit begins without it.
 */
import { Component, inject, input, type OnInit, signal } from '@angular/core';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { loginFormParamsFor } from '@app/session/data/signed-out-page';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { OpenClub } from '@common/wire/registration';
import type { ViewDidEnter, ViewWillLeave } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ConfettiComponent } from '../components/confetti.component';
import { ClubEntranceService } from '../data/club-entrance.service';
import { ClubRegisterService } from '../data/club-register.service';

const CONFETTI_DELAY_MS = 2500;

/** The last page of a registration. */
@Component({
  selector: 'app-complete',
  imports: [ionic, ClubHeadComponent, ConfettiComponent, TranslatePipe],
  template: `
    <ion-content>
      @if (voucher(); as club) {
        <app-club-head [club]="club" />
        <div class="done">
          <h2>{{ 'clubRegComplete.complete' | translate }}</h2>
          @if (waits()) {
            <p>{{ 'clubRegComplete.waits' | translate }}</p>
          }
          @if (isPlaceRequested) {
            <p>{{ 'clubRegComplete.asked' | translate }}</p>
          }
          <p>{{ 'clubRegComplete.stay' | translate }}</p>
          @if (notMobile) {
            <p>{{ 'clubRegComplete.linkSent' | translate }}</p>
          }
          <ion-button expand="block" (click)="getApp()">{{
            'clubRegComplete.getApp' | translate
          }}</ion-button>
          <ion-button expand="block" fill="outline" (click)="signIn()">
            {{ 'signUp.logIn' | translate }}
          </ion-button>
        </div>
        @if (showConfetti()) {
          <app-confetti />
        }
      } @else {
        <ion-spinner [attr.aria-label]="'Loading...' | translate" />
      }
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
      font: var(--kit-score);
      text-wrap: balance;
    }
    ion-spinner {
      margin: 40vh auto;
    }
  `,
})
export class CompletePage implements OnInit, ViewDidEnter, ViewWillLeave {
  private readonly entrance = inject(ClubEntranceService);
  private readonly navigation = inject(NavController);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly clubShortcode = input('');
  /** Set if the club still has to accept one of the new members. */
  readonly waits = input<string>();

  /**
   * The template shows the spinner as long as this is undefined, also when `loadClub` finds no
   * club.
   */
  protected readonly voucher = signal<OpenClub | undefined>(undefined);
  /**
   * Read once while the page is constructed, and so before `ngOnInit` calls `clearJustReg`.
   */
  protected readonly isPlaceRequested = this.clubRegister.isPlaceRequested;
  protected readonly showConfetti = signal(false);
  protected readonly notMobile = !inject(ResolutionService).isMobileResolution;

  private confettiTimer?: ReturnType<typeof setTimeout>;

  async ngOnInit(): Promise<void> {
    // The registration is complete, so the person can open all pages again after signing in.
    this.clubRegister.clearJustReg();
    const clubCode = this.clubShortcode();
    const loadedClub = this.entrance.findLoadedClub(clubCode);
    // `loadClub` is only called if the club isn't loaded yet. A loaded club therefore appears
    // without a wait.
    this.voucher.set(loadedClub ?? (await this.entrance.loadClub(clubCode)));
  }

  ionViewDidEnter(): void {
    // The timer doesn't wait for the club. If the club takes 4 seconds, the flag is set after 2.5
    // seconds, and the confetti appears together with the club, because the template nests it
    // there.
    this.confettiTimer = setTimeout(() => this.showConfetti.set(true), CONFETTI_DELAY_MS);
  }

  ionViewWillLeave(): void {
    // Without this, somebody who leaves after one second would still start the confetti on a page
    // that is no longer visible.
    clearTimeout(this.confettiTimer);
    // Ionic can keep a page alive after it is left, so the flag is reset for the next visit.
    this.showConfetti.set(false);
  }

  protected getApp(): void {
    // Encoded because it becomes one part of the path: a code such as `a/b` turns into `a%2Fb` and
    // doesn't add another level.
    const clubCode = encodeURIComponent(this.clubShortcode());
    this.generalUtils.openTab(`${Environment.webHost}/club/mobile/${clubCode}`);
  }

  protected async signIn(): Promise<void> {
    await this.navigation.navigateRoot('/welcome', loginFormParamsFor(this.clubShortcode()));
  }
}
