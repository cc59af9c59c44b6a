import { Directive, effect, ElementRef, inject, input } from '@angular/core';
import { trackWork } from '@app/platform/data/pending-work';
import { isNothingFocused } from '@app/platform/data/physical-keyboard';

/** Gives a button its focus back after it was disabled for a moment, unless another element has the focus by then. */
@Directive({ selector: 'ion-button[disabled]' })
export class KeepFocusDirective {
  readonly disabled = input<unknown>();

  constructor() {
    const host = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    let hadFocus = false;
    const restoreFocus = (finish: () => void) => {
      const innerButton = host.shadowRoot?.querySelector<HTMLButtonElement>('button, a');
      const canReceiveFocus = !this.disabled() && host.isConnected && isNothingFocused();
      // Wait until Ionic has enabled the inner button, too. On a busy device, this takes a while.
      if (canReceiveFocus && innerButton?.disabled) {
        requestAnimationFrame(() => restoreFocus(finish));
        return;
      }
      if (canReceiveFocus) {
        innerButton?.focus();
      }
      finish();
    };
    effect(() => {
      if (this.disabled()) {
        hadFocus = document.activeElement === host;
        return;
      }
      if (!hadFocus) return;

      hadFocus = false;
      void trackWork(new Promise<void>((resolve) => setTimeout(restoreFocus, 50, resolve)));
    });
  }
}
