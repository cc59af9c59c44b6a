/*
 * Shows a member's direct debits, opens the way to add one, and lets their owner delete them.
 * Every list comes from `loadMandates`, which replaces the `mandates` signal as a whole, so adding
 * and deleting end with a new load instead of editing the list here. The refresh path also asks
 * for an updated status and compares the number of active debits before and after. If that number
 * has grown, the owner is offered the new payment method for automatic payments.
 */
import { Component, computed, inject, input, OnInit, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { onReturnToWindow } from '@app/platform/data/return-to-window';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { Task } from '@app/shared/task';
import type { GoCardlessMandate } from '@common/wire/payments/accounts';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayPaymentService } from '../../accounts/data/auto-pay-payment.service';
import { GoCardlessService } from '../../accounts/data/go-cardless.service';

/** Lists the direct debits of a member, with which the club can collect payments from their bank account. */
@Component({
  selector: 'app-mandates',
  imports: [ionic, DateTimePipe, LoadingStateComponent, SafePipe, TranslatePipe],
  templateUrl: './mandates.component.html',
  styleUrl: './payment-methods.css',
})
export class MandatesComponent implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly autoPayPayment = inject(AutoPayPaymentService);
  private readonly debits = inject(GoCardlessService);
  private readonly language = inject(LanguageService);
  private readonly account = inject(UserAccountService);
  private readonly sheets = inject(SheetsService);

  /**
   * Without this id, the list belongs to `currentUser`.
   */
  readonly targetUserAccountId = input<number>();
  readonly currentUser = input.required<{ userAccountId: number }>();
  readonly currentClub = input.required<ClubRecord>();

  /** Undefined while the direct debits load. */
  protected readonly mandates = signal<GoCardlessMandate[] | undefined>(undefined);
  /**
   * A failed load keeps the earlier list, so this can be true while `mandates` still has a value.
   */
  protected readonly hasFailedLoading = signal(false);
  /** Whether these are the user's own direct debits. Nobody else can sign them. */
  protected readonly isForCurrentUser = computed(() => {
    // The inputs decide whose debits are listed, while the account service knows who is using the
    // app. The fallback has to match the one in `loadMandates`.
    const ownerId = this.targetUserAccountId() ?? this.currentUser().userAccountId;
    return ownerId === this.account.getCurrentUser().userAccountId;
  });

  /**
   * Only this task passes `true`. The other loads read the list without asking for a status
   * update.
   */
  protected readonly refreshTask = new Task(() => this.loadMandates(true));

  constructor() {
    // Direct debits are signed on an external page. When the user returns from it, the list is updated.
    onReturnToWindow(() => {
      // A value of -1 means that the event hasn't happened, so a debit with -1 in both fields is
      // still open. While the list is undefined, nothing is refreshed.
      const isOpen = this.mandates()?.some(
        ({ completed, cancelled }) => completed === -1 && cancelled === -1,
      );
      if (isOpen) {
        void this.refreshMandates();
      }
    });
  }

  ngOnInit(): void {
    // A required input can't be read in the constructor, so the first load starts here.
    void this.loadMandates(false);
  }

  protected async addMandate(): Promise<void> {
    await this.debits.addMandate();
    await this.loadMandates(false);
  }

  protected async refreshMandates(): Promise<void> {
    // This has to be counted before the task runs, because the load replaces the list. With one
    // active debit before and two after, the new method is offered. If the load fails, the old
    // list stays and both counts are equal.
    const previousCount = this.countActiveMandates();
    await this.refreshTask.run();
    const hasNewMandate = this.countActiveMandates() > previousCount;
    if (hasNewMandate && this.isForCurrentUser()) {
      await this.autoPayPayment.offerNewMethod('GOCARDLESS');
    }
  }

  private countActiveMandates(): number {
    const mandates = this.mandates() ?? [];
    return mandates.filter(({ status }) => status === 'ACTIVE').length;
  }

  protected async mandateOptions(mandate: GoCardlessMandate): Promise<void> {
    const isCancelled = mandate.cancelled !== -1;
    // Cancelled debits and those of other people have no options, so the sheet doesn't open for
    // them.
    if (isCancelled || !this.isForCurrentUser()) return;

    // With `||`, an empty title also falls through to the next name, which `??` would not do.
    const name = mandate.title || mandate.mandate || this.language.text('payments.details.noReference');
    const remove = { text: 'payments.details.deleteMandate', role: 'destructive' } as const;
    const choice = await this.sheets.ask(name, { remove });
    if (choice === 'remove') {
      await this.deleteMandate(mandate);
    }
  }

  private async deleteMandate({ goCardlessMandateId }: GoCardlessMandate): Promise<void> {
    const question = this.language.text('payments.details.deleteMandateQuestion');
    const isSure = await this.alerts.confirm(
      'payments.details.deleteMandate',
      question,
      'payments.details.delete',
    );
    if (!isSure) return;

    const deletedMandate = await this.debits.deleteGoCardlessMandate(goCardlessMandateId);
    if (deletedMandate) {
      // Neither request needs the result of the other, so they run side by side. If the deletion
      // returns nothing, both are skipped.
      await Promise.all([this.loadMandates(false), this.autoPayPayment.reloadPayments()]);
    }
  }

  /**
   * Any status that is neither active nor one of the two ended ones gets the class `soft`,
   * including statuses added later.
   */
  protected getStatusClass({ status }: GoCardlessMandate): 'active' | 'ended' | 'soft' {
    if (status === 'ACTIVE') return 'active';
    const hasEnded = status === 'CANCELLED' || status === 'EXPIRED';
    return hasEnded ? 'ended' : 'soft';
  }

  protected async loadMandates(updateStatus: boolean): Promise<void> {
    this.hasFailedLoading.set(false);
    const ownerId = this.targetUserAccountId() ?? this.currentUser().userAccountId;
    const mandates = await this.debits.getMandateDetails(ownerId, updateStatus);
    // An empty array is truthy, so a member without direct debits doesn't count as a failure.
    this.hasFailedLoading.set(!mandates);
    if (mandates) {
      this.mandates.set(mandates);
    }
  }
}
