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

/** The time in milliseconds for which a code that the device filled in is shown before it is checked. */
const reading = 800;

/**
 * A field for a code, with a shirt for each character. People can type or paste the code, or let the device fill it in.
 * It is emitted as soon as it is complete.
 */
@Component({
  selector: 'app-code-boxes',
  imports: [ShirtComponent, TranslatePipe],
  templateUrl: './code-boxes.component.html',
  styleUrl: './code-boxes.component.css',
  host: { '(document:keydown)': 'caught($event)' },
})
export class CodeBoxesComponent {
  readonly length = input(5);
  /** Matches the characters that are allowed. */
  readonly pattern = input(/[0-9]/);
  readonly invalid = input(false);
  /** True while the code is checked. It can't be changed then, and the shirts do a wave. */
  readonly checking = input(false);
  readonly whole = output<string>();

  protected readonly parts = linkedSignal(() => Array<string>(this.length()).fill(''));
  protected readonly focused = signal(-1);
  readonly code = computed(() => this.parts().join(''));
  readonly ready = computed(() => this.parts().every(Boolean));

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);
  private readonly boxes = viewChildren<ElementRef<HTMLInputElement>>('box');
  private touched = false;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    inject(DestroyRef).onDestroy(() => clearTimeout(this.timer));
  }

  /** Moves the cursor to the first empty box. */
  focus(): void {
    this.moveTo(Math.max(0, this.parts().indexOf('')));
  }

  clear(): void {
    this.parts.set(this.parts().map(() => ''));
    this.focus();
  }

  /** Also accepts characters that are typed while no box has the focus, for example while an alert is closing. */
  protected caught(event: KeyboardEvent): void {
    const { key, ctrlKey, metaKey, altKey } = event;
    const isPart = key.length === 1 && this.pattern().test(key) && !ctrlKey && !metaKey && !altKey;
    const isTaken = document.activeElement?.closest('input, textarea, select, [contenteditable]');
    if (!isPart || isTaken || this.checking() || !isElementVisible(this.element.nativeElement)) return;

    event.preventDefault();
    if (this.ready()) {
      this.parts.set(this.parts().map(() => ''));
    }
    this.put([key], this.parts().indexOf(''));
  }

  protected typed(event: Event, index: number): void {
    const box = event.target as HTMLInputElement;
    const characters = this.fitting(box.value);
    // The new character may stand before or after the old one, depending on where the person tapped.
    const replaced = characters.indexOf(this.parts()[index] ?? '');
    if (characters.length === 2 && replaced !== -1) {
      characters.splice(replaced, 1);
    }
    if (characters.length >= this.length()) {
      this.fill(characters, reading);
    } else if (characters.length) {
      this.put(characters, index);
    } else {
      this.set(index, '');
    }
    // Remove extra characters from the box. Angular doesn't do it if the value of the signal is the same as before.
    box.value = this.parts()[index] ?? '';
  }

  protected pasted(event: ClipboardEvent): void {
    event.preventDefault();
    const characters = this.fitting(event.clipboardData?.getData('text') ?? '');
    if (characters.length === this.length()) {
      this.fill(characters);
    }
    if (!characters.length || characters.length >= this.length()) return;

    // Some old team codes are shorter than the field.
    this.parts.set(this.parts().map(() => ''));
    this.put(characters, 0);
  }

  protected pressed(event: KeyboardEvent, index: number): void {
    const box = event.target as HTMLInputElement;
    if (event.key === 'Backspace' && !box.value && index) {
      event.preventDefault();
      this.set(index - 1, '');
      this.moveTo(index - 1);
    }
    if (event.key === 'Enter' && this.ready()) {
      this.hand();
    }
    if (event.key === 'ArrowLeft' && index) {
      this.moveTo(index - 1);
    }
    if (event.key === 'ArrowRight' && index < this.length() - 1) {
      this.moveTo(index + 1);
    }
    if (event.key.startsWith('Arrow')) {
      event.preventDefault();
    }
  }

  /** On a touch screen, a tap on a filled box clears it. A tap behind the first empty box moves to that empty box. */
  protected entered(index: number): void {
    this.focused.set(index);
    const gap = this.parts().indexOf('');
    if (this.touched && this.parts()[index]) {
      this.empty(index);
    } else if (gap !== -1 && gap < index) {
      this.moveTo(gap);
    } else {
      this.boxes()[index]?.nativeElement.select();
    }
    this.touched = false;
  }

  protected touch(index: number): void {
    this.touched = this.focused() !== index && !this.checking();
  }

  private fitting(text: string): string[] {
    return [...text.toLowerCase()].filter((character) => this.pattern().test(character));
  }

  /** Fills the boxes from this index on and selects the next box. If it still has a character, typing replaces it. */
  private put(characters: string[], index: number): void {
    const parts = [...this.parts()];
    parts.splice(index, characters.length, ...characters);
    this.parts.set(parts.slice(0, this.length()));
    const next = index + characters.length;
    if (next < this.length()) {
      this.moveTo(next);
    } else if (this.ready()) {
      this.hand();
    } else {
      this.focus();
    }
  }

  private fill(characters: string[], delay = 0): void {
    this.parts.set(characters.slice(0, this.length()));
    this.hand(delay);
  }

  private hand(delay = 0): void {
    this.boxes()[this.focused()]?.nativeElement.blur();
    clearTimeout(this.timer);
    // The code may be incomplete after the delay, because a tap can clear a box.
    if (delay) {
      this.timer = setTimeout(() => this.ready() && this.whole.emit(this.code()), delay);
    } else {
      this.whole.emit(this.code());
    }
  }

  private set(index: number, part: string): void {
    this.parts.set(this.parts().map((other, at) => (at === index ? part : other)));
  }

  /** Clears a box immediately, because the next key may be pressed before Angular updates the page. */
  private empty(index: number): void {
    this.set(index, '');
    const box = this.boxes()[index]?.nativeElement;
    if (box) {
      box.value = '';
    }
  }

  private moveTo(index: number): void {
    this.boxes()[index]?.nativeElement.focus();
  }
}
