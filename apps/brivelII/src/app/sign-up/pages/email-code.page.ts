/*
 * Takes the code that the person types into the boxes, has the one-time code service check it, and
 * closes with four fields of the user it returns. Asking for another code sends the same login
 * request again and empties the boxes for it.
 */
import { Component, inject, input, viewChild } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { CodeBoxesComponent } from '@app/shared/components/code-boxes.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { CodeProof } from '@common/wire/sign-up';
import { TranslatePipe } from '@ngx-translate/core';
import { OneTimeCodeService } from '../data/one-time-code.service';

/** Asks for the code from an email. Closes with the account of the address's owner, but signs nobody in. */
@Component({
  selector: 'app-email-code',
  imports: [ionic, ModalHeadComponent, CodeBoxesComponent, TranslatePipe],
  templateUrl: './email-code.page.html',
  styleUrl: '../../shared/code-page.css',
})
export class EmailCodePage extends ModalScreen<CodeProof> {
  private readonly oneTimeCodes = inject(OneTimeCodeService);
  private readonly toasts = inject(ToastService);
  private readonly boxes = viewChild.required(CodeBoxesComponent);

  readonly email = input.required<string>();
  protected readonly codeLength = this.oneTimeCodes.codeLength;

  /**
   * The four fields are picked by name, so the caller gets nothing else of the user. If the check
   * fails, close isn't reached and the screen stays open for another try.
   */
  protected readonly codeCheck = new Task(async () => {
    const { user } = await this.oneTimeCodes.checkCode(this.boxes().code());
    const { userAccountId, userHash, firstName, lastName } = user;
    await this.close({ userAccountId, userHash, firstName, lastName });
  });
  protected readonly resendCode = new Task(async () => {
    // An error about the previous code would be misleading next to a new one.
    this.codeCheck.showError('');
    await this.oneTimeCodes.resendCode({ email: this.email(), purpose: 'login', remember: true }, '');
    // Runs only after the code has been sent. If sending fails, the typed digits stay and no toast
    // appears.
    this.boxes().clear();
    await this.toasts.presentToast('signUp.code.sentAgain');
  });

  ionViewDidEnter(): void {
    this.boxes().focusFirstEmptyBox();
  }
}
