import { Directive, effect, ElementRef, inject, input, output, signal } from '@angular/core';
import { sanitiseToNodes } from '@app/platform/data/markup';
import { formatSelection } from '@app/shared/format-selection';
import { PasteCleanService } from '../data/paste-clean.service';

/** Makes an element with formatted text editable. Pasted text loses its fonts and colours. */
@Directive({
  selector: '[appRichWritten]',
  host: {
    '[attr.contenteditable]': 'isFixed() ? null : true',
    '[attr.role]': "isFixed() ? null : 'textbox'",
    '[attr.aria-multiline]': 'isFixed() ? null : true',
    '[class.is-empty]': 'isEmpty()',
    '(focus)': 'begin()',
    '(input)': 'typed()',
    '(paste)': 'paste($event)',
    '(drop)': '$event.preventDefault()',
    '(click)': 'stay($event)',
  },
})
export class RichWrittenDirective {
  private readonly pasting = inject(PasteCleanService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly appRichWritten = input.required<string>();
  readonly isFixed = input(false);
  readonly written = output<string>();
  /** Emits the cells when somebody pastes a table into a cell. */
  readonly cells = output<string[][]>();

  protected readonly isEmpty = signal(false);
  private known?: string;

  constructor() {
    effect(() => {
      const html = this.appRichWritten();
      this.isEmpty.set(!html);
      // If the new value is the text that was just typed here, don't replace it, because the cursor would jump.
      if (html === this.known) return;
      this.known = html;
      this.element.replaceChildren(sanitiseToNodes(html));
    });
  }

  /** Prepares an empty text so that each line becomes a paragraph. */
  protected begin(): void {
    formatSelection('defaultParagraphSeparator', 'p');
    if (this.element.matches('td, th') || this.element.textContent || this.element.querySelector('li'))
      return;

    const line = document.createElement('p');
    line.append(document.createElement('br'));
    this.element.replaceChildren(line);
    getSelection()?.collapse(line, 0);
  }

  protected typed(): void {
    this.known = this.pasting.cleanInput(this.element.innerHTML);
    this.isEmpty.set(!this.known && !this.element.querySelector('li'));
    this.written.emit(this.known);
  }

  protected paste(event: ClipboardEvent): void {
    const [html = '', text = ''] = ['text/html', 'text/plain'].map((type) =>
      event.clipboardData?.getData(type),
    );
    const cells = this.element.matches('td, th') ? this.pasting.copiedTableCells(html, text) : [];
    if (!cells[0]?.[0] && cells.flat().length < 2) return this.pasting.paste(event);
    event.preventDefault();
    // Spreadsheets copy even a single cell as a table. Paste that one as text.
    if (cells.flat().length > 1) {
      this.cells.emit(cells);
    } else {
      formatSelection('insertHTML', cells[0]?.[0]);
    }
  }

  /** Prevents a click on a link in the edited text from opening the link. */
  protected stay(event: Event): void {
    if (event.target instanceof Element && event.target.closest('a')) {
      event.preventDefault();
    }
  }
}
