/*
 * Turns a changing list of declined contacts into a signal that maps a person's id to a translated
 * text with their refundable total. The ids pass from a computed signal through an observable into
 * an asynchronous load, whose result comes back as a signal. Until the first load ends, the map is
 * empty.
 */
import { inject, Injectable, type Signal } from '@angular/core';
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
@Injectable({ providedIn: 'root' })
export class DeclinedPaymentsService {
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);
  private readonly products = inject(ClubProductsService);
  private readonly requests = inject(MoneyRequestsService);
  private readonly rights = inject(RightsService);
  private readonly wss = inject(WebsocketService);

  /**
   * The refundable payments as text, by the id of the person for whom they were made. Call this in an injection
   * context.
   */
  refundablePaymentsOf(declined: () => readonly Contact[]): Signal<ReadonlyMap<number, string>> {
    const people = shallowEqualComputed(() => declined().map(({ userAccountId }) => userAccountId));
    // When the ids change, switchMap drops the result of the load before, so a slow answer for an
    // old list can't replace a newer one.
    const told = toObservable(people).pipe(switchMap((ids) => this.loadRefundablePayments(ids)));
    return toSignal(told, { initialValue: new Map<number, string>() });
  }

  /**
   * An id is absent from the result when that person has nothing to refund, but also when the
   * right or the data is lacking.
   */
  private async loadRefundablePayments(userAccountIds: number[]): Promise<ReadonlyMap<number, string>> {
    if (!userAccountIds.length || !(await this.rights.hasAnyRight('canManagePayments'))) return new Map();
    // Not awaited here, so that the history and the seasons load at the same time.
    const history = this.wss.request('getPaymentHistory', { userAccountIds, productTypeKeys: [] });
    const [answer, seasons] = await Promise.all([
      this.requests.falseOnError(history),
      this.products.getAllClubSeasons({ remembered: true }),
    ]);
    if (!answer || !seasons) return new Map();
    return new Map(
      userAccountIds.flatMap((id) => {
        // flatMap lets a person drop out: an empty array adds no entry, while the nested pair
        // below adds exactly one.
        const paid = unusablePurchases(answer.stripeInvoices, id, seasons).filter(isRefundable);
        const [first] = paid;
        if (!first) return [];
        const amount = this.money.format(sumAmounts(paid.map(chargedAmount)), first.currency);
        return [[id, this.language.text('waitingRoom.paid', { amount })] as const];
      }),
    );
  }
}
