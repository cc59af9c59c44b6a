import { Pipe, type PipeTransform } from '@angular/core';
import { linkText } from '../data/link-text';

/** Adds links to a text and returns HTML. Use it with `[innerHTML]` and the pipe `safe`. */
@Pipe({ name: 'linkText' })
export class LinkTextPipe implements PipeTransform {
  readonly transform = linkText;
}
