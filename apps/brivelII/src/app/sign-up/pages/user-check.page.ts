import { Component, inject, input, type OnInit, signal } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import type { PhoneValue } from '@app/shared/data/phone-value';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import type { CodeProof } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { MobileSignInService, type SentPhoneCode } from '../data/mobile-sign-in.service';
import { OneTimeCodeService } from '../data/one-time-code.service';
import { UserCheckService } from '../data/user-check.service';
import {
  emailCode,
  emailPassword,
  noBackdropDismiss,
  type NotValid,
  type UserCheckResult,
  validateSms,
} from '../sign-up.screens';

const notValid: NotValid = { result: 'notValid', userAccountId: -1 };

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
  private foundBy?: 'mobile' | 'email';

  async ngOnInit(): Promise<void> {
    const mobileNumber = this.mobileNumberObj().number;
    try {
      const found = await this.accountCheck.findAccount({ mobileNumber, email: this.email() });
      if (!found.userAccountId) return await this.close({ result: 'newUser' });
      this.foundBy = found.by;
      if (found.by === 'mobile' && this.sendSMS()) {
        const sent = await this.mobileSignIn.requestCode(mobileNumber ?? '');
        if (sent) return await this.doMobileVerification(sent);
      }
      if (found.hasPassword) {
        await this.doEmailPasswordVerification(found.userAccountId);
      } else {
        await this.doOneTimeEmailVerification(this.email());
      }
    } catch {
      this.unreachable.set(true);
    }
  }

  private async doMobileVerification({ action, clientShouldSMS, codeLength }: SentPhoneCode): Promise<void> {
    const numberObj = this.mobileNumberObj().number;
    const email = action === 'sentEmail';
    const proof = await this.modals.open(
      validateSms,
      { numberObj, clientShouldSMS, codeLength, showBack: true, email, isKnown: true },
      noBackdropDismiss,
    );
    await this.cleanUp(proof);
  }

  private async doEmailPasswordVerification(userAccountId: number): Promise<void> {
    await this.cleanUp(
      await this.modals.open(
        emailPassword,
        { email: this.email(), userAccountId, why: '' },
        noBackdropDismiss,
      ),
    );
  }

  private async doOneTimeEmailVerification(email: string): Promise<void> {
    const sent = await this.oneTimeCodes.sendCode({ email, purpose: 'login', remember: true }, '');
    if (sent !== 'sent_email') {
      void this.toasts.presentToast('signUp.emailError');
      return this.close(notValid);
    }
    void this.toasts.presentToast('signUp.codeSent');
    await this.cleanUp(
      await this.modals.open(emailCode, { email }, { ...noBackdropDismiss, cssClass: 'getNewInputs' }),
    );
  }

  private async cleanUp(proof: CodeProof | NotValid | undefined): Promise<void> {
    if (!proof || 'result' in proof) return this.close(notValid);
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
    await this.close({ ...notValid, unanswered: true });
  }
}
