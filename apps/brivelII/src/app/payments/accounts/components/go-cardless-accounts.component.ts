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
    loader: async () => {
      const accounts = await this.debits.getClubConnectedAccounts();
      const live = accounts && accounts.filter(({ deleted }) => deleted < 1);
      // The server makes the first account the club's default, so the club has to be loaded again.
      const { club, goCardlessAccountId = 0 } = this.currentClub();
      if (live && live.length && goCardlessAccountId < 1) {
        await this.account.getLatestDravoVoucher(club, { forceReload: true });
      }
      return live;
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

  protected isVerified({ verificationRecorded, verificationStatus }: GoCardlessAccount): boolean {
    return verificationRecorded !== -1 && verificationStatus === 'SUCCESSFUL';
  }

  protected async gcaOptions(account: GoCardlessAccount): Promise<void> {
    const text = 'manageClub.accounts.manage';
    const isDefault = account.goCardlessAccountId === this.currentClub().goCardlessAccountId;
    const way = await this.sheets.ask(account.email, {
      verify: `${text}.checkVerification`,
      default: isDefault ? undefined : `${text}.makeDefault`,
      remove: { text: `${text}.remove`, role: 'destructive' },
    });
    const { goCardlessAccountId: id } = account;
    if (way === 'verify' && (await this.debits.getVerificationStatus(id))) {
      this.reload();
    }
    if (way === 'default' && (await this.debits.defaultGoCardlessAccount(id))) {
      this.accountsChanged.emit();
    }
    if (way === 'remove') {
      await this.removeAccount(account);
    }
  }

  private async removeAccount({ goCardlessAccountId }: GoCardlessAccount): Promise<void> {
    const others = (this.accounts.value() || []).filter(
      (one) => one.goCardlessAccountId !== goCardlessAccountId,
    );
    const replacement = await chooseReplacementAccount(
      this.alerts,
      others.map((one) => ({
        id: one.goCardlessAccountId,
        label: `${one.email} - ${one.goCardlessAccountId}`,
      })),
      await this.autoPay.isAutoPayAccount('GOCARDLESS', goCardlessAccountId, this.currentClub()),
    );
    if (replacement === undefined) return;
    if (!(await this.debits.deleteGoCardlessAccount(goCardlessAccountId, replacement))) return;

    this.reload();
    await this.account.getLatestDravoVoucher(this.currentClub().club, { forceReload: true });
    this.accountsChanged.emit();
  }
}
