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
  /** Whether a pasted code can be shorter than the field. The codes of some old teams are. */
  readonly allowsShortCodes = input(false);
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
  private wasBoxTapped = false;
  private emitTimer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => clearTimeout(this.emitTimer));
  }

  /** Moves the cursor to the first empty box. */
  focusFirstEmptyBox(): void {
    this.focusBox(Math.max(0, this.characters().indexOf('')));
  }

  clear(): void {
    this.emptyAllBoxes();
    this.focusFirstEmptyBox();
  }

  /** Also accepts characters that are typed while no box has the focus, for example while an alert is closing. */
  protected handleDocumentKeydown(event: KeyboardEvent): void {
    const hasModifier = event.ctrlKey || event.metaKey || event.altKey;
    const isCharacter = event.key.length === 1 && !hasModifier;
    if (!isCharacter || !this.allowedCharacters().test(event.key)) return;

    const isTypingElsewhere = !!document.activeElement?.closest('input, textarea, select, [contenteditable]');
    if (isTypingElsewhere || this.isChecking() || !isElementVisible(this.element.nativeElement)) return;

    event.preventDefault();
    if (this.isComplete()) {
      this.emptyAllBoxes();
    }
    const firstEmptyIndex = this.characters().indexOf('');
    this.fillBoxesFrom([event.key], firstEmptyIndex);
  }

  protected handleInput(event: Event, index: number): void {
    const box = event.target as HTMLInputElement;
    const newCharacters = this.removePreviousCharacter(this.toAllowedCharacters(box.value), index);
    if (newCharacters.length >= this.length()) {
      this.fillAllBoxes(newCharacters, FILLED_CODE_DELAY_MS);
    } else if (newCharacters.length) {
      this.fillBoxesFrom(newCharacters, index);
    } else {
      this.setCharacter(index, '');
    }
    // Remove extra characters from the box. Angular doesn't do it if the value of the signal is the same as before.
    box.value = this.characters()[index] ?? '';
  }

  /**
   * If people type into a filled box, it contains two characters for a moment. Returns only the new character, which may
   * stand before or after the previous one.
   */
  private removePreviousCharacter(boxCharacters: string[], index: number): string[] {
    const previousCharacter = this.characters()[index] ?? '';
    const previousPosition = boxCharacters.indexOf(previousCharacter);
    if (boxCharacters.length !== 2 || previousPosition === -1) return boxCharacters;
    return boxCharacters.filter((_, position) => position !== previousPosition);
  }

  protected handlePaste(event: ClipboardEvent): void {
    event.preventDefault();
    const pastedText = event.clipboardData?.getData('text') ?? '';
    const characters = this.toAllowedCharacters(pastedText);
    const isShortCode = this.allowsShortCodes() && characters.length > 0 && characters.length < this.length();
    if (characters.length === this.length()) {
      this.fillAllBoxes(characters);
    } else if (isShortCode) {
      // Fill only the first boxes.
      this.emptyAllBoxes();
      this.fillBoxesFrom(characters, 0);
    }
  }

  protected handleKeydown(event: KeyboardEvent, index: number): void {
    const isBoxEmpty = !(event.target as HTMLInputElement).value;
    const hasPreviousBox = index > 0;
    const hasNextBox = index < this.length() - 1;
    if (event.key === 'Backspace' && isBoxEmpty && hasPreviousBox) {
      event.preventDefault();
      this.setCharacter(index - 1, '');
      this.focusBox(index - 1);
    }
    if (event.key === 'Enter' && this.isComplete()) {
      this.emitCode();
    }
    if (event.key === 'ArrowLeft' && hasPreviousBox) {
      this.focusBox(index - 1);
    }
    if (event.key === 'ArrowRight' && hasNextBox) {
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
    const isBoxFilled = !!this.characters()[index];
    const firstEmptyIndex = this.characters().indexOf('');
    const isBehindEmptyBox = firstEmptyIndex !== -1 && firstEmptyIndex < index;
    if (this.wasBoxTapped && isBoxFilled) {
      this.clearBox(index);
    } else if (isBehindEmptyBox) {
      this.focusBox(firstEmptyIndex);
    } else {
      this.boxes()[index]?.nativeElement.select();
    }
    this.wasBoxTapped = false;
  }

  protected handlePointerDown(index: number): void {
    const hasFocusAlready = this.focusedIndex() === index;
    this.wasBoxTapped = !hasFocusAlready && !this.isChecking();
  }

  private toAllowedCharacters(text: string): string[] {
    const characters = [...text.toLowerCase()];
    return characters.filter((character) => this.allowedCharacters().test(character));
  }

  /** Fills the boxes from this index on. Then it selects the next box, or emits the code if it is complete. */
  private fillBoxesFrom(newCharacters: string[], startIndex: number): void {
    const characters = [...this.characters()];
    characters.splice(startIndex, newCharacters.length, ...newCharacters);
    this.characters.set(characters.slice(0, this.length()));

    const nextIndex = startIndex + newCharacters.length;
    if (nextIndex < this.length()) {
      this.focusBox(nextIndex);
    } else if (this.isComplete()) {
      this.emitCode();
    } else {
      this.focusFirstEmptyBox();
    }
  }

  private fillAllBoxes(characters: string[], emitDelay = 0): void {
    this.characters.set(characters.slice(0, this.length()));
    this.emitCode(emitDelay);
  }

  private emptyAllBoxes(): void {
    this.characters.set(this.characters().map(() => ''));
  }

  private emitCode(delay = 0): void {
    const focusedBox = this.boxes()[this.focusedIndex()]?.nativeElement;
    focusedBox?.blur();
    clearTimeout(this.emitTimer);
    if (delay) {
      this.emitTimer = setTimeout(() => this.emitCodeIfComplete(), delay);
    } else {
      this.codeCompleted.emit(this.code());
    }
  }

  /** After a delay, the code may be incomplete, because a tap can clear a box. */
  private emitCodeIfComplete(): void {
    if (this.isComplete()) {
      this.codeCompleted.emit(this.code());
    }
  }

  private setCharacter(index: number, character: string): void {
    const characters = [...this.characters()];
    characters[index] = character;
    this.characters.set(characters);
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
