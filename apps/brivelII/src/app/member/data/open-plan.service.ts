/*
 * Offers to cancel the instalments that a member would still have to pay. It picks them from the
 * unpaid invoices, asks once with their number and total, and then deletes them one after another.
 */
import { inject, Injectable } from '@angular/core';
import { ClubInvoicesService } from '@app/payments/invoices/data/club-invoices.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { amountDue, isCollected } from '@common/invoices';
import { fullName } from '@common/members';
import { sumOf } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';

/** What somebody who has left would go on being asked for, month by month. */
@Injectable({ providedIn: 'root' })
export class OpenPlanService {
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly money = inject(MoneyService);

  /** Of what they hadn't paid, that which was due already stays. */
  async offerEnd(member: Contact, unpaid: readonly Invoice[]): Promise<void> {
    // Only the first product decides whether an invoice belongs to a plan. Without an instalment
    // count it counts as 1, so the invoice is left alone, as are payments in progress.
    const toCome = unpaid.filter(
      (invoice) =>
        invoice.paymentDueTimestamp > Date.now() &&
        (invoice.invoiceProducts[0]?.instalmentCount ?? 1) > 1 &&
        !invoice.inProgress &&
        !isCollected(invoice),
    );
    // The first invoice also gives the currency for the whole sum, so all of them need the same
    // one. Three invoices with 20 due each give a count of 3 and a sum of 60.
    const [next] = toCome;
    if (!next) return;
    const text = (key: string) =>
      this.language.text(`contactDetail.plan.${key}`, {
        name: fullName(member),
        count: toCome.length,
        sum: this.money.format(sumOf(toCome.map(amountDue)), next.currency),
      });
    if (!(await this.alerts.confirm(text('header'), text('question'), text('end'), text('keep')))) return;
    await this.loader.withLoader(async () => {
      // A refusal ends the loop. Invoices deleted before it stay deleted, and later ones aren't
      // tried.
      for (const { stripeInvoiceId } of toCome) {
        // Why it was refused is told.
        if ((await this.invoices.deleteStripeInvoice(stripeInvoiceId)) === false) return;
      }
    });
  }
}
