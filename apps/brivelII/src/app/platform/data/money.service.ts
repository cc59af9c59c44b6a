import { inject, Injectable } from '@angular/core';
import { LanguageService } from './language.service';

/** Amounts as the person's language writes them: "£12.50", "12,50 €". */
@Injectable({ providedIn: 'root' })
export class MoneyService {
  private readonly language = inject(LanguageService);

  /** In whole units of a currency such as "gbp". `short` leaves pence out where there are none. */
  format(amount: number, currency: string, short = false): string {
    const digits = short && Number.isInteger(amount) ? 0 : undefined;
    return new Intl.NumberFormat(this.language.locale(), {
      style: 'currency',
      currency: currency || 'gbp',
      currencyDisplay: 'narrowSymbol',
      minimumFractionDigits: digits,
      maximumFractionDigits: digits,
    }).format(amount);
  }
}
