/*
 * Sends the club to the card provider's page and finds out afterwards whether an account was
 * added. The doStripe task settles the currency, notes the accounts that exist already, requests a
 * link for the entered email address and opens it. From then on goneToStripe switches the footer
 * to a check button and a retry button. The page ends through leavePage, reached either from the
 * service's success signal or from a manual check that compares the current account ids with the
 * noted ones. Noting the ids before the visit is what makes that comparison possible.
 */
import {
  Component,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  resource,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { LanguageService } from '@app/platform/data/language.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService, noClub } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { localisedCountryName } from '@app/shared/data/country-names';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { NoAlertBannerPage } from '@app/shared/no-alert-banner-page';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { CountryFirstComponent } from '../components/country-first.component';
import { ClubCurrencyService, hasCurrency } from '../data/club-currency.service';
import { StripeAccountService } from '../data/stripe-account.service';
import { createToolUrlGetter } from '../data/tool-address';

/** Connects an account for card payments. The provider asks for the details on its own page. */
@Component({
  selector: 'app-new-stripe-setup',
  imports: [ionic, CountryFirstComponent, ModalHeadComponent, InvalidDirective, TranslatePipe],
  template: `
    <app-modal-head
      [title]="'manageClub.accounts.setupStripe.heading' | translate"
      [showBackButton]="isInModal ? undefined : true"
      (backClicked)="leavePage(false)"
    />
    <ion-content>
      <p>{{ 'manageClub.accounts.setupStripe.intro' | translate }}</p>
      <ion-input
        type="email"
        inputmode="email"
        labelPlacement="stacked"
        [label]="'manageClub.accounts.setupStripe.email' | translate"
        [errorText]="'manageClub.accounts.setupStripe.emailWrong' | translate"
        [appInvalid]="hasLeftEmailField() && !isEmailValid()"
        [value]="emailAddress()"
        (ionInput)="emailAddress.set($event.detail.value ?? '')"
        (ionBlur)="hasLeftEmailField.set(true)"
      />
      @if (country(); as country) {
        <ion-input
          readonly
          labelPlacement="stacked"
          [label]="'manageClub.accounts.setupStripe.country' | translate"
          [value]="country"
        />
      }
      @if (hasClubCurrency()) {
        <p>
          <b>{{
            'manageClub.accounts.setupStripe.allIn'
              | translate: { currency: currentClub().currency.toUpperCase() }
          }}</b>
        </p>
      }
      @if (currentClub().addressBookId && !currentClub().countryCode) {
        <app-country-first />
      }
      @if (paymentAvailability.value()?.stripeAvailable === false) {
        <p class="refusal">{{ 'manageClub.accounts.setupStripe.stripeNotAvailable' | translate }}</p>
      }
      @if (goneToStripe()) {
        <p class="card">{{ 'manageClub.accounts.setupStripe.waiting' | translate }}</p>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        @if (goneToStripe()) {
          <ion-button expand="block" (click)="checkForNewAccount()">{{
            'manageClub.accounts.setupStripe.done' | translate
          }}</ion-button>
          <ion-button
            expand="block"
            fill="clear"
            [disabled]="!isEmailValid() || doStripe.running()"
            (click)="doStripe.run()"
            >{{ 'manageClub.accounts.setupStripe.again' | translate }}</ion-button
          >
        } @else {
          <p class="soft">{{ 'manageClub.accounts.setupStripe.savedWhen' | translate }}</p>
          <ion-button
            expand="block"
            [disabled]="
              !isEmailValid() || !paymentAvailability.value()?.stripeAvailable || doStripe.running()
            "
            (click)="doStripe.run()"
          >
            @if (doStripe.running() || paymentAvailability.isLoading()) {
              <ion-spinner [attr.aria-label]="'Loading...' | translate" />
            } @else {
              {{ 'manageClub.accounts.setupStripe.connect' | translate }}
              <span class="logo" role="img" aria-label="Stripe" [style.mask-image]="logo"></span>
            }
          </ion-button>
        }
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    .refusal {
      color: var(--no);
    }
    ion-footer p {
      padding-block-end: var(--space-2);
    }
    /* Uses the colour of the button's text. */
    .logo {
      inline-size: 58px;
      block-size: 20px;
      margin-inline-start: var(--space-2);
      background: currentcolor;
      mask-repeat: no-repeat;
      mask-position: center;
      mask-size: contain;
    }
  `,
})
export class NewStripeSetupComponent extends NoAlertBannerPage<{ accountCreated: boolean }> {
  private readonly currencies = inject(ClubCurrencyService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly browser = inject(SafariViewControllerService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly getToolUrl = createToolUrlGetter();
  private readonly toasts = inject(ToastService);

  /** Whether the page is part of creating a club. */
  readonly onBoarding = input(false);
  /**
   * Together with onBoarding this decides how leavePage ends the page: by closing it with a result
   * or by navigating back.
   */
  readonly inModal = input(false);

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  protected readonly country = computed(() =>
    localisedCountryName(this.language, this.currentUser().countryName ?? ''),
  );
  protected readonly currentClub = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly hasClubCurrency = computed(() => hasCurrency(this.currentClub()));
  /**
   * Starts with the user's own address and can be overwritten by typing. The inner computed passes
   * on only real changes of the address. Without it, any new user record would replace the typed
   * text, even with the same email in it.
   */
  protected readonly emailAddress = linkedSignal(computed(() => this.currentUser().email));
  /**
   * Set on the first blur, so the field isn't marked as wrong while the user is still typing the
   * address for the first time.
   */
  protected readonly hasLeftEmailField = signal(false);
  protected readonly logo = 'url(./assets/icon/stripe-white.svg)';
  /**
   * Trimmed in the same way as in doStripe, so the text that is checked is the text that is sent.
   * A trailing space doesn't block the button.
   */
  protected readonly isEmailValid = computed(() =>
    this.cardAccounts.validateEmail(this.emailAddress().trim()),
  );
  /**
   * Set once the provider has accepted a request, and not reset afterwards. Besides the footer it
   * controls doStripe, which notes the known accounts only while this is false.
   */
  protected readonly goneToStripe = signal(false);
  /**
   * Without a country code the params are undefined and the loader doesn't run. The connect button
   * then stays disabled, but the refusal isn't shown, since that needs an explicit false.
   */
  protected readonly paymentAvailability = resource({
    params: shallowEqualComputed(() => this.currentClub().countryCode || undefined),
    loader: ({ params }) => this.cardAccounts.getStripeGoCardlessAvailable(params),
  });
  /**
   * Undefined until the service emits, which the effect in the constructor treats like false.
   */
  private readonly isAccountAdded = toSignal(this.cardAccounts.getStripeAddedSuccess());
  /**
   * A plain field rather than a signal, because only doStripe and checkForNewAccount use it and
   * the template doesn't depend on it.
   */
  private knownAccountIds = new Set<number>();

  protected readonly doStripe = new Task(async () => {
    const isCurrencySet = await this.currencies.ensureCurrency();
    if (!isCurrencySet) return;

    const accounts = await this.cardAccounts.getClubConnectedAccounts();
    // Without the list there is nothing to compare with later, and accounts that existed before
    // would look new. So no link is requested.
    if (!accounts) return;

    // After the first visit to the provider's page, the known accounts stay as they are. So an account that was
    // connected there still counts as new.
    if (!this.goneToStripe()) {
      // With accounts 11 and 12 the set is {11, 12}. If 15 is connected during the visit and the
      // user presses the retry button, the set still lacks 15, so the check finds it.
      this.knownAccountIds = new Set(accounts.map((account) => account.stripeConnectedAccountId));
    }
    // Read after ensureCurrency has finished, not at the start of the task, so the request uses
    // the club record as it is after that step.
    const { club, currency } = this.currentClub();
    const stripeEmail = this.emailAddress().trim();
    const reply = await this.cardAccounts.sendConnectEmail({ stripeEmail, currency }, club);
    // A failed request leaves goneToStripe as it was, so a first attempt keeps the connect button.
    if (!reply) return;

    // Set before the browser opens, so the check button is already there when the user returns. It
    // is also set when the reply has no address, and then only the waiting text and the new
    // buttons appear.
    this.goneToStripe.set(true);
    if (reply.url) {
      await this.browser.sysAppOpenUrl(reply.url);
    }
  });

  constructor() {
    super();
    effect(() => {
      if (this.isAccountAdded()) {
        // leavePage reads the inputs inModal and onBoarding before its first await. Untracked
        // keeps them from becoming dependencies, so a change to them can't make the page leave a
        // second time. An effect can't wait for a promise, hence the void.
        untracked(() => void this.leavePage(true));
      }
    });
  }

  /** Checks whether the account was connected, because the provider's page doesn't report it. */
  protected async checkForNewAccount(): Promise<void> {
    const accounts = await this.cardAccounts.getClubConnectedAccounts();
    // If the list can't be loaded, nothing can be said about a new account. The page stays as it
    // is, without the "not yet" message.
    if (!accounts) return;

    // One unknown id is enough. With {11, 12} known, a list of 11, 12 and 15 gives true, and a
    // list of only 11 gives false.
    const hasNewAccount = accounts.some(
      ({ stripeConnectedAccountId }) => !this.knownAccountIds.has(stripeConnectedAccountId),
    );
    if (hasNewAccount) {
      await this.leavePage(true);
    } else {
      // The provider may need a moment to report the new account.
      void this.toasts.presentToast('manageClub.accounts.setupStripe.notYet');
    }
  }

  protected async leavePage(accountCreated: boolean): Promise<void> {
    // As a modal or as a step in creating a club, the page has a caller that receives
    // accountCreated. As a normal page it goes back to the accounts, and the value isn't passed
    // on.
    if (this.inModal() || this.onBoarding()) {
      await this.close({ accountCreated });
    } else {
      await this.navigation.navigateBack(this.getToolUrl('accounts/manage'));
    }
  }
}
