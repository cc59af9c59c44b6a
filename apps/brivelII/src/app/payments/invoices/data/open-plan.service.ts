import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { amountDue, isOwed } from '@common/invoices';
import { fullName } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService } from './club-invoices.service';

/** Cancels the remaining instalments of members who leave the club. */
@Injectable({ providedIn: 'root' })
export class OpenPlanService {
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly money = inject(MoneyService);

  /** The instalments that aren't due yet. Those that are already due still have to be paid. */
  upcomingInstalments(invoices: readonly Invoice[]): Invoice[] {
    return invoices.filter(
      (invoice) =>
        isOwed(invoice) &&
        invoice.paymentDueTimestamp > Date.now() &&
        (invoice.invoiceProducts[0]?.instalmentCount ?? 1) > 1,
    );
  }

  /** Offers to cancel the remaining instalments. Returns whether any were cancelled. */
  async offerToCancelInstalments(member: Contact, invoices: readonly Invoice[]): Promise<boolean> {
    const toCome = this.upcomingInstalments(invoices);
    const [next] = toCome;
    if (!next) return false;

    const text = (key: string) =>
      this.language.text(`paymentCentre.plan.${key}`, {
        name: fullName(member),
        count: toCome.length,
        sum: this.money.format(sumAmounts(toCome.map(amountDue)), next.currency),
      });
    if (!(await this.alerts.confirm(text('header'), text('question'), text('end'), text('keep'))))
      return false;
    return this.loader.withLoader(async () => {
      let isChanged = false;
      for (const invoice of toCome) {
        // If the server refuses, a message shows the reason.
        if ((await this.invoices.deleteStripeInvoice(invoice)) === false) break;
        isChanged = true;
      }
      return isChanged;
    });
  }
}
