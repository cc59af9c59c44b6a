/*
 * Switches between two panels above the comment field. If at least one member is tagged, it lists
 * them with buttons to remove one or add more; if there are none, it may show a hint that can be
 * dismissed. The component doesn't change the list itself: it emits what the person wants, and the
 * parent passes in a new list. Only the dismissal of the hint is handled here, through the
 * recorded user actions.
 */
import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Used both to look up the dismissal and to record it. With a different text, dismissals recorded
 * earlier would no longer be found, and the hint would come back.
 */
const CLOSED_HINT_ACTION = 'closedDiscussionHint';

/** Shown above the comment field: the members of a new private discussion, or a hint how to start one. */
@Component({
  selector: 'tagged-user',
  imports: [ionic, TranslatePipe],
  template: `
    @if (taggedUserList().length) {
      <div class="panel">
        <span class="soft">{{ 'home.newsfeed.discussion.with' | translate }}</span>
        @for (member of taggedUserList(); track member.userAccountId) {
          <span class="chip">
            {{ member.firstName }} {{ member.lastName }}
            <button
              type="button"
              [attr.aria-label]="'home.newsfeed.discussion.remove' | translate: { name: member.firstName }"
              (click)="removeTaggedPerson.emit(member)"
            >
              <ion-icon name="close" />
            </button>
          </span>
        }
        <button
          type="button"
          class="chip add"
          [attr.aria-label]="'home.newsfeed.discussion.add' | translate"
          (click)="addMore.emit()"
        >
          <ion-icon name="add" />
        </button>
      </div>
    } @else if (showsHint()) {
      <p class="panel soft">
        <span>
          {{ 'home.newsfeed.discussion.hint.start' | translate }}
          <mark>{{ 'home.newsfeed.discussion.hint.name' | translate }}</mark>
          {{ 'home.newsfeed.discussion.hint.or' | translate }}
          <mark>{{ 'home.newsfeed.discussion.hint.team' | translate }}</mark>
          {{ 'home.newsfeed.discussion.hint.end' | translate }}
        </span>
        <button
          type="button"
          [attr.aria-label]="'notifications.dismiss' | translate"
          (click)="showCommentInfoBox()"
        >
          <ion-icon name="close" />
        </button>
      </p>
    }
  `,
  styles: `
    .panel {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-2);
      max-block-size: 128px;
      padding: var(--space-2) var(--space-4) 0;
      overflow-y: auto;
      font: var(--text-small);
    }
    p.panel {
      flex-wrap: nowrap;
      justify-content: space-between;
    }
    mark {
      background: none;
      color: var(--first-text);
      font-weight: 650;
    }
    .chip {
      padding-inline-end: 0;
    }
    button:not(.chip) {
      display: grid;
      flex: none;
      place-items: center;
      inline-size: 36px;
      block-size: 36px;
    }
    .add {
      justify-content: center;
      inline-size: var(--touch);
      padding: 0;
    }
  `,
})
export class TaggedUserComponent {
  private readonly userActions = inject(UserActionService);

  readonly taggedUserList = input.required<readonly Contact[]>();
  /** True while the person is choosing a member. */
  readonly taggingReady = input(false);
  readonly removeTaggedPerson = output<Contact>();
  /** Emits when the person wants to add another member. */
  readonly addMore = output<void>();

  /**
   * Undefined until `hasAction` emits for the first time.
   */
  private readonly isHintClosed = toSignal(this.userActions.hasAction(CLOSED_HINT_ACTION));
  /**
   * Compares with `false` on purpose. While the answer is still undefined, the hint stays hidden,
   * so it doesn't flash up for somebody who dismissed it before. `!this.isHintClosed()` would
   * treat undefined like false and show it.
   */
  protected readonly showsHint = computed(() => this.isHintClosed() === false && !this.taggingReady());

  /**
   * Runs when the person dismisses the hint. It only records the action; the hint disappears once
   * `hasAction` emits true.
   */
  protected showCommentInfoBox(): void {
    this.userActions.record(CLOSED_HINT_ACTION);
  }
}
