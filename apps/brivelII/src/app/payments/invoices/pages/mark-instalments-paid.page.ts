/*
 * Lists the instalments of a payment and records the ones that the treasurer ticks. The selection
 * holds ids only, and confirming passes the matching invoices to the save function from the
 * opener. Its answer is laid over the original input, so paid instalments change from a checkbox
 * to a label. The modal closes once nothing is left selected, otherwise it stays open for another
 * attempt.
 */
import { Component, computed, input, signal } from '@angular/core';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { MoneyPipe } from '@app/platform/pipes/money.pipe';
import { LateAnswerComponent } from '@app/shared/components/late-answer.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import { chargedAmount, instalmentNumber, isPaid } from '@common/invoices';
import type { Invoice } from '@common/wire/payments/invoices';
import { TranslatePipe } from '@ngx-translate/core';
import type { ManualPaymentMethod } from '../data/invoice-options.service';

/** Lets a treasurer choose which instalments the club has received, for example in cash. */
@Component({
  selector: 'app-mark-instalments-paid',
  imports: [ionic, LateAnswerComponent, ModalHeadComponent, DateTimePipe, MoneyPipe, TranslatePipe],
  template: `
    <app-modal-head [title]="header() | translate" />
    <ion-content>
      <p>{{ message() }}</p>
      <ion-list>
        @for (invoice of instalments(); track invoice.stripeInvoiceId) {
          <ion-item>
            @if (invoice.paidTimestamp > -1) {
              <ion-label>
                {{ instalmentNumber(invoice) }}. {{ instalmentAmount(invoice) | money: invoice.currency }}
                <p>{{ invoice.paidTimestamp | dateTime: 'toFormat' : 'd MMM yyyy' }}</p>
              </ion-label>
              <span slot="end" class="chip paid">{{ 'teamPayments.paid' | translate }}</span>
            } @else {
              <ion-checkbox
                [checked]="selectedIds().has(invoice.stripeInvoiceId)"
                (ionChange)="setSelected(invoice, $event.detail.checked)"
              >
                {{ instalmentNumber(invoice) }}. {{ instalmentAmount(invoice) | money: invoice.currency }}
                <p class="soft">{{ invoice.paymentDueTimestamp | dateTime: 'toFormat' : 'd MMM yyyy' }}</p>
              </ion-checkbox>
            }
          </ion-item>
        }
      </ion-list>
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <app-late-answer [isWaiting]="confirm.running()" />
        <ion-button
          expand="block"
          [disabled]="!selectedIds().size || confirm.running()"
          (click)="confirm.run()"
          >{{ 'teamPayments.confirm' | translate }}</ion-button
        >
      </ion-toolbar>
    </ion-footer>
  `,
})
export class MarkInstalmentsPaidModalComponent extends ModalScreen<void> {
  readonly header = input.required<string>();
  readonly message = input.required<string>();
  readonly invoices = input.required<Invoice[]>();
  readonly kind = input.required<ManualPaymentMethod>();
  /**
   * Receives the selected instalments and resolves to their new versions. An instalment that is
   * left out of the answer, or comes back unpaid, stays selected.
   */
  readonly save = input.required<(invoicesPaid: Invoice[]) => Promise<Invoice[]>>();

  /**
   * The set is replaced and never changed in place, because a signal notifies its readers only
   * when it gets a new value.
   */
  protected readonly selectedIds = signal<ReadonlySet<number>>(new Set());

  /** The instalments as the server returned them after they were marked as paid. */
  private readonly updatedInvoices = signal<readonly Invoice[]>([]);
  /**
   * The input isn't changed. Each instalment is swapped for its updated version if there is one,
   * so the list keeps its order and length.
   */
  protected readonly instalments = computed(() =>
    this.invoices().map((invoice) => {
      const isSame = ({ stripeInvoiceId }: Invoice) => stripeInvoiceId === invoice.stripeInvoiceId;
      // The first match wins, which is the latest version because confirm puts new answers in
      // front.
      return this.updatedInvoices().find(isSame) ?? invoice;
    }),
  );

  /**
   * Templates can reach only members of the class, so the imported function is exposed here.
   */
  protected readonly instalmentNumber = instalmentNumber;

  /** The amount of an instalment. Unpaid ones have their cash price if the treasurer is recording a cash payment. */
  protected instalmentAmount(invoice: Invoice): number {
    const isUnpaid = invoice.paidTimestamp === -1;
    const usesCashPrice = isUnpaid && this.kind() === 'cash';
    // The copy pretends to be a cash payment so that chargedAmount picks the cash price, and the
    // invoice itself stays as it is. Paid instalments keep their own payment type, so they show
    // what was really charged.
    return chargedAmount(usesCashPrice ? { ...invoice, paymentType: 'CASH' } : invoice);
  }

  protected setSelected({ stripeInvoiceId }: Invoice, isSelected: boolean): void {
    // Removing the id first makes repeated calls harmless. From 3 and 4, selecting 4 again still
    // gives 3 and 4, and deselecting 3 leaves 4.
    const otherIds = [...this.selectedIds()].filter((id) => id !== stripeInvoiceId);
    this.selectedIds.set(new Set(isSelected ? [...otherIds, stripeInvoiceId] : otherIds));
  }

  /**
   * Marks the selected instalments as paid. Instalments that the server refuses stay selected, so that the user can try
   * again.
   */
  protected readonly confirm = new Task(async () => {
    const selectedInvoices = this.instalments().filter(({ stripeInvoiceId }) =>
      this.selectedIds().has(stripeInvoiceId),
    );
    // If saving throws, nothing below runs: the selection stays and the modal remains open.
    const savedInvoices = await this.save()(selectedInvoices);
    this.updatedInvoices.update((earlierInvoices) => [...savedInvoices, ...earlierInvoices]);
    // Only instalments that came back as paid are deselected. If 1, 2 and 3 were sent and just 1
    // and 2 are paid, 3 stays ticked and the modal stays open.
    for (const invoice of savedInvoices.filter(isPaid)) {
      this.setSelected(invoice, false);
    }
    if (!this.selectedIds().size) {
      await this.close();
    }
  });
}
