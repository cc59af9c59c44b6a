/*
 * Writes its input as HTML into one paragraph, by way of the `safe` pipe, and keeps the text's own
 * line breaks.
 */
import { Component, input } from '@angular/core';
import { SafePipe } from '@app/shared/pipes/safe.pipe';

/** Shows a short text in a popover. */
@Component({
  selector: 'app-simple-pop',
  imports: [SafePipe],
  template: `<p [innerHTML]="content() | safe: 'html'"></p>`,
  styles: `
    p {
      padding: var(--space-4);
      white-space: pre-wrap;
    }
  `,
})
export class SimplePopComponent {
  readonly content = input('');
}
