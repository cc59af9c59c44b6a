import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { isWaiting } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import {
  combineLatest,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  merge,
  pairwise,
  skip,
} from 'rxjs';
import { FeedPostsService } from './feed-posts.service';
import { FeedSourceKind, FeedSourcesService } from './feed-sources.service';
import { isAppCard, isMembersPost, lastPostBeforeGap } from './newsfeed-posts';
import { SocialFeedService } from './social-feed.service';

const FIVE_MINUTES_MS = 5 * MINUTE_MS;

/** Loads the posts of the current club, and keeps them up to date. */
@Service()
export class FeedSyncService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly addressBook = inject(AddressBookService);
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly feedPosts = inject(FeedPostsService);
  private readonly sources = inject(FeedSourcesService);
  private readonly socialFeed = inject(SocialFeedService);

  constructor() {
    if (this.feedPosts.isDisabled) return;

    this.loadWhenClubIsReady();
    this.fetchPostsOnceAccepted();
    this.listenForNewSocialAccounts();
    this.subToCommentUpdated();
    this.listenForDeletedPosts();
    this.listenForSentPosts();
  }

  private loadWhenClubIsReady(): void {
    combineLatest([this.store.clubIsLoaded, this.addressBook.fullAddressBookReady])
      .pipe(
        map(([isStoreReady, areMembersReady]) => isStoreReady && areMembersReady),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => runInBackground(this.getStoredNewsFeed(), 'The newsfeed'));
  }

  /** The server refuses the posts to people in the waiting room. This fetches them once the club accepts the person. */
  private fetchPostsOnceAccepted(): void {
    this.account.currentUser
      .pipe(
        map(isWaiting),
        distinctUntilChanged(),
        skip(1),
        filter((isInWaitingRoom) => !isInWaitingRoom),
      )
      .subscribe(() => runInBackground(this.refreshNewsFeed(), 'The newsfeed'));
  }

  /** Fetches posts of this person that were sent in the background, while the app was closed. */
  private listenForSentPosts(): void {
    this.socket.completedInBackground
      .pipe(filter(({ method }) => method === 'createNewsfeedPost'))
      .subscribe(({ club }) => this.refetchMembersPosts(club));
  }

  /** When the club changes one of its social media accounts, the posts of the old account are replaced. */
  private listenForNewSocialAccounts(): void {
    this.clubs.currentClub
      .pipe(
        map(({ club, socialHandles }) => ({ club, accounts: JSON.stringify(socialHandles ?? {}) })),
        pairwise(),
        filter(
          ([previous, current]) => previous.club === current.club && previous.accounts !== current.accounts,
        ),
      )
      .subscribe(() => runInBackground(this.replaceSocialPosts(), 'The newsfeed'));
  }

  private async replaceSocialPosts(): Promise<void> {
    if (!this.feedPosts.loadedPosts.value) return;

    const removedIds = this.feedPosts.posts
      .filter((post) => !isMembersPost(post))
      .map(({ newsfeedPostId }) => newsfeedPostId);
    this.feedPosts.loadedPosts.next(this.feedPosts.posts.filter(isMembersPost));
    this.feedPosts.publishFeed();
    if (removedIds.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, removedIds);
    }
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    await this.refreshNewsFeed();
  }

  /** Updates a post when somebody flags or deletes one of its comments. */
  private subToCommentUpdated(): void {
    merge(
      this.socket.pushes('flagCommentAdvertisement'),
      this.socket.pushes('flagCommentInappropriate'),
      this.socket.pushes('unFlagCommentAdvertisement'),
      this.socket.pushes('unFlagCommentInappropriate'),
      this.socket.pushes('deleteComment'),
    ).subscribe(({ interactionData: { newsfeedPost } }) => {
      const storedPost = this.feedPosts.findPost(newsfeedPost.newsfeedPostId);
      if (!storedPost) return;

      const changedPost = { ...storedPost, ...newsfeedPost };
      runInBackground(
        this.feedPosts.mergeNew([changedPost], { event: 'commentUpdate', keepOldPosts: true }),
        'The newsfeed',
      );
    });
  }

  /** Updates a post when it or one of its pictures was deleted. */
  private listenForDeletedPosts(): void {
    const deletions = merge(this.socket.pushes('deleteNewsfeedPost'), this.socket.pushes('savePostItem'));
    deletions.subscribe(({ newsfeedPost }) => {
      if (this.feedPosts.findPost(newsfeedPost.newsfeedPostId)) {
        runInBackground(this.feedPosts.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
      }
    });
  }

  private async getStoredNewsFeed(): Promise<void> {
    if (this.feedPosts.isDisabled || this.clubRegister.isRegForm() || this.feedPosts.loadedPosts.value)
      return;

    await this.store.whenReady(StoreCollection.NEWSFEED);
    const storedPosts = await this.store.getCollectionData(StoreCollection.NEWSFEED);
    // Another call may have loaded the posts in the meantime.
    if (this.feedPosts.loadedPosts.value) return;

    this.feedPosts.loadedPosts.next([]);
    this.feedPosts.checkForProducts();
    if (storedPosts.length) {
      await this.feedPosts.mergeNew(storedPosts.filter((post) => !isAppCard(post)));
    } else {
      await this.fetchFirstPosts();
    }
    await this.doFetchChecks();
  }

  private async fetchFirstPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    try {
      await this.wsBrivelNewsFeed({ fetchAll: true });
    } catch (error) {
      const isClubStillOpen = club === this.clubs.getCurrentClub().club;
      if (isClubStillOpen) {
        this.feedPosts.hasLoaded.next(false);
      }
      this.feedPosts.publishFeed();
      throw error;
    }
  }

  /** Fetches new posts from all sources, even if that was done a moment ago. */
  refreshNewsFeed(): Promise<void> {
    return this.doFetchChecks({ allSources: true });
  }

  /** Fetches the members' new posts now if the club is open, and otherwise when the person returns to it. */
  refetchMembersPosts(club: string): void {
    this.sources.forgetCheck(FeedSourceKind.brivel, club);
    if (club === this.clubs.getCurrentClub().club) {
      runInBackground(this.doFetchChecks(), 'The newsfeed');
    }
  }

  /** Fetches new posts from each source that hasn't been asked for a while, or from all sources. */
  async doFetchChecks({ allSources = false } = {}): Promise<void> {
    if (!this.feedPosts.loadedPosts.value) return this.getStoredNewsFeed();

    if (allSources) {
      this.sources.forgetAllChecks();
    }
    if (isWaiting(this.account.getCurrentUser())) return;

    const { facebook, instagram, twitter } = this.clubs.getCurrentClub().socialHandles ?? {};
    const requests: Promise<void>[] = [];
    if ((facebook || instagram) && this.sources.needFetch(FeedSourceKind.facebookInstagram)) {
      requests.push(this.socialFeed.wsFacebookNewsFeed());
    }
    if (twitter && this.sources.needFetch(FeedSourceKind.twitter)) {
      requests.push(this.socialFeed.wsTwitterNewsFeed());
    }
    if (this.sources.needFetch(FeedSourceKind.brivel)) {
      requests.push(this.wsBrivelNewsFeed());
    }
    await Promise.all(requests);
  }

  /** Fetches new comments for an open post, because the server doesn't push them. */
  fetchNewComments(): void {
    if (this.feedPosts.loadedPosts.value) {
      runInBackground(this.wsBrivelNewsFeed({ keepOldPosts: true }), 'The newsfeed');
    }
  }

  /** Fetches posts of members that are new or changed, or all of them. */
  private wsBrivelNewsFeed({ fetchAll = false, keepOldPosts = false } = {}): Promise<void> {
    return this.sources.throttleRequest(FeedSourceKind.brivel, () =>
      this.syncMembersPosts(fetchAll, keepOldPosts),
    );
  }

  private async syncMembersPosts(fetchAll: boolean, keepOldPosts: boolean): Promise<void> {
    // People in the waiting room can't see any posts.
    if (isWaiting(this.account.getCurrentUser())) {
      this.feedPosts.hasLoaded.next(true);
      return;
    }

    const requestedAt = Date.now();
    let lastSyncAt: number | undefined;
    if (!fetchAll) {
      lastSyncAt = await this.store.getClubSyncTime(SyncTimeKey.newsFeedSyncTime);
    }
    const newestPost = this.feedPosts.posts.find(isMembersPost);
    const { newsfeedPosts, userReactions: reactions } = await this.socket.request(
      'syncNewsfeed',
      {
        syncTimestamp: syncStartTime(lastSyncAt, newestPost),
        lastNewsfeedPostId: newestPost?.newsfeedPostId,
      },
      { noDuplicates: true },
    );
    this.sources.upsertWasChecked(FeedSourceKind.brivel, FIVE_MINUTES_MS);
    this.feedPosts.hasLoaded.next(true);
    if (!newsfeedPosts && !reactions) {
      console.error('The newsfeed came without posts');
      return;
    }

    const posts = this.markPostsBehindGap(newsfeedPosts ?? []);
    await this.feedPosts.mergeNew(posts, { reactions, keepOldPosts });
    await this.store.storeClubSyncTime(SyncTimeKey.newsFeedSyncTime, requestedAt);
  }

  /**
   * A new comment can bring back a very old post, while the posts between it and the feed aren't loaded. Such a post is
   * marked with `isApart` and hidden, until the person scrolls there and all posts in between are loaded.
   */
  private markPostsBehindGap(newPosts: NewsfeedPost[]): NewsfeedPost[] {
    const feedEnd = lastPostBeforeGap(this.feedPosts.posts)?.posted ?? 0;
    return newPosts.map((post) => (post.posted < feedEnd ? { ...post, isApart: true } : post));
  }

  /** Loads posts older than the given one, or older than all posts in the feed. Returns false if there are none. */
  async getOlder(newsfeedPostId = lastPostBeforeGap(this.feedPosts.posts)?.newsfeedPostId): Promise<boolean> {
    if (!newsfeedPostId) return false;

    const { newsfeedPosts = [], userReactions: reactions } = await this.socket.request(
      'olderNewsfeedPosts',
      { newsfeedPostId },
      { noDuplicates: true },
    );
    const hasOlderPosts = newsfeedPosts.length > 0;
    if (hasOlderPosts) {
      const olderPosts = newsfeedPosts.map((post) => ({ ...post, isApart: false }));
      await this.feedPosts.mergeNew(olderPosts, { reactions, keepOldPosts: true });
    }
    return hasOlderPosts;
  }
}

/** The server sends the posts that were changed after this time. -1 asks for all posts. */
function syncStartTime(lastSyncAt: number | undefined, newestPost: NewsfeedPost | undefined): number {
  const newestPostedAt = newestPost?.posted ?? 0;
  // If the device's clock is ahead of the server's, the last sync seems too recent. So use the newest post's time if it
  // is earlier.
  if (lastSyncAt && newestPostedAt > 0) return Math.min(lastSyncAt, newestPostedAt);
  return lastSyncAt ?? -1;
}
