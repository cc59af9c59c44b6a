import { inject, Injector, Service } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { blockedUserIds } from '@app/contacts/data/contacts-filter';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { StoreCollection } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { Environment } from '@common/environment';
import { MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';
import type { NewsfeedPost, UserReaction } from '@common/wire/newsfeed';
import {
  BehaviorSubject,
  distinctUntilChanged,
  filter,
  map,
  type Observable,
  skip,
  Subject,
  takeUntil,
} from 'rxjs';
import { insertAppCards, isMembersPost, MAX_STORED_POSTS, mergePosts } from './newsfeed-posts';

export interface FeedView {
  /** Sorted from new to old. Includes deleted posts and the app's own cards. */
  feedPosts: NewsfeedPost[];
  /** True if nothing is stored on the device and the server couldn't be reached. */
  failed?: boolean;
  /** What has changed since the feed was last published. */
  event: 'init' | 'generic' | 'commentUpdate' | 'profilePictureUpdate';
}

export interface MergeOptions {
  reactions?: UserReaction[];
  /**
   * Old posts are usually removed from the device to save space. True keeps them, because the person may be reading
   * them.
   */
  keepOldPosts?: boolean;
  event?: FeedView['event'];
}

/** The posts of the current club, on the device and in the feed. */
@Service()
export class FeedPostsService {
  private readonly clubs = inject(ClubService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly account = inject(UserAccountService);
  private readonly slots = inject(AREA_SLOTS);
  private readonly injector = inject(Injector);

  readonly isDisabled = inject(EventPublishService).showPuppet() || inject(MemoryWarningService).inIframe();
  readonly loadedPosts = this.clubs.createClubState<NewsfeedPost[]>();
  private readonly hasProducts = this.clubs.createClubState<boolean>();
  /** True once the club's posts have loaded, and false if that failed. Undefined until then. */
  readonly hasLoaded = this.clubs.createClubState<boolean>();
  private readonly publishedFeed = new BehaviorSubject<FeedView>({ feedPosts: [], event: 'init' });
  readonly viewNewsfeed: Observable<FeedView> = this.publishedFeed;
  /** Emits all posts after some were merged. */
  readonly merged = new Subject<NewsfeedPost[]>();

  private lastCleared = 0;

  constructor() {
    if (!this.isDisabled) {
      this.publishAfterChanges();
    }
  }

  watchNewsFeed(): Observable<FeedView> {
    return this.viewNewsfeed;
  }

  /** All posts on the device, including old ones and those of blocked members. */
  get posts(): readonly NewsfeedPost[] {
    return this.loadedPosts.value ?? [];
  }

  findPost(newsfeedPostId: number): NewsfeedPost | undefined {
    return this.posts.find((post) => post.newsfeedPostId === newsfeedPostId);
  }

  /** Adds posts to the feed and stores them. All posts have to go through this method. */
  async mergeNew(newPosts: NewsfeedPost[], { reactions, keepOldPosts = false, event }: MergeOptions = {}) {
    const { merged, changed } = mergePosts(this.posts, newPosts, reactions);
    const isFirstMergeInAMinute = Date.now() - this.lastCleared > MINUTE_MS;
    const removesOldPosts = !keepOldPosts && this.posts.length > MAX_STORED_POSTS && isFirstMergeInAMinute;
    this.lastCleared = Date.now();
    const posts = removesOldPosts ? merged.slice(0, MAX_STORED_POSTS) : merged;
    this.loadedPosts.next(posts);
    this.publishFeed(event);
    this.merged.next(posts);

    const removedIds = merged.slice(posts.length).map(({ newsfeedPostId }) => newsfeedPostId);
    await this.storePosts(changed.filter(({ newsfeedPostId }) => !removedIds.includes(newsfeedPostId)));
    if (removedIds.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, removedIds);
    }
    return posts;
  }

  private async storePosts(posts: NewsfeedPost[]): Promise<void> {
    if (posts.length) {
      await this.store.updateStore({ collectionName: StoreCollection.NEWSFEED, row: posts });
    }
  }

  /** Remembers the heights of cards, so that they don't jump when they are shown again. */
  updateCalculatedHeights(heightsByPostId: ReadonlyMap<number, number>): void {
    const changedPosts: NewsfeedPost[] = [];
    const posts = this.posts.map((post) => {
      const calculatedHeight = heightsByPostId.get(post.newsfeedPostId) ?? post.calculatedHeight;
      if (calculatedHeight === post.calculatedHeight) return post;

      const changedPost = { ...post, calculatedHeight };
      changedPosts.push(changedPost);
      return changedPost;
    });
    if (!changedPosts.length) return;

    this.loadedPosts.next(posts);
    runInBackground(this.storePosts(changedPosts), 'The newsfeed');
  }

  /** Shows a member's new profile picture on their posts. */
  profilePictureUpdate(contact: Contact): void {
    const postsOfMember = this.posts.filter(({ userAccountId }) => userAccountId === contact.userAccountId);
    if (!postsOfMember.length) return;

    const changedPosts = postsOfMember.map((post) => ({ ...post, user: contact }));
    runInBackground(
      this.mergeNew(changedPosts, { event: 'profilePictureUpdate', keepOldPosts: true }),
      'The newsfeed',
    );
  }

  /** Publishes the feed again when the person changes to another club, blocks a member or gets a role. */
  private publishAfterChanges(): void {
    const clubClosed = this.loadedPosts.pipe(
      skip(1),
      filter((posts) => !posts),
    );
    clubClosed.subscribe(() => this.publishFeed());

    const userChanged = this.account.currentUser.pipe(
      map((user) => {
        const hasRole = !!user.addressLabels;
        return `${user.userAccountId} ${hasRole} ${blockedUserIds(user).join()}`;
      }),
      distinctUntilChanged(),
    );
    userChanged.subscribe(() => this.publishFeed());
  }

  publishFeed(event: FeedView['event'] = 'generic'): void {
    const posts = this.visiblePosts();
    const hasLoaded = this.hasLoaded.value;
    const canShowFeed = !!posts && (posts.length > 0 || !!hasLoaded);
    this.publishedFeed.next({
      feedPosts: canShowFeed ? this.addAppCards(posts) : [],
      // While the person switches clubs, `hasLoaded` still belongs to the previous club, and there are no posts yet.
      // This isn't an error.
      failed: !!posts && !posts.length && hasLoaded === false,
      event,
    });
  }

  /** The posts that the person can see in the feed. Undefined until the stored posts have been read. */
  private visiblePosts(): NewsfeedPost[] | undefined {
    const user = this.account.getCurrentUser();
    const blockedAuthorIds = blockedUserIds(user);
    const hidesInstagram = user.userAccountId === Environment.instagramHiddenUserAccountId;
    return this.loadedPosts.value?.filter((post) => {
      const isHidden = post.isApart || (hidesInstagram && post.isInstaFeed);
      return !isHidden && !blockedAuthorIds.includes(post.userAccountId);
    });
  }

  private addAppCards(posts: NewsfeedPost[]): NewsfeedPost[] {
    return insertAppCards(posts, {
      clubSince: this.clubs.getCurrentClub().createdDateTimestamp,
      // The introduction must not appear while the posts are still loading.
      canShowIntroduction: !!this.hasLoaded.value || posts.some(isMembersPost),
      hasProducts: !!this.hasProducts.value,
      hasReels: !!this.account.getCurrentUser().addressLabels,
    });
  }

  /** Finds out whether the club sells something, because the feed then contains a card with its products. */
  checkForProducts(): void {
    const loadHasProducts = this.slots.find(({ feed }) => feed?.hasProducts)?.feed?.hasProducts;
    if (!loadHasProducts) return;

    lazyStream(loadHasProducts, this.injector)
      .pipe(takeUntil(this.clubs.beforeClubChange))
      .subscribe({
        next: (hasProducts) => {
          this.hasProducts.next(hasProducts);
          this.publishFeed();
        },
        error: (error) => runInBackground(Promise.reject(error), 'The newsfeed'),
      });
  }
}
