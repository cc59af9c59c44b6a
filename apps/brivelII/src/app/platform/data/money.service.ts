import { inject, Injectable } from '@angular/core';
import { currencyCode } from '@common/money';
import { LanguageService } from './language.service';

/** Formats amounts of money in the person's language: "£12.50" or "12,50 €". */
@Injectable({ providedIn: 'root' })
export class MoneyService {
  private readonly language = inject(LanguageService);
  private readonly formatters = new Map<string, Intl.NumberFormat>();

  /** Formats an amount, which is in pounds and not in pence. With `short`, whole amounts have no decimals. */
  format(amount: number, currency: string, omitZeroDecimals = false): string {
    return this.getFormatter(currency, omitZeroDecimals && Number.isInteger(amount) ? 0 : undefined).format(
      amount,
    );
  }

  private getFormatter(currency: string, digits?: number): Intl.NumberFormat {
    const locale = this.language.locale();
    const key = [locale, currency, digits].join();
    // Creating a formatter takes longer than formatting a hundred amounts, so they are cached.
    const format =
      this.formatters.get(key) ??
      new Intl.NumberFormat(locale, {
        style: 'currency',
        currency: currencyCode(currency),
        currencyDisplay: 'narrowSymbol',
        minimumFractionDigits: digits,
        maximumFractionDigits: digits,
      });
    this.formatters.set(key, format);
    return format;
  }
}
