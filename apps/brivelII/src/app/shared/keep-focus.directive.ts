import { Directive, effect, ElementRef, inject, input } from '@angular/core';
import { hasNoFocus } from '@app/platform/data/keyboard-at-hand';

/** A button that is off while it works loses the focus: it has it back when it is on, unless another took it. */
@Directive({ selector: 'ion-button[disabled]' })
export class KeepFocusDirective {
  readonly disabled = input<unknown>();

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    let had = false;
    effect(() => {
      if (this.disabled()) {
        had = document.activeElement === host;
        return;
      }
      if (!had) return;
      had = false;
      setTimeout(giveBack, 50);
    });
    // Ionic switches the button itself on a moment later, which on a busy device is long.
    const giveBack = () => {
      if (this.disabled() || !host.isConnected || !hasNoFocus()) return;
      const button = host.shadowRoot?.querySelector<HTMLButtonElement>('button, a');
      if (button?.disabled) requestAnimationFrame(giveBack);
      else button?.focus();
    };
  }
}
