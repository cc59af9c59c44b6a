import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { displayedAmounts, firstInstalments, hasBankPayment, isPaid, planId } from '@common/invoices';
import { fullName } from '@common/members';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService, onlyFor } from './club-invoices.service';
import { statusKey } from './invoice-state';
import { JoinedTeamsService } from './joined-teams.service';
import type { MembershipOption } from './membership-options';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';
import { SettlementService } from './settlement.service';
import { UnpaidWishesService } from './unpaid-wishes.service';

/** A membership that somebody was asked to pay for already, whole or in instalments. */
export interface HeldMembership {
  stripeProductId: number;
  title: string;
  /** What is to be paid next, unless that is done or under way. */
  due?: Invoice;
  /** Nobody has to do anything, but it isn't paid yet: the word for that. */
  underWay?: string;
  /** What another membership takes the place of: nothing of it is paid, or about to be collected. */
  replaceable?: Invoice;
}

/** Buys something for oneself or a child, and pays it. */
@Injectable({ providedIn: 'root' })
export class BuyProductService {
  private readonly account = inject(UserAccountService);
  private readonly clubs = inject(ClubService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly paymentUtils = inject(PaymentUtilsService);
  private readonly settlement = inject(SettlementService);
  private readonly teams = inject(JoinedTeamsService);
  private readonly wishes = inject(UnpaidWishesService);

  /** The memberships that somebody has of a season, or is to pay for; false when that can't be told. */
  async membershipsOf(userAccountId: number, clubSeasonId: number): Promise<HeldMembership[] | false> {
    const club = this.clubs.getCurrentClub();
    const [invoices] = await Promise.all([
      this.invoices.getMembershipInvoiceReport({
        clubSeasonId,
        invoiceSearchField: 'created',
        ...onlyFor([{ userAccountId }]),
      }),
      this.settlement.gotAutoPay(club, [{ userAccountId }]),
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
      const underWay = due || !open[0] ? undefined : (statusKey(open[0]) ?? 'payments.autoPay');
      const hasBegun = plan.some((row) => isPaid(row) || hasBankPayment(row));
      const replaceable = hasBegun ? undefined : first;
      const [line] = first.invoiceProducts;
      return line
        ? { stripeProductId: line.stripeProductId, title: line.title, due, underWay, replaceable }
        : [];
    });
  }

  /** Undefined when the person turned back from the choice of a team. */
  async payDue(due: Invoice): Promise<PaymentResult | undefined> {
    const invoice = await this.teams.withTeams(due);
    if (!invoice) return undefined;
    return this.paymentUtils.payNow(invoice, true);
  }

  /**
   * A member needs one membership a season, so it takes the place of one of which nothing is paid yet. What wasn't paid in the
   * end stays among the payments due. Undefined when nothing was ordered.
   */
  async buy(
    option: MembershipOption,
    userAccountId: number,
    replaceable?: Invoice,
  ): Promise<PaymentResult | undefined> {
    if (!(await this.paymentUtils.mayOrder(option))) return undefined;

    const invoices = await this.order(option, userAccountId, replaceable);
    const first = invoices && invoices.find(({ paidTimestamp }) => paidTimestamp === -1);
    if (!invoices) return undefined;
    // There was nothing to pay, or it is paid already.
    if (!first) return true;
    if (!this.paymentUtils.takesPayments(first)) return false;
    return this.paymentUtils.payNow({ ...first, ...joined(option, userAccountId) }, true);
  }

  private async order(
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
      // What is free, or paid to the club directly, never comes to the till.
      ...joined(option, userAccountId),
    };
    const isGoods = option.stripeProductTypeId !== ProductType.Membership;
    return isGoods && this.paymentUtils.takesPayments(option)
      ? this.wishes.order(wish, option)
      : this.invoices.createInvoices(wish);
  }
}

const joined = ({ selectedContactLabelIds: teams = [] }: MembershipOption, userAccountId: number) =>
  teams.length ? { userTeams: [{ userAccountId, teams }] } : {};
