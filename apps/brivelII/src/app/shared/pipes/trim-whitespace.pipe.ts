import { Pipe, type PipeTransform } from '@angular/core';
import { trimWhitespace } from '../data/texts';

@Pipe({ name: 'trimWhitespace' })
export class TrimWhitespacePipe implements PipeTransform {
  readonly transform = trimWhitespace;
}
