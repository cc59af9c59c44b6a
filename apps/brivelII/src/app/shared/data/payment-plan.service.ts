import { inject, Injectable } from '@angular/core';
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

@Injectable({ providedIn: 'root' })
export class PaymentPlanService {
  private readonly dates = inject(DateTimeService);
  private readonly language = inject(LanguageService);
  private readonly money = inject(MoneyService);

  /** Describes the payments after the first one, such as " then 2 payments of £10 - every month". */
  describe(product: Instalments, currency: string, listDates = false): string {
    const { instalmentCount: count, instalmentPeriod: period, instalmentPeriodType: unit } = product;
    // Some products of a payment plan are paid at once.
    if (!(count >= 2) || !product.instalmentCost) return '';

    const [, ...later] = (product.displayOptions?.fixedInstalmentDates ?? []).map((date) =>
      this.dates.toFormat(date, 'd MMM yyyy'),
    );
    const values = {
      count,
      left: count - 1,
      amount: this.money.format(product.instalmentCost, currency, true),
      period,
      unit,
      dates: later.join(', '),
    };
    return this.language.text(`paymentPlan.${kind()}`, values);

    function kind(): string {
      if (later.length && count === 2) return 'onDate';
      if (later.length) return listDates ? 'onDates' : 'onSetDates';
      if (period === 1 && product.instalmentCost === product.cost) return 'regular';
      return count === 2 ? 'once' : 'every';
    }
  }
}
