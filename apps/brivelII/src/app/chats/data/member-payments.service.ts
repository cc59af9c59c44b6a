import { inject, Service } from '@angular/core';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { filterForMembers } from '@app/payments/invoices/data/membership-invoices.service';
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
import type { ClubRecord } from '@common/wire/session';
import type { PaymentFilter } from './recipients';

/** The ids of the members who match each payment filter. */
export type MemberIdsByPaymentFilter = Record<PaymentFilter, ReadonlySet<number>>;

/** Finds members by the state of their payments, so that treasurers can write to them. */
@Service()
export class MemberPaymentsService {
  private readonly clubs = inject(ClubService);
  private readonly products = inject(ClubProductsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly memberships = inject(MembershipStatusService);
  private readonly settlement = inject(SettlementService);

  /**
   * Finds the members for each payment filter, by their invoices of the current season. Returns false if these can't be
   * loaded.
   */
  async findMembersByPayments(members: Contact[]): Promise<MemberIdsByPaymentFilter | false> {
    const club = this.clubs.getCurrentClub();
    const season = await this.products.getCurrentClubSeason();
    if (!season) return false;

    const [invoices, checkedMembers] = await Promise.all([
      this.invoices.getInvoiceReport({
        clubSeasonId: season.clubSeasonId,
        invoiceSearchField: 'CREATED',
        ...filterForMembers(members),
      }),
      this.memberships.checkTeamListMemberships(members),
      this.settlement.loadAutoPayData(club),
    ]);
    // If anything is missing, members might be reminded of something that they have already paid.
    const areMembershipsLoaded = checkedMembers.every(({ checkedMembership }) => checkedMembership);
    if (!invoices || !areMembershipsLoaded) return false;

    const overdueInvoices = invoices.filter((invoice) => this.isOverdue(invoice, club));
    const membersWithoutMembership = checkedMembers.filter(
      ({ checkedMembership }) => !checkedMembership?.hasMembership && !checkedMembership?.isUnknown,
    );
    return {
      Owing: userAccountIds(overdueInvoices),
      NoMembership: userAccountIds(membersWithoutMembership),
      NoPass: userAccountIds(findMembersWithoutPass(members, invoices)),
    };
  }

  /** Whether a payment is late. Payments that were postponed or will be taken automatically aren't. */
  private isOverdue(invoice: Invoice, club: ClubRecord): boolean {
    return (
      isOwed(invoice) &&
      invoice.paymentDueTimestamp <= Date.now() &&
      !this.settlement.isDeferred(invoice, club) &&
      !this.settlement.isAutoPayable(invoice, club)
    );
  }
}

const isForPass = ({ invoiceProducts: [product] }: Invoice) =>
  product?.stripeProductTypeId === ProductType.Pass;

function findMembersWithoutPass(members: readonly Contact[], invoices: readonly Invoice[]): Contact[] {
  const passInvoices = invoices.filter(isForPass);
  const paidPasses = passInvoices.filter(isPaid);
  const passesWithArrangedPayment = invoiceFilter(passInvoices);
  const invoicesByPassHolder = invoicesByMember([...paidPasses, ...passesWithArrangedPayment]);
  return members.filter(({ userAccountId }) => !invoicesByPassHolder.has(userAccountId));
}

const userAccountIds = (records: readonly { userAccountId: number }[]): Set<number> =>
  new Set(records.map(({ userAccountId }) => userAccountId));
