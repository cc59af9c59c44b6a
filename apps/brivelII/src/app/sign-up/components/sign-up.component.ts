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
import { readDraft, storeDraft } from '@app/session/data/drafts';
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
import { ClubCreation, SignUpStep } from '../data/club-creation.service';
import { JoinClubService } from '../data/join-club.service';
import { type CodePurpose, OneTimeCodeService, type SendResult } from '../data/one-time-code.service';
import { SocialLoginService } from '../data/social-login.service';
import { isCodeProof, noBackdropDismiss, validateSms } from '../sign-up.screens';
import { CreateClubComponent } from './create-club.component';
import { FindClubToJoinComponent } from './find-club-to-join.component';
import { FreeFolderCardComponent } from './free-folder-card.component';
import { QrLoginComponent } from './qr-login.component';
import { SqueezePageCardComponent } from './squeeze-page-card.component';
import { type PhoneValidation, VerifyNumberComponent } from './verify-number.component';

/** A phone sign-in whose code the person still has to enter. */
interface StoredPhoneSignIn extends PhoneValidation {
  remember: boolean;
}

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
    const isContinuingClub = this.isResuming() && !!this.hasStoredLogin();
    if ((this.isLogin() && !isContinuingClub) || this.webshop) return 'login';
    if (this.signUpStep()) return 'create';
    // If the device knows the person, hide the buttons to sign in until the app has found their unfinished club.
    return isContinuingClub ? 'resuming' : 'start';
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
    const choice = await this.alerts.ask('signUp.unknownEmail', advice, {
      join: 'signUp.joinTeam',
      signUp: 'signUp.toSignUp',
      cancel: 'signUp.correctAddress',
    });
    if (choice === 'join') {
      this.jointTeam();
    }
    if (choice === 'signUp') {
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
    effect(() => this.rememberCampaign());
    this.creation.wantsToStaySignedIn = () => this.wantsToStaySignedIn();
    afterNextRender(() => this.resumePhoneSignIn());
    let isFirstRun = true;
    effect(() => {
      const step = this.signUpStep();
      if (!isFirstRun) {
        this.updateStep.emit(step);
      }
      isFirstRun = false;
    });
  }

  /** Stores the campaign whose link has brought the person here. Without one, an earlier campaign stays stored. */
  private rememberCampaign(): void {
    const campaign = {
      freeFolderCode: this.freeFolderCode(),
      sqpTypeRef: this.sqpTypeRef(),
      referrer: this.referrer(),
    };
    const isFromCampaign = Object.values(campaign).some(Boolean);
    if (!isFromCampaign) return;

    this.creation.campaign = campaign;
    storeCampaign(campaign);
  }

  /** Continues with the person's unfinished club. If they have no club yet, starts to create one. */
  async resume(): Promise<void> {
    this.isResuming.set(true);
    try {
      await this.creation.resume();
    } finally {
      this.isResuming.set(false);
    }
    this.updateStep.emit(this.signUpStep());
    const hasFoundStep = this.signUpStep() > SignUpStep.Start;
    if (hasFoundStep) {
      // The person may have logged in here with an existing account.
      this.toggleLogin(false);
    }
  }

  /**
   * Moves the focus to the email field. On a phone, moves it to the title instead, because the field would open the
   * keyboard.
   */
  focus(): void {
    const emailField = this.emailField();
    if (emailField && !this.isMobile()) {
      void focusField(emailField);
    } else {
      this.title()?.nativeElement.focus();
    }
  }

  toggleLogin(isLogin: boolean): void {
    this.isQR.set(false);
    this.isLogin.set(isLogin);
    this.loginState.emit(isLogin);
  }

  /**
   * Opens a step. People who are signed in skip the first one, which asks for an email address. `wantsClub` is false if
   * somebody only wants to correct their address to sign in.
   */
  changeStep(step: number, wantsClub = true): void {
    this.wantsClub = wantsClub;
    this.isLogin.set(false);
    if (step === SignUpStep.Start && this.isSignedIn()) {
      void this.resume();
      return;
    }

    this.signUpStep.set(step);
    this.updateStep.emit(step);
  }

  async back(targetStep: number): Promise<void> {
    const hasClub = this.isSignedIn() && this.account.clubService.getClubs().length > 0;
    if (hasClub && targetStep === SignUpStep.Start) {
      await this.navigation.navigateRoot('/app/dashboard');
    } else if (hasClub && targetStep === SignUpStep.Details) {
      await this.navigation.navigateBack('/app/dashboard');
    } else if (targetStep === SignUpStep.Start) {
      await this.returnToIntroduction();
    } else {
      this.changeStep(targetStep);
    }
  }

  private async returnToIntroduction(): Promise<void> {
    const isSignedIn = this.isSignedIn();
    if (this.isMobile() && !this.isLogin() && !isSignedIn) {
      this.changeStep(SignUpStep.Start);
    }
    this.updateStep.emit(undefined);
    // People with an account but no club stay on this page, which has everything that they can do.
    if (!isSignedIn) {
      await this.navigation.navigateBack('/welcome');
    }
  }

  private isSignedIn(): boolean {
    return !!this.account.getCurrentUser().userAccountId;
  }

  /** Signs in with an account at Google, Apple or Facebook. */
  protected readonly signInWithProvider = new Task(async (provider: Provider) => {
    const purpose = this.view() === 'login' ? 'login' : 'register';
    const isNew = purpose === 'register';
    const currentUrl = this.router.url;
    const user = await this.socialLogin.signIn(provider, purpose, this.wantsToStaySignedIn(), isNew, isNew);
    if (user || this.account.pendingUser) {
      await this.continueCreatingClub(currentUrl);
    }
  });

  /** Signs in with a phone number, after asking for the code that was sent to it. */
  protected async doPhoneValidation(
    { action, userNumber }: PhoneValidation,
    clientShouldSMS: boolean,
    codeLength: number | undefined,
  ): Promise<void> {
    if (action === 'createNew') {
      await this.alerts.showMessage('signUp.createByMail', 'signUp.createByMailHelp');
    } else if (action === 'findClub') {
      this.jointTeam();
    } else {
      await this.signInWithPhoneCode({ action, userNumber, clientShouldSMS, codeLength });
    }
  }

  private async signInWithPhoneCode(sentCode: PhoneValidation): Promise<void> {
    const { action, userNumber, clientShouldSMS, codeLength } = sentCode;
    // After a reload, only codes from the server can still be checked. Don't store those that the app has requested
    // itself.
    if (!clientShouldSMS) {
      this.storePhoneSignIn(sentCode);
    }
    const isSentByEmail = action === 'sentEmail';
    const proof = await this.modals.open(
      validateSms,
      { numberObj: userNumber, clientShouldSMS, codeLength, email: isSentByEmail, showBack: true },
      noBackdropDismiss,
    );
    sessionStorage.removeItem(draftStorageKeys.phoneLogin);
    if (!isCodeProof(proof)) return;

    const { userAccountId, userHash } = proof;
    await this.account.logout(true);
    const loginDetails = { userAccountId, userHash, lastClubCode: '', noPushTokens: false };
    const currentUrl = this.router.url;
    await this.account.login(loginDetails, this.wantsToStaySignedIn());
    await this.continueCreatingClub(currentUrl);
  }

  private storePhoneSignIn(sentCode: PhoneValidation): void {
    const storedSignIn: StoredPhoneSignIn = { ...sentCode, remember: this.rememberMe() };
    storeDraft(draftStorageKeys.phoneLogin, storedSignIn);
  }

  /**
   * Asks for the code again after a reload, because phones often close the page while somebody reads the text message.
   */
  private resumePhoneSignIn(): void {
    const storedSignIn = readDraft<StoredPhoneSignIn>(draftStorageKeys.phoneLogin);
    if (!storedSignIn) return;

    const { remember, ...sentCode } = storedSignIn;
    this.rememberMe.set(remember);
    void this.doPhoneValidation(sentCode, sentCode.clientShouldSMS, sentCode.codeLength);
  }

  /**
   * Continues to create a club after signing in, if the person has begun on the page for this. For everybody else,
   * `login` opens the next page.
   */
  private async continueCreatingClub(previousUrl: string): Promise<void> {
    const wasCreatingClub = previousUrl.startsWith('/welcome/create');
    if (!wasCreatingClub) return;

    const { pendingUser, isAuthenticated, clubService } = this.account;
    if (!pendingUser) {
      await firstValueFrom(isAuthenticated.pipe(filter(Boolean)));
    }
    const hasClub = clubService.getClubs().length > 0;
    if (hasClub) {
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

  goBack(): void {
    const step = this.signUpStep();
    if (this.view() === 'find') {
      this.closeClubSearch();
    } else if (this.isQR()) {
      this.isQR.set(false);
    } else if (this.view() === 'login') {
      this.toggleLogin(false);
    } else if (step <= SignUpStep.Details) {
      void this.back(SignUpStep.Start);
    } else if (step < SignUpStep.Teams) {
      void this.back(step - 1);
    } else {
      this.goBackInCreatedClub();
    }
  }

  /**
   * Goes back in the setup of a club that exists already. It never returns to the steps before the setup, because they
   * would create a second club.
   */
  private goBackInCreatedClub(): void {
    const step = this.signUpStep();
    const firstStep = Math.max(SignUpStep.Teams, this.creation.startStep());
    const isClubOpen = !!this.creation.currentClub();
    if (step > firstStep) {
      void this.back(step - 1);
    } else if (isClubOpen) {
      void this.back(SignUpStep.Start);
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

  /** Sends a code by email. If this succeeds, opens the page on which the person enters the code. */
  private async sendEmailCode(purpose: CodePurpose, email: string): Promise<SendResult> {
    const result = await this.oneTimeCodes.sendCode({
      email: email.trim(),
      purpose,
      remember: this.wantsToStaySignedIn(),
    });
    if (result === 'unreadable') {
      void this.alerts.showMessage('signUp.contactSupport');
    }
    if (result === 'sent_email') {
      await this.openCodePage(purpose);
    }
    return result;
  }

  private async openCodePage(purpose: CodePurpose): Promise<void> {
    // The alert has to be open before the next page, because that page would take the keyboard's focus.
    const alert = await this.alerts.create({ header: 'signUp.codeSent', buttons: ['Ok'] });
    await alert.present();
    const codePage = purpose === 'login' ? '/welcome/login/otc' : '/welcome/login/otc-register';
    // Keep the parameter with the page that the person wanted to open.
    await this.navigation.navigateForward([codePage], { queryParamsHandling: 'preserve' });
    // Close the alert once the person has entered the code, which opens another page.
    const nextNavigation = this.router.events.pipe(filter((event) => event instanceof NavigationEnd));
    void firstValueFrom(nextNavigation).then(() => alert.dismiss());
  }
}
