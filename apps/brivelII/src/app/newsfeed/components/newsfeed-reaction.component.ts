import { Component, ElementRef, inject, input, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { type ReactionType, reactionTypes } from '../data/reactions';

/** How long the other reactions fade out, before the chosen one grows. */
const FADE_OUT_MS = 300;
/** The popover closes after this time, once the chosen reaction has grown. */
const CLOSE_DELAY_MS = 550;

/** A popover with the reactions to a post. It closes once the person has chosen one. */
@Component({
  selector: 'app-newsfeed-reaction',
  imports: [TranslatePipe],
  template: `
    @for (reaction of reactionTypes; track reaction.reactionTypeId) {
      <button
        type="button"
        [style.--turn]="$index"
        [class.gone]="chosenReaction() && chosenReaction() !== reaction"
        [attr.aria-label]="'home.newsfeed.reaction.' + reaction.name | translate"
        (click)="choose(reaction)"
      >
        <img [src]="reaction.source" alt="" />
      </button>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: row;
      justify-content: space-around;
      align-items: center;
      min-block-size: 60px;
      padding: var(--space-2);
    }
    button {
      flex: 0 1 44px;
      display: grid;
      place-items: center;
      min-inline-size: 0;
      min-block-size: 44px;
      animation: rise 0.3s cubic-bezier(0.35, 0, 0.25, 1) calc(var(--turn) * 50ms) backwards;
    }
    img {
      inline-size: 100%;
      max-inline-size: 35px;
      transition: max-inline-size 0.6s;
    }
    .gone {
      opacity: 0;
      pointer-events: none;
      transition: opacity 0.3s calc(var(--turn) * 20ms);
    }
    :host(.settled) {
      justify-content: center;
    }
    :host(.settled) .gone {
      display: none;
    }
    :host(.settled) button {
      flex-basis: 90px;
    }
    :host(.settled) img {
      max-inline-size: 90px;
    }
    @keyframes rise {
      from {
        translate: 0 40px;
        opacity: 0;
      }
    }
    @media (prefers-reduced-motion: reduce) {
      button,
      img,
      .gone {
        animation: none;
        transition: none;
      }
    }
  `,
  host: { '[class.settled]': 'isSettled()' },
})
export class NewsfeedReactionComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  readonly newsfeedPostId = input<number>();
  /**
   * Called as soon as the person chooses a reaction. The popover can't return it if a tap outside closes the popover
   * first.
   */
  readonly react = input<(reaction: ReactionType) => void>();
  protected readonly reactionTypes = reactionTypes;
  protected readonly chosenReaction = signal<ReactionType | undefined>(undefined);
  /** True once the other reactions have faded out and the chosen one grows. */
  protected readonly isSettled = signal(false);

  protected choose(reaction: ReactionType): void {
    if (this.chosenReaction()) return;

    this.chosenReaction.set(reaction);
    this.react()?.(reaction);
    const popover = this.element.closest('ion-popover');
    setTimeout(() => this.isSettled.set(true), FADE_OUT_MS);
    setTimeout(() => void popover?.dismiss({ ...reaction }), CLOSE_DELAY_MS);
  }
}
