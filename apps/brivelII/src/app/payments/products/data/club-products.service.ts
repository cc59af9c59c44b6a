import { inject, Injectable } from '@angular/core';
import { told } from '@app/contacts/data/told';
import { ToastService } from '@app/platform/data/toast.service';
import { SocketSubjectCacheService } from '@app/session/data/socket-subject-cache.service';
import type { EventInvoiceSummary, Invoice } from '@common/wire/payments/invoices';
import type { ClubSeason } from '@common/wire/payments/products';

/** Several screens that ask within this time share an answer. */
const SHARED = 3000;

/** What the club sells, and what became of it. */
@Injectable({ providedIn: 'root' })
export class ClubProductsService {
  private readonly toasts = inject(ToastService);
  private readonly bsms = inject(SocketSubjectCacheService);

  /** What was asked and paid for an event, or false after a failure, which the person is told of. */
  async getEventInvoiceSummary(
    eventFixtureId: number,
    refresh = false,
  ): Promise<EventInvoiceSummary[] | false> {
    const fields = { eventFixtureId, refresh };
    const request = this.bsms.request('getEventInvoiceSummary', fields, eventFixtureId, refresh ? 0 : SHARED);
    const answer = await told(this.toasts, request);
    if (!answer) return false;
    return Array.isArray(answer.summary) ? answer.summary : [nothingInvoiced];
  }

  /** What a member still has to pay, or false after a failure, which the person is told of. */
  async getPaymentsDue(userAccountId: number): Promise<Invoice[] | false> {
    const request = this.bsms.request('getPaymentsDue', { userAccountId }, userAccountId, SHARED);
    const answer = await told(this.toasts, request);
    return answer && answer.paymentsDue;
  }

  /** The club's years, or false after a failure, which the person is told of. */
  async getAllClubSeasons(): Promise<ClubSeason[] | false> {
    const answer = await told(this.toasts, this.bsms.request('getAllClubSeasons', {}, 'all', 60_000));
    return answer && answer.clubSeasons;
  }
}

const nothingInvoiced: EventInvoiceSummary = {
  paidUserAccountIds: [],
  paidInvoices: [],
  owingUserAccountIds: [],
  owingInvoices: [],
};
