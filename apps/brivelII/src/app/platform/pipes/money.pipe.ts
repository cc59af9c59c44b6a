import { inject, Pipe, type PipeTransform } from '@angular/core';
import { MoneyService } from '../data/money.service';

/**
 * Formats an amount: `product.cost | money: product.currency`. With `true` as the last argument, it gives "£12" and not
 * "£12.00".
 */
@Pipe({ name: 'money', pure: false })
export class MoneyPipe implements PipeTransform {
  private readonly money = inject(MoneyService);

  transform(amount: number | undefined, currency = 'gbp', omitZeroDecimals = false): string {
    return amount === undefined ? '' : this.money.format(amount, currency, omitZeroDecimals);
  }
}
