/*
 * Links each kind of payment, or each payment account, to an account in the accounting system,
 * either for the payments themselves or for their fees. One resource loads the accounting
 * accounts, the payment accounts and the saved codes together. From it the computed values derive
 * the possible sources, the rows of saved codes and the sources still without a code. Adding or
 * deleting a code reloads that resource, so the derived lists stay consistent without being edited
 * by hand. On leaving, canLeave compares the saved codes with the sources: fees can keep the
 * window open, while payments only lead to a reminder.
 */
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
  /**
   * Identifies the source in the select and in the lookups: the bare type such as 'CASH', or the
   * type and account id such as 'STRIPE 42'.
   */
  key: string;
  paymentType: string;
  /**
   * Missing for types that have no account behind them. isCodeForSource treats that like 0.
   */
  paymentAccountId?: number;
  label: string;
}

/**
 * These types appear in the sources only with a concrete account. checkFeeCodes uses the list to
 * recognise a provider's code, whichever account it belongs to.
 */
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
    // The loader has no params, so it runs once at the start and then only through reload().
    loader: async () => {
      const [linkedAccounts, debits, cards, status] = await Promise.all([
        this.xeroApiService.getXeroConnectedAccounts(true, false),
        this.debits.getClubConnectedAccounts(),
        this.cardAccounts.getClubConnectedAccounts(),
        this.xeroApiService.getXeroStatus(),
      ]);
      // Returning false marks the load as unsuccessful without throwing, and the template then
      // shows the loading state with its retry. The accounting accounts are left out of this test
      // on purpose: a failure there still lets the saved codes appear.
      if (!debits || !cards || !status) return false;
      return {
        // Existing codes can be shown even if the accounting system doesn't answer.
        xeroAccounts: linkedAccounts ? (linkedAccounts[0]?.bankAccounts ?? []) : linkedAccounts,
        debits: debits.filter(({ deleted }) => deleted < 1),
        cards,
        codes: status.partnerAccountCodes ?? [],
      };
    },
  });
  /**
   * Turns the loader's false into undefined, so that readers have a single "no data" case to
   * handle.
   */
  protected readonly loadedData = computed(() => this.mappingData.value() || undefined);
  /**
   * Gives an empty list both when there are no accounts and when they couldn't be loaded. The
   * template tells these apart by testing loadedData().xeroAccounts for false, and then offers a
   * retry instead of the form.
   */
  protected readonly xeroAccounts = computed(() => this.loadedData()?.xeroAccounts || []);
  /** Whether the user has started to choose the first code. */
  protected readonly isAddingFirstCode = signal(false);
  /**
   * Holds the key of a PaymentSource, not an account id. An empty string means that nothing is
   * chosen.
   */
  protected readonly paymentAccount = signal('');
  protected readonly xeroAccountCode = signal('');

  /**
   * For payments, CASH, BACS and POS come first. For fees, BRIVEL_FEE takes their place. The
   * accounts of both providers follow in either case, so one debit account and two card accounts
   * give six sources for payments and four for fees.
   */
  private readonly paymentSources = computed<PaymentSource[]>(() => {
    const { cards = [], debits = [] } = this.loadedData() ?? {};
    const paymentTypes = this.transFees() ? ['BRIVEL_FEE'] : paymentTypesWithoutAccount;
    return [
      ...paymentTypes.map((type) => ({ key: type, paymentType: type, label: this.getTypeName(type) })),
      ...debits.map((account) =>
        this.createAccountSource('GOCARDLESS', account.goCardlessAccountId, account.email),
      ),
      ...cards.map((account) =>
        this.createAccountSource('STRIPE', account.stripeConnectedAccountId, account.stripeEmail),
      ),
    ];
  });
  /**
   * The status holds the codes for payments and for fees in one list, so each use of this window
   * has to pick its own kind.
   */
  private readonly savedCodes = computed(() =>
    (this.loadedData()?.codes ?? []).filter(({ transactionFee }) => transactionFee === this.transFees()),
  );
  protected readonly codeRows = computed(() =>
    this.savedCodes().map((code) => {
      // Can find nothing, for example when the code belongs to a debit account that the loader has
      // filtered out as deleted. The row then shows the raw payment type, so the code can still be
      // seen and deleted.
      const source = this.paymentSources().find((paymentSource) => isCodeForSource(code, paymentSource));
      const xeroAccount = this.xeroAccounts().find((account) => account.code === code.accountCode);
      return { code, label: source?.label ?? code.paymentType, name: xeroAccount?.name ?? '' };
    }),
  );
  /** The types of payment and accounts that have no code yet. */
  protected readonly newPartnerAccountCodes = computed(() => {
    // The same comparison as in codeRows, so a source with a saved code isn't offered again. If
    // only CASH has a code, BACS, POS and the accounts remain.
    const hasCode = (source: PaymentSource) =>
      this.savedCodes().some((code) => isCodeForSource(code, source));
    return this.paymentSources().filter((source) => !hasCode(source));
  });

  protected readonly addPartnerAccountCode = new Task(async () => {
    // Looks the source up by its key, because the select holds only a string while the request
    // needs the type and the account id separately.
    const source = this.paymentSources().find(({ key }) => key === this.paymentAccount());
    if (!source) return;

    const savedCode = await this.xeroApiService.upsertPartnerAccountCode(
      source.paymentType,
      this.transFees(),
      this.xeroAccountCode(),
      source.paymentAccountId,
    );
    // After a failure both choices stay selected, so the user can try again at once.
    if (!savedCode) return;

    // The source just saved drops out of the select after the reload. If its key stayed here, the
    // button would remain enabled for a choice that is no longer listed.
    this.paymentAccount.set('');
    this.xeroAccountCode.set('');
    this.mappingData.reload();
  });

  protected async deletePartnerAccountCode(
    { partnerAccountCodeId }: PartnerAccountCode,
    accountName: string,
  ): Promise<void> {
    const question = this.language.text('accounting.deleteQuestion', { name: accountName });
    const isSure = await this.alerts.confirm('accounting.deleteHeader', question, 'accounting.deleteNow');
    if (!isSure) return;

    await this.xeroApiService.deletePartnerAccountCode(partnerAccountCodeId);
    // The saved codes come from the server's status, so a deleted code leaves the rows, and its
    // source becomes available again, only through a new load.
    this.mappingData.reload();
  }

  /** Explains to which account of the accounting system the payments or fees go. */
  protected reason(event: Event, sourceLabel: string, accountName: string): Promise<void> {
    const textKey = this.transFees() ? 'accounting.feesGo' : 'accounting.paymentsGo';
    const message = this.language.text(textKey, { flow: sourceLabel, account: accountName });
    return this.moreInfo.moreInfo(event, { heading: 'accounting.why', message });
  }

  protected override async canLeave(): Promise<boolean> {
    // Also covers data that hasn't loaded, since savedCodes is empty then. The user can therefore
    // leave after a failed load or without having set up anything.
    if (!this.savedCodes().length) return true;
    if (this.transFees()) return this.checkFeeCodes();

    // Waits until the message has been dealt with, but the answer is true regardless: missing
    // payment codes don't keep the window open.
    await this.remindOfMissingCodes();
    return true;
  }

  /** Fees need codes both for Brivel and for a payment provider. If one is missing, it shows a message. */
  private async checkFeeCodes(): Promise<boolean> {
    const savedTypes = this.savedCodes().map(({ paymentType }) => paymentType);
    const hasBrivelCode = savedTypes.includes('BRIVEL_FEE');
    const hasProviderCode = savedTypes.some((type) => providerPaymentTypes.includes(type));
    // Looks at the sources, not at the saved codes: it is true as soon as the club has an account
    // with either provider, with or without a code.
    const canAddProviderCode = this.paymentSources().some(({ paymentType }) =>
      providerPaymentTypes.includes(paymentType),
    );
    // A new club has no payment account yet. Without this, its treasurer couldn't close the window any more.
    const isComplete = hasBrivelCode === hasProviderCode || (hasBrivelCode && !canAddProviderCode);
    // With only BRIVEL_FEE saved and one card account, the two flags differ and a provider code
    // could be added, so the message appears. Without any payment account the same codes count as
    // complete. With only a STRIPE code saved, the Brivel code is missing and leaving is refused.
    if (!isComplete) {
      // An incomplete set has exactly one of the two kinds, because equal flags count as complete.
      // So this single flag is enough to name the missing one.
      const missingCode = hasProviderCode ? 'brivelFee' : 'handlerFee';
      await this.alerts.showMessage(`accounting.${missingCode}Header`, `accounting.${missingCode}`);
    }
    return isComplete;
  }

  /** Reminds the user of the payment accounts that have no code yet. */
  private async remindOfMissingCodes(): Promise<void> {
    const { cards = [], debits = [] } = this.loadedData() ?? {};
    // Uses the same key format as createAccountSource. If the format changes there, the two
    // lookups below must change with it, or they find no match and the reminder disappears
    // silently.
    const keysWithoutCode = new Set(this.newPartnerAccountCodes().map(({ key }) => key));
    // Inactive accounts are passed over, so nobody is reminded of an account that isn't in use.
    const debitAccounts = debits.filter(
      ({ active, goCardlessAccountId }) => active && keysWithoutCode.has(`GOCARDLESS ${goCardlessAccountId}`),
    );
    const cardAccounts = cards.filter(
      (account) =>
        canReceiveMoney(account) && keysWithoutCode.has(`STRIPE ${account.stripeConnectedAccountId}`),
    );
    // Shows at most one reminder, with debit accounts first. Two debit accounts and one card
    // account without codes give a message about the two only. The card account comes up on a
    // later attempt, once the debit accounts have codes.
    if (debitAccounts.length) {
      await this.showReminder('GoCardless', debitAccounts.length);
    } else if (cardAccounts.length) {
      await this.showReminder('Stripe', cardAccounts.length);
    }
  }

  private async showReminder(provider: string, count: number): Promise<void> {
    const reminder = this.language.text('accounting.unmapped', { count, provider });
    await this.alerts.showMessage(provider, reminder);
  }

  /**
   * The type is part of the key because the two providers number their accounts separately: a
   * debit account 7 and a card account 7 must remain different sources. The email in the label
   * lets the user tell several accounts of one provider apart.
   */
  private createAccountSource(paymentType: string, accountId: number, email: string): PaymentSource {
    return {
      key: `${paymentType} ${accountId}`,
      paymentType,
      paymentAccountId: accountId,
      label: `${this.getTypeName(paymentType)}: ${email}`,
    };
  }

  private getTypeName(paymentType: string): string {
    // Each payment type used for a source needs a text under this prefix, for example
    // 'accounting.types.BACS'. A new type therefore also needs a translation.
    return this.language.text(`accounting.types.${paymentType}`);
  }
}

/**
 * All three conditions must hold: details submitted, transfers enabled and access not withdrawn.
 * Values of 0 or below mean that the event hasn't happened, so timestamps of 1700, 1800 and 0
 * pass, while 1700, 0 and 0 don't. Only accounts that pass lead to a reminder.
 */
const canReceiveMoney = (account: StripeConnectedAccount) =>
  account.detailsSubmittedTimestamp > 0 &&
  account.transfersEnabledTimestamp > 0 &&
  account.deauthorisedTimestamp < 1;

/**
 * A missing account id and 0 are treated as equal, so a CASH code stored with id 0 matches the
 * CASH source, which has none. For accounts both parts must agree: a STRIPE code with id 42
 * doesn't match the source 'STRIPE 43'.
 */
const isCodeForSource = (code: PartnerAccountCode, { paymentType, paymentAccountId }: PaymentSource) =>
  code.paymentType === paymentType && (code.paymentAccountId ?? 0) === (paymentAccountId ?? 0);
