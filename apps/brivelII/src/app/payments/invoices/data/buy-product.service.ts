import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { displayedAmounts, firstInstalments, hasBankPayment, isPaid, planId } from '@common/invoices';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService, filterForMembers } from './club-invoices.service';
import { paymentStatusKey } from './invoice-state';
import { JoinedTeamsService } from './joined-teams.service';
import type { MembershipOption } from './membership-options';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';
import { SettlementService } from './settlement.service';
import { UnpaidOrdersService } from './unpaid-wishes.service';

/** A membership for which somebody has an invoice, for the full price or in instalments. */
export interface InvoicedMembership {
  stripeProductId: number;
  title: string;
  /** The next invoice to pay, unless it is paid or being processed. */
  dueInvoice?: Invoice;
  /** The translated status, if the payment is still being processed. */
  pendingStatusKey?: string;
  /** The invoice that another membership can replace, because nothing of it has been paid yet. */
  replaceableInvoice?: Invoice;
}

/** Buys products for the user or their children, and pays for them. */
@Injectable({ providedIn: 'root' })
export class BuyProductService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly settlement = inject(SettlementService);
  private readonly teams = inject(JoinedTeamsService);
  private readonly unpaidOrders = inject(UnpaidOrdersService);

  /** Returns a person's memberships for a season, including unpaid ones. Returns false if they can't be loaded. */
  async getMemberships(userAccountId: number, clubSeasonId: number): Promise<InvoicedMembership[] | false> {
    const club = this.clubs.getCurrentClub();
    const [invoices] = await Promise.all([
      this.invoices.getMembershipInvoiceReport({
        clubSeasonId,
        invoiceSearchField: 'created',
        ...filterForMembers([{ userAccountId }]),
      }),
      this.settlement.loadAutoPayData(club, [{ userAccountId }]),
    ]);
    if (!invoices) return false;

    const own = invoices.filter(
      ({ refundedTimestamp, stripeInvoiceItems }) =>
        refundedTimestamp === -1 && stripeInvoiceItems.some((item) => item.userAccountId === userAccountId),
    );
    const isDue = (invoice: Invoice) =>
      !this.settlement.isSettledOnline(invoice, club) && !this.settlement.isAutoPayable(invoice, club);
    return firstInstalments(own).flatMap((first) => {
      const plan = own.filter((row) => planId(row) === planId(first));
      const open = plan
        .filter((row) => !isPaid(row))
        .sort((a, b) => a.paymentDueTimestamp - b.paymentDueTimestamp);
      const due = open.find(isDue);
      const underWay = due || !open[0] ? undefined : (paymentStatusKey(open[0]) ?? 'payments.autoPay');
      const hasBegun = plan.some((row) => isPaid(row) || hasBankPayment(row));
      const replaceable = hasBegun ? undefined : first;
      const [line] = first.invoiceProducts;
      return line
        ? {
            stripeProductId: line.stripeProductId,
            title: line.title,
            dueInvoice: due,
            pendingStatusKey: underWay,
            replaceableInvoice: replaceable,
          }
        : [];
    });
  }

  /** Pays an invoice. Returns undefined if the user cancels the choice of teams. */
  async payInvoice(due: Invoice): Promise<PaymentResult | undefined> {
    const invoice = await this.teams.addJoinedTeams(due);
    if (!invoice) return undefined;
    return this.paymentUtils.payNow(invoice, true);
  }

  /**
   * Buys a product. Members need only one membership a season, so a new one replaces an unpaid one. If the payment
   * fails, the invoice stays among the payments due. Returns undefined if nothing was ordered.
   */
  async buyProduct(
    option: MembershipOption,
    userAccountId: number,
    replaceable?: Invoice,
  ): Promise<PaymentResult | undefined> {
    if (!(await this.paymentUtils.confirmOrder(option))) return undefined;

    const invoices = await this.createOrder(option, userAccountId, replaceable);
    const first = invoices && invoices.find(({ paidTimestamp }) => paidTimestamp === -1);
    if (!invoices) return undefined;
    // Nothing is left to pay.
    if (!first) return true;
    if (!this.paymentUtils.canBePaidInApp(first)) return false;
    return this.paymentUtils.payNow({ ...first, ...joined(option, userAccountId) }, true);
  }

  private async createOrder(
    option: MembershipOption,
    userAccountId: number,
    open?: Invoice,
  ): Promise<Invoice[] | false> {
    const stripeInvoiceProductId = option.currentStripeInvoiceProductId;
    if (open && option.stripeProductTypeId === ProductType.Membership) {
      return this.invoices.transferInvoicesProduct({
        stripeInvoiceId: open.stripeInvoiceId,
        stripeInvoiceProductId,
        before: displayedAmounts(open),
        targetUserAccountId: open.userAccountId,
        notifyUser: false,
        ...joined(option, userAccountId),
      });
    }

    const { firstName, lastName } = this.account.getCurrentUser();
    const wish = {
      targetUserAccountId: userAccountId,
      eventFixtureId: -1,
      paymentDueDate: -1,
      description: this.language.text('payments.memberships.purchasedBy', {
        name: fullName({ firstName, lastName }),
      }),
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
      // The order already names the teams, because free products and those paid directly to the club skip the checkout.
      ...joined(option, userAccountId),
    };
    const isGoods = option.stripeProductTypeId !== ProductType.Membership;
    return isGoods && this.paymentUtils.canBePaidInApp(option)
      ? this.unpaidOrders.placeOrder(wish, option)
      : this.invoices.createInvoices(wish);
  }
}

const joined = ({ selectedContactLabelIds: teams = [] }: MembershipOption, userAccountId: number) =>
  teams.length ? { userTeams: [{ userAccountId, teams }] } : {};
