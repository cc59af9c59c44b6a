import { inject, Service } from '@angular/core';
import { currencyCode } from '@common/money';
import { LanguageService } from './language.service';

/** Formats amounts of money in the person's language: "£12.50" or "12,50 €". */
@Service()
export class MoneyService {
  private readonly language = inject(LanguageService);
  private readonly formatters = new Map<string, Intl.NumberFormat>();

  /** Formats an amount, which is in pounds and not in pence. `omitZeroDecimals` gives "£12", and not "£12.00". */
  format(amount: number, currency: string, omitZeroDecimals = false): string {
    const hasNoDecimals = omitZeroDecimals && Number.isInteger(amount);
    const formatter = this.getFormatter(currency, hasNoDecimals ? 0 : undefined);
    return formatter.format(amount);
  }

  /** Without `decimals`, amounts have as many decimals as is usual for the currency. */
  private getFormatter(currency: string, decimals?: number): Intl.NumberFormat {
    const locale = this.language.locale();
    // Creating a formatter takes longer than formatting a hundred amounts, so they are cached.
    const cacheKey = [locale, currency, decimals].join();
    const cachedFormatter = this.formatters.get(cacheKey);
    if (cachedFormatter) return cachedFormatter;

    const formatter = new Intl.NumberFormat(locale, {
      style: 'currency',
      currency: currencyCode(currency),
      currencyDisplay: 'narrowSymbol',
      minimumFractionDigits: decimals,
      maximumFractionDigits: decimals,
    });
    this.formatters.set(cacheKey, formatter);
    return formatter;
  }
}
