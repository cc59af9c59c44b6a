import { Directive, effect, ElementRef, inject, input, output, signal } from '@angular/core';
import { sanitiseToNodes } from '@app/platform/data/markup';
import { formatSelection } from '@app/shared/format-selection';
import { PasteCleanService } from '../data/paste-clean.service';

/** Makes an element with formatted text editable. Pasted text loses its fonts and colours. */
@Directive({
  selector: '[appRichWritten]',
  host: {
    '[attr.contenteditable]': 'isReadOnly() ? null : true',
    '[attr.role]': "isReadOnly() ? null : 'textbox'",
    '[attr.aria-multiline]': 'isReadOnly() ? null : true',
    '[class.is-empty]': 'isEmpty()',
    '(focus)': 'prepareEmptyText()',
    '(input)': 'emitText()',
    '(paste)': 'paste($event)',
    '(drop)': '$event.preventDefault()',
    '(click)': 'ignoreLinkClick($event)',
  },
})
export class RichWrittenDirective {
  private readonly pasting = inject(PasteCleanService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly appRichWritten = input.required<string>();
  readonly isReadOnly = input(false);
  readonly written = output<string>();
  /** Emits the cells when somebody pastes a table into a cell. */
  readonly pastedCells = output<string[][]>();

  protected readonly isEmpty = signal(false);
  private currentHtml?: string;

  constructor() {
    effect(() => {
      const html = this.appRichWritten();
      this.isEmpty.set(!html);
      // If the new value is the text that was just typed here, don't replace it, because the cursor would jump.
      if (html === this.currentHtml) return;
      this.currentHtml = html;
      this.element.replaceChildren(sanitiseToNodes(html));
    });
  }

  /** Prepares an empty text so that each line becomes a paragraph. */
  protected prepareEmptyText(): void {
    formatSelection('defaultParagraphSeparator', 'p');
    if (this.element.matches('td, th') || this.element.textContent || this.element.querySelector('li'))
      return;

    const line = document.createElement('p');
    line.append(document.createElement('br'));
    this.element.replaceChildren(line);
    getSelection()?.collapse(line, 0);
  }

  protected emitText(): void {
    this.currentHtml = this.pasting.cleanInput(this.element.innerHTML);
    this.isEmpty.set(!this.currentHtml && !this.element.querySelector('li'));
    this.written.emit(this.currentHtml);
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
      this.pastedCells.emit(cells);
    } else {
      formatSelection('insertHTML', cells[0]?.[0]);
    }
  }

  /** Prevents a click on a link in the edited text from opening the link. */
  protected ignoreLinkClick(event: Event): void {
    if (event.target instanceof Element && event.target.closest('a')) {
      event.preventDefault();
    }
  }
}
