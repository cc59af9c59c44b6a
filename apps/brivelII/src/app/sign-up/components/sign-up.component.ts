import {
  afterNextRender,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { NavigationEnd, Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { focusField } from '@app/platform/data/physical-keyboard';
import { PlatformService } from '@app/platform/data/platform.service';
import type { Provider } from '@app/platform/data/provider-sign-in.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { draftStorageKeys } from '@app/session/data/stored-login.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { isMailAddress } from '@common/mail-address';
import { IonInput } from '@ionic/angular/ion-input';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { storeCampaign } from '../data/campaign';
import { ClubCreation } from '../data/club-creation.service';
import { JoinClubService } from '../data/join-club.service';
import { type CodePurpose, OneTimeCodeService } from '../data/one-time-code.service';
import { SocialLoginService } from '../data/social-login.service';
import { noBackdropDismiss, validateSms } from '../sign-up.screens';
import { CreateClubComponent } from './create-club.component';
import { FindClubToJoinComponent } from './find-club-to-join.component';
import { FreeFolderCardComponent } from './free-folder-card.component';
import { QrLoginComponent } from './qr-login.component';
import { SqueezePageCardComponent } from './squeeze-page-card.component';
import { type PhoneValidation, VerifyNumberComponent } from './verify-number.component';

/** From this step on, the club exists on the server. */
const FIRST_STEP_OF_MADE_CLUB = 4;

/** The part of the welcome page in which people sign in, find a club or create one. */
@Component({
  selector: 'app-sign-up',
  imports: [
    ionic,
    CreateClubComponent,
    FindClubToJoinComponent,
    FormsModule,
    FreeFolderCardComponent,
    QrLoginComponent,
    SqueezePageCardComponent,
    TranslatePipe,
    VerifyNumberComponent,
  ],
  templateUrl: './sign-up.component.html',
  styleUrl: './sign-up.component.css',
  providers: [ClubCreation],
})
export class SignUpComponent {
  private readonly alerts = inject(AlertsService);
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly joinClub = inject(JoinClubService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly router = inject(Router);
  private readonly socialLogin = inject(SocialLoginService);
  private readonly account = inject(UserAccountService);
  private readonly resolution = inject(ResolutionService);

  readonly freeFolderCode = input('');
  readonly sqpTypeRef = input('');
  readonly referrer = input('');

  /** Emits the current step, or undefined when the person returns to the introduction. */
  readonly updateStep = output<number | undefined>();
  readonly toSignUp = output<true>();
  readonly loginState = output<boolean>();

  private readonly creation = inject(ClubCreation);
  readonly signUpStep = this.creation.signUpStep;
  readonly isLogin = signal(false);
  readonly isFindClub = signal(false);
  /** True if the QR code is shown in place of the form to sign in. */
  readonly isQR = signal(false);
  /** True if the person has said that their team already uses Brivel. */
  readonly alreadyOnBrivel = signal(false);
  /** True if a web shop shows the app in a frame, so that its customers can sign in. */
  protected readonly webshop = !!(globalThis as { webshopLogin?: boolean }).webshopLogin;
  protected readonly isMobile = toSignal(this.resolution.isMobileResolutionObs, { requireSync: true });

  private readonly title = viewChild<ElementRef<HTMLElement>>('title');
  private readonly emailField = viewChild<IonInput>('emailField');

  private wantsClub = true;
  private readonly isResuming = signal(false);
  private readonly hasStoredLogin = toSignal(this.account.hasLoginDetails);

  protected readonly view = computed(() => {
    if (this.isFindClub()) return 'find';
    if (this.isQR()) return 'qr';
    if (this.isLogin() || this.webshop) return 'login';
    if (this.signUpStep()) return 'create';
    // If the device knows the person, hide the buttons to sign in until the app has found their unfinished club.
    return this.isResuming() && this.hasStoredLogin() ? 'resuming' : 'start';
  });

  protected readonly email = signal(this.oneTimeCodes.sentCode()?.email ?? '');
  protected readonly isEmailValid = computed(() => isMailAddress(this.email().trim()));
  /**
   * True once the person has left the field. No error is shown while they are typing the address for the first time.
   */
  protected readonly hasLeftEmailField = signal(false);
  protected readonly isEmailErrorVisible = computed(() => this.hasLeftEmailField() && !this.isEmailValid());

  protected readonly isNative = inject(PlatformService).isNative;
  protected readonly rememberMe = signal(this.oneTimeCodes.sentCode()?.remember ?? true);

  protected readonly providers: [Provider, icon: string][] = [
    ['apple', 'logo-apple'],
    ['google', 'logo-google'],
    ['facebook', 'logo-facebook'],
  ];

  protected readonly oneTimeLogin = new Task(async (email: string) => {
    if (!email) return;

    const result = await this.sendEmailCode('login', email);
    if (result !== 'please_use_register') return;

    const text = (key: string) => this.language.text(`signUp.${key}`);
    const advice = markup`${text('knownOtherwise')}<br/><br/>${text('unknownEmailHelp')}`;
    const way = await this.alerts.ask('signUp.unknownEmail', advice, {
      join: 'signUp.joinTeam',
      signUp: 'signUp.toSignUp',
      cancel: 'signUp.correctAddress',
    });
    if (way === 'join') {
      this.jointTeam();
    }
    if (way === 'signUp') {
      this.switchToSignUp();
    }
  });

  protected readonly oneTimeRegister = new Task(async (email: string) => {
    if (!email) return;

    const result = await this.sendEmailCode('register', email);
    if (result !== 'please_use_login') return;

    // The person may be a member of another club. After signing in, they continue to create their own.
    if (this.wantsClub) {
      await this.router.navigate([], {
        queryParams: { returnUrl: '/welcome/create' },
        queryParamsHandling: 'merge',
        replaceUrl: true,
        state: { inFlow: true },
      });
    }
    await this.alerts.showMessage('signUp.knownEmail', 'signUp.useLogin');
    this.toggleLogin(true);
  });

  constructor() {
    effect(() => {
      const [freeFolderCode, sqpTypeRef, referrer] = [
        this.freeFolderCode(),
        this.sqpTypeRef(),
        this.referrer(),
      ];
      if (!freeFolderCode && !sqpTypeRef && !referrer) return;
      this.creation.campaign = { freeFolderCode, sqpTypeRef, referrer };
      storeCampaign(this.creation.campaign);
    });
    this.creation.wantsToStaySignedIn = () => this.wantsToStaySignedIn();
    afterNextRender(() => this.resumePhoneSignIn());
    let isFirst = true;
    effect(() => {
      const step = this.signUpStep();
      if (!isFirst) {
        this.updateStep.emit(step);
      }
      isFirst = false;
    });
  }

  /** Continues with a club that isn't finished, or starts one for a person without a club. */
  async resume(): Promise<void> {
    this.isResuming.set(true);
    try {
      await this.creation.resume();
    } finally {
      this.isResuming.set(false);
    }
    this.updateStep.emit(this.signUpStep());
  }

  /**
   * Moves the focus to the email field. On a phone, moves it to the title instead, because the field would open the
   * keyboard.
   */
  focus(): void {
    const field = this.isMobile() ? undefined : this.emailField();
    if (field) {
      void focusField(field);
    } else {
      this.title()?.nativeElement.focus();
    }
  }

  toggleLogin(on: boolean): void {
    this.isQR.set(false);
    this.isLogin.set(on);
    this.loginState.emit(on);
  }

  /**
   * Opens a step. People who are signed in skip the first one, which asks for an email address. `wantsClub` is false if
   * somebody only wants to correct their address to sign in.
   */
  changeStep(step: number, wantsClub = true): void {
    this.wantsClub = wantsClub;
    this.isLogin.set(false);
    if (!step && this.isSignedIn()) return void this.resume();
    this.signUpStep.set(step);
    this.updateStep.emit(step);
  }

  async back(target: number): Promise<void> {
    const hasClub = this.isSignedIn() && !!this.account.clubService.getClubs().length;
    if (target) {
      if (target === 1 && hasClub) {
        await this.navigation.navigateBack('/app/dashboard');
      } else {
        this.changeStep(target);
      }
    } else if (hasClub) {
      await this.navigation.navigateRoot('/app/dashboard');
    } else {
      if (this.isMobile() && !this.isLogin() && !this.isSignedIn()) {
        this.changeStep(0);
      }
      this.updateStep.emit(undefined);
      // People with an account but no club stay on this page, which has everything that they can do.
      if (!this.isSignedIn()) {
        await this.navigation.navigateBack('/welcome');
      }
    }
  }

  private isSignedIn(): boolean {
    return !!this.account.getCurrentUser().userAccountId;
  }

  /** Signs in with an account at Google, Apple or Facebook. */
  protected readonly signInWithProvider = new Task(async (provider: Provider) => {
    const as = this.view() === 'login' ? 'login' : 'register';
    const isNew = as === 'register';
    const { url } = this.router;
    const user = await this.socialLogin.signIn(provider, as, this.wantsToStaySignedIn(), isNew, isNew);
    if (user || this.account.pendingUser) {
      await this.continueCreatingClub(url);
    }
  });

  /** Signs in with a phone number, after asking for the code that was sent to it. */
  protected async doPhoneValidation(
    { action, userNumber }: PhoneValidation,
    clientShouldSMS: boolean,
    codeLength: number | undefined,
  ): Promise<void> {
    if (action === 'createNew') {
      return this.alerts.showMessage('signUp.createByMail', 'signUp.createByMailHelp');
    }
    if (action === 'findClub') return this.jointTeam();

    const email = action === 'sentEmail';
    // After a reload, only codes from the server can still be checked. Don't store those that the app has requested
    // itself.
    if (!clientShouldSMS) {
      this.storePhoneSignIn({ action, userNumber, clientShouldSMS, codeLength });
    }
    const proof = await this.modals.open(
      validateSms,
      { numberObj: userNumber, clientShouldSMS, codeLength, email, showBack: true },
      noBackdropDismiss,
    );
    sessionStorage.removeItem(draftStorageKeys.phoneLogin);
    if (!proof || 'result' in proof) return;

    const { userAccountId, userHash } = proof;
    await this.account.logout(true);
    const details = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    const { url } = this.router;
    await this.account.login(details, this.wantsToStaySignedIn());
    await this.continueCreatingClub(url);
  }

  private storePhoneSignIn(sent: PhoneValidation): void {
    try {
      sessionStorage.setItem(
        draftStorageKeys.phoneLogin,
        JSON.stringify({ ...sent, remember: this.rememberMe() }),
      );
    } catch {
      // The device is full, so the code has to be entered before the page is closed.
    }
  }

  /**
   * Asks for the code again after a reload, because phones often close the page while somebody reads the text message.
   */
  private resumePhoneSignIn(): void {
    const kept = sessionStorage.getItem(draftStorageKeys.phoneLogin);
    if (!kept) return;
    const { remember, ...sent } = JSON.parse(kept) as PhoneValidation & { remember: boolean };
    this.rememberMe.set(remember);
    void this.doPhoneValidation(sent, sent.clientShouldSMS, sent.codeLength);
  }

  /** Opens the next page for people who are creating a club. For everybody else, the session opens it. */
  private async continueCreatingClub(from: string): Promise<void> {
    if (!from.startsWith('/welcome/create')) return;
    const { pendingUser, isAuthenticated, clubService } = this.account;
    if (!pendingUser) {
      await firstValueFrom(isAuthenticated.pipe(filter(Boolean)));
    }
    if (clubService.getClubs().length) {
      await this.navigation.navigateRoot('/app/dashboard');
    } else {
      await this.resume();
    }
  }

  protected doQR(): void {
    this.isQR.set(true);
  }

  /** Opens the search for a team that the person wants to join. */
  jointTeam(): void {
    this.alreadyOnBrivel.set(true);
    this.isFindClub.set(true);
  }

  protected async toTeamCode(): Promise<void> {
    await this.navigation.navigateForward('/teamCode');
  }

  /** Goes back from the current view. */
  goBack(): void {
    if (this.view() === 'find') {
      this.closeClubSearch();
    } else if (this.isQR()) {
      this.isQR.set(false);
    } else if (this.view() === 'login') {
      this.toggleLogin(false);
    } else if (this.signUpStep() < 2) {
      void this.back(0);
    } else if (this.signUpStep() < FIRST_STEP_OF_MADE_CLUB) {
      void this.back(this.signUpStep() - 1);
    } else {
      this.goBackInCreatedClub();
    }
  }

  /**
   * Goes back within a club that exists already. It never returns to the steps that create one, as this would result in
   * a second club.
   */
  private goBackInCreatedClub(): void {
    const step = this.signUpStep();
    const isFirstStep = step <= Math.max(FIRST_STEP_OF_MADE_CLUB, this.creation.startStep());
    if (!isFirstStep) {
      void this.back(step - 1);
    } else if (this.creation.currentClub()) {
      void this.back(0);
    }
  }

  private closeClubSearch(): void {
    this.alreadyOnBrivel.set(false);
    this.isFindClub.set(false);
  }

  protected readonly selectClub = this.joinClub.selectClub.bind(this.joinClub);

  protected wantsToStaySignedIn(): boolean {
    return this.isNative || this.rememberMe();
  }

  protected submitEmail(): void {
    if (!this.isEmailValid()) {
      this.hasLeftEmailField.set(true);
    } else if (this.view() === 'login') {
      void this.oneTimeLogin.run(this.email());
    } else {
      void this.oneTimeRegister.run(this.email());
    }
  }

  private switchToSignUp(): void {
    this.toggleLogin(false);
    this.toSignUp.emit(true);
  }

  private async sendEmailCode(purpose: CodePurpose, email: string) {
    const result = await this.oneTimeCodes.sendCode({
      email: email.trim(),
      purpose,
      remember: this.wantsToStaySignedIn(),
    });
    if (result === 'unreadable') {
      void this.alerts.showMessage('signUp.contactSupport');
    }
    if (result === 'sent_email') {
      // The alert has to be open before the next page, because that page would take the keyboard's focus.
      const told = await this.alerts.create({ header: 'signUp.codeSent', buttons: ['Ok'] });
      await told.present();
      const page = purpose === 'login' ? '/welcome/login/otc' : '/welcome/login/otc-register';
      // Keep the parameter with the page that the person wanted to open.
      await this.navigation.navigateForward([page], { queryParamsHandling: 'preserve' });
      // Close the alert once the person has entered the code.
      const left = firstValueFrom(this.router.events.pipe(filter((event) => event instanceof NavigationEnd)));
      void left.then(() => told.dismiss());
    }
    return result;
  }
}
