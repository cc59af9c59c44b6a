import { Component, computed, inject, input, output } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { countComments } from '../data/comments';
import { exists, textOf } from '../data/newsfeed-posts';
import { type Author, NewsfeedService } from '../data/newsfeed.service';
import { countReactions, type ReactionType } from '../data/reactions';
import { LazyImageComponent } from './lazy-image.component';
import { LinkPreviewComponent } from './link-preview.component';
import { MasonaryDirective } from './masonary.directive';
import { PostCaptionComponent } from './post-caption.component';
import { PostEventFixtureComponent } from './post-event-fixture.component';
import { PostHeadComponent } from './post-head.component';
import { PostTagsComponent } from './post-tags.component';
import { ReactionDirective } from './reaction.directive';

/** What a member posted, as a card of the feed. */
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
    '(keydown.enter)': 'entered($event)',
    '(click)': 'tapped($event)',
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
  /** To see one of its pictures. */
  readonly openPicture = output<number>();
  /** To write one. */
  readonly openComments = output<void>();

  protected readonly hasFixture = computed(
    () => exists(this.post().eventFixtureId) && !!this.currentClub().club,
  );
  protected readonly text = computed(() => textOf(this.post()));
  protected readonly reactions = computed(() => countReactions(this.post().userReactions));
  /** Also those on one of several pictures. */
  protected readonly comments = computed(() => {
    const ofItems = this.postItems().flatMap(({ comments = [] }) => comments);
    return countComments([...(this.post().comments ?? []), ...ofItems], this.rights().clubAdmin);
  });
  /** Photos and films, of the club's library or uploaded with the post. */
  protected readonly tiles = computed(() =>
    this.postItems().filter(({ clubMedia, sketchData }) => clubMedia ?? sketchData),
  );

  /** Nothing else: a listener that gives false takes the key from the buttons within. */
  protected entered({ target, currentTarget }: Event): void {
    if (target === currentTarget) {
      this.openCard.emit();
    }
  }

  /** Anywhere but on what has a purpose of its own. */
  protected tapped({ target }: Event): void {
    if (!(target as Element).closest('button, a, video, ion-button')) {
      this.openCard.emit();
    }
  }

  protected async options(): Promise<void> {
    const { userAccountId } = this.currentUser();
    await this.newsfeed.cardOptions(this.post(), userAccountId, this.rights().clubAdmin);
  }

  protected react(reaction: ReactionType | ''): void {
    const { newsfeedPostId } = this.post();
    if (reaction) {
      this.recordReaction.emit({ newsfeedPostId, reactionTypeId: reaction.reactionTypeId });
    }
  }
}
