import { Pipe, type PipeTransform } from '@angular/core';
import { getPriceOptions } from '../data/ordered-options';

/** A product and its concessions, in the order in which buyers see them. */
@Pipe({ name: 'productOrderedList' })
export class ProductOrderedListPipe implements PipeTransform {
  readonly transform = getPriceOptions;
}
