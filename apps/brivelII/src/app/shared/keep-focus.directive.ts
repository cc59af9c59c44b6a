import { Directive, effect, ElementRef, inject, input } from '@angular/core';
import { trackWork } from '@app/platform/data/pending-work';
import { isNothingFocused } from '@app/platform/data/physical-keyboard';

/** Gives a button its focus back after it was disabled for a moment, unless another element has the focus by then. */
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
    // Wait until Ionic has enabled the inner button, too. On a busy device, this takes a while.
    const giveBack = (given: () => void) => {
      const button = host.shadowRoot?.querySelector<HTMLButtonElement>('button, a');
      const isWaiting = !this.disabled() && host.isConnected && isNothingFocused();
      if (isWaiting && button?.disabled) return void requestAnimationFrame(() => giveBack(given));
      if (isWaiting) {
        button?.focus();
      }
      given();
    };
  }
}
