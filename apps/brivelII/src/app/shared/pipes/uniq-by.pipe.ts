import { Pipe, type PipeTransform } from '@angular/core';
import { uniqBy } from '../data/texts';

@Pipe({ name: 'uniqBy' })
export class UniqByPipe implements PipeTransform {
  readonly transform = uniqBy;
}
