import { inject, Service } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MoneyService } from '@app/platform/data/money.service';

/** The instalments of a product. */
export interface Instalments {
  instalmentCount: number;
  instalmentCost: number;
  instalmentPeriod: number;
  instalmentPeriodType: 'DAYS' | 'WEEKS' | 'MONTHS' | 'YEARS';
  cost: number;
  /** The dates of the payments, one for each instalment. */
  displayOptions?: { fixedInstalmentDates?: number[] } | null;
}

@Service()
export class PaymentPlanService {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  /** Describes the payments after the first one, such as " then 2 payments of £10 - every month". */
  describeInstalments(product: Instalments, currency: string, { listDates } = { listDates: false }): string {
    // Some products of a payment plan have no instalments, but a single payment.
    const hasInstalments = product.instalmentCount >= 2 && product.instalmentCost;
    if (!hasInstalments) return '';

    const [, ...laterDates] = product.displayOptions?.fixedInstalmentDates ?? [];
    const key = textKeyFor(product, laterDates.length > 0, listDates);
    return this.language.text(`paymentPlan.${key}`, {
      count: product.instalmentCount,
      left: product.instalmentCount - 1,
      amount: this.money.format(product.instalmentCost, currency, true),
      period: product.instalmentPeriod,
      unit: product.instalmentPeriodType,
      dates: laterDates.map((date) => this.dates.toFormat(date, 'd MMM yyyy')).join(', '),
    });
  }
}

/** Returns the key of the text that describes these instalments. */
function textKeyFor(product: Instalments, hasFixedDates: boolean, listDates: boolean): string {
  const hasOneMorePayment = product.instalmentCount === 2;
  if (hasFixedDates) {
    if (hasOneMorePayment) return 'onDate';
    return listDates ? 'onDates' : 'onSetDates';
  }
  const isSubscription = product.instalmentPeriod === 1 && product.instalmentCost === product.cost;
  if (isSubscription) return 'regular';
  return hasOneMorePayment ? 'once' : 'every';
}
