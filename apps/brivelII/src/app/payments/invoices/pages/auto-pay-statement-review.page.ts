import { Component, computed, inject, input, linkedSignal, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { StatementHeadingPipe } from '@app/platform/pipes/statement-heading.pipe';
import { ClubService, noClub } from '@app/session/data/club.service';
import { RightsService } from '@app/session/data/rights.service';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { VimblyHeaderComponent } from '@app/shared/components/vimbly-header.component';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { inMinor, sumOf } from '@common/money';
import type { AutoPayStatement } from '@common/wire/payments/accounts';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import { InvoiceOptionsService } from '../data/invoice-options.service';
import { AutoPayService } from '../../accounts/data/auto-pay.service';
import { invoiceName, isDisputedLine, isRemoved, sortDisputed } from '../../accounts/data/statements';

/** What a member has to pay of a month, and what they object to. Treasurers end the dispute here. */
@Component({
  selector: 'app-auto-pay-statement-review',
  imports: [
    ionic,
    DateTimePipe,
    MoneyPipe,
    StatementHeadingPipe,
    TranslatePipe,
    UserImageComponent,
    VimblyHeaderComponent,
  ],
  templateUrl: './auto-pay-statement-review.page.html',
  styles: `
    .who {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-name);
    }
    .chip {
      justify-self: start;
      inline-size: fit-content;
    }
    blockquote {
      margin: var(--space-2) 0 0;
      padding-inline-start: var(--space-3);
      border-inline-start: 3px solid var(--line);
    }
    .change {
      display: flex;
      gap: var(--space-4);
    }
    .change button {
      min-block-size: var(--touch);
      color: var(--first-text);
      font: var(--text-small);
      font-weight: 650;
    }
    .change .danger {
      color: var(--no);
    }
    .removed {
      text-decoration: line-through;
    }
  `,
})
export class AutoPayStatementReviewComponent extends ModalScreen<AutoPayStatement> {
  private readonly rights = inject(RightsService).rights;
  private readonly autoPay = inject(AutoPayService);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly dates = inject(DateTimeService);
  private readonly options = inject(InvoiceOptionsService);
  protected readonly language = inject(LanguageService);

  readonly statement = input.required<AutoPayStatement>();
  /** Whose it is. */
  readonly contact = input<Person>();
  /** Opened from the list of payments that failed, where nothing is left to settle. */
  readonly fromFailed = input<boolean>();

  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly club = toSignal(inject(ClubService).currentClub, { initialValue: noClub });
  protected readonly currency = computed(() => this.club().currency);

  /** When the payment will be taken. */
  protected readonly postponeDate = linkedSignal(() => this.statement().paymentDue);
  protected readonly picksDate = signal(false);
  protected readonly isSaving = signal(false);
  protected readonly today = computed(() => this.dates.getLocal().toFormat('yyyy-MM-dd'));
  protected readonly day = computed(() => this.dayOf(this.postponeDate()));
  /** Chosen here, and not saved before the dispute is settled. */
  protected readonly isMoved = computed(() => this.day() !== this.dayOf(this.statement().paymentDue));
  protected readonly isPostponed = computed(() => this.day() > this.dayOf(this.statement().paymentDue));

  /** With what was changed here. */
  protected readonly shown = linkedSignal(() => this.statement());
  protected readonly isDisputed = computed(() => this.shown().disputed > 0);
  protected readonly isResolved = computed(() => this.shown().resolved > 0);
  protected readonly canResolve = computed(
    () => this.rights().keepsMoney && this.isDisputed() && !this.isResolved() && !this.fromFailed(),
  );
  protected readonly canChange = computed(
    () => this.rights().keepsMoney && !this.isResolved() && this.shown().paid <= 0,
  );
  protected readonly lines = computed(() =>
    sortDisputed(this.shown().stripeInvoices, this.shown()).map((invoice) => ({
      invoice,
      name: invoiceName(invoice),
      mark: isRemoved(invoice) ? 'removed' : isDisputedLine(invoice, this.shown()) ? 'disputed' : 'fine',
    })),
  );
  protected readonly icons: Record<string, string> = {
    removed: 'remove-circle-outline',
    disputed: 'alert-circle-outline',
    fine: 'checkmark-circle-outline',
  };

  constructor() {
    super();
  }

  private dayOf(time: number): string {
    return this.dates.fromMillis(time).toFormat('yyyy-MM-dd');
  }

  /** A payment is due until the end of its day. */
  protected chooseDay(value: unknown): void {
    if (typeof value !== 'string') return;
    this.postponeDate.set(this.dates.fromISO(value.slice(0, 10)).endOf('day').toMillis());
    this.picksDate.set(false);
  }

  protected async editInvoice(invoice: Invoice): Promise<void> {
    const changed = (await this.options.editInvoice(invoice))?.invoice;
    if (changed) this.replace({ ...invoice, ...changed });
  }

  protected async removeInvoice(invoice: Invoice): Promise<void> {
    if (await this.options.deleteInvoice(invoice)) this.replace({ ...invoice, deleted: Date.now() });
  }

  private replace(changed: AutoPayStatement['stripeInvoices'][number]): void {
    const statement = this.shown();
    const stripeInvoices = statement.stripeInvoices.map((one) =>
      one.stripeInvoiceId === changed.stripeInvoiceId ? changed : one,
    );
    const live = stripeInvoices.filter((one) => !isRemoved(one));
    const invoiceTotal = inMinor(sumOf(live.map(({ amount }) => amount)));
    this.shown.set({ ...statement, stripeInvoices, invoiceTotal });
    // The list beside it shows the new sum at once.
    this.paneMessages.rightBarMessages.next({ action: 'resolved', statement: this.shown() });
  }

  protected async resolve(): Promise<void> {
    this.isSaving.set(true);
    try {
      const resolved = await this.autoPay.resolveStatement(this.shown(), this.postponeDate());
      if (resolved) await this.close(resolved);
    } finally {
      this.isSaving.set(false);
    }
  }
}
