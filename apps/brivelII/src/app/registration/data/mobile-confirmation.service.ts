/*
 * Logs the current account out, requests a code for the phone number, asks for it in a modal, and
 * then either signs the person in and opens the dashboard or opens the last page of the
 * registration. A code that couldn't be sent and a code that wasn't confirmed are both passed on
 * as undefined, so both lead to that last page. The only state kept between calls is the
 * verification token.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { MobileSignInService, type SentPhoneCode } from '@app/sign-up/data/mobile-sign-in.service';
import { isCodeProof, noBackdropDismiss, validateSms } from '@app/sign-up/sign-up.screens';
import { wait } from '@common/wait';
import type { CodeProof } from '@common/wire/sign-up';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { ClubRegisterService } from './club-register.service';

/** Asks for the code that was sent to a new member's phone, and signs them in. */
@Service()
export class MobileConfirmationService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly humanVerification = inject(HumanVerificationService);
  private readonly language = inject(LanguageService);
  private readonly mobileSignIn = inject(MobileSignInService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly modalController = inject(ModalController);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly toasts = inject(ToastService);

  /**
   * Kept after the first successful verification and sent again with later requests, so a second
   * call doesn't run the verification again. If the verification fails, this stays unset and the
   * next call tries once more.
   */
  private recaptchaToken?: string;

  /**
   * Asks for the code that was sent to this number. Without the code, the registration is still valid, and its last
   * page explains what to do.
   */
  async confirmMobileAndContinue(phoneNumber: string, clubCode: string): Promise<void> {
    await this.account.logoutSilently();
    const sentCode = await this.sendCode(phoneNumber);
    if (!sentCode) {
      void this.toasts.presentToast('validate.problemSending');
      await this.openLastRegistrationPage(clubCode);
      return;
    }

    if (sentCode.isPreviousCode) {
      await this.explainPreviousCode(phoneNumber, sentCode);
    }
    const proof = await this.askForCode(phoneNumber, sentCode);
    if (proof) {
      await this.signIn(proof, clubCode);
    } else {
      await this.openLastRegistrationPage(clubCode);
    }
  }

  /** Returns undefined if the person didn't enter the right code. */
  private async askForCode(phoneNumber: string, sentCode: SentPhoneCode): Promise<CodeProof | undefined> {
    const { clientShouldSMS, codeLength, action } = sentCode;
    const isSentByEmail = action === 'sentEmail';
    const inputs = {
      numberObj: phoneNumber,
      clientShouldSMS,
      codeLength,
      email: isSentByEmail,
      showBack: false,
    };
    const result = await this.modals.open(validateSms, inputs, noBackdropDismiss);
    if (isCodeProof(result)) return result;

    // Any result that isn't a proof ends up here. After 300 ms, the modal that is then on top is
    // dismissed, and if none is open, nothing happens.
    await wait(300);
    const openModal = await this.modalController.getTop();
    await openModal?.dismiss({ result: 'notValid', userAccountId: -1 });
    return undefined;
  }

  private async signIn(proof: CodeProof, clubCode: string): Promise<void> {
    this.clubRegister.showChangeClub = true;
    this.clubRegister.clearJustReg();
    if (!clubCode) return;

    // The proof is spread first, so the club code and the push setting given here win over fields
    // of the same name.
    const loginDetails = { ...proof, lastClubCode: clubCode, noPushTokens: false };
    await this.account.loginOnThisPage(loginDetails, { rememberMe: true });
    await wait(1000);
    await this.navigation.navigateRoot('/app/dashboard');
  }

  private async sendCode(phoneNumber: string): Promise<SentPhoneCode | undefined> {
    try {
      this.recaptchaToken ??= await this.humanVerification.execute('RegisterMobile');
      return await this.mobileSignIn.requestCode(phoneNumber, this.recaptchaToken);
    } catch {
      // A failed verification and a failed request look the same to the caller, which shows a
      // message and continues instead of stopping with an error.
      return undefined;
    }
  }

  private async explainPreviousCode(phoneNumber: string, { action }: SentPhoneCode): Promise<void> {
    // The email variant is passed on as a plain key. The other text is translated here, because
    // the phone number has to be inserted into it.
    const message =
      action === 'sentEmail'
        ? 'validate.SMSalreadySentMessageNoTime'
        : this.language.text('validate.SMSalreadySentMessage', { displayNumber: phoneNumber });
    await this.alerts.showMessage('validate.SMSalreadySent', message);
  }

  private async openLastRegistrationPage(clubCode: string): Promise<void> {
    // Encoding keeps the code within one segment of the path: "salt/marsh" becomes "salt%2Fmarsh"
    // instead of adding a level to the route.
    await this.navigation.navigateRoot(`/club/register/${encodeURIComponent(clubCode)}/complete`);
  }
}
