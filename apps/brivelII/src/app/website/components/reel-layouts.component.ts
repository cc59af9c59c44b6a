/*
 * Draws two buttons, each with a small sketch made of styled elements, and marks the one that
 * matches the current layout as pressed. A click only emits the choice. The pressed button changes
 * once the parent passes the new value back through the input.
 */
import { Component, input, output } from '@angular/core';
import type { ReelLayout } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';

/** Lets the webmaster choose whether a featured item has its text below the picture or on the picture. */
@Component({
  selector: 'app-reel-layouts',
  imports: [TranslatePipe],
  template: `
    @for (choice of choices; track choice) {
      <button
        type="button"
        [attr.aria-pressed]="(layout() || 'layered') === choice"
        (click)="chosen.emit(choice)"
      >
        <span [class]="choice" [class.phone]="device() === 'mobile'"><i></i><i></i></span>
        {{ 'website.settings.' + choice | translate }}
      </button>
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: 1fr 1fr;
      gap: var(--space-3);
    }
    button {
      display: grid;
      justify-items: center;
      gap: var(--space-2);
      padding: var(--space-3);
      border-radius: var(--radius-control);
      background: var(--card);
      box-shadow: inset 0 0 0 1.5px var(--line);
      font: var(--kit-small);
    }
    [aria-pressed='true'] {
      box-shadow: inset 0 0 0 2.5px var(--first-text);
    }
    span {
      position: relative;
      overflow: hidden;
      inline-size: 112px;
      block-size: 68px;
      border-radius: 6px;
      box-shadow: 0 0 0 1.5px var(--line);
    }
    .phone {
      inline-size: 46px;
    }
    i {
      position: absolute;
      inset: 0;
      background: linear-gradient(var(--club-second) 60%, #4f9a5c 60%);
    }
    .boxed i:first-child {
      inset-block-end: 40%;
    }
    i:last-child {
      inset: 72% 40% 14% 8%;
      border-radius: 3px;
      background: var(--line-strong);
    }
    .layered i:last-child {
      inset: 62% 30% 10% 8%;
      background: var(--card);
    }
  `,
})
export class ReelLayoutsComponent {
  /**
   * The order here is the order of the buttons. Each value also serves as the CSS class of its
   * sketch and as the end of its translation key, for example `website.settings.boxed`, so a new
   * value needs a style and a text as well.
   */
  protected readonly choices: ReelLayout[] = ['boxed', 'layered'];

  /**
   * Affects only the sketches: "mobile" narrows them from 112 to 46 pixels.
   */
  readonly device = input.required<'desktop' | 'mobile'>();
  /** The stored value. Undefined means "layered". */
  readonly layout = input<ReelLayout>();
  /**
   * Also emits when the choice that is already pressed is clicked again.
   */
  readonly chosen = output<ReelLayout>();
}
