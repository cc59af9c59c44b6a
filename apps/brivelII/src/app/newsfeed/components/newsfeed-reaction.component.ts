import { Component, inject, input, signal } from '@angular/core';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { type ReactionType, reactionTypes } from '../data/reactions';

/** Offers the reactions to a post in a popover. It closes with the one that was chosen. */
@Component({
  selector: 'app-newsfeed-reaction',
  imports: [TranslatePipe],
  template: `
    @for (reaction of shown(); track reaction.reactionTypeId) {
      <button
        type="button"
        [style.--turn]="$index"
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
      justify-content: space-around;
      min-block-size: 60px;
      padding: var(--space-2);
    }
    button {
      flex: 0 1 44px;
      min-block-size: 44px;
      transition: flex-basis var(--move);
      animation: rise var(--move) cubic-bezier(0.35, 0, 0.25, 1) calc(var(--turn) * 50ms) backwards;
    }
    img {
      inline-size: 100%;
      max-inline-size: 90px;
    }
    :host(.chosen) button {
      flex-basis: 60px;
    }
    @keyframes rise {
      from {
        translate: 0 40px;
        opacity: 0;
      }
    }
  `,
  host: { '[class.chosen]': 'shown().length === 1' },
})
export class NewsfeedReactionComponent {
  private readonly popovers = inject(PopoverController);

  readonly newsfeedPostId = input<number>();
  protected readonly shown = signal(reactionTypes);

  protected choose(reaction: ReactionType): void {
    if (this.shown().length === 1) return;
    this.shown.set([reaction]);
    setTimeout(() => void this.popovers.dismiss({ ...reaction }), 550);
  }
}
