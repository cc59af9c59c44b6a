/*
 * Turns a changing list of declined contacts into a signal that maps the ids of people to a
 * translated text with the amount they paid. When the ids change, a new load checks the right to
 * manage payments first, then fetches the history and the seasons together, and then writes one
 * text for each person with something to refund. A person without refundable payments has no
 * entry. An empty map can therefore also mean that the right or the data was missing.
 */
import { inject, Service, type Signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { MoneyRequestsService } from '@app/payments/products/data/money-requests.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { RightsService } from '@app/session/data/rights.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { shallowEqualComputed } from '@app/shared/shallow-equal-computed';
import { chargedAmount, isRefundable, unusablePurchases } from '@common/invoices';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import { switchMap } from 'rxjs';

/** Finds payments of people whom the club has declined, so that treasurers can refund them. */
@Service()
export class DeclinedPaymentsService {
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly products = inject(ClubProductsService);
  private readonly requests = inject(MoneyRequestsService);
  private readonly rights = inject(RightsService);
  private readonly socket = inject(WebsocketService);

  /**
   * The refundable payments as text, by the id of the person for whom they were made. Call this in an injection
   * context.
   */
  refundablePaymentsOf(declined: () => readonly Contact[]): Signal<ReadonlyMap<number, string>> {
    const declinedIds = shallowEqualComputed(() => declined().map(({ userAccountId }) => userAccountId));
    // switchMap drops the result of an earlier load once new ids arrive, so a slow answer for an
    // old list can't replace a newer one.
    const payments = toObservable(declinedIds).pipe(switchMap((ids) => this.loadRefundablePayments(ids)));
    // The map is empty until the first load ends. During later loads, the previous map stays
    // visible.
    return toSignal(payments, { initialValue: new Map<number, string>() });
  }

  private async loadRefundablePayments(userAccountIds: number[]): Promise<ReadonlyMap<number, string>> {
    const payments = new Map<number, string>();
    if (!userAccountIds.length) return payments;

    const canManagePayments = await this.rights.hasAnyRight('canManagePayments');
    if (!canManagePayments) return payments;

    const historyRequest = this.socket.request('getPaymentHistory', { userAccountIds, productTypeKeys: [] });
    const [history, seasons] = await Promise.all([
      this.requests.falseOnError(historyRequest),
      this.products.getAllClubSeasons({ remembered: true }),
    ]);
    if (!history || !seasons) return payments;

    for (const id of userAccountIds) {
      const refundable = unusablePurchases(history.stripeInvoices, id, seasons).filter(isRefundable);
      const [firstInvoice] = refundable;
      if (!firstInvoice) continue;

      // The sum takes the currency of the first invoice, which presumes that all refundable
      // invoices of a person share one.
      const amount = this.money.format(sumAmounts(refundable.map(chargedAmount)), firstInvoice.currency);
      payments.set(id, this.language.text('waitingRoom.paid', { amount }));
    }
    return payments;
  }
}
