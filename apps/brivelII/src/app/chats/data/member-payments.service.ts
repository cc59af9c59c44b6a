import { inject, Injectable } from '@angular/core';
import { ClubInvoicesService, filterForMembers } from '@app/payments/invoices/data/club-invoices.service';
import { invoicesByMember } from '@app/payments/invoices/data/membership-rows';
import { invoiceFilter } from '@app/payments/invoices/data/membership-status';
import { MembershipStatusService } from '@app/payments/invoices/data/membership-status.service';
import { SettlementService } from '@app/payments/invoices/data/settlement.service';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { ClubService } from '@app/session/data/club.service';
import { isOwed, isPaid } from '@common/invoices';
import { ProductType } from '@common/product-type';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import type { PaymentFilter } from './recipients';

/** The ids of the members who match each payment filter. */
export type MemberIdsByPaymentFilter = Record<PaymentFilter, ReadonlySet<number>>;

/** Finds members by the state of their payments, so that treasurers can write to them. */
@Injectable({ providedIn: 'root' })
export class MemberPaymentsService {
  private readonly clubs = inject(ClubService);
  private readonly cps = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly settlement = inject(SettlementService);

  /** Sorts the members by their payments of the current season. Returns false if the payments can't be loaded. */
  async findMembersByPayments(members: Contact[]): Promise<MemberIdsByPaymentFilter | false> {
    const club = this.clubs.getCurrentClub();
    const season = await this.cps.getCurrentClubSeason();
    if (!season) return false;

    const [invoices, checked] = await Promise.all([
      this.invoices.getInvoiceReport({
        clubSeasonId: season.clubSeasonId,
        invoiceSearchField: 'CREATED',
        ...filterForMembers(members),
      }),
      this.memberships.checkTeamListMemberships(members),
      this.settlement.loadAutoPayData(club),
    ]);
    // If anything is missing, members might be reminded of something that they have already paid.
    if (!invoices || !checked.every(({ checkedMembership }) => checkedMembership)) return false;

    const isDue = (invoice: Invoice) =>
      isOwed(invoice) &&
      invoice.paymentDueTimestamp <= Date.now() &&
      !this.settlement.isDeferred(invoice, club) &&
      !this.settlement.isAutoPayable(invoice, club);
    const passes = invoices.filter(isInvoiceFor(ProductType.Pass));
    const holders = invoicesByMember([...passes.filter(isPaid), ...invoiceFilter(passes)]);
    return {
      Owing: new Set(invoices.filter(isDue).map(({ userAccountId }) => userAccountId)),
      NoMembership: memberIds(
        checked.filter(({ checkedMembership: one }) => !one?.hasMembership && !one?.isUnknown),
      ),
      NoPass: memberIds(members.filter(({ userAccountId }) => !holders.has(userAccountId))),
    };
  }
}

const isInvoiceFor =
  (type: ProductType) =>
  ({ invoiceProducts: [line] }: Invoice) =>
    line?.stripeProductTypeId === type;

const memberIds = (members: Contact[]) => new Set(members.map(({ userAccountId }) => userAccountId));
