import { Pipe, type PipeTransform } from '@angular/core';
import { highlightSearch } from '../data/texts';

@Pipe({ name: 'highlightSearch' })
export class HighlightSearchPipe implements PipeTransform {
  readonly transform = highlightSearch;
}
