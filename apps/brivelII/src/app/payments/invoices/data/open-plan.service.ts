import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { MoneyService } from '@app/platform/data/money.service';
import { amountDue, isPayable } from '@common/invoices';
import { fullName } from '@common/members';
import { sumAmounts } from '@common/money';
import type { Contact } from '@common/wire/contacts';
import type { Invoice } from '@common/wire/payments/invoices';
import { ClubInvoicesService } from './club-invoices.service';

/** Cancels the remaining instalments of members who leave the club. */
@Service()
export class OpenPlanService {
  private readonly alerts = inject(AlertsService);
  private readonly invoices = inject(ClubInvoicesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly money = inject(MoneyService);

  /** The instalments that aren't due yet. Those that are already due still have to be paid. */
  upcomingInstalments(invoices: readonly Invoice[]): Invoice[] {
    return invoices.filter((invoice) => {
      const isInstalment = (invoice.invoiceProducts[0]?.instalmentCount ?? 1) > 1;
      const isDueLater = invoice.paymentDueTimestamp > Date.now();
      return isInstalment && isDueLater && isPayable(invoice);
    });
  }

  /** Offers to cancel the remaining instalments. Returns whether any were cancelled. */
  async offerToCancelInstalments(member: Contact, invoices: readonly Invoice[]): Promise<boolean> {
    const instalments = this.upcomingInstalments(invoices);
    const [nextInstalment] = instalments;
    if (!nextInstalment) return false;

    const total = this.money.format(sumAmounts(instalments.map(amountDue)), nextInstalment.currency);
    const values = { name: fullName(member), count: instalments.length, sum: total };
    const text = (key: string) => this.language.text(`paymentCentre.plan.${key}`, values);
    const isConfirmed = await this.alerts.confirm(
      text('header'),
      text('question'),
      text('end'),
      text('keep'),
    );
    if (!isConfirmed) return false;

    return this.loader.withLoader(() => this.cancelInstalments(instalments));
  }

  /** Stops at the first instalment that the server refuses to cancel. A message then shows the reason. */
  private async cancelInstalments(instalments: Invoice[]): Promise<boolean> {
    let hasCancelledAny = false;
    for (const instalment of instalments) {
      const deletedId = await this.invoices.deleteStripeInvoice(instalment);
      if (deletedId === false) break;
      hasCancelledAny = true;
    }
    return hasCancelledAny;
  }
}
