import { inject, Service } from '@angular/core';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isForCancelledEvent, isOwed, isPaymentExpected } from '@common/invoices';
import type { Invoice, WhoPays } from '@common/wire/payments/invoices';
import type { ProductTypeRecord } from '@common/wire/payments/products';
import type { Reply } from '@common/wire/wire';
import {
  asyncScheduler,
  defer,
  ignoreElements,
  merge,
  type Observable,
  switchMap,
  tap,
  throttleTime,
  timer,
} from 'rxjs';
import { StripeService } from '../../checkout/data/stripe.service';
import { MoneyRequestsService, SHORT_CACHE_MS } from '../../products/data/money-requests.service';
import { InvoiceChangesService } from './invoice-changes.service';
import { SettlementService } from './settlement.service';

/** Stands for the signed-in user, in place of a member's id. */
const CURRENT_USER = 0;

/** The delay before the due payments are counted, so that the club's home page loads first. */
const COUNT_DELAY_MS = 3000;
/** The shortest time between two reloads, because a treasurer may create many invoices in a row. */
const MIN_REFRESH_INTERVAL_MS = 5000;

/** Loads what members owe and what they have paid, and counts the user's overdue payments. */
@Service()
export class PayerInvoicesService {
  private readonly changes = inject(InvoiceChangesService);
  private readonly requests = inject(MoneyRequestsService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly stripeKeys = inject(StripeService);
  private readonly account = inject(UserAccountService);
  private readonly publishing = inject(EventPublishService);
  private readonly rights = inject(RightsService).rights;
  private readonly settlement = inject(SettlementService);

  /** The number of the user's payments that are overdue. */
  private readonly overdueCount = this.clubs.createClubState<number>();

  constructor() {
    merge(this.socket.pushes('invoicesChanged'), this.socket.reconnected)
      .pipe(throttleTime(MIN_REFRESH_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => this.refreshInvoices());
  }

  /**
   * Returns the payments due of one member, several members, or by default the user. If the request fails, it shows a
   * message and returns false. Use `force` after a payment.
   */
  async getPaymentsDue(
    payerIds: number | number[] = CURRENT_USER,
    force = false,
  ): Promise<Invoice[] | false> {
    if (!this.hasPayments()) return [];

    const answer = await this.requests.toastOnError(this.requestPaymentsDue(payerIds, { force }));
    if (!answer) return false;

    const isForCurrentUser = !payerIds || payerIds === this.account.getCurrentUser().userAccountId;
    if (isForCurrentUser) {
      void this.updateOverdueCount(answer.paymentsDue);
    }
    return answer.paymentsDue.filter((invoice) => !isForCancelledEvent(invoice));
  }

  /**
   * Returns the payments due of a member who is about to be deleted. Managers without access to payments get an empty
   * list.
   */
  async getPaymentsDueBeforeDeletion(userAccountId: number): Promise<Invoice[] | false> {
    if (this.rights().noPayments) return [];

    const paymentsDue = await this.getPaymentsDue(userAccountId);
    return paymentsDue && paymentsDue.filter((invoice) => !invoice.isSuggestedDonation);
  }

  /** Returns the past payments of members, for some types of products or, with an empty list, for all. */
  async getPaymentsHistory(
    payerIds: number | number[],
    productTypeKeys: ProductTypeRecord['key'][],
  ): Promise<Reply<'getPaymentHistory'> | false> {
    const fields = { productTypeKeys, ...this.payerFields(payerIds) };
    return this.requests.toastOnError(this.socket.request('getPaymentHistory', fields));
  }

  /** Emits how many payments of the user are overdue, or undefined until that is known. */
  getPaymentsDueCount(refresh = false): Observable<number | undefined> {
    const updatesInEachClub = this.clubs.currentClubChanges.pipe(
      switchMap(() => timer(refresh ? 0 : COUNT_DELAY_MS)),
      tap(() => void this.loadOverdueCount({ force: refresh })),
      ignoreElements(),
    );
    return defer(() => merge(this.overdueCount, updatesInEachClub));
  }

  /** Returns the payments due as they are on the server now. Fails without a message. */
  async requestUnpaidInvoices(payerIds: number | number[]): Promise<Invoice[]> {
    const answer = await this.requestPaymentsDue(payerIds, { force: true });
    return answer.paymentsDue;
  }

  /** Returns all past payments of a member. Fails without a message. */
  async requestPaidInvoices(payerId: number): Promise<Invoice[]> {
    const fields = { productTypeKeys: [], ...this.payerFields(payerId) };
    const answer = await this.socket.request('getPaymentHistory', fields);
    return answer.stripeInvoices;
  }

  /** Clears the cached lists of payments after a change, and counts the user's due payments again. */
  refreshInvoices(): void {
    this.changes.clearCachedInvoices();
    const hasCountedBefore = this.overdueCount.value !== undefined;
    if (hasCountedBefore) {
      void this.loadOverdueCount({ force: true });
    }
  }

  private async loadOverdueCount(options: { force: boolean }): Promise<void> {
    const isSignedIn = this.account.getCurrentUser().userAccountId > 0;
    if (!this.hasPayments() || !isSignedIn) return;

    const answer = await this.requests.falseOnError(this.requestPaymentsDue(CURRENT_USER, options));
    if (answer) {
      await this.updateOverdueCount(answer.paymentsDue);
    }
  }

  /** No payments are needed for automated browsers, or in the club of Brivel's support team. */
  private hasPayments(): boolean {
    const { club, addressBookId } = this.clubs.getCurrentClub();
    return !this.publishing.showPuppet() && addressBookId > 0 && club !== SUPPORT_CLUB;
  }

  private requestPaymentsDue(
    payerIds: number | number[],
    { force }: { force: boolean },
  ): Promise<Reply<'getPaymentsDue'>> {
    const payerFields = this.payerFields(payerIds);
    const fields = { livemode: this.stripeKeys.checkLiveMode(), ...payerFields };
    const cacheKey = JSON.stringify(payerFields);
    return this.requests.requestCached('getPaymentsDue', fields, cacheKey, force ? 0 : SHORT_CACHE_MS);
  }

  private async updateOverdueCount(paymentsDue: Invoice[]): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const usesAutoPay = await this.settlement.loadAutoPayData(club, paymentsDue);
    const hasClubChanged = this.clubs.getCurrentClub().club !== club.club;
    if (hasClubChanged) return;

    const overdueInvoices = paymentsDue.filter((invoice) => {
      const isLate = isOwed(invoice) && invoice.paymentDueTimestamp < Date.now();
      const isPaidMonthly = usesAutoPay && this.settlement.isAutoPayable(invoice, club);
      return isLate && !isPaymentExpected(invoice) && !isPaidMonthly;
    });
    this.overdueCount.next(overdueInvoices.length);
  }

  /** The fields of a request that say whose payments are meant. */
  private payerFields(payerIds: number | number[]): WhoPays {
    if (Array.isArray(payerIds)) return { userAccountIds: payerIds };
    if (payerIds) return { targetUserAccountId: payerIds };
    return { userAccountIds: [this.account.getCurrentUser().userAccountId] };
  }
}
