/*
 * Draws comments as rows, with the replies indented below the comment they answer; both use the
 * same template. Data passes through two computed steps: `visibleComments` filters comments and
 * replies, then `authorsById` finds the people who wrote what is left. The template reads that map
 * through `authorOf` for each row. A tap on the reply button only emits the comment, so writing
 * the reply is up to the parent.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, computed, inject, input, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { RightsService } from '@app/session/data/rights.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { DAY_MS } from '@common/time';
import type { NewsfeedComment } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { visibleComments } from '../data/comments';
import { CommentActionsComponent } from './comment-actions.component';

const TWO_DAYS_MS = 2 * DAY_MS;

/** The comments on a post or on one of its pictures, with the replies below each. */
@Component({
  selector: 'comment-list',
  imports: [CommentActionsComponent, DateTimePipe, NgTemplateOutlet, TranslatePipe, UserImageComponent],
  template: `
    <ng-template #row let-comment let-isReply="isReply">
      @let author = authorOf(comment);
      <div class="comment" [class.reply]="isReply">
        <app-user-image size="small" [contact]="author" aria-hidden="true" />
        <div class="said">
          @if (author) {
            <b>{{ author.firstName }} {{ author.lastName }}</b>
          }
          <p [class.flagged]="comment.flaggedAdvertisement || comment.flaggedInappropriate">
            {{ comment.comment }}
          </p>
          <span class="soft">
            @if (isRecent(comment)) {
              {{ comment.timestamp | dateTime: 'toRelative' }}
            } @else {
              {{ comment.timestamp | dateTime: 'toFormat' : 'd MMM yyyy' }}
            }
            @if (!isReply && canReply()) {
              <button type="button" (click)="replyToComment.emit(comment)">
                {{ 'home.newsfeed.comment.reply' | translate }}
              </button>
            }
          </span>
        </div>
        <app-comment-actions
          [newsFeedPostId]="newsFeedPostId()"
          [comment]="comment"
          [currentUser]="currentUser()"
        />
      </div>
    </ng-template>

    @for (comment of visibleComments(); track comment.commentId) {
      <ng-container [ngTemplateOutlet]="row" [ngTemplateOutletContext]="{ $implicit: comment }" />
      @for (reply of comment.answers; track reply.commentId) {
        <ng-container
          [ngTemplateOutlet]="row"
          [ngTemplateOutletContext]="{ $implicit: reply, isReply: true }"
        />
      }
    }
  `,
  styles: `
    :host {
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      gap: var(--space-3);
    }
    .comment {
      display: grid;
      grid-template-columns: auto minmax(0, 1fr) auto;
      gap: var(--space-3);
    }
    .reply {
      margin-inline-start: var(--space-6);
    }
    p {
      white-space: pre-line;
      overflow-wrap: anywhere;
    }
    .flagged {
      color: var(--no);
    }
    .soft {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      font: var(--text-note);
    }
    button {
      min-block-size: var(--touch);
      margin-block: -8px;
      color: var(--first-text);
      font-weight: 650;
    }
  `,
})
export class CommentListComponent {
  private readonly rights = inject(RightsService).rights;
  private readonly addressBook = inject(AddressBookService);
  /**
   * `toSignal` subscribes when the component is created and unsubscribes when it is destroyed. The
   * value is not used for the lookup, which goes through `getContactSync`.
   */
  private readonly members = toSignal(this.addressBook.viewAddressBook);

  readonly newsFeedPostId = input.required<number>();
  readonly comments = input.required<readonly NewsfeedComment[] | undefined>();
  readonly currentUser = input.required<CurrentUser>();
  /**
   * Controls the reply button of top-level comments only. Replies have no such button even if this
   * is true, so a reply to a reply cannot be started here.
   */
  readonly canReply = input(true);
  /** People whose comments are left out. In private discussions, the server has already done this. */
  readonly blockedIds = input<readonly number[]>([]);
  readonly replyToComment = output<NewsfeedComment>();

  protected readonly visibleComments = computed(() => {
    const isAdministrator = this.rights().clubAdmin;
    // The function called here is the imported filter, not this computed signal. Replies pass the
    // same filter as comments, but only below a comment that is itself visible, so a hidden
    // comment takes its replies with it. The filtered replies are in `answers`, while `replies` in
    // the copy is still the full list and must not be used for display.
    return visibleComments(this.comments(), isAdministrator, this.blockedIds()).map((comment) => ({
      ...comment,
      answers: visibleComments(comment.replies, isAdministrator, this.blockedIds()),
    }));
  });
  /**
   * Looks authors up once per change of the data, rather than for each row at each rendering.
   */
  private readonly authorsById = computed(() => {
    // Reading `members` makes this run again once missing authors have been loaded.
    this.members();
    const user = this.currentUser();
    const findAuthor = (id: number) => {
      const ownRecord = id === user.userAccountId ? user : undefined;
      // The address book comes first, and the user's own record only fills in when the book has no
      // entry for them. Any other unknown id gives undefined, and the row is then shown without a
      // name.
      return this.addressBook.getContactSync(id) ?? ownRecord;
    };
    const commentsAndReplies = this.visibleComments().flatMap((comment) => [comment, ...comment.answers]);
    // The set removes repeated authors: two comments by members 7 and 9 and a reply by 7 need two
    // lookups, not three.
    const authorIds = new Set(commentsAndReplies.map(({ userAccountId }) => userAccountId));
    return new Map([...authorIds].map((id) => [id, findAuthor(id)]));
  });

  protected authorOf({ userAccountId }: NewsfeedComment) {
    return this.authorsById().get(userAccountId);
  }

  protected isRecent({ timestamp }: NewsfeedComment): boolean {
    // Exactly two days still counts as recent, and so does a timestamp slightly ahead of the
    // device's clock, because the difference is then negative. The clock is not a signal, so a row
    // changes from relative time to a date only at the next check of the view.
    return Date.now() - timestamp <= TWO_DAYS_MS;
  }
}
