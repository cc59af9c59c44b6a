import {
  Component,
  computed,
  inject,
  input,
  type OnDestroy,
  type OnInit,
  signal,
  viewChild,
} from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ClientSmsUtilsService } from '@app/platform/data/client-sms-utils.service';
import { LanguageService } from '@app/platform/data/language.service';
import { PhoneVerificationService } from '@app/platform/data/phone-verification.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { CodeBoxesComponent } from '@app/shared/components/code-boxes.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import type { PhoneValue } from '@app/shared/data/phone-value';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { wait } from '@common/wait';
import type { CodeAnswer, CodeProof } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, firstValueFrom } from 'rxjs';
import { CodeCheckService, type ConnectedAccount } from '../data/code-check.service';
import { MobileSignInService } from '../data/mobile-sign-in.service';
import type { NotValid } from '../sign-up.screens';

const NOT_VALID: NotValid = { result: 'notValid', userAccountId: -1 };

/** After this time without a code, the page offers to go back. */
const LONG_WAIT_MS = 20_000;
/** The id of the message about a wrong code, which is removed when this page closes. */
const ERROR_TOAST_ID = 'wrongCode';
const RECAPTCHA_ELEMENT_ID = 'user-check-recaptcha-container';

/** Asks for the code that was sent to a phone number. */
@Component({
  selector: 'app-validate-sms',
  imports: [ionic, ModalHeadComponent, CodeBoxesComponent, TranslatePipe],
  templateUrl: './validate-sms.page.html',
  styleUrl: '../../shared/code-page.css',
})
export class ValidateSmsComponent extends ModalScreen<CodeProof | NotValid> implements OnInit, OnDestroy {
  private readonly alerts = inject(AlertsService);
  private readonly codeCheck = inject(CodeCheckService);
  private readonly language = inject(LanguageService);
  private readonly mobileSignIn = inject(MobileSignInService);
  private readonly phoneVerification = inject(PhoneVerificationService);
  private readonly platform = inject(PlatformService);
  private readonly smsUtils = inject(ClientSmsUtilsService);
  private readonly toasts = inject(ToastService);

  readonly numberObj = input<string | PhoneValue>();
  /** True if the app requests the text message from the verification service, instead of leaving this to the server. */
  readonly clientShouldSMS = input(this.smsUtils.clientShouldSMS);
  readonly codeLength = input<number>();
  /** Shows the back button from the beginning, and not only after a problem. */
  readonly showBack = input(false);
  /** True if the code was sent by email. */
  readonly email = input(false);
  /** True if the phone number already belongs to an account. The page then explains what the code is for. */
  readonly isKnown = input<boolean>();
  /** True if the page that opened this one can ask for another phone number. */
  readonly mayCorrect = input(false);
  readonly socialData = input<ConnectedAccount>();
  /** The credential of somebody who adds the phone number to their account, but isn't signed in yet. */
  readonly credential = input<string>();

  private readonly boxes = viewChild.required(CodeBoxesComponent);

  protected readonly authCodeLen = computed(() => {
    const usualLength = this.clientShouldSMS() ? 6 : 5;
    return this.codeLength() ?? usualLength;
  });
  protected readonly titleTelNumber = computed(() => this.smsUtils.numberFix(this.numberObj()));
  protected readonly success = signal(false);
  protected readonly isCodeWrong = signal(false);
  /** True if no code was entered for a while. The phone number may be wrong. */
  private readonly hasWaitedLong = signal(false);
  protected readonly offersBack = computed(
    () => this.showBack() || this.isCodeWrong() || this.hasWaitedLong(),
  );
  private waitTimer?: ReturnType<typeof setTimeout>;
  protected readonly recaptchaElementId = RECAPTCHA_ELEMENT_ID;

  protected readonly doValidateNumber = new Task(async () => {
    this.isCodeWrong.set(false);
    const code = this.boxes().code();
    const answer = this.clientShouldSMS()
      ? await this.checkWithBothServices(code)
      : await this.checkWithServer(code);
    if (answer) {
      await this.handleAnswer(answer);
    }
  });

  /** Asks the server to send the code again. */
  protected readonly resendCode = new Task(async () => {
    this.boxes().clear();
    const sentCode = await this.mobileSignIn.requestCode(this.phoneNumber(), undefined, this.credential());
    await this.toasts.presentToast(sentCode ? 'signUp.sms.sentAgain' : 'signUp.sms.sendFailed');
  });

  async ngOnInit(): Promise<void> {
    this.waitTimer = setTimeout(() => this.hasWaitedLong.set(true), LONG_WAIT_MS);
    if (this.clientShouldSMS()) {
      await this.sendSms();
      await this.fireBaseAuth();
    }
  }

  ngOnDestroy(): void {
    clearTimeout(this.waitTimer);
    void this.toasts.dismiss(ERROR_TOAST_ID);
  }

  ionViewDidEnter(): void {
    this.boxes().focusFirstEmptyBox();
  }

  protected async correctNumber(): Promise<void> {
    await this.close({ ...NOT_VALID, mistyped: true });
  }

  /** Waits until the text message is sent. If this fails, asks what to do. */
  protected async fireBaseAuth(sendsAgain = false): Promise<boolean> {
    if (!this.titleTelNumber()) return false;

    if (sendsAgain) {
      this.boxes().clear();
      await this.sendSms();
    }
    const finalStatus = this.phoneVerification
      .getStatus()
      .pipe(filter(({ sendSuccess, fatalError }) => !!sendSuccess || !!fatalError));
    const { fatalError } = await firstValueFrom(finalStatus);
    if (!fatalError) return true;

    const wantsToTryAgain = await this.alerts.ask(
      'signUp.sms.unable',
      'signUp.sms.sendFailed',
      { again: 'Try again', cancel: 'signUp.sms.goBack' },
      { backdropDismiss: false },
    );
    if (wantsToTryAgain) {
      void this.fireBaseAuth(true);
    } else {
      await this.close(NOT_VALID);
    }
    return false;
  }

  private async sendSms(): Promise<void> {
    const phoneNumber = this.titleTelNumber();
    if (!phoneNumber) return;

    await this.phoneVerification.smsSentListener();
    try {
      if (!this.platform.isNative) {
        await this.phoneVerification.doInvisibleRecaptcha(phoneNumber, RECAPTCHA_ELEMENT_ID);
      }
      await this.phoneVerification.sendSms(phoneNumber);
    } catch (error) {
      // This error is also part of the service's status, and is handled where the status is read.
      console.warn('The text message was not sent', error instanceof Error ? error.message : '');
    }
  }

  /** Checks a code that the app has requested, first with the verification service and then with the server. */
  private async checkWithBothServices(code: string): Promise<CodeAnswer | undefined> {
    const phoneNumber = this.titleTelNumber();
    if (!phoneNumber) return undefined;

    const confirmation = await this.phoneVerification.confirmVerificationCode(code).catch(() => undefined);
    if (!confirmation) {
      await this.informError('validateSMS.problemCode');
      return undefined;
    }

    return this.checkOrShowError(() =>
      this.codeCheck.verifyFirebaseMobile(
        phoneNumber,
        confirmation.token,
        code,
        this.socialData(),
        this.credential(),
      ),
    );
  }

  private checkWithServer(code: string): Promise<CodeAnswer | undefined> {
    return this.checkOrShowError(() =>
      this.codeCheck.verifyMobile(this.phoneNumber(), code, this.socialData(), this.credential()),
    );
  }

  private phoneNumber(): string {
    const phone = this.numberObj();
    return typeof phone === 'string' ? phone : (phone?.number ?? '');
  }

  private async checkOrShowError(checkCode: () => Promise<CodeAnswer>): Promise<CodeAnswer | undefined> {
    try {
      return await checkCode();
    } catch {
      await this.informError('signUp.sms.generic');
      return undefined;
    }
  }

  private async handleAnswer(answer: CodeAnswer): Promise<void> {
    if ('errorCode' in answer) {
      await this.explainRefusal(answer.errorCode, answer.errorMessage);
      return;
    }

    this.success.set(true);
    // Give the person time to read that the code was right.
    await wait(2000);
    await this.close(answer);
  }

  private async explainRefusal(errorCode: string, errorMessage: string): Promise<void> {
    this.markCodeAsWrong();
    await this.language.loadAllTexts();
    let header = `${this.language.text('Error')}: ${errorCode}`;
    let message = this.language.translateServerMessage(errorMessage);
    if (errorCode === 'BRIVEL-04') {
      header = 'ErrorCode.BRIVEL-04';
      message = '';
    }
    // The default position is best. In the middle of the page, the message would cover the fields.
    void this.toasts.presentTimedToast(message, {
      duration: 5000,
      header,
      color: 'warning',
      id: ERROR_TOAST_ID,
    });
  }

  /** Marks the code as wrong, and moves the focus to its first character. */
  private markCodeAsWrong(): void {
    this.isCodeWrong.set(true);
    this.boxes().focusFirstEmptyBox();
  }

  private async informError(message: string): Promise<void> {
    this.markCodeAsWrong();
    void this.toasts.presentTimedToast(message, { duration: 5000, header: 'Error', id: ERROR_TOAST_ID });
  }
}
