import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { PartnerAccountCode, StripeConnectedAccount } from '@common/wire/payments/accounts';
import { TranslatePipe } from '@ngx-translate/core';
import { GoCardlessService } from '../data/go-cardless.service';
import { StripeAccountService } from '../data/stripe-account.service';
import { XeroApiService } from '../data/xero-api.service';

/** A type of payment, or an account, that can have its own accounting code. */
interface PaymentSource {
  key: string;
  paymentType: string;
  paymentAccountId?: number;
  label: string;
}

const providerPaymentTypes = ['STRIPE', 'GOCARDLESS'];
const paymentTypesWithoutAccount = ['CASH', 'BACS', 'POS'];

/** Sets the accounting codes for the club's payments, or for their fees. */
@Component({
  selector: 'app-xero-account-codes',
  imports: [ionic, LoadingStateComponent, ModalHeadComponent, NotLoadedComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="(transFees() ? 'accounting.mapFees' : 'accounting.mapPayments') | translate" />
    <ion-content>
      @if (!loadedData()) {
        <app-loading-state [value]="mappingData" (retry)="mappingData.reload()" />
      } @else if (codeRows().length) {
        <ion-list>
          @for (row of codeRows(); track row.code.partnerAccountCodeId) {
            <ion-item>
              <ion-label>
                {{ row.label }}
                <p>{{ 'accounting.accountName' | translate }}: {{ row.name }}</p>
                <p>{{ 'accounting.accountCode' | translate }}: {{ row.code.accountCode }}</p>
              </ion-label>
              <ion-button
                slot="end"
                fill="clear"
                [attr.aria-label]="'accounting.why' | translate"
                (click)="reason($event, row.label, row.name)"
              >
                <ion-icon slot="icon-only" name="information-circle-outline" />
              </ion-button>
              <ion-button
                slot="end"
                fill="clear"
                [attr.aria-label]="'accounting.delete' | translate"
                (click)="deletePartnerAccountCode(row.code, row.name)"
              >
                <ion-icon slot="icon-only" name="trash-outline" />
              </ion-button>
            </ion-item>
          }
        </ion-list>
      } @else if (!isAddingFirstCode()) {
        <div class="empty">
          <h2>{{ 'accounting.noMappings' | translate }}</h2>
          <p>{{ 'accounting.toMap' | translate }}</p>
          <ion-button (click)="isAddingFirstCode.set(true)">{{
            'accounting.addMapping' | translate
          }}</ion-button>
        </div>
      }
      @if (loadedData()?.xeroAccounts === false) {
        <app-not-loaded (retry)="mappingData.reload()" />
      } @else if (newPartnerAccountCodes().length && (codeRows().length || isAddingFirstCode())) {
        <section class="card">
          <h2 class="head">{{ 'accounting.add' | translate }}</h2>
          <ion-select
            labelPlacement="stacked"
            interface="popover"
            [label]="'accounting.paymentAccount' | translate"
            [value]="paymentAccount()"
            (ionChange)="paymentAccount.set($any($event.detail.value))"
          >
            @for (flow of newPartnerAccountCodes(); track flow.key) {
              <ion-select-option [value]="flow.key">{{ flow.label }}</ion-select-option>
            }
          </ion-select>
          <ion-select
            labelPlacement="stacked"
            interface="popover"
            [label]="'accounting.account' | translate"
            [value]="xeroAccountCode()"
            (ionChange)="xeroAccountCode.set($any($event.detail.value))"
          >
            @for (account of xeroAccounts(); track account.code) {
              <ion-select-option [value]="account.code"
                >{{ account.name }} ({{ account.code }})</ion-select-option
              >
            }
          </ion-select>
          <ion-button
            [disabled]="!paymentAccount() || !xeroAccountCode() || addPartnerAccountCode.running()"
            (click)="addPartnerAccountCode.run()"
            >{{ 'accounting.addLink' | translate }}</ion-button
          >
        </section>
      }
    </ion-content>
  `,
  styles: `
    .card {
      display: grid;
      gap: var(--space-3);
    }
  `,
})
export class XeroAccountCodesComponent extends ModalScreen<void> {
  private readonly alerts = inject(AlertsService);
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly debits = inject(GoCardlessService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly language = inject(LanguageService);
  private readonly xeroApiService = inject(XeroApiService);

  /** Whether the codes are for the fees. */
  readonly transFees = input.required<boolean>();

  protected readonly mappingData = resource({
    loader: async () => {
      const [accounts, debits, cards, status] = await Promise.all([
        this.xeroApiService.getXeroConnectedAccounts(true, false),
        this.debits.getClubConnectedAccounts(),
        this.cardAccounts.getClubConnectedAccounts(),
        this.xeroApiService.getXeroStatus(),
      ]);
      if (!debits || !cards || !status) return false;
      return {
        // Existing codes can be shown even if the accounting system doesn't answer.
        xeroAccounts: accounts && (accounts[0]?.bankAccounts ?? []),
        debits: debits.filter(({ deleted }) => deleted < 1),
        cards,
        codes: status.partnerAccountCodes ?? [],
      };
    },
  });
  protected readonly loadedData = computed(() => this.mappingData.value() || undefined);
  protected readonly xeroAccounts = computed(() => this.loadedData()?.xeroAccounts || []);
  /** Whether the user has started to choose the first code. */
  protected readonly isAddingFirstCode = signal(false);
  protected readonly paymentAccount = signal('');
  protected readonly xeroAccountCode = signal('');

  private readonly paymentSources = computed<PaymentSource[]>(() => {
    const { cards = [], debits = [] } = this.loadedData() ?? {};
    const types = this.transFees() ? ['BRIVEL_FEE'] : paymentTypesWithoutAccount;
    const text = (type: string) => this.language.text(`accounting.types.${type}`);
    return [
      ...types.map((type) => ({ key: type, paymentType: type, label: text(type) })),
      ...debits.map(({ goCardlessAccountId: id, email }) => ({
        key: `GOCARDLESS ${id}`,
        paymentType: 'GOCARDLESS',
        paymentAccountId: id,
        label: `${text('GOCARDLESS')}: ${email}`,
      })),
      ...cards.map(({ stripeConnectedAccountId: id, stripeEmail }) => ({
        key: `STRIPE ${id}`,
        paymentType: 'STRIPE',
        paymentAccountId: id,
        label: `${text('STRIPE')}: ${stripeEmail}`,
      })),
    ];
  });
  private readonly savedCodes = computed(() =>
    (this.loadedData()?.codes ?? []).filter(({ transactionFee }) => transactionFee === this.transFees()),
  );
  protected readonly codeRows = computed(() =>
    this.savedCodes().map((code) => ({
      code,
      label: this.paymentSources().find((flow) => isCodeForSource(code, flow))?.label ?? code.paymentType,
      name: this.xeroAccounts().find((one) => one.code === code.accountCode)?.name ?? '',
    })),
  );
  protected readonly newPartnerAccountCodes = computed(() =>
    this.paymentSources().filter((flow) => !this.savedCodes().some((code) => isCodeForSource(code, flow))),
  );

  protected readonly addPartnerAccountCode = new Task(async () => {
    const flow = this.paymentSources().find(({ key }) => key === this.paymentAccount());
    if (!flow) return;

    const { paymentType, paymentAccountId } = flow;
    const code = this.xeroAccountCode();
    const fields = [paymentType, this.transFees(), code, paymentAccountId] as const;
    if (!(await this.xeroApiService.upsertPartnerAccountCode(...fields))) return;

    this.paymentAccount.set('');
    this.xeroAccountCode.set('');
    this.mappingData.reload();
  });

  protected async deletePartnerAccountCode(
    { partnerAccountCodeId }: PartnerAccountCode,
    name: string,
  ): Promise<void> {
    const question = this.language.text('accounting.deleteQuestion', { name });
    if (!(await this.alerts.confirm('accounting.deleteHeader', question, 'accounting.deleteNow'))) return;
    await this.xeroApiService.deletePartnerAccountCode(partnerAccountCodeId);
    this.mappingData.reload();
  }

  protected reason(event: Event, flow: string, account: string): Promise<void> {
    const key = this.transFees() ? 'feesGo' : 'paymentsGo';
    const message = this.language.text(`accounting.${key}`, { flow, account });
    return this.moreInfo.moreInfo(event, { heading: 'accounting.why', message });
  }

  /**
   * Fees need codes both for Brivel and for a payment provider, so the user can't leave with only one. Payment accounts
   * without a code only cause a reminder.
   */
  protected override async canLeave(): Promise<boolean> {
    if (!this.savedCodes().length) return true;

    const has = (types: string[]) => this.savedCodes().some(({ paymentType }) => types.includes(paymentType));
    if (this.transFees()) {
      const missing =
        has(['BRIVEL_FEE']) === has(providerPaymentTypes)
          ? ''
          : has(providerPaymentTypes)
            ? 'brivelFee'
            : 'handlerFee';
      if (missing) {
        await this.alerts.showMessage(`accounting.${missing}Header`, `accounting.${missing}`);
      }
      return !missing;
    }

    const { cards = [], debits = [] } = this.loadedData() ?? {};
    const left = new Set(this.newPartnerAccountCodes().map(({ key }) => key));
    const unmapped = {
      GoCardless: debits.filter((one) => one.active && left.has(`GOCARDLESS ${one.goCardlessAccountId}`)),
      Stripe: cards.filter(
        (one) => canReceiveMoney(one) && left.has(`STRIPE ${one.stripeConnectedAccountId}`),
      ),
    };
    const found = Object.entries(unmapped).find(([, accounts]) => accounts.length);
    if (found) {
      const [provider, { length: count }] = found;
      await this.alerts.showMessage(provider, this.language.text('accounting.unmapped', { count, provider }));
    }
    return true;
  }
}

/** Whether the account can receive money. */
const canReceiveMoney = (account: StripeConnectedAccount) =>
  account.detailsSubmittedTimestamp > 0 &&
  account.transfersEnabledTimestamp > 0 &&
  account.deauthorisedTimestamp < 1;

const isCodeForSource = (code: PartnerAccountCode, { paymentType, paymentAccountId }: PaymentSource) =>
  code.paymentType === paymentType && (code.paymentAccountId ?? 0) === (paymentAccountId ?? 0);
