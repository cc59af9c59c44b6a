import { Directive, effect, ElementRef, inject, input } from '@angular/core';
import { trackWork } from '@app/platform/data/pending-work';
import { hasNoFocus } from '@app/platform/data/physical-keyboard';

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
      void trackWork(new Promise<void>((given) => setTimeout(giveBack, 50, given)));
    });
    // Ionic switches the button itself on a moment later, which on a busy device is long.
    const giveBack = (given: () => void) => {
      const button = host.shadowRoot?.querySelector<HTMLButtonElement>('button, a');
      const isWaiting = !this.disabled() && host.isConnected && hasNoFocus();
      if (isWaiting && button?.disabled) return void requestAnimationFrame(() => giveBack(given));
      if (isWaiting) {
        button?.focus();
      }
      given();
    };
  }
}
