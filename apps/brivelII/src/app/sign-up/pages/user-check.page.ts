/*
 * Looks up an account by phone number and email address as soon as the modal opens, then closes
 * with one of three results: new user, existing user or not valid. For an existing account, it
 * opens a second modal for a text message code, a password or an emailed code, in that order of
 * preference. These paths meet in `cleanUp`, which turns the proof into the result. If a request
 * fails, the modal stays open and shows that state instead of closing.
 */
import { Component, inject, input, type OnInit, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import type { PhoneValue } from '@app/shared/data/phone-value';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { CodeProof, UserCheck } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { MobileSignInService, type SentPhoneCode } from '../data/mobile-sign-in.service';
import { OneTimeCodeService } from '../data/one-time-code.service';
import { UserCheckService } from '../data/user-check.service';
import {
  emailCode,
  emailPassword,
  isCodeProof,
  noBackdropDismiss,
  type NotValid,
  type UserCheckResult,
  validateSms,
} from '../sign-up.screens';

/**
 * Shared by several exits, so it is spread into a new object where a flag is added, and never
 * changed itself.
 */
const NOT_VALID: NotValid = { result: 'notValid', userAccountId: -1 };

/**
 * Checks whether a phone number or email address belongs to an account, and asks the person to prove that it is theirs.
 */
@Component({
  selector: 'app-user-check',
  imports: [ionic, TranslatePipe],
  templateUrl: './user-check.page.html',
})
export class UserCheckComponent extends ModalScreen<UserCheckResult> implements OnInit {
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly mobileSignIn = inject(MobileSignInService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly accountCheck = inject(UserCheckService);

  readonly mobileNumberObj = input<Partial<PhoneValue>>({});
  readonly email = input('');
  readonly addressBookId = input(-1);
  readonly sendSMS = input(true);

  protected readonly unreachable = signal(false);
  /**
   * Must be set before a proof modal opens, because `cleanUp` reads it afterwards. It records how
   * the account was found, not how it was proven: an account found by phone but proven by password
   * still reports `mobile`.
   */
  private foundBy?: 'mobile' | 'email';

  async ngOnInit(): Promise<void> {
    const mobileNumber = this.mobileNumberObj().number;
    try {
      const account = await this.accountCheck.findAccount({ mobileNumber, email: this.email() });
      if (account.userAccountId) {
        // Awaited inside the `try`, so a failure while sending a code or opening a modal also ends
        // in the `catch`, not just a failed lookup.
        await this.askForProof(account.userAccountId, account);
      } else {
        await this.close({ result: 'newUser' });
      }
    } catch {
      this.unreachable.set(true);
    }
  }

  /** Asks for a code or password that only the owner of the account knows. */
  private async askForProof(userAccountId: number, { by, hasPassword }: UserCheck): Promise<void> {
    this.foundBy = by;
    // Falls through to the password or email if text messages are turned off or no code could be
    // requested. For example, `by` is `mobile`, `sendSMS` is false and `hasPassword` is true: the
    // password modal opens.
    if (by === 'mobile' && this.sendSMS()) {
      const mobileNumber = this.mobileNumberObj().number ?? '';
      const sentCode = await this.mobileSignIn.requestCode(mobileNumber);
      if (sentCode) {
        await this.doMobileVerification(sentCode);
        return;
      }
    }
    if (hasPassword) {
      await this.doEmailPasswordVerification(userAccountId);
    } else {
      await this.doOneTimeEmailVerification(this.email());
    }
  }

  private async doMobileVerification({ action, clientShouldSMS, codeLength }: SentPhoneCode): Promise<void> {
    // A code requested for a phone number may have gone out by email, which `action` tells. If
    // `codeLength` is undefined, the modal expects 6 digits when the app sends the message itself,
    // and otherwise 5.
    const inputs = {
      numberObj: this.mobileNumberObj().number,
      clientShouldSMS,
      codeLength,
      showBack: true,
      email: action === 'sentEmail',
      isKnown: true,
    };
    const proof = await this.modals.open(validateSms, inputs, noBackdropDismiss);
    await this.cleanUp(proof);
  }

  private async doEmailPasswordVerification(userAccountId: number): Promise<void> {
    const inputs = { email: this.email(), userAccountId, why: '' };
    const proof = await this.modals.open(emailPassword, inputs, noBackdropDismiss);
    await this.cleanUp(proof);
  }

  private async doOneTimeEmailVerification(email: string): Promise<void> {
    const noLink = '';
    const result = await this.oneTimeCodes.sendCode({ email, purpose: 'login', remember: true }, noLink);
    // Without a sent email there is no code to ask for, so the check ends here and the code modal
    // doesn't open.
    if (result !== 'sent_email') {
      void this.toasts.presentToast('signUp.emailError');
      await this.close(NOT_VALID);
      return;
    }

    void this.toasts.presentToast('signUp.codeSent');
    // Copies the shared style, so that the extra class doesn't reach the other modals that use it.
    const modalStyle = { ...noBackdropDismiss, cssClass: 'getNewInputs' };
    const proof = await this.modals.open(emailCode, { email }, modalStyle);
    await this.cleanUp(proof);
  }

  /** Closes this modal with the proof, or with the result that the person has given none. */
  private async cleanUp(proof: CodeProof | NotValid | undefined): Promise<void> {
    // Also covers `undefined`, which arrives when a modal closes without a result.
    if (!isCodeProof(proof)) {
      await this.close(NOT_VALID);
      return;
    }

    // Picks the fields one by one, because the proof from the password modal also contains the
    // password, which must not travel on in the result.
    const { userAccountId, userHash, firstName, lastName } = proof;
    await this.close({
      result: 'existingUser',
      by: this.foundBy,
      userAccountId,
      userHash,
      firstName,
      lastName,
    });
  }

  protected async cancelTryAgain(): Promise<void> {
    // `unanswered` lets the opener tell this exit from a wrong or missing proof, which closes with
    // the plain `NOT_VALID`.
    await this.close({ ...NOT_VALID, unanswered: true });
  }
}
