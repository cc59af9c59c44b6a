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

/** Selects the instalments that the club has received. */
@Component({
  selector: 'app-mark-instalments-paid',
  imports: [ionic, LateAnswerComponent, ModalHeadComponent, DateTimePipe, MoneyPipe, TranslatePipe],
  template: `
    <app-modal-head [title]="header() | translate" />
    <ion-content>
      <p>{{ message() }}</p>
      <ion-list>
        @for (invoice of shown(); track invoice.stripeInvoiceId) {
          <ion-item>
            @if (invoice.paidTimestamp > -1) {
              <ion-label>
                {{ numberOf(invoice) }}. {{ asked(invoice) | money: invoice.currency }}
                <p>{{ invoice.paidTimestamp | dateTime: 'toFormat' : 'd MMM yyyy' }}</p>
              </ion-label>
              <span slot="end" class="chip paid">{{ 'teamPayments.paid' | translate }}</span>
            } @else {
              <ion-checkbox
                [checked]="chosen().has(invoice.stripeInvoiceId)"
                (ionChange)="choose(invoice, $event.detail.checked)"
              >
                {{ numberOf(invoice) }}. {{ asked(invoice) | money: invoice.currency }}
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
        <ion-button expand="block" [disabled]="!chosen().size || confirm.running()" (click)="confirm.run()">{{
          'teamPayments.confirm' | translate
        }}</ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
})
export class MarkInstalmentsPaidModalComponent extends ModalScreen<void> {
  readonly header = input.required<string>();
  readonly message = input.required<string>();
  readonly invoices = input.required<Invoice[]>();
  readonly kind = input.required<ManualPaymentMethod>();
  readonly save = input.required<(invoicesPaid: Invoice[]) => Promise<Invoice[]>>();

  protected readonly chosen = signal<ReadonlySet<number>>(new Set());

  /** The updated versions of the instalments that were sent. */
  private readonly latest = signal<readonly Invoice[]>([]);
  protected readonly shown = computed(() =>
    this.invoices().map(
      (invoice) => this.latest().find((one) => one.stripeInvoiceId === invoice.stripeInvoiceId) ?? invoice,
    ),
  );

  protected readonly numberOf = instalmentNumber;

  /** The amount of an instalment. Paid ones may have been paid in another way than the selected one. */
  protected asked(invoice: Invoice): number {
    const isOpen = invoice.paidTimestamp === -1;
    return chargedAmount(isOpen && this.kind() === 'cash' ? { ...invoice, paymentType: 'CASH' } : invoice);
  }

  protected choose({ stripeInvoiceId }: Invoice, isChosen: boolean): void {
    const others = [...this.chosen()].filter((id) => id !== stripeInvoiceId);
    this.chosen.set(new Set(isChosen ? [...others, stripeInvoiceId] : others));
  }

  /** Marks the selected instalments as paid. Any that the server refuses stay selected, to try again. */
  protected readonly confirm = new Task(async () => {
    const chosen = this.shown().filter(({ stripeInvoiceId }) => this.chosen().has(stripeInvoiceId));
    const latest = await this.save()(chosen);
    this.latest.update((before) => [...latest, ...before]);
    for (const invoice of latest.filter(isPaid)) {
      this.choose(invoice, false);
    }
    if (!this.chosen().size) {
      await this.close();
    }
  });
}
