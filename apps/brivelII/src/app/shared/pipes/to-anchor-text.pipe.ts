import { Pipe, type PipeTransform } from '@angular/core';
import { toAnchorText } from '../data/texts';

@Pipe({ name: 'toAnchorText' })
export class ToAnchorTextPipe implements PipeTransform {
  readonly transform = toAnchorText;
}
