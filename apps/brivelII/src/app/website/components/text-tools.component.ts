import { Component, computed, inject, input, signal } from '@angular/core';
import { EndpointHostsService } from '@app/platform/data/endpoint-hosts.service';
import { LinkDialogService } from '@app/shared/data/link-dialog.service';
import { formatSelection } from '@app/shared/format-selection';
import { Environment } from '@common/environment';
import { TranslatePipe } from '@ngx-translate/core';
import { PageContent } from '../data/page-content';

interface Tool {
  command: string;
  /** The icon of the button: a letter or the paths of an SVG drawing. */
  letter?: string;
  iconPath?: string;
  /** True if a small screen only shows this button after a tap on the three dots. */
  isRare?: boolean;
  /** True if the format isn't available in tables. */
  isUnavailableInTables?: boolean;
  /** True if only testers can use this tool so far. */
  isExperimental?: boolean;
}

const tools: Tool[] = [
  { command: 'bold', letter: 'B' },
  { command: 'italic', letter: 'I' },
  {
    command: 'insertUnorderedList',
    iconPath: 'M9 6h12M9 12h12M9 18h12M4 6h.01M4 12h.01M4 18h.01',
    isUnavailableInTables: true,
  },
  {
    command: 'link',
    iconPath: 'M10 14a4 4 0 0 0 6 0l3-3a4 4 0 0 0-6-6l-1 1M14 10a4 4 0 0 0-6 0l-3 3a4 4 0 0 0 6 6l1-1',
  },
  { command: 'underline', letter: 'U', isRare: true },
  {
    command: 'insertOrderedList',
    iconPath: 'M10 6h11M10 12h11M10 18h11M4 4.5l1.5-1V9M3.5 16c0-1.8 2.8-1.8 2.8 0 0 1-2.8 2.5-2.8 4h3',
    isRare: true,
    isUnavailableInTables: true,
  },
  { command: 'justifyLeft', iconPath: 'M3 5h18M3 10h11M3 15h18M3 20h11', isRare: true },
  { command: 'justifyCenter', iconPath: 'M3 5h18M6.5 10h11M3 15h18M6.5 20h11', isRare: true },
  { command: 'justifyRight', iconPath: 'M3 5h18M10 10h11M3 15h18M10 20h11', isRare: true },
  {
    command: 'outdent',
    iconPath: 'M3 5h18M11 10h10M11 15h10M3 20h18M7 9.5l-3.5 3L7 15.5',
    isRare: true,
    isUnavailableInTables: true,
  },
  {
    command: 'indent',
    iconPath: 'M3 5h18M11 10h10M11 15h10M3 20h18M3.5 9.5l3.5 3-3.5 3',
    isRare: true,
    isUnavailableInTables: true,
  },
  { command: 'alphaList', letter: 'a.', isRare: true, isUnavailableInTables: true, isExperimental: true },
];

/** The buttons to format the selected text. */
@Component({
  selector: 'app-text-tools',
  imports: [TranslatePipe],
  template: `
    @for (tool of visibleTools(); track tool.command) {
      <button
        type="button"
        [class.rare]="isHiddenOnSmallScreens(tool)"
        [attr.aria-label]="'richText.' + tool.command | translate"
        [attr.aria-pressed]="activeFormats().has(tool.command)"
        (mousedown)="$event.preventDefault()"
        (click)="format(tool.command)"
      >
        @if (tool.letter) {
          <span class="letter" [class]="tool.command">{{ tool.letter }}</span>
        } @else {
          <svg viewBox="0 0 24 24" aria-hidden="true"><path [attr.d]="tool.iconPath" /></svg>
        }
      </button>
    }
    <button
      type="button"
      class="others"
      [attr.aria-label]="'website.editor.moreFormats' | translate"
      [attr.aria-expanded]="isOpen()"
      (mousedown)="$event.preventDefault()"
      (click)="isOpen.set(!isOpen())"
    >
      <svg viewBox="0 0 24 24" aria-hidden="true"><path d="M5 12h.01M12 12h.01M19 12h.01" /></svg>
    </button>
  `,
  styles: `
    :host {
      display: contents;
    }
    svg {
      inline-size: 22px;
      fill: none;
      stroke: currentColor;
      stroke-width: 2;
      stroke-linecap: round;
      stroke-linejoin: round;
    }
    .others path {
      stroke-width: 3.5;
    }
    .letter {
      font: 800 1.125rem/1 var(--font);
    }
    .letter.italic {
      font-weight: 500;
      font-style: italic;
    }
    .letter.underline {
      font-weight: 500;
      text-decoration: underline;
    }
  `,
  host: {
    '[class.open]': 'isOpen()',
    '(document:selectionchange)': 'updateActiveFormats()',
  },
})
export class TextToolsComponent {
  private readonly content = inject(PageContent, { optional: true });
  private readonly links = inject(LinkDialogService);

  readonly inTable = input(false);
  /** True if the row also contains other buttons, which leaves less space for these. */
  readonly hasLittleSpace = input(false);

  /** True if this text also offers the tools for testers. */
  readonly hasExperimentalTools = input(false);

  private readonly isTester = Environment.devApp || inject(EndpointHostsService).isTestInstanceApp();
  protected readonly isOpen = signal(false);
  protected readonly activeFormats = signal<ReadonlySet<string>>(new Set());
  protected readonly visibleTools = computed(() =>
    tools.filter(({ isUnavailableInTables, isExperimental }) => {
      const fitsHere = !isUnavailableInTables || !this.inTable();
      const canTry = this.isTester && this.hasExperimentalTools();
      return fitsHere && (!isExperimental || canTry);
    }),
  );

  protected isHiddenOnSmallScreens({ command, isRare }: Tool): boolean {
    const hiddenIfTight = this.inTable() ? ['italic', 'link'] : ['italic'];
    return !!isRare || (this.hasLittleSpace() && hiddenIfTight.includes(command));
  }

  protected async format(command: string): Promise<void> {
    switch (command) {
      case 'link':
        await this.links.linkSelection(this.content?.headingIds());
        break;
      case 'alphaList':
        insertLetteredList();
        break;
      default:
        formatSelection(command);
    }
    this.updateActiveFormats();
  }

  /** Finds out which formats the text at the cursor has, to highlight their buttons. */
  protected updateActiveFormats(): void {
    const activeTools = tools.filter(({ command }) => isActiveFormat(command));
    this.activeFormats.set(new Set(activeTools.map(({ command }) => command)));
  }
}

/** Creates an ordered list with letters instead of numbers. */
function insertLetteredList(): void {
  formatSelection('insertOrderedList');
  const list = getSelection()?.anchorNode?.parentElement?.closest('ol');
  list?.classList.add('alphalist');
  // The editor only notices changes of the text, but not of a class.
  list?.closest('[contenteditable]')?.dispatchEvent(new Event('input', { bubbles: true }));
}

/**
 * The buttons that are never highlighted. Left is the usual alignment, and browsers can't say whether the other formats
 * are active.
 */
const NEVER_HIGHLIGHTED = ['justifyLeft', 'indent', 'outdent', 'alphaList'];

/** Whether the text at the cursor has a format. */
function isActiveFormat(command: string): boolean {
  if (command === 'link') return !!getSelection()?.anchorNode?.parentElement?.closest('a');
  if (NEVER_HIGHLIGHTED.includes(command)) return false;

  // TypeScript marks this method as deprecated, but there is no other way to ask the browser.
  const formattedDocument = document as unknown as { queryCommandState: (command: string) => boolean };
  return formattedDocument.queryCommandState(command);
}
