/*
 * Offers one button per reaction above a backdrop that covers the screen, and reports the outcome
 * through a single output. Choosing an emoji emits it, while tapping the backdrop or pressing
 * Escape emits an empty string. The component has no open or closed state, so whoever listens to
 * the output has to remove it.
 */
import { Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { type ReactionType, reactionTypes } from '../data/reactions';

/** The bar of emoji reactions that opens above a button. */
@Component({
  selector: 'app-emoji-reaction',
  imports: [TranslatePipe],
  template: `
    <div class="backdrop" aria-hidden="true" (click)="hide($event)"></div>
    <div class="bar">
      @for (emoji of emojis(); track emoji.reactionTypeId) {
        <button
          type="button"
          [id]="'reaction' + emoji.reactionTypeId"
          [attr.aria-label]="'home.newsfeed.reaction.' + emoji.name | translate"
          (click)="chooseEmoji(emoji, $event)"
        >
          <img [src]="emoji.source" alt="" />
        </button>
      }
    </div>
  `,
  host: { '(keydown.escape)': 'hide($event)' },
  styles: `
    .backdrop {
      position: fixed;
      inset: 0;
      z-index: 10;
    }
    .bar {
      position: absolute;
      z-index: 11;
      inset: auto auto 55px 0;
      display: flex;
      justify-content: space-evenly;
      inline-size: min(343px, 100%);
      min-inline-size: min(300px, 100%);
      padding: 4px;
      border-radius: var(--radius-round);
      background: color-mix(in srgb, var(--card) 85%, transparent);
      backdrop-filter: blur(12px);
      box-shadow: var(--shadow-float);
      animation: slide 0.25s var(--ease);
    }
    button {
      display: grid;
      place-items: center;
      min-inline-size: 40px;
      min-block-size: 44px;
    }
    img {
      inline-size: 28px;
    }
    @keyframes slide {
      from {
        translate: 40px 0;
        opacity: 0;
      }
    }
  `,
})
export class EmojiReactionComponent {
  readonly emojis = input(reactionTypes);
  /**
   * Listeners must handle the empty string separately, since it means that the bar was dismissed
   * without a choice.
   */
  readonly selectedEmoji = output<ReactionType | ''>();

  protected chooseEmoji(emoji: ReactionType, event: Event): void {
    // The bar lies inside other elements, and without this the click would also reach their
    // handlers.
    event.stopPropagation();
    this.selectedEmoji.emit(emoji);
  }

  protected hide(event: Event): void {
    // Unlike `stopPropagation`, this also holds back later listeners on the same element. Escape
    // arrives here only while the focus is inside this component.
    event.stopImmediatePropagation();
    this.selectedEmoji.emit('');
  }
}
