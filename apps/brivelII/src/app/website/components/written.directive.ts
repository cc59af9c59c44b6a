import { Directive, effect, ElementRef, inject, input, output } from '@angular/core';

/** Makes a line of plain text editable. */
@Directive({
  selector: '[appWritten]',
  host: {
    '[attr.contenteditable]': "isFixed() ? null : 'plaintext-only'",
    '[attr.role]': "isFixed() ? null : 'textbox'",
    '(input)': 'typed()',
    '(keydown.enter)': '$event.preventDefault(); element.blur()',
  },
})
export class WrittenDirective {
  readonly appWritten = input.required<string>();
  readonly isFixed = input(false);
  readonly written = output<string>();

  protected readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    effect(() => {
      const text = this.appWritten();
      if (lineOf(this.element) !== text) {
        this.element.textContent = text;
      }
    });
  }

  protected typed(): void {
    const text = lineOf(this.element);
    // Browsers leave a line break in an empty element. Remove it, so that the placeholder is visible.
    if (!text) {
      this.element.replaceChildren();
    }
    this.written.emit(text);
  }
}

const lineOf = ({ textContent }: HTMLElement) => (textContent ?? '').replace(/\s*\n\s*/g, ' ');
