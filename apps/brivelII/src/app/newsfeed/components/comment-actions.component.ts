/*
 * Works out which moderation actions the viewer has for one comment, and offers them in a popover
 * behind a button. The list is computed from the comment's flags, its creator and the viewer's
 * rights, and an empty list removes the button as well. A tapped action goes through `moderate` to
 * the newsfeed service. Nothing is changed locally, so the menu follows only when its inputs or
 * the rights change.
 */
import { Component, computed, inject, input } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { NewsfeedComment } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { type CommentAction, NewsfeedService } from '../data/newsfeed.service';

/** The menu of a comment: flag it, take a flag back, or delete it. */
@Component({
  selector: 'app-comment-actions',
  imports: [ionic, TranslatePipe],
  template: `
    @if (actions().length) {
      <ion-button
        fill="clear"
        size="small"
        [id]="'comment-action-button-' + comment().commentId"
        [color]="isFlagged() ? 'warning' : undefined"
        [attr.aria-label]="'home.newsfeed.comment.options' | translate"
      >
        <ion-icon slot="icon-only" [name]="isFlagged() ? 'flag' : 'ellipsis-horizontal'" />
      </ion-button>
      <ion-popover [trigger]="'comment-action-button-' + comment().commentId" [dismissOnSelect]="true">
        <ng-template>
          <ion-list lines="none">
            @for (action of actions(); track action) {
              <ion-item button [detail]="false" (click)="moderate(action)">
                <ion-label>{{ 'home.newsfeed.comment.' + action | translate }}</ion-label>
              </ion-item>
            }
          </ion-list>
        </ng-template>
      </ion-popover>
    }
  `,
})
export class CommentActionsComponent {
  private readonly newsfeed = inject(NewsfeedService);
  private readonly rights = inject(RightsService).rights;

  readonly newsFeedPostId = input.required<number>();
  readonly comment = input.required<NewsfeedComment>();
  readonly currentUser = input.required<CurrentUser>();

  protected readonly isFlagged = computed(
    () => !!this.comment().flaggedAdvertisement || !!this.comment().flaggedInappropriate,
  );
  /** Every member can flag a comment, which hides it. Only administrators can take the flag back. */
  protected readonly actions = computed(() => {
    const { flaggedAdvertisement, flaggedInappropriate, creatorId } = this.comment();
    const isOwnComment = creatorId === this.currentUser().userAccountId;
    const isAdministrator = this.rights().clubAdmin;
    // The `Record` type makes the compiler ask for an entry for each `CommentAction`. For a
    // comment flagged only as advertisement, its creator without administrator rights gets
    // `flagCommentInappropriate` and `deleteComment`.
    const isAvailable: Record<CommentAction, boolean> = {
      unFlagCommentAdvertisement: !!flaggedAdvertisement && isAdministrator,
      flagCommentAdvertisement: !flaggedAdvertisement,
      unFlagCommentInappropriate: !!flaggedInappropriate && isAdministrator,
      flagCommentInappropriate: !flaggedInappropriate,
      deleteComment: isAdministrator || isOwnComment,
    };
    // The keys come in the order written above, which is therefore the order of the menu. Each key
    // is also the end of a translation key in the template. If both flags are set, a member who is
    // neither administrator nor creator is left with no action.
    const allActions = Object.keys(isAvailable) as CommentAction[];
    return allActions.filter((action) => isAvailable[action]);
  });

  protected async moderate(action: CommentAction): Promise<void> {
    await this.newsfeed.moderateComment(action, this.comment().commentId, this.newsFeedPostId());
  }
}
