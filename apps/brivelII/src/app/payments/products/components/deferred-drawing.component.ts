/*
 * Draws one of three illustrations as an inline SVG, chosen by the `scene` input. The scenes share
 * one view box and one set of classes, whose colours come from CSS variables, so the drawing
 * follows the page's theme. It is hidden from screen readers, so the text beside it has to carry
 * the meaning.
 */
import { Component, input } from '@angular/core';

/** An illustration for the explanation of deferred payments, in the club's colours. */
@Component({
  selector: 'app-deferred-drawing',
  template: `
    <svg viewBox="0 0 240 160" aria-hidden="true">
      @switch (scene()) {
        @case ('limits') {
          <rect class="sheet" x="24" y="20" width="192" height="120" rx="16" />
          <path class="line" d="M48 58h144" />
          <path class="way" d="M48 58h88" />
          <circle class="club" cx="136" cy="58" r="12" />
          <rect class="tint" x="48" y="88" width="36" height="32" rx="6" />
          <path class="way" d="M48 98h36" />
          <path class="line" d="M104 98h88M104 114h52" />
        }
        @case ('defer') {
          <rect class="sheet" x="16" y="40" width="92" height="80" rx="16" />
          <path class="line" d="M34 62h34M34 78h56" />
          <rect class="club" x="34" y="92" width="56" height="14" rx="7" />
          <path class="way" d="M120 80h26m-9-9 9 9-9 9" />
          @for (top of [108, 92, 76, 60]; track top) {
            <ellipse class="coin" cx="192" rx="30" ry="12" [attr.cy]="top" />
          }
        }
        @case ('reached') {
          <rect class="sheet" x="24" y="20" width="192" height="120" rx="16" />
          <path class="way" d="M48 52h144" />
          <circle class="club" cx="120" cy="98" r="26" />
          <path class="tick" d="m108 99 8 8 16-17" />
        }
      }
    </svg>
  `,
  styles: `
    svg {
      display: block;
      inline-size: min(100%, 280px);
      fill: none;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
    .sheet {
      fill: var(--card);
      stroke: var(--line);
      stroke-width: 2;
    }
    .line {
      stroke: var(--line-strong);
      stroke-width: 6;
    }
    .way {
      stroke: var(--first-text);
      stroke-width: 6;
    }
    .club {
      fill: var(--club-first);
    }
    .tint {
      fill: var(--first-tint);
    }
    .coin {
      fill: var(--first-tint);
      stroke: var(--first-text);
      stroke-width: 3;
    }
    .tick {
      stroke: var(--on-first);
      stroke-width: 6;
    }
  `,
})
export class DeferredDrawingComponent {
  /**
   * Must match a case in the template exactly; there is no default case, so a further value would
   * leave the drawing empty. In 'defer', the coins run from 108 up to 60 because later SVG shapes
   * cover earlier ones: each is 24 high and sits 16 above the last, so it overlaps it by 8.
   */
  readonly scene = input.required<'limits' | 'defer' | 'reached'>();
}
