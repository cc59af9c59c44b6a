import { NgTemplateOutlet } from '@angular/common';
import { afterNextRender, Component, computed, inject, input, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { RightsService } from '@app/session/data/rights.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { NewsfeedComment, NewsfeedPost } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { CommentInputBoxComponent } from '../components/comment-input-box.component';
import { CommentListComponent } from '../components/comment-list.component';
import { NewsfeedPostItemComponent } from '../components/newsfeed-post-item.component';
import { PostCaptionComponent } from '../components/post-caption.component';
import { PostEventFixtureComponent } from '../components/post-event-fixture.component';
import { PostHeadComponent } from '../components/post-head.component';
import { PostTagsComponent } from '../components/post-tags.component';
import { ReactionDirective } from '../components/reaction.directive';
import { countComments, withComment } from '../data/comments';
import { exists, isMembersPost, textOf } from '../data/newsfeed-posts';
import { type Author, NewsfeedService } from '../data/newsfeed.service';
import { countReactions, reactionOf, type ReactionType } from '../data/reactions';

/** What the next comment is about, unless it is the whole post. */
interface Target {
  postItemId: number;
  /** Of the picture or video among the others. */
  place?: number;
  answered?: NewsfeedComment;
}

/** One post from close by: all of its text and pictures, who reacted, and what members say about it. */
@Component({
  selector: 'app-feed-post-detail',
  imports: [
    ionic,
    CommentInputBoxComponent,
    CommentListComponent,
    NewsfeedPostItemComponent,
    NgTemplateOutlet,
    PostCaptionComponent,
    PostEventFixtureComponent,
    PostHeadComponent,
    PostTagsComponent,
    ReactionDirective,
    TranslatePipe,
    UserImageComponent,
  ],
  templateUrl: './feed-post-detail.component.html',
  styleUrl: './feed-post-detail.component.css',
})
export class FeedPostDetailComponent extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly book = inject(AddressBookService);
  private readonly newsfeed = inject(NewsfeedService);

  readonly cardData = input.required<NewsfeedPost>();
  readonly userFromMap = input<Author>();
  readonly currentClub = input.required<ClubRecord>();
  /** Opened to write a comment. */
  readonly commentsFocused = input<boolean>();

  private readonly writes = inject(WaitingWritesService);
  private readonly box = viewChild(CommentInputBoxComponent);
  protected readonly countReactions = countReactions;
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly members = toSignal(this.book.viewAddressBook);
  private readonly feed = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });
  /** Of a post that the feed doesn't hold. */
  private readonly said = signal<NewsfeedPost | undefined>(undefined);
  /** As it is now: others write, too. */
  protected readonly post = computed(() => {
    const { newsfeedPostId } = this.cardData();
    const known = this.feed().feedPosts.find((post) => post.newsfeedPostId === newsfeedPostId);
    return known ?? this.said() ?? this.cardData();
  });

  /** Who opens a post right after the start sees its author as soon as the members are there. */
  protected readonly author = computed(() => {
    this.members();
    return this.userFromMap() ?? this.book.getContactSync(this.post().userAccountId);
  });
  protected readonly text = computed(() => textOf(this.post()));
  protected readonly isMembers = computed(() => isMembersPost(this.post()));
  protected readonly isCollection = computed(() => this.isMembers() && this.post().postItems.length > 1);
  protected readonly hasFixture = computed(
    () => exists(this.post().eventFixtureId) && !!this.currentClub().club,
  );
  protected readonly title = computed(() => {
    const [item, another] = this.post().postItems;
    if (another) return 'collection';
    const hasMedia = item?.sketchData || exists(item?.clubMediaId) || item?.remoteImage;
    return hasMedia ? 'media' : 'post';
  });
  protected readonly count = computed(() => countComments(this.post().comments, this.rights().clubAdmin));
  protected readonly showsReactions = signal(false);
  protected readonly reactions = computed(() => {
    this.members();
    return (this.post().userReactions ?? []).map((reaction) => ({
      type: reactionOf(reaction),
      member: this.book.getContactSync(reaction.userAccountId),
    }));
  });

  protected readonly target = signal<Target | undefined>(undefined);
  protected readonly answeredAuthor = computed(() => {
    this.members();
    const { answered } = this.target() ?? {};
    return answered && this.book.getContactSync(answered.userAccountId);
  });
  /** Comments on their way stand below the others, so the person can go on writing. */
  protected readonly waiting = computed(() =>
    this.writes.of('postComment').filter((one) => one.newsfeedPostId === this.post().newsfeedPostId),
  );

  protected async send(comment: string): Promise<void> {
    const target = this.target();
    const { postItemId = -1, answered } = target ?? {};
    const about = { postItemId, commentId: answered?.commentId ?? -1 };
    const box = this.box();
    box?.commentText.set('');
    this.target.set(undefined);
    const added = await this.newsfeed.postComment({ ...about, comment }, this.post().newsfeedPostId);
    if (added) return this.said.set(withComment(this.post(), added, about));
    // It can be sent once more.
    if (box?.commentText()) return;
    box?.commentText.set(comment);
    this.target.set(target);
  }

  constructor() {
    super();
    afterNextRender(() => {
      if (this.commentsFocused()) this.box()?.focus();
    });
  }

  protected comment(target: Target): void {
    this.target.set(target);
    this.box()?.focus();
  }

  protected stopReplying(): void {
    this.target.set(undefined);
  }

  protected async react(reaction: ReactionType | '', postItemId: number): Promise<void> {
    if (!reaction) return;
    await this.newsfeed.recordReaction(this.post().newsfeedPostId, reaction.reactionTypeId, postItemId);
  }
}
