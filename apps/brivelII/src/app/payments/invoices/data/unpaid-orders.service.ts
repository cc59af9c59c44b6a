import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserAttributesService } from '@app/shared/data/user-attributes.service';
import { canWithdrawOrder, isOwed } from '@common/invoices';
import { firstDefinedValue } from '@common/loadable';
import { guardianIdsOf } from '@common/members';
import { sumAmounts } from '@common/money';
import { ProductType } from '@common/product-type';
import { withTimeout } from '@common/wait';
import type { CreateInvoicesRequest, Invoice } from '@common/wire/payments/invoices';
import type { Price } from '@common/wire/payments/products';
import { ClubInvoicesService } from './club-invoices.service';
import { PayerInvoicesService } from './payer-invoices.service';

/** Handles orders that a member didn't pay at the checkout. */
@Service()
export class UnpaidOrdersService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly payerInvoices = inject(PayerInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly attributes = inject(UserAttributesService);
  private readonly money = inject(MoneyService);
  private readonly offlineCheck = inject(OfflineCheckService);

  /**
   * Creates an order that is paid right away. If the member has left the checkout before, for example by reloading the
   * page, the earlier order is used again, so that they don't owe it twice. If the price has changed, the new order
   * replaces the earlier one. Merchandise that the member has decided to pay later can be ordered a second time.
   */
  async placeOrder(
    request: CreateInvoicesRequest,
    { stripeProductId }: Pick<Price, 'stripeProductId'>,
  ): Promise<Invoice[] | false> {
    // Offline, the order isn't kept to be sent later, when the member may have forgotten it.
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const paymentsDue = await this.payerInvoices.getPaymentsDue(undefined, true);
    if (!paymentsDue) return false;

    const { userAccountId } = this.account.getCurrentUser();
    const postponedIds = await this.getPostponedOrderIds();
    const abandonedOrders = paymentsDue.filter((invoice) => {
      const isPostponed = isMerchandise(invoice) && postponedIds.includes(invoice.stripeInvoiceId);
      const canWithdraw = isOwed(invoice) && canWithdrawOrder(invoice, userAccountId);
      return canWithdraw && !isPostponed && isSameOrder(invoice, request, stripeProductId);
    });
    const reusableOrder = abandonedOrders.find((invoice) => hasSamePrice(invoice, request));
    if (reusableOrder) return [reusableOrder];

    const outdatedOrders = abandonedOrders.filter((invoice) => !isDonation(invoice));
    const areDeleted = await this.deleteOrders(outdatedOrders);
    return areDeleted ? this.invoices.createInvoices(request) : false;
  }

  /**
   * Offers to cancel the orders if the member leaves the checkout. Otherwise, they would owe them and get reminders.
   * Returns whether the orders were cancelled.
   */
  async offerToCancelOrders(...orders: Pick<Invoice, 'stripeInvoiceId'>[]): Promise<boolean> {
    const paymentsDue = (await this.payerInvoices.getPaymentsDue(undefined, true)) || [];
    const orderIds = new Set(orders.map(({ stripeInvoiceId }) => stripeInvoiceId));
    const unpaidOrders = paymentsDue.filter(
      (invoice) => isOwed(invoice) && orderIds.has(invoice.stripeInvoiceId),
    );
    if (!unpaidOrders.length) return false;

    const isConfirmed = await this.confirmCancellation(unpaidOrders);
    if (isConfirmed) return this.deleteOrders(unpaidOrders);

    await this.postponeOrders(unpaidOrders, paymentsDue);
    return false;
  }

  private confirmCancellation(unpaidOrders: Invoice[]): Promise<boolean> {
    const total = sumAmounts(unpaidOrders.map(({ amount }) => amount));
    const titles = unpaidOrders.map(({ invoiceProducts }) => invoiceProducts[0]?.title ?? '');
    const values = {
      amount: this.money.format(total, unpaidOrders[0]!.currency),
      name: titles.join(', '),
    };
    const { addressBookId } = this.account.clubService.getCurrentClub();
    const hasGuardian = guardianIdsOf(this.account.getCurrentUser(), addressBookId).length > 0;
    return this.alerts.confirm(
      'unpaidWish.header',
      this.language.text(hasGuardian ? 'unpaidWish.textForChild' : 'unpaidWish.text', values),
      'unpaidWish.takeBack',
      'unpaidWish.keep',
    );
  }

  /** Remembers that the member wants to pay these orders later. Earlier ones that were paid meanwhile are removed. */
  private async postponeOrders(orders: Invoice[], paymentsDue: Invoice[]): Promise<void> {
    const previousIds = await this.getPostponedOrderIds();
    const postponedOrders = paymentsDue.filter(
      (invoice) => orders.includes(invoice) || previousIds.includes(invoice.stripeInvoiceId),
    );
    const postponedIds = postponedOrders.map(({ stripeInvoiceId }) => stripeInvoiceId);
    await this.attributes.recordAttribute(POSTPONED_ORDERS_ATTRIBUTE, postponedIds.join());
  }

  /** Deletes unpaid orders. Stops and returns false if the server refuses to delete one. */
  private async deleteOrders(orders: Invoice[]): Promise<boolean> {
    for (const order of orders) {
      const deletedId = await this.invoices.deleteStripeInvoice(order);
      if (deletedId === false) return false;
    }
    return true;
  }

  /** The ids of the orders that the member has decided to pay later. */
  private async getPostponedOrderIds(): Promise<number[]> {
    const storedAttributes = firstDefinedValue(this.attributes.hasAttribute(POSTPONED_ORDERS_ATTRIBUTE));
    const attributes = await withTimeout(storedAttributes, ATTRIBUTE_TIMEOUT_MS);
    return (attributes || []).flatMap(({ value }) => value.split(',').map(Number));
  }
}

const POSTPONED_ORDERS_ATTRIBUTE = 'keptOrders';
/** The longest time to wait for the member's earlier decisions at the checkout. */
const ATTRIBUTE_TIMEOUT_MS = 3000;

const productTypeOf = ({ invoiceProducts: [product] }: Invoice) => product?.stripeProductTypeId;
const isMerchandise = (invoice: Invoice) => productTypeOf(invoice) === ProductType.Merchandise;
const isDonation = (invoice: Invoice) => productTypeOf(invoice) === ProductType.Donation;
const isPass = (invoice: Invoice) => productTypeOf(invoice) === ProductType.Pass;

/** Whether an earlier order has the same payer and items as the requested one. */
function isSameOrder(invoice: Invoice, request: CreateInvoicesRequest, stripeProductId: number): boolean {
  const items = invoice.stripeInvoiceItems;
  const hasSamePayer = invoice.userAccountId === request.targetUserAccountId;
  if (!hasSamePayer || items.length !== request.invoiceItems.length) return false;

  return request.invoiceItems.every((requestedItem, index) => {
    const item = items[index];
    if (!item) return false;

    // The notes of a pass contain the buyer's name in the language of the device, so they can differ.
    const hasSameNotes = isPass(invoice) || item.notes === requestedItem.notes;
    const isForSameMember = item.userAccountId === requestedItem.userAccountId;
    const isSameProduct = item.stripeInvoiceProduct.stripeProductId === stripeProductId;
    return hasSameNotes && isForSameMember && isSameProduct;
  });
}

/**
 * Whether the earlier order still has the right price. Donations have any amount, and an amount that the club has
 * changed by hand stays.
 */
function hasSamePrice(invoice: Invoice, { invoiceItems }: CreateInvoicesRequest): boolean {
  const wasChangedByClub = (invoice.amendedAmountTimestamp ?? -1) > 0;
  if (wasChangedByClub) return true;

  return invoiceItems.every((requestedItem, index) => {
    const price = invoice.stripeInvoiceItems[index]?.stripeInvoiceProduct;
    if (isDonation(invoice)) return price?.cost === requestedItem.amount;
    return price?.stripeInvoiceProductId === requestedItem.stripeInvoiceProductId;
  });
}
