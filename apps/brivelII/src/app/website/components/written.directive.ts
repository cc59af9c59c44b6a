import { Directive, effect, ElementRef, inject, input, output } from '@angular/core';

/** Makes a line of plain text editable. */
@Directive({
  selector: '[appWritten]',
  host: {
    '[attr.contenteditable]': "isReadOnly() ? null : 'plaintext-only'",
    '[attr.role]': "isReadOnly() ? null : 'textbox'",
    '(input)': 'emitText()',
    '(keydown.enter)': '$event.preventDefault(); element.blur()',
  },
})
export class WrittenDirective {
  readonly appWritten = input.required<string>();
  readonly isReadOnly = input(false);
  readonly written = output<string>();

  protected readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    effect(() => {
      const text = this.appWritten();
      if (singleLineText(this.element) !== text) {
        this.element.textContent = text;
      }
    });
  }

  protected emitText(): void {
    const text = singleLineText(this.element);
    if (!text) {
      // Browsers leave a line break in an empty element. Remove it, so that the placeholder is visible.
      this.element.replaceChildren();
    }
    this.written.emit(text);
  }
}

const singleLineText = ({ textContent }: HTMLElement) => (textContent ?? '').replace(/\s*\n\s*/g, ' ');
