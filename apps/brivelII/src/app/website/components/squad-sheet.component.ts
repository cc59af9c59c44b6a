/*
 * Renders ready-made squad HTML and lays it out as cards in a responsive grid. The markup goes
 * through SafePipe into innerHTML, so its elements don't belong to the Angular template and would
 * not match styles with emulated encapsulation. That is why encapsulation is off and the rules are
 * nested under app-squad-sheet, which keeps them from affecting the rest of the app. The click
 * handler sits on the host because clicks bubble up to it from whatever links the markup contains.
 */
import { Component, input, ViewEncapsulation } from '@angular/core';
import type { Markup } from '@app/platform/data/markup';
import { SafePipe } from '@app/shared/pipes/safe.pipe';

/** A squad as visitors see it. Its HTML uses the CSS classes of the published pages. */
@Component({
  selector: 'app-squad-sheet',
  imports: [SafePipe],
  encapsulation: ViewEncapsulation.None,
  // The links open a contact form that only exists on the published website.
  host: { '(click)': '$event.preventDefault()' },
  template: `<div [innerHTML]="html() | safe: 'own'"></div>`,
  styles: `
    app-squad-sheet {
      display: block;
      .content-block + .content-block {
        margin-block-start: var(--space-5);
      }
      h4 {
        margin-block: 0 var(--space-3);
        font: var(--kit-title);
        overflow-wrap: anywhere;
      }
      .row {
        display: grid;
        grid-template-columns: repeat(auto-fill, minmax(min(100%, 260px), 1fr));
        gap: var(--space-3);
      }
      .emailWrap {
        display: flex;
        align-items: center;
        gap: var(--space-3);
        block-size: 100%;
        padding: var(--space-3);
        border-radius: var(--radius-card);
        background: var(--card);
        box-shadow: var(--shadow-card);
      }
      .avatar {
        flex: none;
        inline-size: 56px;
        block-size: 56px;
        background: none;
      }
      .avatar img,
      .circle {
        display: grid;
        place-items: center;
        inline-size: 100%;
        block-size: 100%;
        border-radius: 50%;
        background: var(--sunk);
        color: var(--ink);
        font: var(--kit-title);
        object-fit: cover;
      }
      .des {
        flex: 1;
        min-inline-size: 0;
        overflow-wrap: anywhere;
      }
      .des strong {
        display: block;
        font: var(--text-name);
      }
      .des span {
        color: var(--ink-soft);
        font: var(--text-small);
      }
      .email {
        display: none;
      }
      .icon-email {
        position: relative;
        display: block;
        overflow: hidden;
        inline-size: 22px;
        block-size: 16px;
        border: 2px solid var(--first-text);
        border-radius: 4px;
      }
      .icon-email::after {
        content: '';
        position: absolute;
        inset-block-start: -8px;
        inset-inline-start: 2px;
        inline-size: 12px;
        block-size: 12px;
        border: solid var(--first-text);
        border-width: 0 2px 2px 0;
        transform: rotate(45deg);
      }
    }
  `,
})
export class SquadSheetComponent {
  /**
   * A new value replaces the whole content of the div. Class names such as row, emailWrap, avatar
   * and des must match the selectors in the styles above, otherwise those parts lose their layout
   * without any error.
   */
  readonly html = input.required<Markup>();
}
