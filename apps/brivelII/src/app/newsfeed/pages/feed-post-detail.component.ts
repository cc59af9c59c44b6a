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
import { blockedUserIds } from '@app/contacts/data/contacts-filter';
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
  NewsfeedMethods,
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
import { type TaggedMembers, UserListModalComponent } from '../components/user-list-modal.component';
import { addSentComment, countComments, visibleComments } from '../data/comments';
import { FeedPostsService } from '../data/feed-posts.service';
import { FeedSyncService } from '../data/feed-sync.service';
import { isMembersPost, isValidId, postText } from '../data/newsfeed-posts';
import { NewsfeedService } from '../data/newsfeed.service';
import { NotificationService } from '../data/notification.service';
import type { Author } from '../data/post-authors.service';
import { PostDraftsService } from '../data/post-drafts.service';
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

/** The time after which the pictures of a post have their final size. */
const PICTURES_RESIZE_MS = 300;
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
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly newsfeed = inject(NewsfeedService);
  private readonly feedPosts = inject(FeedPostsService);
  private readonly feedSync = inject(FeedSyncService);
  private readonly drafts = inject(PostDraftsService);
  private readonly notifications = inject(NotificationService);
  private readonly notificationList = toSignal(this.notifications.viewNotifications);
  private readonly toasts = inject(ToastService);
  private readonly waitingWrites = inject(WaitingWritesService);

  readonly cardData = input.required<NewsfeedPost>();
  readonly userFromMap = input<Author>();
  readonly currentClub = input.required<ClubRecord>();
  /** True if the person opened the post to write a comment. */
  readonly commentsFocused = input<boolean>();
  /** The index of the picture to scroll to. */
  readonly itemIndex = input<number>();
  /** True if the post should open with its private discussions. */
  readonly discussionsFirst = input<boolean>();

  private readonly commentsSection = viewChild<ElementRef<HTMLElement>>('comments');
  protected readonly commentBox = viewChild(CommentInputBoxComponent);
  /**
   * Comments that the server has refused while the person was writing the next one. They return to the comment field
   * once that one is sent.
   */
  private readonly refusedComments: CommentDraft[] = [];
  protected readonly hasChanges = () => this.isWriting() || this.refusedComments.length > 0;
  protected readonly countReactions = countReactions;
  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { requireSync: true });
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  private readonly feed = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });
  /** A copy of the post with the person's new comments, for posts that aren't in the feed. */
  private readonly postWithOwnComments = signal<NewsfeedPost | undefined>(undefined);
  /** The latest version of the post, with new comments of other members. */
  protected readonly post = computed(() => {
    const { newsfeedPostId } = this.cardData();
    // Reading the feed makes this run again when a post has changed.
    this.feed();
    const postInFeed = this.feedPosts.posts.find((post) => post.newsfeedPostId === newsfeedPostId);
    return postInFeed ?? this.postWithOwnComments() ?? this.cardData();
  });

  protected readonly author = computed(() => {
    // Reading the members makes the name appear as soon as the address book is loaded.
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
    const [firstItem, secondItem] = this.post().postItems;
    if (secondItem) return 'collection';

    const hasMedia = firstItem?.sketchData || isValidId(firstItem?.clubMediaId) || firstItem?.remoteImage;
    return hasMedia ? 'media' : 'post';
  });
  protected readonly commentCount = computed(() =>
    countComments(this.post().comments, this.rights().clubAdmin, this.blockedIds()),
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
    const answeredComment = this.target()?.answeredComment;
    return answeredComment && this.addressBook.getContactSync(answeredComment.userAccountId);
  });
  /** True if the person is replying to a comment that has been deleted or flagged. */
  private readonly isAnsweredCommentGone = computed(() => {
    const answeredComment = this.target()?.answeredComment;
    const { comments = [], postItems } = this.post();
    const allComments = [...comments, ...postItems.flatMap((item) => item.comments ?? [])];
    const existingComments = visibleComments(allComments, this.rights().clubAdmin);
    if (!answeredComment) return false;
    return !existingComments.some(({ commentId }) => commentId === answeredComment.commentId);
  });
  /** Comments that are still being sent. They are shown below the others. */
  private readonly unsentComments = computed(() => {
    const { newsfeedPostId } = this.post();
    const requests = this.waitingWrites.requestsOf('postComment');
    return requests.filter((request) => request.newsfeedPostId === newsfeedPostId);
  });
  protected readonly unsentInSegment = computed(() => {
    const showsDiscussions = this.selectedSegment() === 'DISCUSSIONS';
    return this.unsentComments().filter((comment) => isPrivateComment(comment) === showsDiscussions);
  });

  protected readonly blockedIds = computed(() => blockedUserIds(this.currentUser()));
  /** The private discussions about the post and its items. `itemNumber` is 0 for those about the post. */
  protected readonly discussions = computed(() => {
    this.members();
    const ownId = this.currentUser().userAccountId;
    const postAndItems = [{ ...this.post(), postItemId: -1 }, ...this.post().postItems];
    return postAndItems.flatMap(({ postItemId = -1, discussions = [] }, itemNumber) => {
      const readableDiscussions = discussions.filter((discussion) => this.isReadable(discussion));
      return readableDiscussions.map((discussion) => ({
        discussion,
        postItemId,
        itemNumber,
        people: this.otherParticipants(discussion),
        takesPart: discussion.userAccountIds.includes(ownId),
      }));
    });
  });
  protected readonly hasSegments = computed(
    () => this.discussions().length > 0 || this.unsentComments().some(isPrivateComment),
  );
  private readonly chosenSegment = signal<CommentsSegment | undefined>(undefined);
  protected readonly selectedSegment = computed((): CommentsSegment => {
    if (!this.hasSegments()) return 'COMMENTS';

    const firstSegment = this.discussionsFirst() ? 'DISCUSSIONS' : 'COMMENTS';
    return this.chosenSegment() ?? firstSegment;
  });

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

    const isAmongDiscussions = this.selectedSegment() === 'DISCUSSIONS' && !this.target();
    return this.taggingReady() || isAmongDiscussions;
  });

  constructor() {
    super();
    afterNextRender(() => {
      this.restoreCommentDraft();
      this.focusCommentBox();
      this.scrollToRequestedItem();
    });
    timer(0, REFRESH_INTERVAL_MS)
      .pipe(takeUntilDestroyed())
      .subscribe(() => {
        if (!document.hidden) {
          this.feedSync.fetchNewComments();
        }
      });
    effect(() => {
      const isDeleted = this.post().deleted > 0;
      if (isDeleted) {
        void this.closeDeletedPost();
      }
    });
    effect(() => {
      if (this.isAnsweredCommentGone()) {
        untracked(() => this.stopReplyingToMissingComment());
      }
    });
    effect(() => {
      const { newsfeedPostId } = this.cardData();
      const showsDiscussions = this.selectedSegment() === 'DISCUSSIONS';
      if (showsDiscussions && this.notificationList() && !document.hidden) {
        untracked(() => void this.notifications.markDiscussionsAsRead(newsfeedPostId));
      }
    });
    effect((onCleanup) => {
      const elements = this.itemElements().map(({ nativeElement }) => nativeElement as Element);
      if (elements.length > 1) {
        const observer = this.selectItemOnScroll(elements);
        onCleanup(() => observer.disconnect());
      }
    });
  }

  ngOnDestroy(): void {
    this.drafts.saveDraftText(this.draftKey(), this.currentUser().userAccountId);
  }

  // Writing comments

  private isWriting(): boolean {
    return !!this.commentBox()?.commentText().trim();
  }

  private restoreCommentDraft(): void {
    const draftText = this.drafts.draftText(this.draftKey(), this.currentUser().userAccountId);
    if (draftText) {
      this.commentBox()?.commentText.set(draftText);
    }
  }

  /** Puts the cursor into the comment field, if the person opened the post to write a comment. */
  private focusCommentBox(): void {
    // On a phone, the keyboard would cover the existing comments, so open it only if there are none.
    const canOpenKeyboard = hasPhysicalKeyboard() || !this.commentCount();
    if (!this.commentsFocused() || !canOpenKeyboard) return;

    // The field can't receive focus before the modal is visible.
    const modal = this.element.closest('ion-modal');
    modal?.addEventListener('didPresent', () => this.commentBox()?.focus(), { once: true });
  }

  /**
   * Saves the comment in case the phone closes the page. Private comments aren't saved, because they would be restored
   * as public ones.
   */
  protected saveCommentDraft(): void {
    const isPrivate = !!this.target()?.discussion || this.taggedUserList().length > 0;
    const isPublic = !isPrivate && !this.mayBeMeantAsPrivate();
    const text = isPublic && !mustDiscardDrafts() ? this.commentBox()?.commentText() : '';
    this.drafts.saveDraftText(this.draftKey(), this.currentUser().userAccountId, text);
  }

  private draftKey(): `comment ${number}` {
    return `comment ${this.cardData().newsfeedPostId}`;
  }

  protected startComment(target: CommentTarget): void {
    this.target.set(target);
    this.commentBox()?.focus();
  }

  protected stopReplying(): void {
    this.target.set(undefined);
  }

  private stopReplyingToMissingComment(): void {
    this.stopReplying();
    if (this.isWriting()) {
      void this.toasts.presentToast('home.newsfeed.comment.gone');
    }
  }

  protected async sendComment(text: string): Promise<void> {
    const draft: CommentDraft = {
      text,
      target: this.target(),
      taggedMembers: this.taggedUserList(),
      commentBox: this.commentBox(),
    };
    if (this.mayBeMeantAsPrivate()) {
      const isSure = await this.confirmPublicComment();
      if (!isSure) return;
    }

    const comment = commentRequest(draft);
    this.prepareNextComment(draft.target, isPrivateComment(comment));
    const reply = await this.newsfeed.postComment(comment, this.post().newsfeedPostId);
    if (reply) {
      this.showSentComment(comment, reply);
    } else {
      this.keepRefusedComment(draft);
    }
  }

  private confirmPublicComment(): Promise<boolean> {
    const texts = 'home.newsfeed.discussion.public';
    return this.alerts.confirm(`${texts}.sure`, `${texts}.text`, `${texts}.yes`);
  }

  private prepareNextComment(previousTarget: CommentTarget | undefined, wasPrivate: boolean): void {
    this.commentBox()?.commentText.set('');
    // If this was a message in a discussion, the next one goes to the same discussion.
    const staysInDiscussion = !!previousTarget?.discussion;
    this.target.set(staysInDiscussion ? previousTarget : undefined);
    this.taggedUserList.set([]);
    this.chosenSegment.set(wasPrivate ? 'DISCUSSIONS' : 'COMMENTS');
    const refusedComment = this.refusedComments.shift();
    if (refusedComment) {
      this.restoreComment(refusedComment);
    }
  }

  private showSentComment(comment: CommentRequest, reply: CommentReply): void {
    const { postItemId, commentId: answeredCommentId } = comment;
    this.postWithOwnComments.set(addSentComment(this.post(), reply, comment));
    const hasChosenNextTarget = !!this.target() || this.taggedUserList().length > 0;
    const showsDiscussions = this.selectedSegment() === 'DISCUSSIONS';
    if (reply.discussion && showsDiscussions && !hasChosenNextTarget) {
      this.target.set({ postItemId, discussion: reply.discussion });
    }
    const isReply = answeredCommentId > 0;
    if (!isReply) {
      setTimeout(() => this.scrollToLatestComment(postItemId));
    }
  }

  private keepRefusedComment(comment: CommentDraft): void {
    const isWritingNextComment = !!comment.commentBox?.commentText();
    if (isWritingNextComment) {
      this.refusedComments.push(comment);
    } else {
      this.restoreComment(comment);
    }
  }

  /** Puts a refused comment back into the comment field, so that the person can send it again. */
  private restoreComment({ text, target, taggedMembers, commentBox }: CommentDraft): void {
    commentBox?.commentText.set(text);
    this.target.set(target);
    this.taggedUserList.set(taggedMembers);
  }

  /** Scrolls to the latest comment. A comment on one of several pictures is listed below that picture. */
  private scrollToLatestComment(postItemId: number): void {
    const itemIndex = this.post().postItems.findIndex((item) => item.postItemId === postItemId);
    const commentList = this.itemCommentLists()[itemIndex] ?? this.commentsSection();
    const comments = [...(commentList?.nativeElement.querySelectorAll('.comment') ?? [])];
    comments.at(-1)?.scrollIntoView({ behavior: 'smooth', block: 'nearest' });
  }

  // Private discussions

  protected joinNames(people: readonly Contact[]): string {
    return people.map(fullName).join(', ');
  }

  protected participantNames({ discussionId }: Discussion): string {
    const entry = this.discussions().find(({ discussion }) => discussion.discussionId === discussionId);
    return this.joinNames(entry?.people ?? []);
  }

  private otherParticipants({ userAccountIds }: Discussion): Contact[] {
    const otherIds = userAccountIds.filter((id) => id !== this.currentUser().userAccountId);
    return otherIds.flatMap((id) => this.addressBook.getContactSync(id) ?? []);
  }

  /**
   * False for discussions in which the person has just blocked everybody else. The server no longer sends them, but they
   * are still on the device.
   */
  private isReadable({ userAccountIds }: Discussion): boolean {
    const user = this.currentUser();
    const otherIds = userAccountIds.filter((id) => id !== user.userAccountId);
    const hasBlockedSomebody = otherIds.some((id) => this.blockedIds().includes(id));
    if (!hasBlockedSomebody) return true;

    // Guardians can read all discussions of their children. So they don't count as participants here.
    const participants = [user, ...otherIds.flatMap((id) => this.addressBook.getContactSync(id) ?? [])];
    const guardianIds = participants.flatMap((member) => guardianIdsOf(member, user.addressBookId ?? 0));
    const isReadingAlong = guardianIds.includes(user.userAccountId);
    return isReadingAlong || otherIds.some((id) => ![...this.blockedIds(), ...guardianIds].includes(id));
  }

  /** Adds the chosen members to a new discussion. A tap on a member who was chosen before removes them. */
  protected userTagged({ members, remainingText }: TaggedMembers): void {
    const taggedIds = this.taggedUserList().map(({ userAccountId }) => userAccountId);
    const newMembers = members.filter(({ userAccountId }) => !taggedIds.includes(userAccountId));
    const [member] = members;
    const isTaggedAlready = members.length === 1 && !newMembers.length;
    if (member && isTaggedAlready) {
      this.removeTaggedPerson(member);
      return;
    }

    this.taggedUserList.update((taggedMembers) => [...taggedMembers, ...newMembers]);
    this.commentBox()?.commentText.set(remainingText);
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
    const isInDiscussion = !!this.target()?.discussion;
    if (segment === 'COMMENTS' && isInDiscussion && !this.isWriting()) {
      this.stopReplying();
    }
  }

  // The post, its pictures and reactions

  private scrollToRequestedItem(): void {
    const index = this.itemIndex();
    if (index !== undefined && this.isCollection()) {
      setTimeout(() => this.setSelectedIndex(index), PICTURES_RESIZE_MS);
    }
  }

  protected setSelectedIndex(index: number): void {
    this.selectedIndex.set(index);
    this.itemElements()[index]?.nativeElement.scrollIntoView({ behavior: 'smooth', block: 'center' });
  }

  /** While the person scrolls through the pictures, marks the visible one in the row of small pictures. */
  private selectItemOnScroll(itemElements: Element[]): IntersectionObserver {
    const observer = new IntersectionObserver(
      (entries) => {
        const visibleEntry = entries.find(({ isIntersecting }) => isIntersecting);
        if (visibleEntry) {
          this.selectedIndex.set(itemElements.indexOf(visibleEntry.target));
        }
      },
      { threshold: 0.7 },
    );
    for (const element of itemElements) {
      observer.observe(element);
    }
    return observer;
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
    const hasSome = !!comments?.length || !!userReactions?.length;
    return this.isCollection() || (this.isWrittenByMember() && hasSome);
  }

  protected async sendReaction(reaction: ReactionType | '', postItemId: number): Promise<void> {
    if (!reaction) return;

    await this.newsfeed.recordReaction(this.post().newsfeedPostId, reaction.reactionTypeId, postItemId);
  }

  protected async openMenu(): Promise<void> {
    const { userAccountId } = this.currentUser();
    this.isMenuOpen = true;
    try {
      const result = await this.newsfeed.cardOptions(this.post(), userAccountId, this.rights().clubAdmin);
      // The person has blocked the author, whose posts have disappeared from the feed. So close this one, too.
      if (result === 'blocked') {
        await this.goBackOrClose();
      }
    } finally {
      this.isMenuOpen = false;
    }
  }

  /** Closes the page when the post is deleted, and explains why, unless the person has just deleted it themselves. */
  private async closeDeletedPost(): Promise<void> {
    const hasDeletedItThemselves = this.isMenuOpen;
    if (!hasDeletedItThemselves) {
      void this.toasts.presentToast('home.newsfeed.gone');
    }
    await this.close();
  }
}

type CommentReply = NewsfeedMethods['postComment']['reply'];

type CommentRequest = Omit<NewsfeedMethods['postComment']['request'], 'newsfeedPostId'>;

/** What the person has entered for a comment. It can be restored if the server refuses the comment. */
interface CommentDraft {
  text: string;
  target?: CommentTarget;
  taggedMembers: Contact[];
  commentBox?: CommentInputBoxComponent;
}

function commentRequest({ text, target, taggedMembers }: CommentDraft): CommentRequest {
  const { postItemId = -1, answeredComment, discussion } = target ?? {};
  const request: CommentRequest = { comment: text, postItemId, commentId: answeredComment?.commentId ?? -1 };
  if (taggedMembers.length) {
    request.taggedUserAccountIds = taggedMembers.map(({ userAccountId }) => userAccountId);
  }
  if (discussion) {
    request.discussionId = discussion.discussionId;
  }
  return request;
}

/** Whether only some members can read a comment: those who are tagged, or the members of a discussion. */
const isPrivateComment = (comment: Pick<CommentRequest, 'taggedUserAccountIds' | 'discussionId'>) =>
  !!comment.taggedUserAccountIds?.length || !!comment.discussionId;
