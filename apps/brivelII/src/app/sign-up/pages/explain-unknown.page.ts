/*
 * Offers three ways on and leaves the action to the caller, which learns the choice from the value
 * that the modal closes with.
 */
import { Component, input } from '@angular/core';
import type { PhoneValue } from '@app/shared/data/phone-value';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** Says that no account has this phone number, and what the person can do. */
@Component({
  selector: 'app-explain-unknown',
  imports: [ionic, TranslatePipe],
  templateUrl: './explain-unknown.page.html',
  styleUrl: './explain-unknown.page.css',
})
export class ExplainUnknownComponent extends ModalScreen<'createNew' | 'findClub'> {
  readonly theNumberObj = input.required<PhoneValue>();

  protected async findClub(): Promise<void> {
    await this.close('findClub');
  }

  protected async createNew(): Promise<void> {
    await this.close('createNew');
  }

  /**
   * Closes without a value, which is how the caller can tell this choice from 'findClub' and
   * 'createNew'.
   */
  protected async changeNumber(): Promise<void> {
    await this.close();
  }
}
