import { Component, computed, inject, input, output } from '@angular/core';
import { blockedUserIds } from '@app/contacts/data/contacts-filter';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { countComments } from '../data/comments';
import { isValidId, postText } from '../data/newsfeed-posts';
import { NewsfeedService } from '../data/newsfeed.service';
import type { Author } from '../data/post-authors.service';
import { countReactions, type ReactionType } from '../data/reactions';
import { LazyImageComponent } from './lazy-image.component';
import { LinkPreviewComponent } from './link-preview.component';
import { MasonaryDirective } from './masonary.directive';
import { PostCaptionComponent } from './post-caption.component';
import { PostEventFixtureComponent } from './post-event-fixture.component';
import { PostHeadComponent } from './post-head.component';
import { PostTagsComponent } from './post-tags.component';
import { ReactionDirective } from './reaction.directive';

/** A member's post in the newsfeed. */
@Component({
  selector: 'app-newsfeed-card-new',
  imports: [
    ionic,
    LazyImageComponent,
    LinkPreviewComponent,
    MasonaryDirective,
    PostTagsComponent,
    PostCaptionComponent,
    PostEventFixtureComponent,
    PostHeadComponent,
    ReactionDirective,
    TranslatePipe,
  ],
  templateUrl: './post-view.component.html',
  styleUrls: ['./newsfeed-card.component.css', './post-view.component.css'],
  host: {
    class: 'card',
    tabindex: '0',
    '(keydown.enter)': 'openOnEnter($event)',
    '(click)': 'openOnTap($event)',
  },
})
export class PostViewComponent {
  private readonly newsfeed = inject(NewsfeedService);
  private readonly rights = inject(RightsService).rights;

  readonly post = input.required<NewsfeedPost>();
  readonly postItems = input.required<PostItem[]>();
  readonly userFromMap = input<Author>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly recordReaction = output<{ newsfeedPostId: number; reactionTypeId: number }>();
  readonly openCard = output<void>();
  /** Emits the index of the picture to open. */
  readonly openPicture = output<number>();
  /** Opens the post to write a comment. */
  readonly openComments = output<void>();

  protected readonly hasFixture = computed(
    () => isValidId(this.post().eventFixtureId) && !!this.currentClub().club,
  );
  protected readonly text = computed(() => postText(this.post()));
  protected readonly reactions = computed(() => countReactions(this.post().userReactions));
  /** The number of comments on the post and on all of its pictures. */
  protected readonly commentCount = computed(() => {
    const commentsOnPost = this.post().comments ?? [];
    const commentsOnItems = this.postItems().flatMap(({ comments = [] }) => comments);
    const blockedIds = blockedUserIds(this.currentUser());
    return countComments([...commentsOnPost, ...commentsOnItems], this.rights().clubAdmin, blockedIds);
  });
  /** The photos and videos of the post, from the media library or uploaded with it. */
  protected readonly mediaItems = computed(() =>
    this.postItems().filter(({ clubMedia, sketchData }) => !!clubMedia || !!sketchData),
  );

  /**
   * Returns nothing on purpose: if a listener returns false, Angular prevents the default action, and the buttons
   * inside would ignore the key.
   */
  protected openOnEnter({ target, currentTarget }: Event): void {
    if (target === currentTarget) {
      this.openCard.emit();
    }
  }

  /** Opens the post, unless the tap was on a button, a link or a video. */
  protected openOnTap({ target }: Event): void {
    const control = (target as Element).closest('button, a, video, ion-button');
    if (!control) {
      this.openCard.emit();
    }
  }

  protected async openMenu(): Promise<void> {
    const { userAccountId } = this.currentUser();
    await this.newsfeed.cardOptions(this.post(), userAccountId, this.rights().clubAdmin);
  }

  protected emitReaction(reaction: ReactionType | ''): void {
    if (!reaction) return;

    const { newsfeedPostId } = this.post();
    this.recordReaction.emit({ newsfeedPostId, reactionTypeId: reaction.reactionTypeId });
  }
}
