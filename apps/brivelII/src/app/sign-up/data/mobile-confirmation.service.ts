/*
 * Takes a new member from a finished registration to the dashboard: it requests a code, lets them
 * enter it in a modal, and signs them in with the proof that the modal returns. If no code could
 * be sent or none was confirmed, it opens the last page of the registration instead.
 */
import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { HumanVerificationService } from '@app/platform/data/human-verification.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { noBackdropDismiss, validateSms } from '../sign-up.screens';
import { MobileSignInService, type SentPhoneCode } from './mobile-sign-in.service';

/** Asks for the code that was sent to a new member's phone, and signs them in. */
@Injectable({ providedIn: 'root' })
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

  private recaptchaToken?: string;

  /**
   * Asks for the code that was sent to this number. Without the code, the registration is still valid, and its last
   * page explains what to do.
   */
  async confirmMobileAndContinue(number: string, club: string): Promise<void> {
    // An existing session is ended first, so that the steps below start without a signed-in
    // account.
    await this.account.logout(true, false);
    const sent = await this.sendCode(number);
    if (!sent) {
      // Not awaited, so the last page opens while the toast is still showing.
      void this.toasts.presentToast('validate.problemSending');
      return this.openLastRegistrationPage(club);
    }

    // The person has to look for an earlier message instead of waiting for a new one, so they are
    // told before the input opens.
    if (sent.isPreviousCode) {
      await this.explainPreviousCode(number, sent);
    }
    const { clientShouldSMS, codeLength, action } = sent;
    const inputs = { numberObj: number, clientShouldSMS, codeLength, email: action === 'sentEmail' };
    const proof = await this.modals.open(validateSms, { ...inputs, showBack: false }, noBackdropDismiss);
    // Both no value and an object with `result` mean that the number was not confirmed. This check
    // also narrows the type, so that the proof can be spread into the login.
    if (!proof || 'result' in proof) {
      await wait(300);
      // Another modal may still be open after the pause. It is closed with an explicit failure,
      // and `?.` covers the case that there is none.
      await (await this.modalController.getTop())?.dismiss({ result: 'notValid', userAccountId: -1 });
      return this.openLastRegistrationPage(club);
    }

    this.clubRegister.showChangeClub = true;
    this.clubRegister.clearJustReg();
    // Without a club code there is no login and no navigation, but the registration state above
    // has already been reset.
    if (!club) return;

    await this.account.login({ ...proof, lastClubCode: club, noPushTokens: false }, true, false);
    await wait(1000);
    await this.navigation.navigateRoot('/app/dashboard');
  }

  /**
   * A failed human check and a failed request both become undefined, so the caller has a single
   * case to handle.
   */
  private async sendCode(number: string): Promise<SentPhoneCode | undefined> {
    try {
      this.recaptchaToken ??= await this.humanVerification.execute('RegisterMobile');
      return await this.mobileSignIn.requestCode(number, this.recaptchaToken);
    } catch {
      return undefined;
    }
  }

  private explainPreviousCode(displayNumber: string, { action }: SentPhoneCode): Promise<void> {
    // The text about the SMS contains the number and is therefore translated here. The one about
    // the email needs no values and is passed on as a key.
    const message =
      action === 'sentEmail'
        ? 'validate.SMSalreadySentMessageNoTime'
        : this.language.text('validate.SMSalreadySentMessage', { displayNumber });
    return this.alerts.showMessage('validate.SMSalreadySent', message);
  }

  private async openLastRegistrationPage(club: string): Promise<void> {
    await this.navigation.navigateRoot(`/club/register/${encodeURIComponent(club)}/complete`);
  }
}
