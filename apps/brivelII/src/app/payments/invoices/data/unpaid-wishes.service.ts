import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { canWithdrawOrder, isOwed } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { withTimeout } from '@common/wait';
import type { CreateInvoicesRequest, Invoice } from '@common/wire/payments/invoices';
import type { Price } from '@common/wire/payments/products';
import { ClubInvoicesService } from './club-invoices.service';

/** Handles orders that a member didn't pay at the checkout. */
@Injectable({ providedIn: 'root' })
export class UnpaidOrdersService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly attributes = inject(UserAttributesService);
  private readonly money = inject(MoneyService);
  private readonly offlineCheck = inject(OfflineCheckService);

  /**
   * Creates an order that is paid right away. If the member has left the checkout before, for example by reloading the
   * page, the earlier order is used again, so that they don't owe it twice. If the price has changed, the new order
   * replaces it. Items that the member has decided to pay later stay, and are ordered again. Only for passes this isn't
   * possible.
   */
  async placeOrder(
    request: CreateInvoicesRequest,
    { stripeProductId }: Pick<Price, 'stripeProductId'>,
  ): Promise<Invoice[] | false> {
    // Offline, the order isn't kept to be sent later, when the member may have forgotten it.
    if ((await this.offlineCheck.checkNow()).offline) return false;

    const due = await this.invoices.getPaymentsDue(undefined, true);
    if (!due) return false;

    const { userAccountId } = this.account.getCurrentUser();
    const kept = await this.getPostponedOrderIds();
    const left = due.filter(
      (invoice) =>
        isOwed(invoice) &&
        !(isMerchandise(invoice) && kept.includes(invoice.stripeInvoiceId)) &&
        canWithdrawOrder(invoice, userAccountId) &&
        isSameOrder(invoice, request, stripeProductId),
    );
    const known = left.find((invoice) => hasSamePrice(invoice, request));
    if (known) return [known];

    for (const wish of left.filter((invoice) => !isDonation(invoice))) {
      if ((await this.invoices.deleteStripeInvoice(wish)) === false) return false;
    }
    return this.invoices.createInvoices(request);
  }

  /**
   * Offers to cancel the orders if the member leaves the checkout. Otherwise, they would owe them and get reminders.
   * Returns whether the orders were cancelled.
   */
  async offerToCancelOrders(...ordered: Pick<Invoice, 'stripeInvoiceId'>[]): Promise<boolean> {
    const due = (await this.invoices.getPaymentsDue(undefined, true)) || [];
    const open = due.filter(
      (invoice) =>
        isOwed(invoice) && ordered.some(({ stripeInvoiceId }) => stripeInvoiceId === invoice.stripeInvoiceId),
    );
    const [first] = open;
    if (!first) return false;

    const wish = {
      amount: this.money.format(sumAmounts(open.map(({ amount }) => amount)), first.currency),
      name: open.map(({ invoiceProducts: [line] }) => line?.title ?? '').join(', '),
    };
    const isTakenBack = await this.alerts.confirm(
      'unpaidWish.header',
      this.language.text('unpaidWish.text', wish),
      'unpaidWish.takeBack',
      'unpaidWish.keep',
    );
    if (!isTakenBack) {
      const known = await this.getPostponedOrderIds();
      const kept = due.filter((one) => open.includes(one) || known.includes(one.stripeInvoiceId));
      await this.attributes.recordAttribute(
        POSTPONED_ORDERS_ATTRIBUTE,
        kept.map(({ stripeInvoiceId }) => stripeInvoiceId).join(),
      );
      return false;
    }

    for (const order of open) {
      if ((await this.invoices.deleteStripeInvoice(order)) === false) return false;
    }
    return true;
  }

  private async getPostponedOrderIds(): Promise<number[]> {
    const rows = await withTimeout(
      firstDefinedValue(this.attributes.hasAttribute(POSTPONED_ORDERS_ATTRIBUTE)),
      ATTRIBUTE_TIMEOUT_MS,
    );
    return (rows || []).flatMap(({ value }) => value.split(',').map(Number));
  }
}

const POSTPONED_ORDERS_ATTRIBUTE = 'keptOrders';
/** The longest time to wait for the member's earlier decisions at the checkout. */
const ATTRIBUTE_TIMEOUT_MS = 3000;

const isMerchandise = ({ invoiceProducts: [line] }: Invoice) =>
  line?.stripeProductTypeId === ProductType.Merchandise;
const isDonation = ({ invoiceProducts: [line] }: Invoice) =>
  line?.stripeProductTypeId === ProductType.Donation;
const isPass = ({ invoiceProducts: [line] }: Invoice) => line?.stripeProductTypeId === ProductType.Pass;

function isSameOrder(
  invoice: Invoice,
  { targetUserAccountId, invoiceItems }: CreateInvoicesRequest,
  stripeProductId: number,
): boolean {
  const { userAccountId: payer, stripeInvoiceItems: items } = invoice;
  return (
    payer === targetUserAccountId &&
    items.length === invoiceItems.length &&
    invoiceItems.every(
      ({ userAccountId, notes }, index) =>
        items[index]?.userAccountId === userAccountId &&
        // The notes of a pass contain the buyer's name in the language of the device, so they can differ.
        (isPass(invoice) || items[index].notes === notes) &&
        items[index].stripeInvoiceProduct.stripeProductId === stripeProductId,
    )
  );
}

/**
 * Whether the earlier order still has the right price. Donations have any amount, and an amount that the club has
 * changed by hand stays.
 */
function hasSamePrice(invoice: Invoice, { invoiceItems }: CreateInvoicesRequest): boolean {
  if ((invoice.amendedAmountTimestamp ?? -1) > 0) return true;
  return invoiceItems.every(({ stripeInvoiceProductId, amount }, index) => {
    const price = invoice.stripeInvoiceItems[index]?.stripeInvoiceProduct;
    return isDonation(invoice)
      ? price?.cost === amount
      : price?.stripeInvoiceProductId === stripeInvoiceProductId;
  });
}
