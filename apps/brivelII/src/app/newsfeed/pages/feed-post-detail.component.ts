import { NgTemplateOutlet } from '@angular/common';
import {
  afterNextRender,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  signal,
  untracked,
  viewChild,
  viewChildren,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { hasPhysicalKeyboard } from '@app/platform/data/physical-keyboard';
import { ToastService } from '@app/platform/data/toast.service';
import { mustDiscardDrafts } from '@app/platform/data/unsaved-changes';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WaitingWritesService } from '@app/session/data/waiting-writes.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { fullName, guardianIdsOf } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import type {
  Discussion,
  NewsfeedComment,
  NewsfeedPost,
  PostItem,
  UserReaction,
} from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { timer } from 'rxjs';
import { CommentInputBoxComponent } from '../components/comment-input-box.component';
import { CommentListComponent } from '../components/comment-list.component';
import { GalleryOverlayComponent } from '../components/gallery-overlay.component';
import { LinkPreviewComponent } from '../components/link-preview.component';
import { NewsfeedPostItemComponent } from '../components/newsfeed-post-item.component';
import { PostCaptionComponent } from '../components/post-caption.component';
import { PostEventFixtureComponent } from '../components/post-event-fixture.component';
import { PostHeadComponent } from '../components/post-head.component';
import { PostTagsComponent } from '../components/post-tags.component';
import { ReactionDirective } from '../components/reaction.directive';
import { TaggedUserComponent } from '../components/tagged-user.component';
import { UserListModalComponent } from '../components/user-list-modal.component';
import { addSentComment, countComments, visibleComments } from '../data/comments';
import { isMembersPost, isValidId, postText } from '../data/newsfeed-posts';
import { type Author, NewsfeedService } from '../data/newsfeed.service';
import { NotificationService } from '../data/notification.service';
import { countReactions, findReactionType, type ReactionType } from '../data/reactions';
import { startsWithTag } from '../data/tagging';

/** What the next comment is about, if it isn't about the whole post. */
interface CommentTarget {
  postItemId: number;
  /** The position of the picture or video in the post. */
  itemNumber?: number;
  answeredComment?: NewsfeedComment;
  discussion?: Discussion;
}

/** Comments can be read by everybody, discussions only by some members. */
type CommentsSegment = 'COMMENTS' | 'DISCUSSIONS';

/** How often the open post looks for new comments. */
const REFRESH_INTERVAL_MS = 10_000;

/** Shows one post in full: its text, its pictures, its reactions and its comments. */
@Component({
  selector: 'app-feed-post-detail',
  imports: [
    ionic,
    ModalHeadComponent,
    CommentInputBoxComponent,
    CommentListComponent,
    GalleryOverlayComponent,
    LinkPreviewComponent,
    NewsfeedPostItemComponent,
    NgTemplateOutlet,
    PostCaptionComponent,
    PostEventFixtureComponent,
    PostHeadComponent,
    PostTagsComponent,
    ReactionDirective,
    TaggedUserComponent,
    TranslatePipe,
    UserImageComponent,
    UserListModalComponent,
  ],
  templateUrl: './feed-post-detail.component.html',
  styleUrl: './feed-post-detail.component.css',
  host: { '(window:pagehide)': 'saveCommentDraft()', '(document:visibilitychange)': 'saveCommentDraft()' },
})
export class FeedPostDetailComponent extends FormScreen<void> implements OnDestroy {
  private readonly rights = inject(RightsService).rights;
  private readonly addressBook = inject(AddressBookService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly notifications = inject(NotificationService);
  private readonly notificationList = toSignal(this.notifications.viewNotifications);
  private readonly toasts = inject(ToastService);

  readonly cardData = input.required<NewsfeedPost>();
  readonly userFromMap = input<Author>();
  readonly currentClub = input.required<ClubRecord>();
  /** True if the person opened the post to write a comment. */
  readonly commentsFocused = input<boolean>();
  /** The index of the picture to scroll to. */
  readonly itemIndex = input<number>();
  /** True if the post should open with its private discussions. */
  readonly discussionsFirst = input<boolean>();

  private readonly waitingWrites = inject(WaitingWritesService);
  private readonly commentsSection = viewChild<ElementRef<HTMLElement>>('comments');
  protected readonly commentBox = viewChild(CommentInputBoxComponent);
  /**
   * Functions that restore comments which the server has refused. Each one waits until the person has sent the comment
   * that they are writing.
   */
  private restoreRefusedComments: (() => void)[] = [];
  protected readonly hasChanges = () =>
    !!this.commentBox()?.commentText().trim() || this.restoreRefusedComments.length > 0;
  protected readonly countReactions = countReactions;
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  private readonly feed = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });
  /** A copy of the post with the person's new comments, for posts that aren't in the feed. */
  private readonly postWithOwnComments = signal<NewsfeedPost | undefined>(undefined);
  /** The latest version of the post, with new comments of other members. */
  protected readonly post = computed(() => {
    const { newsfeedPostId } = this.cardData();
    this.feed();
    const known = this.newsfeed.posts.find((post) => post.newsfeedPostId === newsfeedPostId);
    return known ?? this.postWithOwnComments() ?? this.cardData();
  });

  /** The author's name appears as soon as the address book is loaded. */
  protected readonly author = computed(() => {
    this.members();
    return this.userFromMap() ?? this.addressBook.getContactSync(this.post().userAccountId);
  });
  protected readonly text = computed(() => postText(this.post()));
  protected readonly isWrittenByMember = computed(() => isMembersPost(this.post()));
  protected readonly isCollection = computed(
    () => this.isWrittenByMember() && this.post().postItems.length > 1,
  );
  protected readonly hasFixture = computed(
    () => isValidId(this.post().eventFixtureId) && !!this.currentClub().club,
  );
  protected readonly title = computed(() => {
    const [item, another] = this.post().postItems;
    if (another) return 'collection';
    const hasMedia = item?.sketchData || isValidId(item?.clubMediaId) || item?.remoteImage;
    return hasMedia ? 'media' : 'post';
  });
  protected readonly commentCount = computed(() =>
    countComments(this.post().comments, this.rights().clubAdmin),
  );
  private readonly itemElements = viewChildren(NewsfeedPostItemComponent, { read: ElementRef<HTMLElement> });
  private readonly itemCommentLists = viewChildren<string, ElementRef<HTMLElement>>('ofItem', {
    read: ElementRef,
  });
  protected readonly selectedIndex = signal(0);
  /** The item whose reactions are listed, or -1 for the post itself. */
  protected readonly itemWithOpenReactions = signal<number | undefined>(undefined);

  protected readonly target = signal<CommentTarget | undefined>(undefined);
  protected readonly answeredAuthor = computed(() => {
    this.members();
    const { answeredComment } = this.target() ?? {};
    return answeredComment && this.addressBook.getContactSync(answeredComment.userAccountId);
  });
  /** True if the person is replying to a comment that has been deleted or flagged. */
  private readonly isAnsweredCommentGone = computed(() => {
    const { answeredComment } = this.target() ?? {};
    const { comments = [], postItems } = this.post();
    const all = [...comments, ...postItems.flatMap((item) => item.comments ?? [])];
    const seen = visibleComments(all, this.rights().clubAdmin);
    return !!answeredComment && !seen.some(({ commentId }) => commentId === answeredComment.commentId);
  });
  /** Comments that are still being sent. They are shown below the others. */
  private readonly unsentComments = computed(() =>
    this.waitingWrites
      .requestsOf('postComment')
      .filter((one) => one.newsfeedPostId === this.post().newsfeedPostId),
  );
  protected readonly unsentInSegment = computed(() =>
    this.unsentComments().filter(
      (one) => isPrivateComment(one) === (this.selectedSegment() === 'DISCUSSIONS'),
    ),
  );

  /** The discussions about the post and its items, except those in which the person has blocked everybody else. */
  protected readonly discussions = computed(() => {
    this.members();
    const { userAccountId: me, brivelSettings } = this.currentUser();
    const blocked = brivelSettings?.contactsFilter?.blockedUserAccountIds ?? [];
    // A child's guardians can read all of the child's discussions. So they don't count as participants here.
    const ownGuardians = guardianIdsOf(this.currentUser(), this.currentUser().addressBookId ?? 0);
    const isReadable = ({ userAccountIds }: Discussion) => {
      const others = userAccountIds.filter((id) => id !== me);
      const hasBlocked = others.some((id) => blocked.includes(id));
      return !hasBlocked || others.some((id) => !blocked.includes(id) && !ownGuardians.includes(id));
    };
    const places = [{ ...this.post(), postItemId: -1 }, ...this.post().postItems];
    return places.flatMap(({ postItemId = -1, discussions = [] }, place) =>
      discussions.filter(isReadable).map((discussion) => ({
        discussion,
        postItemId,
        place,
        people: discussion.userAccountIds
          .filter((id) => id !== me)
          .flatMap((id) => this.addressBook.getContactSync(id) ?? []),
        takesPart: discussion.userAccountIds.includes(me),
      })),
    );
  });
  private readonly chosenSegment = signal<CommentsSegment | undefined>(undefined);
  protected readonly selectedSegment = computed((): CommentsSegment => {
    const hasSome = this.discussions().length || this.unsentComments().some(isPrivateComment);
    if (!hasSome) return 'COMMENTS';
    return this.chosenSegment() ?? (this.discussionsFirst() ? 'DISCUSSIONS' : 'COMMENTS');
  });
  protected readonly hasSegments = computed(
    () => this.discussions().length > 0 || this.unsentComments().some(isPrivateComment),
  );

  /** True while the menu of the post is open. */
  private isMenuOpen = false;

  protected readonly inputFocused = signal(false);
  protected readonly taggedUserList = signal<Contact[]>([]);
  protected readonly taggingReady = computed(
    () => !this.target()?.discussion && startsWithTag(this.commentBox()?.commentText() ?? ''),
  );

  /**
   * True if the comment will be public, although the person may want a private one. Their text begins with "@", or they
   * are looking at the private discussions.
   */
  private readonly mayBeMeantAsPrivate = computed(() => {
    if (this.taggedUserList().length) return false;
    return this.taggingReady() || (this.selectedSegment() === 'DISCUSSIONS' && !this.target());
  });

  protected async sendComment(comment: string): Promise<void> {
    const [target, tagged] = [this.target(), this.taggedUserList()];
    const { postItemId = -1, answeredComment, discussion } = target ?? {};
    if (
      this.mayBeMeantAsPrivate() &&
      !(await this.alerts.confirm(D + 'public.sure', D + 'public.text', D + 'public.yes'))
    )
      return;

    const about = { postItemId, commentId: answeredComment?.commentId ?? -1 };
    const among = {
      ...(tagged.length && { taggedUserAccountIds: tagged.map(({ userAccountId }) => userAccountId) }),
      ...(discussion && { discussionId: discussion.discussionId }),
    };
    const box = this.commentBox();
    box?.commentText.set('');
    // If this was a message in a discussion, the next one goes to the same discussion.
    this.target.set(discussion && target);
    this.taggedUserList.set([]);
    this.chosenSegment.set(isPrivateComment(among) ? 'DISCUSSIONS' : 'COMMENTS');
    this.restoreRefusedComments.shift()?.();
    const answer = await this.newsfeed.postComment(
      { ...about, ...among, comment },
      this.post().newsfeedPostId,
    );
    if (answer) {
      this.postWithOwnComments.set(addSentComment(this.post(), answer, about));
      const hasChosenOther = !!this.target() || this.taggedUserList().length > 0;
      if (answer.discussion && !hasChosenOther && this.selectedSegment() === 'DISCUSSIONS') {
        this.target.set({ postItemId, discussion: answer.discussion });
      }
      if (!answeredComment) {
        setTimeout(() => this.scrollToLatestComment(postItemId));
      }
      return;
    }

    // The server refused the comment, so restore it for another attempt.
    const bringBack = () => {
      box?.commentText.set(comment);
      this.target.set(target);
      this.taggedUserList.set(tagged);
    };
    if (box?.commentText()) {
      this.restoreRefusedComments.push(bringBack);
    } else {
      bringBack();
    }
  }

  protected reactionsWithMembers(reactions: readonly UserReaction[] = []) {
    this.members();
    return reactions.map((reaction) => ({
      type: findReactionType(reaction),
      member: this.addressBook.getContactSync(reaction.userAccountId),
    }));
  }

  /** Whether a picture shows its own comments and reactions. It also does so if it is the only one left of an album. */
  protected hasOwnComments({ comments, userReactions }: PostItem): boolean {
    return this.isCollection() || (this.isWrittenByMember() && !!(comments?.length || userReactions?.length));
  }

  protected setSelectedIndex(index: number): void {
    this.selectedIndex.set(index);
    this.itemElements()[index]?.nativeElement.scrollIntoView({ behavior: 'smooth', block: 'center' });
  }

  protected joinNames(people: readonly Contact[]): string {
    return people.map(fullName).join(', ');
  }

  protected participantNames({ discussionId }: Discussion): string {
    const found = this.discussions().find(({ discussion }) => discussion.discussionId === discussionId);
    return this.joinNames(found?.people ?? []);
  }

  /** Scrolls to the latest comment. A comment on one of several pictures is listed below that picture. */
  private scrollToLatestComment(postItemId: number): void {
    const place = this.post().postItems.findIndex((item) => item.postItemId === postItemId);
    const list = this.itemCommentLists()[place] ?? this.commentsSection();
    const rows = list?.nativeElement.querySelectorAll('.comment');
    rows?.item(rows.length - 1)?.scrollIntoView({ behavior: 'smooth', block: 'nearest' });
  }

  protected userTagged({ members, rest }: { members: Contact[]; rest: string }): void {
    const known = this.taggedUserList();
    const [member] = members;
    const isTagged = (one?: Contact) =>
      known.some(({ userAccountId }) => userAccountId === one?.userAccountId);
    if (members.length === 1 && member && isTagged(member)) return this.removeTaggedPerson(member);

    this.taggedUserList.set([...known, ...members.filter((one) => !isTagged(one))]);
    this.commentBox()?.commentText.set(rest);
    this.commentBox()?.focus();
  }

  protected removeTaggedPerson({ userAccountId }: Contact): void {
    this.taggedUserList.update((list) => list.filter((member) => member.userAccountId !== userAccountId));
    // Add an "@" again, so that a text for certain members doesn't become public by accident.
    if (!this.taggedUserList().length && this.commentBox()?.commentText()) {
      this.addMore();
    }
  }

  protected addMore(): void {
    this.commentBox()?.addMore();
  }

  protected chooseSegment(segment: unknown): void {
    this.chosenSegment.set(segment as CommentsSegment);
    const isWriting = !!this.commentBox()?.commentText().trim();
    if (segment === 'COMMENTS' && this.target()?.discussion && !isWriting) {
      this.target.set(undefined);
    }
  }

  constructor() {
    super();
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    afterNextRender(() => {
      const begun = this.newsfeed.draftText(this.draftKey(), this.currentUser().userAccountId);
      if (begun) {
        this.commentBox()?.commentText.set(begun);
      }
      // On a phone, the keyboard would cover the existing comments, so open it only if there are none.
      const isToWrite = this.commentsFocused() && (hasPhysicalKeyboard() || !this.commentCount());
      const focus = () => isToWrite && this.commentBox()?.focus();
      // The field can't receive focus before the modal is visible.
      element.closest('ion-modal')?.addEventListener('didPresent', focus, { once: true });
      const index = this.itemIndex();
      // Wait until the pictures above have their final size.
      if (index !== undefined && this.isCollection()) {
        setTimeout(() => this.setSelectedIndex(index), 300);
      }
    });
    timer(0, REFRESH_INTERVAL_MS)
      .pipe(takeUntilDestroyed())
      .subscribe(() => document.hidden || this.newsfeed.fetchNewComments());
    effect(() => {
      if (this.post().deleted > 0) {
        void this.closeDeletedPost();
      }
    });
    effect(() => {
      if (!this.isAnsweredCommentGone()) return;
      untracked(() => this.target.set(undefined));
      const isWriting = untracked(() => !!this.commentBox()?.commentText().trim());
      if (isWriting) {
        void this.toasts.presentToast('home.newsfeed.comment.gone');
      }
    });
    effect(() => {
      const { newsfeedPostId } = this.cardData();
      if (this.selectedSegment() !== 'DISCUSSIONS' || !this.notificationList() || document.hidden) return;
      untracked(() => void this.notifications.markDiscussionsAsRead(newsfeedPostId));
    });
    effect((onCleanup) => {
      const shown = this.itemElements().map(({ nativeElement }) => nativeElement as Element);
      if (shown.length < 2) return;
      const sight = new IntersectionObserver(
        (entries) => {
          const seen = entries.find(({ isIntersecting }) => isIntersecting);
          if (seen) {
            this.selectedIndex.set(shown.indexOf(seen.target));
          }
        },
        { threshold: 0.7 },
      );
      for (const element of shown) {
        sight.observe(element);
      }
      onCleanup(() => sight.disconnect());
    });
  }

  ngOnDestroy(): void {
    this.newsfeed.saveDraftText(this.draftKey(), this.currentUser().userAccountId);
  }

  /**
   * Saves the comment in case the phone closes the page. Private comments aren't saved, because they would be restored
   * as public ones.
   */
  protected saveCommentDraft(): void {
    const isForAll =
      !this.target()?.discussion && !this.taggedUserList().length && !this.mayBeMeantAsPrivate();
    const text = isForAll && !mustDiscardDrafts() ? this.commentBox()?.commentText() : '';
    this.newsfeed.saveDraftText(this.draftKey(), this.currentUser().userAccountId, text);
  }

  private draftKey(): `comment ${number}` {
    return `comment ${this.cardData().newsfeedPostId}`;
  }

  protected startComment(target: CommentTarget): void {
    this.target.set(target);
    this.commentBox()?.focus();
  }

  protected async openMenu(): Promise<void> {
    const { userAccountId } = this.currentUser();
    this.isMenuOpen = true;
    try {
      const done = await this.newsfeed.cardOptions(this.post(), userAccountId, this.rights().clubAdmin);
      // The person has blocked the author, whose posts have disappeared from the feed. So close this one, too.
      if (done === 'blocked') {
        await this.goBackOrClose();
      }
    } finally {
      this.isMenuOpen = false;
    }
  }

  /** Closes the page when the post is deleted, and explains why, unless the person has just deleted it themselves. */
  private async closeDeletedPost(): Promise<void> {
    if (!this.isMenuOpen) {
      void this.toasts.presentToast('home.newsfeed.gone');
    }
    await this.close();
  }

  protected stopReplying(): void {
    this.target.set(undefined);
  }

  protected async sendReaction(reaction: ReactionType | '', postItemId: number): Promise<void> {
    if (!reaction) return;
    await this.newsfeed.recordReaction(this.post().newsfeedPostId, reaction.reactionTypeId, postItemId);
  }
}

const D = 'home.newsfeed.discussion.';

const isPrivateComment = (asked: { taggedUserAccountIds?: number[]; discussionId?: number }) =>
  !!(asked.taggedUserAccountIds?.length || asked.discussionId);
