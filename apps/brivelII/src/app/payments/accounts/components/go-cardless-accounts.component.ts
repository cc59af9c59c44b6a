/*
 * Loads the direct debit accounts of the current club and lets the user connect, check, prefer or
 * remove them. The list is a resource that depends on the club's id alone, so changes to the
 * accounts need an explicit `reload()`. The default account isn't part of the list but is read
 * from the club's record, which is why some actions also load the club again or tell the parent
 * through `accountsChanged`.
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
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import type { GoCardlessAccount } from '@common/wire/payments/accounts';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayService } from '../data/auto-pay.service';
import { GoCardlessService } from '../data/go-cardless.service';
import { chooseReplacementAccount } from '../data/replacement';
import { createToolUrlGetter } from '../data/tool-address';

/** Lists the club's accounts for direct debits. */
@Component({
  selector: 'app-go-cardless-accounts',
  imports: [ionic, DateTimePipe, NotLoadedComponent, TranslatePipe],
  templateUrl: './go-cardless-accounts.component.html',
  styleUrl: './club-accounts.css',
})
export class GoCardlessAccountsComponent {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly autoPay = inject(AutoPayService);
  private readonly debits = inject(GoCardlessService);
  private readonly navigation = inject(NavController);
  private readonly sheets = inject(SheetsService);
  private readonly getToolUrl = createToolUrlGetter();

  readonly currentClub = input.required<ClubRecord>();
  readonly accountsChanged = output();

  /** The accounts, or false if they couldn't be loaded. */
  readonly accounts = resource({
    params: shallowEqualComputed(() => this.currentClub().club || undefined),
    // Runs only when there is a club id, since a resource stays idle while its params are
    // undefined. An empty array means that the club has no accounts, which differs from false.
    loader: async () => {
      const accounts = await this.debits.getClubConnectedAccounts();
      if (!accounts) return false;

      // Only a value of 1 or more in `deleted` hides an account.
      const currentAccounts = accounts.filter(({ deleted }) => deleted < 1);
      // A club without the field counts as 0, and so as having no default.
      const { club, goCardlessAccountId = 0 } = this.currentClub();
      const hasNoDefaultAccount = goCardlessAccountId < 1;
      // The server makes the first account the club's default, so the club has to be loaded again.
      if (currentAccounts.length && hasNoDefaultAccount) {
        // Awaited, so that the list appears only after the club's record has been asked for again.
        await this.account.getLatestDravoVoucher(club, { forceReload: true });
      }
      return currentAccounts;
    },
  });

  constructor() {
    onReturnToWindow(() => this.reload());
  }

  /** Loads the accounts again, because one may have been connected in another window. */
  reload(): void {
    this.accounts.reload();
  }

  protected async connectNew(): Promise<void> {
    await this.navigation.navigateForward(this.getToolUrl('accounts/goCardlessSetup'));
  }

  /**
   * Both have to hold: a status of 'SUCCESSFUL' with -1 in `verificationRecorded` still counts as
   * not verified.
   */
  protected isVerified({ verificationRecorded, verificationStatus }: GoCardlessAccount): boolean {
    return verificationRecorded !== -1 && verificationStatus === 'SUCCESSFUL';
  }

  protected async gcaOptions(account: GoCardlessAccount): Promise<void> {
    const { goCardlessAccountId: accountId, email } = account;
    const textPrefix = 'manageClub.accounts.manage';
    const isDefault = accountId === this.currentClub().goCardlessAccountId;
    // The answer is the key of the chosen entry, which the checks below compare. The account that
    // is already the default gets undefined in place of the entry that would make it so.
    const choice = await this.sheets.ask(email, {
      verify: `${textPrefix}.checkVerification`,
      default: isDefault ? undefined : `${textPrefix}.makeDefault`,
      remove: { text: `${textPrefix}.remove`, role: 'destructive' },
    });
    if (choice === 'verify') {
      await this.checkVerification(accountId);
    }
    if (choice === 'default') {
      await this.makeDefault(accountId);
    }
    if (choice === 'remove') {
      await this.removeAccount(accountId);
    }
  }

  private async checkVerification(accountId: number): Promise<void> {
    const verification = await this.debits.getVerificationStatus(accountId);
    if (verification) {
      this.reload();
    }
  }

  private async makeDefault(accountId: number): Promise<void> {
    const updatedClub = await this.debits.defaultGoCardlessAccount(accountId);
    if (updatedClub) {
      // The accounts are the same as before, so the list isn't loaded again. Which one is the
      // default comes from the `currentClub` input, so the parent has to hear of it.
      this.accountsChanged.emit();
    }
  }

  private async removeAccount(accountId: number): Promise<void> {
    // While the list is loading or couldn't be loaded, there are no accounts to offer as a
    // replacement.
    const accounts = this.accounts.value() || [];
    const otherAccounts = accounts.filter(({ goCardlessAccountId }) => goCardlessAccountId !== accountId);
    // The id in the label tells apart two accounts that share an email address.
    const replacementOptions = otherAccounts.map(({ goCardlessAccountId, email }) => ({
      id: goCardlessAccountId,
      label: `${email} - ${goCardlessAccountId}`,
    }));
    const isAutoPayAccount = await this.autoPay.isAutoPayAccount('GOCARDLESS', accountId, this.currentClub());
    const replacementId = await chooseReplacementAccount(this.alerts, replacementOptions, isAutoPayAccount);
    // Only undefined stops the removal. Any other answer, even 0, goes on to the deletion.
    if (replacementId === undefined) return;

    const removedAccount = await this.debits.deleteGoCardlessAccount(accountId, replacementId);
    if (!removedAccount) return;

    // The club's id stays the same, so the list wouldn't load again by itself. The event comes
    // last, once the club has been loaded, so that listeners don't act on the old record.
    this.reload();
    await this.account.getLatestDravoVoucher(this.currentClub().club, { forceReload: true });
    this.accountsChanged.emit();
  }
}
