import { Pipe, type PipeTransform } from '@angular/core';
import { linkText } from '../data/link-text';

/** Markup with links, for `[innerHTML]` through the pipe `safe`. */
@Pipe({ name: 'linkText' })
export class LinkTextPipe implements PipeTransform {
  readonly transform = linkText;
}
