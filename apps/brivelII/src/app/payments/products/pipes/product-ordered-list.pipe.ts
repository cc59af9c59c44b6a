import { Pipe, type PipeTransform } from '@angular/core';
import { orderedOptions } from '../data/ordered-options';

/** A product and its concessions, in the order in which buyers see them. */
@Pipe({ name: 'productOrderedList' })
export class ProductOrderedListPipe implements PipeTransform {
  readonly transform = orderedOptions;
}
