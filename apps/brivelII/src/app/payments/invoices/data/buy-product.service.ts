import { inject, Injectable } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ProductType } from '@common/product-type';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubProductsService } from '../../products/data/club-products.service';
import type { MembershipOption } from './membership-options';
import { type PaymentResult, PaymentUtilsService } from './payment-utils.service';

/** Buys something for oneself or a child, and pays it. */
@Injectable({ providedIn: 'root' })
export class BuyProductService {
  private readonly account = inject(UserAccountService);
  private readonly cps = inject(ClubProductsService);
  private readonly language = inject(LanguageService);
  private readonly payments = inject(PaymentUtilsService);

  /** What wasn't paid in the end stays among the payments due. Undefined when it couldn't be ordered. */
  async buy(
    option: MembershipOption,
    userAccountId: number,
    clubSeasonId: number,
  ): Promise<PaymentResult | undefined> {
    const invoices = await this.order(option, userAccountId, clubSeasonId);
    const first = invoices && invoices.find(({ paidTimestamp }) => paidTimestamp === -1);
    if (!invoices) return undefined;
    // There was nothing to pay, or it is paid already.
    if (!first) return true;
    const teams = option.selectedContactLabelIds ?? [];
    const userTeams = teams.length ? [{ userAccountId, teams }] : undefined;
    this.payments.setPaymentSuccess();
    return this.payments.payNow({ ...first, ...(userTeams && { userTeams }) }, true);
  }

  /** A member needs one membership a season: one that waits to be paid becomes the one that was chosen now. */
  private async order(
    option: MembershipOption,
    userAccountId: number,
    clubSeasonId: number,
  ): Promise<Invoice[] | false> {
    const stripeInvoiceProductId = option.currentStripeInvoiceProductId;
    if (option.stripeProductTypeId === ProductType.Membership) {
      const due = await this.cps.getPaymentsDue(userAccountId, true);
      if (!due) return false;
      const open = due.find(
        ({ clubSeasonId: season, firstInstalmentInvoiceId = 0, invoiceProducts, stripeInvoiceItems }) =>
          season === clubSeasonId &&
          !firstInstalmentInvoiceId &&
          invoiceProducts[0]?.stripeProductTypeId === ProductType.Membership &&
          stripeInvoiceItems.some((item) => item.userAccountId === userAccountId),
      );
      if (open?.invoiceProducts[0]?.stripeInvoiceProductId === stripeInvoiceProductId) return [open];
      if (open) {
        return this.cps.transferInvoicesProduct({
          ...{ stripeInvoiceId: open.stripeInvoiceId, stripeInvoiceProductId },
          ...{ targetUserAccountId: open.userAccountId, notifyUser: false },
        });
      }
    }
    const { firstName, lastName } = this.account.getCurrentUser();
    return this.cps.createInvoices({
      ...{ targetUserAccountId: userAccountId, eventFixtureId: -1, paymentDueDate: -1 },
      description: this.language.text('payments.memberships.purchasedBy', {
        name: `${firstName} ${lastName}`,
      }),
      invoiceItems: [{ stripeInvoiceProductId, userAccountId, notes: '' }],
    });
  }
}
