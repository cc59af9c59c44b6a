import { inject, Injectable } from '@angular/core';
import { currencyCode } from '@common/money';
import { LanguageService } from './language.service';

/** Amounts as the person's language writes them: "£12.50", "12,50 €". */
@Injectable({ providedIn: 'root' })
export class MoneyService {
  private readonly language = inject(LanguageService);
  private readonly formats = new Map<string, Intl.NumberFormat>();

  /** In whole units of a currency such as "gbp". `short` leaves pence out where there are none. */
  format(amount: number, currency: string, short = false): string {
    return this.formatOf(currency, short && Number.isInteger(amount) ? 0 : undefined).format(amount);
  }

  private formatOf(currency: string, digits?: number): Intl.NumberFormat {
    const locale = this.language.locale();
    const key = [locale, currency, digits].join();
    // To make one takes longer than to write a hundred amounts.
    const format =
      this.formats.get(key) ??
      new Intl.NumberFormat(locale, {
        style: 'currency',
        currency: currencyCode(currency),
        currencyDisplay: 'narrowSymbol',
        minimumFractionDigits: digits,
        maximumFractionDigits: digits,
      });
    this.formats.set(key, format);
    return format;
  }
}
