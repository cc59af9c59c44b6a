/*
 * Proves in one of two ways that the person owns an account, and closes with the same kind of
 * proof for both. Either the typed password is checked against the account id, or a code goes to
 * the email address and a second modal asks for it. The account is also looked up by its address,
 * to find out whether it has a password at all.
 */
import { Component, inject, input, resource, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { LanguageService } from '@app/platform/data/language.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { TranslatePipe } from '@ngx-translate/core';
import { OneTimeCodeService } from '../data/one-time-code.service';
import { UserCheckService } from '../data/user-check.service';
import { emailCode, noBackdropDismiss, type PasswordProof } from '../sign-up.screens';

/** Asks for the password of an account. Most people have none, so they get a code by email instead. */
@Component({
  selector: 'app-email-password',
  imports: [ionic, ModalHeadComponent, FormsModule, TranslatePipe],
  templateUrl: './email-password.page.html',
  styleUrl: '../../shared/code-page.css',
})
export class EmailPasswordPage extends ModalScreen<PasswordProof> {
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly language = inject(LanguageService);
  private readonly modals = inject(ModalService);
  private readonly accountCheck = inject(UserCheckService);

  readonly email = input.required<string>();
  readonly userAccountId = input.required<number>();
  /** An explanation above the field, if it is somebody else's password. */
  readonly why = input('');

  /**
   * Loads again whenever the email input changes.
   */
  private readonly foundAccount = resource({
    params: () => this.email(),
    loader: ({ params: email }) => this.accountCheck.findAccount({ email }),
  });
  /**
   * False while the account is still loading and after a failed lookup, not only for accounts
   * without a password.
   */
  protected readonly hasPassword = () =>
    this.foundAccount.hasValue() && !!this.foundAccount.value().hasPassword;
  protected readonly password = signal('');
  protected readonly passwordCheck = new Task(async () => {
    // Read once before the request, so that the proof contains exactly the password that was
    // checked, even if the field changes in the meantime.
    const password = this.password();
    const proof = await this.accountCheck.checkPassword(this.userAccountId(), password);
    await this.close({ ...proof, password });
  });
  protected readonly useEmailCode = new Task(async () => {
    const email = this.email();
    const result = await this.oneTimeCodes.sendCode({ email, purpose: 'login', remember: true }, '');
    // Every result except 'sent_email' ends here as an error, so the code screen doesn't open for
    // a code that wasn't sent.
    if (result !== 'sent_email') throw new RequestError(this.language.text('signUp.emailError'));

    const proof = await this.modals.open(
      emailCode,
      { email },
      { ...noBackdropDismiss, cssClass: 'getNewInputs' },
    );
    // Without a proof the code screen was closed early. This screen then stays open, and the
    // person can still choose either way.
    if (proof) {
      await this.close({ ...proof, password: '' });
    }
  });
}
