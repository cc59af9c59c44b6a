/*
 * Loads the club's card and direct debit accounts side by side, merges them into one radio list
 * and passes the chosen one to the product page. The account already in use is loaded separately
 * and only decides which option starts selected. Everything after loading is derived from signals:
 * `selectedKey` follows the two resources, `selectedAccount` looks that key up in the list, and
 * the button stays disabled until there is a match. Nothing is saved here; the choice travels on
 * as an input of the next page.
 */
import { Component, computed, inject, input, linkedSignal, resource } from '@angular/core';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { AutoPayAccount } from '@common/auto-pay';
import type { ClubRecord } from '@common/wire/session';
import { IonNav } from '@ionic/angular/ion-nav';
import { TranslatePipe } from '@ngx-translate/core';
import { type AutoPaySettings, AutoPaySetUpService } from '../data/auto-pay-set-up.service';
import { GoCardlessService } from '../data/go-cardless.service';
import { StripeAccountService } from '../data/stripe-account.service';
import { AutoPayProductsComponent } from './auto-pay-products.page';

/** The second step to set up monthly payments: the account that receives them. */
@Component({
  selector: 'app-auto-pay-account-choice',
  imports: [ionic, ModalHeadComponent, LoadingStateComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'autoPay.setUp.title' | translate" />
    <ion-content>
      <p>{{ 'autoPay.setUp.account' | translate }}</p>
      @if (accounts.value(); as list) {
        @if (list.length) {
          <ion-radio-group [value]="selectedKey()" (ionChange)="selectedKey.set($any($event.detail.value))">
            <ion-list>
              @for (account of list; track account.key) {
                <ion-item>
                  <ion-radio justify="space-between" [value]="account.key">
                    {{ account.name }}
                    <p class="soft">{{ 'payments.types.' + account.handler | translate }}</p>
                  </ion-radio>
                </ion-item>
              }
            </ion-list>
          </ion-radio-group>
        } @else {
          <p class="card">{{ 'autoPay.setUp.noAccount' | translate }}</p>
        }
      } @else {
        <app-loading-state [value]="accounts" (retry)="accounts.reload()" />
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!selectedAccount()" (click)="openProductChoice()">{{
          'payments.goCardlessService.continue' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class AutoPayAccountChoiceComponent extends ModalScreen<boolean> {
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly stack = inject(IonNav);
  private readonly autoPaySettings = inject(AutoPaySetUpService);

  readonly currentClub = input.required<ClubRecord>();
  readonly settings = input.required<AutoPaySettings>();

  /**
   * Holds three outcomes that the template tells apart. An array with entries gives the radio
   * list, an empty array is still truthy and gives the "no account" card, and `false` or a value
   * not yet loaded gives the loading state with its retry.
   */
  protected readonly accounts = resource({
    loader: async () => {
      const [cardAccounts, debitAccounts] = await Promise.all([
        this.cardAccounts.getClubConnectedAccounts(),
        this.debits.getClubConnectedAccounts(),
      ]);
      // If one of the lists is missing, the page might ask the club to connect an account that it already has.
      if (!cardAccounts || !debitAccounts) return false;

      // Only debit accounts carry a `deleted` number here; 0 keeps the account, 1 or more drops
      // it.
      const currentDebitAccounts = debitAccounts.filter(({ deleted }) => deleted < 1);
      return [
        ...cardAccounts.map(({ stripeConnectedAccountId: id, stripeDisplayName, stripeEmail }) =>
          createAccountOption('STRIPE', id, `${stripeDisplayName}: ${stripeEmail}`),
        ),
        ...currentDebitAccounts.map(({ goCardlessAccountId: id, email }) =>
          createAccountOption('GOCARDLESS', id, `${email} - ${id}`),
        ),
      ];
    },
  });
  private readonly currentAccount = resource({ loader: () => this.autoPaySettings.loadAutoPayAccount() });
  /** Selects the current account, or else the first one. */
  protected readonly selectedKey = linkedSignal(() => {
    // This is undefined until its own request ends, so the first account may be selected for a
    // moment. When either resource gets a new value, the selection is computed again and replaces
    // what the user picked before.
    const currentAccount = this.currentAccount.value();
    const currentKey = currentAccount ? `${currentAccount.handler}:${currentAccount.accountId}` : '';
    // The fallback covers both undefined while loading and `false` after an incomplete load.
    const availableKeys = (this.accounts.value() || []).map(({ key }) => key);
    const isCurrentAvailable = availableKeys.includes(currentKey);
    return isCurrentAvailable ? currentKey : (availableKeys[0] ?? '');
  });
  protected readonly selectedAccount = computed(() =>
    (this.accounts.value() || []).find(({ key }) => key === this.selectedKey()),
  );

  protected async openProductChoice(): Promise<void> {
    const selectedAccount = this.selectedAccount();
    if (!selectedAccount) return;

    const { handler, accountId } = selectedAccount;
    // The next page gets just these two fields, since `name` and `key` serve only this list.
    const selectedPaymentAccount: AutoPayAccount = { handler, accountId };
    await this.stack.push(AutoPayProductsComponent, {
      currentClub: this.currentClub(),
      settings: this.settings(),
      selectedPaymentAccount,
    });
  }
}

/**
 * The key joins handler and id because the two services number their accounts separately: id 7 in
 * both gives `STRIPE:7` and `GOCARDLESS:7`. `selectedKey` builds the same format for the current
 * account, so change both together or the current account is no longer found.
 */
const createAccountOption = (handler: 'STRIPE' | 'GOCARDLESS', accountId: number, name: string) => ({
  handler,
  accountId,
  name,
  key: `${handler}:${accountId}`,
});
