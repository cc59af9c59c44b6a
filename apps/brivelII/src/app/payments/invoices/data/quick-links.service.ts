import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { IsVoucherAdminService } from '@app/shared/data/is-voucher-admin.service';
import { ModalService, sheet } from '@app/shared/modal.service';
import { sorryPage } from '../invoices.screens';
import { type Refusal, refusal } from './refusals';

/** The short ways to what a club does with money. */
@Injectable({ providedIn: 'root' })
export class QuickLinksService {
  private readonly account = inject(UserAccountService);
  private readonly administrators = inject(IsVoucherAdminService);
  private readonly modals = inject(ModalService);

  /** Explains why that isn't possible, with a way forward. */
  async noAccess(kind: Refusal, title = ''): Promise<void> {
    const isAdministrator = this.administrators.isVoucherAdmin(this.account.getCurrentUser());
    await this.modals.open(sorryPage, { refused: refusal(kind, title, isAdministrator) }, sheet);
  }
}
