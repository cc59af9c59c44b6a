/*
 * Lists test cards next to the payments that are due, and runs the real steps for adding a card
 * and paying. The current club triggers the loading of the payments, and each finished payment
 * triggers it again, so that the rows show the new state. Both actions are tasks, whose running
 * state disables their buttons.
 */
import { Component, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { ionic } from '@app/shared/ionic';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { Task } from '@app/shared/task';
import type { Invoice } from '@common/wire/payments/invoices';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { PayerInvoicesService } from '../../invoices/data/payer-invoices.service';
import { PaymentUtilsService } from '../../invoices/data/payment-utils.service';
import { TestCardsService } from '../data/test-cards.service';

/** Lets developers test cards and payments. Members never see this page. */
@Component({
  selector: 'app-register-card',
  imports: [ionic, StandardHeaderComponent],
  template: `
    <ion-header class="ion-no-border">
      <app-standard-header
        title="3D secure Test Card details"
        [backButton]="true"
        defaultHref="/app/payments"
      />
    </ion-header>
    <ion-content>
      <ion-list>
        @for (one of cards; track one.card.cardNumber) {
          <ion-item>
            <ion-label>
              {{ one.card.cardNumber }}
              <p>{{ one.name }}</p>
            </ion-label>
          </ion-item>
        }
      </ion-list>
      <a href="https://docs.stripe.com/testing" target="_blank" rel="noopener">Old school test cards</a>
      <ion-button [disabled]="addCard.running()" (click)="addCard.run()">Save Card (ws:addCard)</ion-button>
      <ion-list>
        @for (invoice of paymentsDue.value() || []; track invoice.stripeInvoiceId) {
          <ion-item>
            <ion-label>
              {{ invoice.reference }}
              <p>
                {{ invoice.handlerChargeError }} {{ invoice.stripeTransactionId }}
                {{ invoice.goCardlessStatus }}
              </p>
            </ion-label>
            <ion-button slot="end" [disabled]="pay.running()" (click)="pay.run(invoice)">{{
              invoice.stripePaymentIntentId ? 'Confirm' : 'Pay'
            }}</ion-button>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  `,
})
export class RegisterCardPage {
  private readonly cardAccounts = inject(StripeAccountService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  /**
   * With `requireSync`, the club must be emitted as soon as it is subscribed to, or creating the
   * page throws. In return, the signal never starts as undefined.
   */
  private readonly club = toSignal(inject(ClubService).currentClub, { requireSync: true });

  protected readonly cards = inject(TestCardsService).cards;
  /**
   * The club is only a trigger here: the loader doesn't use it, but runs again when it changes.
   * Without a club the params are undefined, and the loader doesn't run at all.
   */
  protected readonly paymentsDue = resource({
    params: shallowEqualComputed(() => this.club().club || undefined),
    loader: () => this.payerInvoices.getPaymentsDue(0, true),
  });
  /**
   * The button is disabled while this runs, so a second tap can't start another card.
   */
  protected readonly addCard = new Task(() => this.cardAccounts.addNewStripeAccount());
  /** If the bank has already asked about this payment, the payment is continued, and not started again. */
  protected readonly pay = new Task(async (invoice: Invoice) => {
    // All rows share this one task, so a running payment disables every payment button. Waiting
    // for the end matters, because an earlier reload could still fetch the old state.
    await this.paymentUtils.payNow(invoice, { needsReload: true });
    // The result of the payment isn't checked, so the list is also loaded again after one that
    // didn't succeed. If `payNow` rejects, this line isn't reached.
    this.paymentsDue.reload();
  });
}
