import { Pipe, type PipeTransform } from '@angular/core';
import { truncate } from '../data/texts';

@Pipe({ name: 'truncate' })
export class TruncatePipe implements PipeTransform {
  readonly transform = truncate;
}
