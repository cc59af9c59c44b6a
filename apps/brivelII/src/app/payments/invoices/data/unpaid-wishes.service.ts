import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';
import { isCollected } from '@common/invoices';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService } from './club-invoices.service';

/** What a member wanted to buy or give, and didn't pay in the end. */
@Injectable({ providedIn: 'root' })
export class UnpaidWishesService {
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  /** Who turned back at the till would owe it, and be reminded of it. True once it is gone. */
  async offerBack({ stripeInvoiceId }: Pick<Invoice, 'stripeInvoiceId'>): Promise<boolean> {
    const due = (await this.invoices.getPaymentsDue(undefined, true)) || [];
    const open = due.find((invoice) => invoice.stripeInvoiceId === stripeInvoiceId);
    if (!open || open.inProgress || isCollected(open)) return false;
    const wish = {
      amount: this.money.format(open.amount, open.currency),
      name: open.invoiceProducts[0]?.title ?? '',
    };
    const isTakenBack = await this.alerts.confirm(
      'unpaidWish.header',
      this.language.text('unpaidWish.text', wish),
      'unpaidWish.takeBack',
      'unpaidWish.keep',
    );
    return isTakenBack && (await this.invoices.deleteStripeInvoice(stripeInvoiceId)) !== false;
  }
}
