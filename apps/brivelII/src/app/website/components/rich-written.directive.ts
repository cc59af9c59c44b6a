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
    const hasText = !!this.element.textContent || !!this.element.querySelector('li');
    if (this.isTableCell() || hasText) return;

    const paragraph = document.createElement('p');
    paragraph.append(document.createElement('br'));
    this.element.replaceChildren(paragraph);
    getSelection()?.collapse(paragraph, 0);
  }

  protected emitText(): void {
    const html = this.pasting.cleanInput(this.element.innerHTML);
    const hasListItem = !!this.element.querySelector('li');
    this.currentHtml = html;
    this.isEmpty.set(!html && !hasListItem);
    this.written.emit(html);
  }

  protected paste(event: ClipboardEvent): void {
    const html = event.clipboardData?.getData('text/html') ?? '';
    const text = event.clipboardData?.getData('text/plain') ?? '';
    const cells = this.isTableCell() ? this.pasting.copiedTableCells(html, text) : [];
    const cellCount = cells.flat().length;
    const firstCell = cells[0]?.[0];
    const isTable = cellCount > 1;
    if (!isTable && !firstCell) {
      this.pasting.paste(event);
      return;
    }

    event.preventDefault();
    if (isTable) {
      this.pastedCells.emit(cells);
    } else {
      // Spreadsheets copy even a single cell as a table. Paste its content as text.
      formatSelection('insertHTML', firstCell);
    }
  }

  /** Prevents a click on a link in the edited text from opening the link. */
  protected ignoreLinkClick(event: Event): void {
    const isOnLink = event.target instanceof Element && !!event.target.closest('a');
    if (isOnLink) {
      event.preventDefault();
    }
  }

  private isTableCell(): boolean {
    return this.element.matches('td, th');
  }
}
