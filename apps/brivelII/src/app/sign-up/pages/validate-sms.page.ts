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

const notValid: NotValid = { result: 'notValid', userAccountId: -1 };

const patience = 20_000;
/** The id of the message about a wrong code, which is removed when this page closes. */
const REFUSED = 'wrongCode';
const recaptchaPlace = 'user-check-recaptcha-container';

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

  protected readonly authCodeLen = computed(() => this.codeLength() ?? (this.clientShouldSMS() ? 6 : 5));
  protected readonly titleTelNumber = computed(() => this.smsUtils.numberFix(this.numberObj()));
  protected readonly success = signal(false);
  protected readonly isCodeWrong = signal(false);
  /** True if no code was entered for a while. The phone number may be wrong. */
  private readonly hasWaitedLong = signal(false);
  protected readonly offersBack = computed(
    () => this.showBack() || this.isCodeWrong() || this.hasWaitedLong(),
  );
  private waitTimer?: ReturnType<typeof setTimeout>;
  protected readonly recaptchaElementId = recaptchaPlace;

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
    const value = this.numberObj();
    this.boxes().clear();
    const number = typeof value === 'string' ? value : (value?.number ?? '');
    const sent = await this.mobileSignIn.requestCode(number, undefined, this.credential());
    await this.toasts.presentToast(sent ? 'signUp.sms.sentAgain' : 'signUp.sms.sendFailed');
  });

  async ngOnInit(): Promise<void> {
    this.waitTimer = setTimeout(() => this.hasWaitedLong.set(true), patience);
    if (!this.clientShouldSMS()) return;
    await this.sendSms();
    await this.fireBaseAuth();
  }

  ngOnDestroy(): void {
    clearTimeout(this.waitTimer);
    void this.toasts.dismiss(REFUSED);
  }

  ionViewDidEnter(): void {
    this.boxes().focusFirstEmptyBox();
  }

  protected async correctNumber(): Promise<void> {
    await this.close({ ...notValid, mistyped: true });
  }

  /** Waits until the text message is sent. If this fails, asks what to do. */
  protected async fireBaseAuth(again = false): Promise<boolean> {
    const number = this.titleTelNumber();
    if (!number) return false;

    if (again) {
      this.boxes().clear();
      await this.sendSms();
    }
    const { fatalError } = await firstValueFrom(
      this.phoneVerification
        .getStatus()
        .pipe(filter((status) => !!(status.sendSuccess || status.fatalError))),
    );
    if (!fatalError) return true;

    const goesOn = await this.alerts.ask(
      'signUp.sms.unable',
      'signUp.sms.sendFailed',
      { again: 'Try again', cancel: 'signUp.sms.goBack' },
      { backdropDismiss: false },
    );
    if (goesOn) {
      void this.fireBaseAuth(true);
    } else {
      await this.close(notValid);
    }
    return false;
  }

  private async sendSms(): Promise<void> {
    const number = this.titleTelNumber();
    if (!number) return;
    await this.phoneVerification.smsSentListener();
    try {
      if (!this.platform.isNative) {
        await this.phoneVerification.doInvisibleRecaptcha(number, recaptchaPlace);
      }
      await this.phoneVerification.sendSms(number);
    } catch (error) {
      // This error is also part of the service's status, and is handled where the status is read.
      console.warn('The text message was not sent', error instanceof Error ? error.message : '');
    }
  }

  /** Checks a code that the app has requested, first with the verification service and then with the server. */
  private async checkWithBothServices(code: string): Promise<CodeAnswer | undefined> {
    const number = this.titleTelNumber();
    if (!number) return undefined;
    let token: string;
    try {
      ({ token } = await this.phoneVerification.confirmVerificationCode(code));
    } catch {
      await this.informError('validateSMS.problemCode');
      return undefined;
    }
    return this.checkOrShowError(() =>
      this.codeCheck.verifyFirebaseMobile(number, token, code, this.socialData(), this.credential()),
    );
  }

  private checkWithServer(code: string): Promise<CodeAnswer | undefined> {
    const value = this.numberObj();
    const number = typeof value === 'string' ? value : (value?.number ?? '');
    return this.checkOrShowError(() =>
      this.codeCheck.verifyMobile(number, code, this.socialData(), this.credential()),
    );
  }

  private async checkOrShowError(check: () => Promise<CodeAnswer>): Promise<CodeAnswer | undefined> {
    try {
      return await check();
    } catch {
      await this.informError('signUp.sms.generic');
      return undefined;
    }
  }

  private async handleAnswer(answer: CodeAnswer): Promise<void> {
    if ('errorCode' in answer) {
      this.markCodeAsWrong();
      const { errorCode, errorMessage } = answer;
      await this.language.loadAllTexts();
      const isKnown = errorCode === 'BRIVEL-04';
      const header = isKnown ? 'ErrorCode.BRIVEL-04' : `${this.language.text('Error')}: ${errorCode}`;
      void this.toasts.presentToastWithOptions(
        isKnown ? '' : this.language.translateServerMessage(errorMessage),
        header,
        // Show the message at the default position. In the middle of the page, it would cover the fields.
        undefined,
        5000,
        true,
        'warning',
        REFUSED,
      );
      return;
    }
    this.success.set(true);
    await wait(2000);
    await this.close(answer);
  }

  /** Marks the code as wrong, and moves the focus to its first character. */
  private markCodeAsWrong(): void {
    this.isCodeWrong.set(true);
    this.boxes().focusFirstEmptyBox();
  }

  private async informError(message: string): Promise<void> {
    this.markCodeAsWrong();
    void this.toasts.presentToastWithOptions(message, 'Error', undefined, 5000, true, undefined, REFUSED);
  }
}
