/*
 * Wraps a `contenteditable` element whose DOM holds the current text; no signal mirrors it. HTML
 * comes in through `initialHtml`, edits are announced by `textChanged` without the text, and the
 * parent then calls `getHtml()` to read it. The toolbar buttons cancel `mousedown`, so a click
 * doesn't take the focus and selection away from the text before the command runs. Two signals are
 * derived from the DOM and have to be refreshed after it changes: the active formats and the note
 * about hidden pictures.
 */
import {
  afterRenderEffect,
  Component,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { sanitise } from '@app/platform/data/markup';
import { hasBlockedImages } from '@app/platform/data/urls';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { LinkDialogService } from '../data/link-dialog.service';
import { pasteIntoEmail } from '../data/pasted-html';
import { formatSelection } from '../format-selection';
import { SafePipe } from '../pipes/safe.pipe';

/** The buttons above the text. Each has the name of a browser command, and a letter or an SVG path as its icon. */
const formatTools = [
  { command: 'bold', letter: 'B' },
  { command: 'italic', letter: 'I' },
  { command: 'underline', letter: 'U' },
  {
    command: 'insertOrderedList',
    lines: 'M10 6h11M10 12h11M10 18h11M4 4.5l1.5-1V9M3.5 16c0-1.8 2.8-1.8 2.8 0 0 1-2.8 2.5-2.8 4h3',
  },
  { command: 'insertUnorderedList', lines: 'M10 6h11M10 12h11M10 18h11M5 6h.01M5 12h.01M5 18h.01' },
  { command: 'justifyLeft', lines: 'M3 5h18M3 10h11M3 15h18M3 20h11' },
  { command: 'justifyCenter', lines: 'M3 5h18M6.5 10h11M3 15h18M6.5 20h11' },
  { command: 'justifyRight', lines: 'M3 5h18M10 10h11M3 15h18M10 20h11' },
  { command: 'outdent', lines: 'M3 5h18M11 10h10M11 15h10M3 20h18M7 9.5l-3.5 3L7 15.5' },
  { command: 'indent', lines: 'M3 5h18M11 10h10M11 15h10M3 20h18M3.5 9.5l3.5 3-3.5 3' },
] as const;

/** A text editor with formatting, for emails. */
@Component({
  selector: 'app-rich-text',
  imports: [ionic, SafePipe, TranslatePipe],
  template: `
    <div class="tools" role="toolbar" [attr.aria-label]="'richText.format' | translate">
      @for (tool of formatTools; track tool.command) {
        <button
          type="button"
          [class]="tool.command"
          [attr.aria-label]="'richText.' + tool.command | translate"
          [attr.aria-pressed]="tool.command.endsWith('dent') ? null : activeFormats().includes(tool.command)"
          (mousedown)="$event.preventDefault()"
          (click)="formatSelectedText(tool.command)"
        >
          @if ('letter' in tool) {
            {{ tool.letter }}
          } @else {
            <svg viewBox="0 0 24 24" aria-hidden="true"><path [attr.d]="tool.lines" /></svg>
          }
        </button>
      }
      <button
        type="button"
        [attr.aria-label]="'richText.link' | translate"
        (mousedown)="$event.preventDefault()"
        (click)="addLink()"
      >
        <ion-icon name="link-outline" />
      </button>
    </div>
    <div
      #editor
      class="editor"
      contenteditable="true"
      role="textbox"
      aria-multiline="true"
      [attr.aria-label]="label()"
      [innerHTML]="initialHtml() | safe: 'html'"
      (input)="checkForHiddenPictures(); textChanged.emit()"
      (paste)="pasteContent()($event)"
      (keyup)="updateActiveFormats()"
      (pointerup)="updateActiveFormats()"
    ></div>
    @if (hasHiddenPictures()) {
      <p class="soft">{{ 'richText.hiddenPictures' | translate }}</p>
    }
  `,
  styles: `
    .tools {
      display: flex;
      flex-wrap: wrap;
      margin: calc(-1 * var(--space-2));
      border-block-end: 1px solid var(--line);
    }
    .tools button {
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
      border-radius: var(--radius-control);
      font: var(--text-name);
    }
    .tools [aria-pressed='true'] {
      background: var(--first-tint);
      color: var(--first-text);
    }
    .italic {
      font-style: italic;
    }
    .underline {
      text-decoration: underline;
    }
    svg {
      inline-size: 20px;
      fill: none;
      stroke: currentColor;
      stroke-width: 2;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
    .editor {
      min-block-size: 180px;
      padding-block-start: var(--space-4);
      outline: 0;
    }
    /* Use the same spacing as email programs. */
    .editor ::ng-deep :is(p, ol, ul):not(:last-child) {
      margin-block-end: 1em;
    }
    .editor ::ng-deep a {
      color: var(--first-text);
      text-decoration: underline;
    }
    .editor ::ng-deep img {
      max-inline-size: 100%;
    }
    .editor ::ng-deep :is(ol, ul) {
      padding-inline-start: 1.5em;
      list-style: disc;
    }
    .editor ::ng-deep ol {
      list-style: decimal;
    }
  `,
  host: { class: 'card' },
})
export class RichTextComponent {
  private readonly links = inject(LinkDialogService);

  readonly label = input.required<string>();
  /**
   * A new value replaces the editor's whole content, including what was typed. Don't feed
   * `getHtml()` back into this input after each change, or the cursor position is lost.
   */
  readonly initialHtml = input('');
  /** Handles the paste event. By default, it inserts the content with the formats that an email can have. */
  readonly pasteContent = input(pasteIntoEmail);
  /**
   * Fires after typing, a toolbar command or the link dialog. Replacing `initialHtml` doesn't fire
   * it, because browsers send no `input` event when a script sets the content.
   */
  readonly textChanged = output();

  /**
   * A required view query throws if it is read before the view exists, so the parent can't call
   * `getHtml()` until this component has rendered.
   */
  private readonly editor = viewChild.required<ElementRef<HTMLElement>>('editor');
  protected readonly formatTools = formatTools;
  protected readonly activeFormats = signal<string[]>([]);
  protected readonly hasHiddenPictures = signal(false);

  constructor() {
    // Waits for rendering, because the pictures can't be found until the new HTML is in the DOM.
    afterRenderEffect(() => {
      // The value isn't used, but reading it makes the effect run again when the input changes.
      this.initialHtml();
      this.checkForHiddenPictures();
    });
  }

  /** Returns the text as HTML, or an empty string if it has neither text nor pictures. */
  getHtml(): string {
    const editor = this.editor().nativeElement;
    // `trim` also removes non-breaking spaces, so `<p><br></p>` and `<p>&nbsp;</p>` both count as
    // having no text.
    const hasText = !!editor.textContent.trim();
    const hasPictures = !!editor.querySelector('img');
    // Works on a copy of the markup as a string, so reading the text doesn't alter what is in the
    // editor or move the cursor.
    return hasText || hasPictures ? sanitise(editor.innerHTML) : '';
  }

  protected formatSelectedText(command: (typeof formatTools)[number]['command']): void {
    // The command receives no element and depends on where the selection is. With the keyboard,
    // the focus is on the toolbar button at this point, so it has to return to the text first.
    this.editor().nativeElement.focus();
    formatSelection(command);
    this.textChanged.emit();
    // A toolbar click causes no `keyup` or `pointerup` in the editor, so the highlights have to be
    // refreshed here.
    this.updateActiveFormats();
  }

  /** Highlights the buttons of the formats that the text at the cursor has. */
  protected updateActiveFormats(): void {
    // TypeScript calls `queryCommandState` deprecated, but browsers have no other function for this.
    const browser = document as unknown as { queryCommandState: (command: string) => boolean };
    const commands = formatTools.map(({ command }) => command);
    // The browser answers for the current selection in the document. With the cursor in bold,
    // centred text, the result is `['bold', 'justifyCenter']`, in toolbar order. The template
    // shows no pressed state for `indent` and `outdent`.
    const activeCommands = commands.filter((command) => browser.queryCommandState(command));
    this.activeFormats.set(activeCommands);
  }

  protected checkForHiddenPictures(): void {
    // The result is a fixed snapshot, so the pictures are looked up again on each call.
    const pictures = this.editor().nativeElement.querySelectorAll('img');
    this.hasHiddenPictures.set(hasBlockedImages(pictures));
  }

  protected async addLink(): Promise<void> {
    // Wait for the dialog, so that a parent that reads the text on `textChanged` gets the new
    // link. The event is sent whatever the dialog's result is, but not if the promise rejects.
    await this.links.linkSelection();
    this.textChanged.emit();
  }
}
