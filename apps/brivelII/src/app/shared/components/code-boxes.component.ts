import {
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChildren,
} from '@angular/core';
import { isElementVisible } from '@app/platform/data/is-element-visible';
import { TranslatePipe } from '@ngx-translate/core';
import { ShirtComponent } from './shirt.component';

/** If the device fills in the whole code, people see it for this time before it is checked. */
const FILLED_CODE_DELAY_MS = 800;

/**
 * A field for a code, with a shirt for each character. People can type or paste the code, or let the device fill it in.
 * The component emits the code as soon as it is complete.
 */
@Component({
  selector: 'app-code-boxes',
  imports: [ShirtComponent, TranslatePipe],
  templateUrl: './code-boxes.component.html',
  styleUrl: './code-boxes.component.css',
  host: { '(document:keydown)': 'handleDocumentKeydown($event)' },
})
export class CodeBoxesComponent {
  readonly length = input(5);
  readonly allowedCharacters = input(/[0-9]/);
  readonly invalid = input(false);
  /** True while the server checks the code. Meanwhile, people can't change it, and the shirts do a wave. */
  readonly isChecking = input(false);
  readonly codeCompleted = output<string>();

  protected readonly characters = linkedSignal(() => Array<string>(this.length()).fill(''));
  protected readonly focusedIndex = signal(-1);
  readonly code = computed(() => this.characters().join(''));
  readonly isComplete = computed(() => this.characters().every(Boolean));

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly boxes = viewChildren<ElementRef<HTMLInputElement>>('box');
  private wasOpenedByTouch = false;
  private emitTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => clearTimeout(this.emitTimer));
  }

  /** Moves the cursor to the first empty box. */
  focusFirstEmptyBox(): void {
    this.focusBox(Math.max(0, this.characters().indexOf('')));
  }

  clear(): void {
    this.characters.set(this.characters().map(() => ''));
    this.focusFirstEmptyBox();
  }

  /** Also accepts characters that are typed while no box has the focus, for example while an alert is closing. */
  protected handleDocumentKeydown(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event;
    const isPart = key.length === 1 && this.allowedCharacters().test(key) && !ctrlKey && !metaKey && !altKey;
    const isTaken = document.activeElement?.closest('input, textarea, select, [contenteditable]');
    if (!isPart || isTaken || this.isChecking() || !isElementVisible(this.element.nativeElement)) return;

    event.preventDefault();
    if (this.isComplete()) {
      this.characters.set(this.characters().map(() => ''));
    }
    this.fillBoxesFrom([key], this.characters().indexOf(''));
  }

  protected handleInput(event: Event, index: number): void {
    const box = event.target as HTMLInputElement;
    const characters = this.toAllowedCharacters(box.value);
    // If the box already had a character, remove that one. It may stand before or after the new character.
    const replaced = characters.indexOf(this.characters()[index] ?? '');
    if (characters.length === 2 && replaced !== -1) {
      characters.splice(replaced, 1);
    }
    if (characters.length >= this.length()) {
      this.fillAllBoxes(characters, FILLED_CODE_DELAY_MS);
    } else if (characters.length) {
      this.fillBoxesFrom(characters, index);
    } else {
      this.setCharacter(index, '');
    }
    // Remove extra characters from the box. Angular doesn't do it if the value of the signal is the same as before.
    box.value = this.characters()[index] ?? '';
  }

  protected handlePaste(event: ClipboardEvent): void {
    event.preventDefault();
    const characters = this.toAllowedCharacters(event.clipboardData?.getData('text') ?? '');
    if (characters.length === this.length()) {
      this.fillAllBoxes(characters);
    }
    if (!characters.length || characters.length >= this.length()) return;

    // Fill only the first boxes, because some old team codes are shorter than the field.
    this.characters.set(this.characters().map(() => ''));
    this.fillBoxesFrom(characters, 0);
  }

  protected handleKeydown(event: KeyboardEvent, index: number): void {
    const box = event.target as HTMLInputElement;
    if (event.key === 'Backspace' && !box.value && index) {
      event.preventDefault();
      this.setCharacter(index - 1, '');
      this.focusBox(index - 1);
    }
    if (event.key === 'Enter' && this.isComplete()) {
      this.emitCode();
    }
    if (event.key === 'ArrowLeft' && index) {
      this.focusBox(index - 1);
    }
    if (event.key === 'ArrowRight' && index < this.length() - 1) {
      this.focusBox(index + 1);
    }
    if (event.key.startsWith('Arrow')) {
      event.preventDefault();
    }
  }

  /**
   * A tap on a filled box clears the box. A tap on a box behind the first empty one moves the cursor to that empty box.
   */
  protected handleFocus(index: number): void {
    this.focusedIndex.set(index);
    const gap = this.characters().indexOf('');
    if (this.wasOpenedByTouch && this.characters()[index]) {
      this.clearBox(index);
    } else if (gap !== -1 && gap < index) {
      this.focusBox(gap);
    } else {
      this.boxes()[index]?.nativeElement.select();
    }
    this.wasOpenedByTouch = false;
  }

  protected handlePointerDown(index: number): void {
    this.wasOpenedByTouch = this.focusedIndex() !== index && !this.isChecking();
  }

  private toAllowedCharacters(text: string): string[] {
    return [...text.toLowerCase()].filter((character) => this.allowedCharacters().test(character));
  }

  /** Fills the boxes from this index on. Then it selects the next box, or emits the code if it is complete. */
  private fillBoxesFrom(characters: string[], index: number): void {
    const parts = [...this.characters()];
    parts.splice(index, characters.length, ...characters);
    this.characters.set(parts.slice(0, this.length()));
    const next = index + characters.length;
    if (next < this.length()) {
      this.focusBox(next);
    } else if (this.isComplete()) {
      this.emitCode();
    } else {
      this.focusFirstEmptyBox();
    }
  }

  private fillAllBoxes(characters: string[], delay = 0): void {
    this.characters.set(characters.slice(0, this.length()));
    this.emitCode(delay);
  }

  private emitCode(delay = 0): void {
    this.boxes()[this.focusedIndex()]?.nativeElement.blur();
    clearTimeout(this.emitTimer);
    // The code may be incomplete after the delay, because a tap can clear a box.
    if (delay) {
      this.emitTimer = setTimeout(() => this.isComplete() && this.codeCompleted.emit(this.code()), delay);
    } else {
      this.codeCompleted.emit(this.code());
    }
  }

  private setCharacter(index: number, part: string): void {
    this.characters.set(this.characters().map((other, at) => (at === index ? part : other)));
  }

  /** Also clears the input element itself, because people may type before Angular updates the page. */
  private clearBox(index: number): void {
    this.setCharacter(index, '');
    const box = this.boxes()[index]?.nativeElement;
    if (box) {
      box.value = '';
    }
  }

  private focusBox(index: number): void {
    this.boxes()[index]?.nativeElement.focus();
  }
}
