import { booleanAttribute, Directive, input } from '@angular/core';

/** Selects the content of a field on focus, so that typing replaces it. */
@Directive({
  selector: '[appSelectText]',
  host: {
    '(mousedown)': 'rememberFocus($event)',
    '(focusin)': 'selectText($event)',
    '(mouseup)': 'keepSelection($event)',
  },
})
export class SelectTextDirective {
  /** False if typing should add to the content instead. */
  readonly appSelectText = input(true, { transform: booleanAttribute });
  private hadFocusBeforeTap = false;

  protected rememberFocus({ target }: MouseEvent): void {
    this.hadFocusBeforeTap = target === document.activeElement;
  }

  protected selectText({ target }: FocusEvent): void {
    if (this.appSelectText() && target instanceof HTMLInputElement) {
      target.select();
    }
  }

  /** Safari would drop the selection at the end of the tap that has brought the focus. */
  protected keepSelection(tapEnd: MouseEvent): void {
    if (this.appSelectText() && !this.hadFocusBeforeTap) {
      tapEnd.preventDefault();
    }
  }
}
