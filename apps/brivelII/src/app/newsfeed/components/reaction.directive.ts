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

/** The bar closes after this time if the person doesn't choose a reaction. */
const CLOSE_DELAY_MS = 5000;

/** Opens and closes the bar of reactions beside a button. Emits an empty text if the person taps outside the bar. */
@Directive({
  selector: '[appReaction]',
  host: { '(click)': 'toggle($event)', '(keydown.escape)': 'closeOnEscape($event)', 'aria-haspopup': 'true' },
})
export class ReactionDirective implements OnInit, OnDestroy {
  private readonly destroyRef = inject(DestroyRef);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly button = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly parent = this.button.parentElement;
  private reactionBar?: ComponentRef<EmojiReactionComponent>;
  private closeTimer?: ReturnType<typeof setTimeout>;

  readonly selectedEmoji = output<ReactionType | ''>();

  ngOnInit(): void {
    this.updateParentClass();
  }

  ngOnDestroy(): void {
    this.close();
  }

  protected toggle(event: Event): void {
    event.stopPropagation();
    if (this.reactionBar) {
      this.close();
    } else {
      this.open();
    }
  }

  /** Closes the bar with the Escape key. Without `stopPropagation()`, the key would also close the page behind it. */
  protected closeOnEscape(event: Event): void {
    if (!this.reactionBar) return;

    event.stopPropagation();
    this.close();
  }

  private open(): void {
    this.reactionBar = this.viewContainer.createComponent(EmojiReactionComponent);
    this.updateParentClass();
    outputToObservable(this.reactionBar.instance.selectedEmoji)
      .pipe(takeUntilDestroyed(this.destroyRef))
      .subscribe((emoji) => {
        this.close();
        this.selectedEmoji.emit(emoji);
      });
    this.closeTimer = setTimeout(() => this.close(), CLOSE_DELAY_MS);
  }

  private close(): void {
    clearTimeout(this.closeTimer);
    const barElement: HTMLElement | undefined = this.reactionBar?.location.nativeElement;
    // If the person chose a reaction with the keyboard, return the focus to this button.
    const hasFocus = !!barElement?.contains(document.activeElement);
    if (hasFocus) {
      this.button.focus();
    }
    this.reactionBar?.destroy();
    this.reactionBar = undefined;
    this.updateParentClass();
  }

  private updateParentClass(): void {
    const isOpen = !!this.reactionBar;
    this.parent?.classList.toggle('add-react', isOpen);
    this.parent?.classList.toggle('remove-react', !isOpen);
  }
}
