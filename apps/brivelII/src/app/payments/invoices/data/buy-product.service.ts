import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { displayedAmounts, firstInstalments, hasBankPayment, isPaid, planId } from '@common/invoices';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import type { ClubRecord } from '@common/wire/session';
import { ClubInvoicesService } from './club-invoices.service';
import { paymentStatusKey } from './invoice-state';
import { JoinedTeamsService } from './joined-teams.service';
import { filterForMembers, MembershipInvoicesService } from './membership-invoices.service';
import type { MembershipOption } from './membership-options';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';
import { SettlementService } from './settlement.service';
import { UnpaidOrdersService } from './unpaid-orders.service';

/** A membership for which somebody has an invoice, for the full price or in instalments. */
export interface InvoicedMembership {
  stripeProductId: number;
  title: string;
  /** The next invoice to pay, unless it is paid or being processed. */
  dueInvoice?: Invoice;
  /** The translation key of the payment's status, if the payment is still being processed. */
  pendingStatusKey?: string;
  /** The invoice that another membership can replace, because nothing of it has been paid yet. */
  replaceableInvoice?: Invoice;
}

/** Buys products for the user or their children, and pays for them. */
@Service()
export class BuyProductService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly membershipInvoices = inject(MembershipInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly settlement = inject(SettlementService);
  private readonly joinedTeams = inject(JoinedTeamsService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  /** Returns a person's memberships for a season, including unpaid ones. Returns false if they can't be loaded. */
  async getMemberships(userAccountId: number, clubSeasonId: number): Promise<InvoicedMembership[] | false> {
    const club = this.clubs.getCurrentClub();
    const [seasonInvoices] = await Promise.all([
      this.membershipInvoices.getMembershipInvoiceReport({
        clubSeasonId,
        invoiceSearchField: 'created',
        ...filterForMembers([{ userAccountId }]),
      }),
      this.settlement.loadAutoPayData(club, [{ userAccountId }]),
    ]);
    if (!seasonInvoices) return false;

    const invoices = seasonInvoices.filter((invoice) => {
      const isForPerson = invoice.stripeInvoiceItems.some((item) => item.userAccountId === userAccountId);
      return isForPerson && invoice.refundedTimestamp === -1;
    });
    return firstInstalments(invoices).flatMap((firstInvoice) => {
      const instalments = invoices.filter((invoice) => planId(invoice) === planId(firstInvoice));
      return this.describeMembership(firstInvoice, instalments, club) ?? [];
    });
  }

  /** Finds out from all instalments of a membership what has been paid and what is due. */
  private describeMembership(
    firstInvoice: Invoice,
    instalments: Invoice[],
    club: ClubRecord,
  ): InvoicedMembership | undefined {
    const [product] = firstInvoice.invoiceProducts;
    if (!product) return undefined;

    const unpaidInstalments = instalments
      .filter((invoice) => !isPaid(invoice))
      .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp);
    const [nextInstalment] = unpaidInstalments;
    const dueInvoice = unpaidInstalments.find((invoice) => {
      const isBeingPaid = this.settlement.isSettledOnline(invoice, club);
      return !isBeingPaid && !this.settlement.isAutoPayable(invoice, club);
    });
    const isProcessing = !!nextInstalment && !dueInvoice;
    const hasPaymentBegun = instalments.some((invoice) => isPaid(invoice) || hasBankPayment(invoice));
    return {
      stripeProductId: product.stripeProductId,
      title: product.title,
      dueInvoice,
      pendingStatusKey: isProcessing ? (paymentStatusKey(nextInstalment) ?? 'payments.autoPay') : undefined,
      replaceableInvoice: hasPaymentBegun ? undefined : firstInvoice,
    };
  }

  /** Pays an invoice. Returns undefined if the user cancels the choice of teams. */
  async payInvoice(dueInvoice: Invoice): Promise<PaymentResult | undefined> {
    const invoice = await this.joinedTeams.addJoinedTeams(dueInvoice);
    if (!invoice) return undefined;

    return this.paymentUtils.payNow(invoice, { needsReload: true });
  }

  /**
   * Buys a product. Members need only one membership a season, so a new one replaces an unpaid one. If the payment
   * fails, the invoice stays among the payments due. Returns undefined if nothing was ordered.
   */
  async buyProduct(
    option: MembershipOption,
    userAccountId: number,
    replaceableInvoice?: Invoice,
  ): Promise<PaymentResult | undefined> {
    const isConfirmed = await this.paymentUtils.confirmOrder(option);
    if (!isConfirmed) return undefined;

    const invoices = await this.createOrder(option, userAccountId, replaceableInvoice);
    if (!invoices) return undefined;

    const unpaidInvoice = invoices.find((invoice) => invoice.paidTimestamp === -1);
    if (!unpaidInvoice) return true;
    if (!this.paymentUtils.canBePaidInApp(unpaidInvoice)) return false;

    const invoice = { ...unpaidInvoice, ...selectedTeamsField(option, userAccountId) };
    return this.paymentUtils.payNow(invoice, { needsReload: true });
  }

  /** Creates the invoices for a product, or changes an unpaid membership into the new one. */
  private async createOrder(
    option: MembershipOption,
    userAccountId: number,
    replaceableInvoice?: Invoice,
  ): Promise<Invoice[] | false> {
    const isMembership = option.stripeProductTypeId === ProductType.Membership;
    if (replaceableInvoice && isMembership) {
      return this.invoices.transferInvoicesProduct({
        stripeInvoiceId: replaceableInvoice.stripeInvoiceId,
        stripeInvoiceProductId: option.currentStripeInvoiceProductId,
        before: displayedAmounts(replaceableInvoice),
        targetUserAccountId: replaceableInvoice.userAccountId,
        notifyUser: false,
        ...selectedTeamsField(option, userAccountId),
      });
    }

    const { firstName, lastName } = this.account.getCurrentUser();
    const buyerName = fullName({ firstName, lastName });
    const club = this.clubs.getCurrentClub();
    const description = await this.language.textForMembers(club, 'payments.memberships.purchasedBy', {
      name: buyerName,
    });
    const item = {
      stripeInvoiceProductId: option.currentStripeInvoiceProductId,
      userAccountId,
      notes: '',
    };
    const request = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      paymentDueDate: -1,
      description,
      invoiceItems: [item],
      // The order already names the teams. The checkout would ask for them, but free products and products that are
      // paid directly to the club skip the checkout.
      ...selectedTeamsField(option, userAccountId),
    };
    const isPaidAtOnce = !isMembership && this.paymentUtils.canBePaidInApp(option);
    return isPaidAtOnce
      ? this.unpaidOrders.placeOrder(request, option)
      : this.invoices.createInvoices(request);
  }
}

/** The field of a request that names the teams which a person joins. It is left out if no team was selected. */
function selectedTeamsField(option: MembershipOption, userAccountId: number): Pick<Invoice, 'userTeams'> {
  const teams = option.selectedContactLabelIds ?? [];
  return teams.length ? { userTeams: [{ userAccountId, teams }] } : {};
}
