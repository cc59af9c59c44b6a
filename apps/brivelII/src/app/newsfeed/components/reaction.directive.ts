import {
  type ComponentRef,
  DestroyRef,
  Directive,
  ElementRef,
  inject,
  type OnDestroy,
  type OnInit,
  output,
  ViewContainerRef,
} from '@angular/core';
import { outputToObservable, takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { ReactionType } from '../data/reactions';
import { EmojiReactionComponent } from './emoji-reaction.component';

const PATIENCE = 5000;

/** Opens and closes the bar of reactions beside a button. Emits an empty text if the person taps outside the bar. */
@Directive({
  selector: '[appReaction]',
  host: { '(click)': 'toggle($event)', '(keydown.escape)': 'leave($event)', 'aria-haspopup': 'true' },
})
export class ReactionDirective implements OnInit, OnDestroy {
  private readonly destroyRef = inject(DestroyRef);
  private readonly place = inject(ViewContainerRef);
  private readonly button = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly parent = this.button.parentElement;
  private picker?: ComponentRef<EmojiReactionComponent>;
  private timer?: ReturnType<typeof setTimeout>;

  readonly selectedEmoji = output<ReactionType | ''>();

  ngOnInit(): void {
    this.mark(false);
  }

  ngOnDestroy(): void {
    this.close();
  }

  protected toggle(event: Event): void {
    event.stopPropagation();
    if (this.picker) {
      this.close();
    } else {
      this.open();
    }
  }

  /** Closes the bar with the Escape key. Without `stopPropagation()`, the key would also close the page behind it. */
  protected leave(event: Event): void {
    if (!this.picker) return;
    event.stopPropagation();
    this.close();
  }

  private open(): void {
    this.mark(true);
    this.picker = this.place.createComponent(EmojiReactionComponent);
    outputToObservable(this.picker.instance.selectedEmoji)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((choice) => {
        this.close();
        this.selectedEmoji.emit(choice);
      });
    this.timer = setTimeout(() => this.close(), PATIENCE);
  }

  private close(): void {
    clearTimeout(this.timer);
    const bar: HTMLElement | undefined = this.picker?.location.nativeElement;
    // If the person chose a reaction with the keyboard, return the focus to this button.
    if (bar?.contains(document.activeElement)) {
      this.button.focus();
    }
    this.picker?.destroy();
    this.picker = undefined;
    this.mark(false);
  }

  private mark(isOpen: boolean): void {
    this.parent?.classList.toggle('add-react', isOpen);
    this.parent?.classList.toggle('remove-react', !isOpen);
  }
}
