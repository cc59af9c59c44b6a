import { Pipe, type PipeTransform } from '@angular/core';
import { currencySymbol } from '../data/texts';

@Pipe({ name: 'currencySymbol' })
export class CurrencySymbolPipe implements PipeTransform {
  readonly transform = currencySymbol;
}
