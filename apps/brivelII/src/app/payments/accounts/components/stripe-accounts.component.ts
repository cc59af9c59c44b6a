/*
 * Loads the card accounts of the current club and lets the user connect or remove them. The
 * resource depends on the club's id alone, so connecting, removing and returning to the window
 * each reload it explicitly. After connecting or removing, `reloadClub()` also fetches the club's
 * record and only then emits `accountsChanged`.
 */
import { Component, inject, input, output, resource } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { onReturnToWindow } from '@app/platform/data/return-to-window';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { StripeConnectedAccount } from '@common/wire/payments/accounts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { newStripeSetup } from '../accounts.screens';
import { AutoPayService } from '../data/auto-pay.service';
import { chooseReplacementAccount } from '../data/replacement';
import { StripeAccountService } from '../data/stripe-account.service';

/** Lists the club's accounts for card payments. */
@Component({
  selector: 'app-stripe-accounts',
  imports: [ionic, DateTimePipe, NotLoadedComponent, TranslatePipe],
  templateUrl: './stripe-accounts.component.html',
  styleUrl: './club-accounts.css',
})
export class StripeAccountsComponent {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly modals = inject(ModalService);
  private readonly sheets = inject(SheetsService);
  private readonly cardAccounts = inject(StripeAccountService);

  readonly currentClub = input.required<ClubRecord>();
  readonly accountsChanged = output();

  /** The accounts, or false if they couldn't be loaded. */
  readonly accounts = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    // Without a club id the resource stays idle and this doesn't run. False stands for a failed
    // load, and an empty array for a club without accounts.
    loader: async () => {
      const accounts = await this.cardAccounts.getClubConnectedAccounts();
      if (!accounts) return false;

      const { club, stripeConnectedAccountId = 0 } = this.currentClub();
      // A missing id counts as 0. With accounts in the list and an id of 0, the club is loaded
      // again; with an id of 5, the list is returned at once.
      const hasNoDefaultAccount = stripeConnectedAccountId < 1;
      // The server makes the first account the club's default, so the club has to be loaded again.
      if (accounts.length && hasNoDefaultAccount) {
        await this.account.getLatestDravoVoucher(club, { forceReload: true });
      }
      return accounts;
    },
  });

  constructor() {
    // An account may have been connected or changed in another window meanwhile.
    onReturnToWindow(() => this.accounts.reload());
  }

  protected async connectNew(): Promise<void> {
    // Loads the accounts in any case, because the user may have closed the modal after connecting one.
    await this.modals.open(newStripeSetup, { onBoarding: false, inModal: true });
    this.accounts.reload();
    await this.reloadClub();
  }

  protected async showOptions(account: StripeConnectedAccount): Promise<void> {
    // `as const` keeps the role as the literal 'destructive' instead of any string.
    const remove = { text: 'manageClub.accounts.manage.remove', role: 'destructive' } as const;
    const choice = await this.sheets.ask(account.stripeDisplayName, { remove });
    if (choice === 'remove') {
      await this.removeAccount(account);
    }
  }

  private async removeAccount(account: StripeConnectedAccount): Promise<void> {
    const { stripeConnectedAccountId: accountId } = account;
    // This compares the objects and not their ids, so `account` has to be one of the objects in
    // the present list. Each load brings new ones. Without a loaded list, there is nothing to
    // offer as a replacement.
    const otherAccounts = (this.accounts.value() || []).filter((otherAccount) => otherAccount !== account);
    const replacementOptions = otherAccounts.map(
      ({ stripeConnectedAccountId, stripeDisplayName, stripeEmail }) => ({
        id: stripeConnectedAccountId,
        label: `${stripeDisplayName}: ${stripeEmail}`,
      }),
    );
    // Found out before the question, because the choice of a replacement depends on whether
    // monthly payments go to this account.
    const isAutoPayAccount = await this.autoPay.isAutoPayAccount('STRIPE', accountId, this.currentClub());
    const replacementId = await chooseReplacementAccount(this.alerts, replacementOptions, isAutoPayAccount);
    // Undefined ends the removal before anything has changed. Other answers are passed on with the
    // deletion.
    if (replacementId === undefined) return;

    const isRemoved = await this.cardAccounts.deleteAccount(accountId, replacementId);
    // When the deletion didn't succeed, the list and the club stay as they are and the parent
    // hears nothing.
    if (!isRemoved) return;

    this.accounts.reload();
    await this.reloadClub();
  }

  private async reloadClub(): Promise<void> {
    // Awaited before the event, so that the parent hears of the change only after the club has
    // been loaded. The new record has the same id, so it doesn't make the list load again; callers
    // do that themselves.
    await this.account.getLatestDravoVoucher(this.currentClub().club, { forceReload: true });
    this.accountsChanged.emit();
  }
}
