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

/** What a member wanted to buy or give, and didn't pay in the end. */
@Injectable({ providedIn: 'root' })
export class UnpaidWishesService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly attributes = inject(UserAttributesService);
  private readonly money = inject(MoneyService);
  private readonly offlineCheck = inject(OfflineCheckService);

  /**
   * Orders what is paid right after. Who left the till by a reload, or the way back, has ordered the same already, and pays
   * for that: nobody owes it twice. At another price by now it takes the place of that order. Somebody may want another
   * hoodie beside the one that they decided to keep for later, but nobody two passes.
   */
  async order(
    request: CreateInvoicesRequest,
    { stripeProductId }: Pick<Price, 'stripeProductId'>,
  ): Promise<Invoice[] | false> {
    // An order may not wait for a connection and leave when nobody thinks of it any more.
    if ((await this.offlineCheck.checkNow()).offline) return false;

    const due = await this.invoices.getPaymentsDue(undefined, true);
    if (!due) return false;

    const { userAccountId } = this.account.getCurrentUser();
    const kept = await this.kept();
    const left = due.filter(
      (invoice) =>
        isOwed(invoice) &&
        !(isThing(invoice) && kept.includes(invoice.stripeInvoiceId)) &&
        canWithdrawOrder(invoice, userAccountId) &&
        isSame(invoice, request, stripeProductId),
    );
    const known = left.find((invoice) => costsTheSame(invoice, request));
    if (known) return [known];

    for (const wish of left.filter((invoice) => !isGift(invoice))) {
      if ((await this.invoices.deleteStripeInvoice(wish)) === false) return false;
    }
    return this.invoices.createInvoices(request);
  }

  /** Who turned back at the till would owe these, and be reminded of them. True once they are gone. */
  async offerBack(...ordered: Pick<Invoice, 'stripeInvoiceId'>[]): Promise<boolean> {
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
      const known = await this.kept();
      const kept = due.filter((one) => open.includes(one) || known.includes(one.stripeInvoiceId));
      await this.attributes.recordAttribute(KEPT, kept.map(({ stripeInvoiceId }) => stripeInvoiceId).join());
      return false;
    }

    for (const order of open) {
      if ((await this.invoices.deleteStripeInvoice(order)) === false) return false;
    }
    return true;
  }

  private async kept(): Promise<number[]> {
    const rows = await withTimeout(firstDefinedValue(this.attributes.hasAttribute(KEPT)), PATIENCE);
    return (rows || []).flatMap(({ value }) => value.split(',').map(Number));
  }
}

const KEPT = 'keptOrders';
/** The till waits no longer for what somebody decided before. */
const PATIENCE = 3000;

const isThing = ({ invoiceProducts: [line] }: Invoice) =>
  line?.stripeProductTypeId === ProductType.Merchandise;
const isGift = ({ invoiceProducts: [line] }: Invoice) => line?.stripeProductTypeId === ProductType.Donation;
const isPass = ({ invoiceProducts: [line] }: Invoice) => line?.stripeProductTypeId === ProductType.Pass;

function isSame(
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
        // A pass says there who bought it, in the language of that device.
        (isPass(invoice) || items[index].notes === notes) &&
        items[index].stripeInvoiceProduct.stripeProductId === stripeProductId,
    )
  );
}

/** Everybody gives as much as they like. What the club has set by hand holds. */
function costsTheSame(invoice: Invoice, { invoiceItems }: CreateInvoicesRequest): boolean {
  if ((invoice.amendedAmountTimestamp ?? -1) > 0) return true;
  return invoiceItems.every(({ stripeInvoiceProductId, amount }, index) => {
    const price = invoice.stripeInvoiceItems[index]?.stripeInvoiceProduct;
    return isGift(invoice)
      ? price?.cost === amount
      : price?.stripeInvoiceProductId === stripeInvoiceProductId;
  });
}
