import { booleanAttribute, Directive, input } from '@angular/core';

/** Selects the content of a field on focus, so that typing replaces it. */
@Directive({
  selector: '[appSelectText]',
  host: {
    '(mousedown)': 'rememberField($event)',
    '(focusin)': 'selectText($event)',
    '(mouseup)': 'keepSelection($event)',
  },
})
export class SelectTextDirective {
  /** False if typing should add to the content instead. */
  readonly appSelectText = input(true, { transform: booleanAttribute });
  private hadFocusBeforeTap = false;
  private valueBeforeTap?: string;

  protected rememberField({ target }: MouseEvent): void {
    this.hadFocusBeforeTap = target === document.activeElement;
    this.valueBeforeTap = valueOf(target);
  }

  protected selectText({ target }: FocusEvent): void {
    if (this.appSelectText() && target instanceof HTMLInputElement) {
      target.select();
    }
  }

  /** Safari would drop the selection at the end of the tap that has brought the focus. */
  protected keepSelection(tapEnd: MouseEvent): void {
    // The small arrows of a number field change it until the browser notices that the mouse was released.
    const hasUsedArrows = valueOf(tapEnd.target) !== this.valueBeforeTap;
    if (this.appSelectText() && !this.hadFocusBeforeTap && !hasUsedArrows) {
      tapEnd.preventDefault();
    }
  }
}

const valueOf = (field: EventTarget | null) => (field instanceof HTMLInputElement ? field.value : undefined);
