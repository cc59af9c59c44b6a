import { inject, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { blockedUserIds } from '@app/contacts/data/contacts-filter';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/quietly';
import { RightsService } from '@app/session/data/rights.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { lazyStream } from '@app/shared/data/lazy-stream';
import { ClubMediaService } from '@app/shared/data/media/club-media.service';
import { Environment } from '@common/environment';
import { isWaiting } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { Contact } from '@common/wire/contacts';

import type { NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  merge,
  type Observable,
  pairwise,
  skip,
  takeUntil,
} from 'rxjs';
import {
  insertAppCards,
  isAppCard,
  isMembersPost,
  isValidId,
  lastPostBeforeGap,
  MAX_STORED_POSTS,
  mergePosts,
  sortNewestFirst,
} from './newsfeed-posts';
import { convertInstagramPost, convertTwitterPost, parseInstagramName } from './social-posts';

export interface FeedView {
  /** Sorted from new to old. Includes deleted posts and the app's own cards. */
  feedPosts: NewsfeedPost[];
  /** True if nothing is stored on the device and the server couldn't be reached. */
  failed?: boolean;
  /** What has changed since the feed was last published. */
  event: 'init' | 'generic' | 'commentUpdate' | 'profilePictureUpdate';
}

/** Requests to the same source are sent at most once within this time. */
const MIN_REQUEST_INTERVAL_MS = 1000;
const FIVE_MINUTES_MS = 5 * MINUTE_MS;
/** How long to wait for the data of a picture or video. If it doesn't arrive, the next refresh asks again. */
const SKETCH_TIMEOUT_MS = 10_000;

/** Where posts come from: the club's social media accounts, or its members. */
export enum FeedSourceKind {
  facebookInstagram = 'facebookInstagram',
  twitter = 'twitter',
  brivel = 'brivel',
}

/** The author of a post. The signed-in person's own posts have a `CurrentUser` until the address book has loaded. */
export type Author = Contact | CurrentUser;

interface MergeOptions {
  reactions?: UserReaction[];
  /**
   * Old posts are usually removed from the device to save space. True keeps them, because the person may be reading
   * them.
   */
  keepOldPosts?: boolean;
  event?: FeedView['event'];
}

/** Loads and stores the posts of the current club, and keeps them up to date. */
export abstract class NewsfeedSync {
  protected readonly socket = inject(WebsocketService);
  private readonly rights = inject(RightsService).rights;
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = this.account.clubService;
  protected readonly addressBook = inject(AddressBookService);
  private readonly clubMedia = inject(ClubMediaService);
  private readonly dates = inject(DateTimeService);
  private readonly clubRegister = inject(ClubRegisterService);
  protected readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);
  private readonly isDisabled =
    inject(EventPublishService).showPuppet() || inject(MemoryWarningService).inIframe();

  private readonly loadedPosts = this.clubs.createClubState<NewsfeedPost[]>();
  private readonly hasProducts = this.clubs.createClubState<boolean>();
  /** The pictures and videos that were missing in posts, and that were already looked for in the media library. */
  private readonly searchedMediaIds = this.clubs.createClubState<ReadonlySet<number>>();
  /** True once the club's posts have loaded, and false if that failed. Undefined until then. */
  private readonly hasLoaded = this.clubs.createClubState<boolean>();
  private readonly publishedFeed = new BehaviorSubject<FeedView>({ feedPosts: [], event: 'init' });
  private readonly authorsById = new BehaviorSubject<ReadonlyMap<number, Author>>(new Map());

  /** For each club and source, the time until which its posts needn't be fetched again. */
  private readonly socialChecks = new Map<string, number>();
  /** The last request to each club's source. */
  private readonly lastSend = new Map<string, { sentAt: number; result: Promise<void> }>();
  private readonly fetchPostSketchIds = new Set<number>();
  private lastCleared = 0;

  readonly viewNewsfeed: Observable<FeedView> = this.publishedFeed;
  /** The authors of the posts, by their ids. */
  readonly userMap: Observable<ReadonlyMap<number, Author>> = this.authorsById;

  constructor() {
    if (this.isDisabled) return;

    this.loadWhenClubIsReady();
    this.publishAfterChanges();
    this.fetchPostsOnceAccepted();
    this.listenForNewSocialAccounts();
    this.subToCommentUpdated();
    this.listenForDeletedPosts();
    this.listenForSentPosts();
    combineLatest([this.publishedFeed, this.addressBook.viewAddressBook, this.account.currentUser]).subscribe(
      ([{ feedPosts }]) => this.makeUserArray(feedPosts),
    );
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

  watchNewsFeed(): Observable<FeedView> {
    return this.viewNewsfeed;
  }

  /** All posts on the device, including old ones and those of blocked members. */
  get posts(): readonly NewsfeedPost[] {
    return this.loadedPosts.value ?? [];
  }

  protected findPost(newsfeedPostId: number): NewsfeedPost | undefined {
    return this.posts.find((post) => post.newsfeedPostId === newsfeedPostId);
  }

  /** Fetches new posts from all sources, even if that was done a moment ago. */
  refreshNewsFeed(): Promise<void> {
    const fetchFromAllSources = true;
    return this.doFetchChecks(fetchFromAllSources);
  }

  /** Fetches new comments for an open post, because the server doesn't push them. */
  fetchNewComments(): void {
    if (this.loadedPosts.value) {
      runInBackground(this.wsBrivelNewsFeed({ keepOldPosts: true }), 'The newsfeed');
    }
  }

  /** Fetches the members' new posts now if the club is open, and otherwise when the person returns to it. */
  protected refetchMembersPosts(club: string): void {
    this.socialChecks.delete(this.sourceKey(FeedSourceKind.brivel, club));
    if (club === this.clubs.getCurrentClub().club) {
      runInBackground(this.doFetchChecks(), 'The newsfeed');
    }
  }

  /** Fetches new posts from each source that hasn't been asked for a while, or from all sources. */
  async doFetchChecks(fetchFromAllSources = false): Promise<void> {
    if (!this.loadedPosts.value) return this.getStoredNewsFeed();

    if (fetchFromAllSources) {
      this.socialChecks.clear();
    }
    if (isWaiting(this.account.getCurrentUser())) return;

    const { facebook, instagram, twitter } = this.clubs.getCurrentClub().socialHandles ?? {};
    const requests: Promise<void>[] = [];
    if ((facebook || instagram) && this.needFetch(FeedSourceKind.facebookInstagram)) {
      requests.push(this.wsFacebookNewsFeed());
    }
    if (twitter && this.needFetch(FeedSourceKind.twitter)) {
      requests.push(this.wsTwitterNewsFeed());
    }
    if (this.needFetch(FeedSourceKind.brivel)) {
      requests.push(this.wsBrivelNewsFeed());
    }
    await Promise.all(requests);
  }

  private needFetch(source: FeedSourceKind): boolean {
    const nextFetchAt = this.socialChecks.get(this.sourceKey(source)) ?? 0;
    return nextFetchAt < Date.now();
  }

  /** Loads posts older than the given one, or older than all posts in the feed. Returns false if there are none. */
  async getOlder(newsfeedPostId = lastPostBeforeGap(this.posts)?.newsfeedPostId): Promise<boolean> {
    if (!newsfeedPostId) return false;

    const { newsfeedPosts = [], userReactions: reactions } = await this.socket.request(
      'olderNewsfeedPosts',
      { newsfeedPostId },
      { noDuplicates: true },
    );
    const hasOlderPosts = newsfeedPosts.length > 0;
    if (hasOlderPosts) {
      const olderPosts = newsfeedPosts.map((post) => ({ ...post, isApart: false }));
      await this.mergeNew(olderPosts, { reactions, keepOldPosts: true });
    }
    return hasOlderPosts;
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
    this.fetchPostItemsData(posts);

    const removedIds = merged.slice(posts.length).map(({ newsfeedPostId }) => newsfeedPostId);
    await this.storePosts(changed.filter(({ newsfeedPostId }) => !removedIds.includes(newsfeedPostId)));
    if (removedIds.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, removedIds);
    }
    return posts;
  }

  // Data of pictures and videos

  /** Loads the pictures and videos that the server has only sent as ids. */
  private fetchPostItemsData(posts: NewsfeedPost[]): void {
    const items = posts.flatMap(({ postItems }) => postItems);
    this.fetchMissingSketches(items);
    const missingMediaIds = items.flatMap(({ clubMediaId, clubMedia }) =>
      isValidId(clubMediaId) && !clubMedia ? [clubMediaId] : [],
    );
    if (missingMediaIds.length) {
      runInBackground(this.sortMissingClubMedia(missingMediaIds), 'The newsfeed');
    }
  }

  private fetchMissingSketches(items: PostItem[]): void {
    for (const { customPracticeId, sketchData } of items) {
      const isMissing = isValidId(customPracticeId) && !sketchData;
      const isRequested = this.fetchPostSketchIds.has(customPracticeId);
      if (isMissing && !isRequested) {
        runInBackground(this.fetchSketch(customPracticeId), 'The newsfeed');
      }
    }
  }

  /** The server usually sends media with a post. If some are missing, this looks for them in the media library. */
  private async sortMissingClubMedia(missingIds: number[]): Promise<void> {
    const searchedIds = this.searchedMediaIds.value ?? new Set<number>();
    const wereSearched = missingIds.every((id) => searchedIds.has(id));
    if (wereSearched) return;

    this.searchedMediaIds.next(new Set([...searchedIds, ...missingIds]));
    const library = await this.clubMedia.refreshMedia();
    const mediaById = new Map(library.clubMedia.map((media) => [media.clubMediaId, media]));
    await this.updatePostItems((item) => {
      const foundMedia = item.clubMedia ? undefined : mediaById.get(item.clubMediaId ?? 0);
      return foundMedia ? { ...item, clubMedia: foundMedia } : item;
    });
  }

  private async fetchSketch(customPracticeId: number): Promise<void> {
    this.fetchPostSketchIds.add(customPracticeId);
    try {
      const { sketch: sketchData } = await this.socket.request(
        'getCustomPracticeJson',
        { customPracticeId, objectData: {} },
        { timeLimit: SKETCH_TIMEOUT_MS },
      );
      // If the server has no data, leave the post as it is. A changed post would request the data again, without end.
      if (!sketchData) return;

      await this.updatePostItems((item) =>
        item.customPracticeId === customPracticeId ? { ...item, sketchData } : item,
      );
    } finally {
      this.fetchPostSketchIds.delete(customPracticeId);
    }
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

  private async getStoredNewsFeed(): Promise<void> {
    if (this.isDisabled || this.clubRegister.isRegForm() || this.loadedPosts.value) return;

    await this.store.whenReady(StoreCollection.NEWSFEED);
    const storedPosts = await this.store.getCollectionData(StoreCollection.NEWSFEED);
    // Another call may have loaded the posts in the meantime.
    if (this.loadedPosts.value) return;

    this.loadedPosts.next([]);
    this.checkForProducts();
    if (storedPosts.length) {
      await this.mergeNew(storedPosts.filter((post) => !isAppCard(post)));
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
        this.hasLoaded.next(false);
      }
      this.publishFeed();
      throw error;
    }
  }

  private async storePosts(posts: NewsfeedPost[]): Promise<void> {
    if (posts.length) {
      await this.store.updateStore({ collectionName: StoreCollection.NEWSFEED, row: posts });
    }
  }

  private publishFeed(event: FeedView['event'] = 'generic'): void {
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
  private checkForProducts(): void {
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

  /** Adds the authors of these posts to `userMap`. */
  private makeUserArray(posts: NewsfeedPost[]): void {
    const previousAuthors = this.authorsById.value;
    const authors = new Map(previousAuthors);
    for (const { userAccountId } of posts) {
      const author = this.findAuthor(userAccountId);
      if (author) {
        authors.set(userAccountId, author);
      }
    }
    const hasChanged = [...authors].some(([id, author]) => previousAuthors.get(id) !== author);
    if (hasChanged) {
      this.authorsById.next(authors);
    }
  }

  private findAuthor(userAccountId: number): Author | undefined {
    if (userAccountId <= 0) return undefined;

    const user = this.account.getCurrentUser();
    const ownRecord = userAccountId === user.userAccountId ? user : undefined;
    return this.addressBook.getContactSync(userAccountId) ?? ownRecord;
  }

  // Posts of members

  /** Fetches posts of members that are new or changed, or all of them. */
  private wsBrivelNewsFeed({ fetchAll = false, keepOldPosts = false } = {}): Promise<void> {
    return this.throttleRequest(FeedSourceKind.brivel, () => this.syncMembersPosts(fetchAll, keepOldPosts));
  }

  private async syncMembersPosts(fetchAll: boolean, keepOldPosts: boolean): Promise<void> {
    // People in the waiting room can't see any posts.
    if (isWaiting(this.account.getCurrentUser())) {
      this.hasLoaded.next(true);
      return;
    }

    const requestedAt = Date.now();
    let lastSyncAt: number | undefined;
    if (!fetchAll) {
      lastSyncAt = await this.store.getClubSyncTime(SyncTimeKey.newsFeedSyncTime);
    }
    const newestPost = this.posts.find(isMembersPost);
    const { newsfeedPosts, userReactions: reactions } = await this.socket.request(
      'syncNewsfeed',
      {
        syncTimestamp: syncStartTime(lastSyncAt, newestPost),
        lastNewsfeedPostId: newestPost?.newsfeedPostId,
      },
      { noDuplicates: true },
    );
    this.upsertWasChecked(FeedSourceKind.brivel, FIVE_MINUTES_MS);
    this.hasLoaded.next(true);
    if (!newsfeedPosts && !reactions) {
      console.error('The newsfeed came without posts');
      return;
    }

    const posts = this.markPostsBehindGap(newsfeedPosts ?? []);
    await this.mergeNew(posts, { reactions, keepOldPosts });
    await this.store.setClubSyncTime(SyncTimeKey.newsFeedSyncTime, false, requestedAt);
  }

  /**
   * A new comment can bring back a very old post, while the posts between it and the feed aren't loaded. Such a post is
   * marked with `isApart` and hidden, until the person scrolls there and all posts in between are loaded.
   */
  private markPostsBehindGap(newPosts: NewsfeedPost[]): NewsfeedPost[] {
    const feedEnd = lastPostBeforeGap(this.posts)?.posted ?? 0;
    return newPosts.map((post) => (post.posted < feedEnd ? { ...post, isApart: true } : post));
  }

  /** Sends a request at most once a second. A second caller gets the result of the first request. */
  private throttleRequest(source: FeedSourceKind, sendRequest: () => Promise<void>): Promise<void> {
    const key = this.sourceKey(source);
    const lastRequest = this.lastSend.get(key);
    if (lastRequest && Date.now() - lastRequest.sentAt < MIN_REQUEST_INTERVAL_MS) return lastRequest.result;

    const result = sendRequest();
    this.lastSend.set(key, { sentAt: Date.now(), result });
    return result;
  }

  /** Remembers that a source was asked for new posts. `delay` is the time until it has to be asked again. */
  private upsertWasChecked(source: FeedSourceKind, delay: number): void {
    this.socialChecks.set(this.sourceKey(source), Date.now() + delay);
  }

  private sourceKey(source: FeedSourceKind, club = this.clubs.getCurrentClub().club): string {
    return `${club} ${source}`;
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
      const storedPost = this.findPost(newsfeedPost.newsfeedPostId);
      if (!storedPost) return;

      const changedPost = { ...storedPost, ...newsfeedPost };
      runInBackground(
        this.mergeNew([changedPost], { event: 'commentUpdate', keepOldPosts: true }),
        'The newsfeed',
      );
    });
  }

  /** Updates a post when it or one of its pictures was deleted. */
  private listenForDeletedPosts(): void {
    const deletions = merge(this.socket.pushes('deleteNewsfeedPost'), this.socket.pushes('savePostItem'));
    deletions.subscribe(({ newsfeedPost }) => {
      if (this.findPost(newsfeedPost.newsfeedPostId)) {
        runInBackground(this.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
      }
    });
  }

  /** Changes the items of all posts. `updateItem` returns the same item if it stays as it is. */
  private async updatePostItems(updateItem: (item: PostItem) => PostItem): Promise<void> {
    const changedPosts = this.posts.flatMap((post) => {
      const postItems = post.postItems.map(updateItem);
      const hasChanged = postItems.some((item, index) => item !== post.postItems[index]);
      return hasChanged ? [{ ...post, postItems }] : [];
    });
    if (changedPosts.length) {
      await this.mergeNew(changedPosts, { keepOldPosts: true });
    }
  }

  // Posts from social media

  wsFacebookNewsFeed(): Promise<void> {
    return this.throttleRequest(FeedSourceKind.facebookInstagram, () => this.fetchInstagramPosts());
  }

  private async fetchInstagramPosts(): Promise<void> {
    const knownPosts = this.posts.filter(({ isInstaFeed, isFBFeed }) => isInstaFeed || isFBFeed);
    const [newestPost] = sortNewestFirst(knownPosts);
    const { insta } = await this.socket.request(
      'getFacebookFeed',
      {
        facebookPageName: 'dummyName',
        feedFields: ['id', 'message', 'created_time', 'full_picture', 'permalink_url'],
        instaMediaFields: ['id', 'timestamp', 'caption', 'media_url', 'media_type', 'children'],
        instaFields: ['profile_picture_url', 'name', 'username', 'media'],
        since: newestPost?.posted ?? this.dates.monthsAgoMills(1),
        instaName: this.instagramAccountName(),
      },
      { noDuplicates: true },
    );
    this.upsertWasChecked(FeedSourceKind.facebookInstagram, DAY_MS);
    const account = insta?.business_discovery;
    if (!account) return;

    const instagramPosts = account.media?.data ?? [];
    await this.mergeNew(instagramPosts.map((post) => convertInstagramPost(post, account)));
  }

  /** The name of the club's Instagram account, without "@". */
  private instagramAccountName(): string | undefined {
    const enteredName = this.clubs.getCurrentClub().socialHandles?.instagram;
    if (!enteredName) return undefined;

    let accountName = enteredName;
    const isUrl = enteredName.includes('http');
    if (isUrl && this.rights().clubAdmin) {
      accountName = parseInstagramName(enteredName);
      this.correctInstagramSetting(enteredName, accountName);
    }
    return accountName.replace(/^@/, '');
  }

  /** An administrator has entered the URL of the club's page. This stores the name of the account instead. */
  private correctInstagramSetting(enteredUrl: string, accountName: string): void {
    const { club } = this.clubs.getCurrentClub();
    const replaceUrl = ({ socialHandles }: ClubRecord) => {
      const isUnchanged = socialHandles?.instagram === enteredUrl;
      return isUnchanged ? { socialHandles: { ...socialHandles, instagram: accountName } } : undefined;
    };
    const toastPlace = 'nowhere';
    void this.account.editClub(club, replaceUrl, toastPlace);
  }

  wsTwitterNewsFeed(): Promise<void> {
    return this.throttleRequest(FeedSourceKind.twitter, () => this.fetchTwitterPosts());
  }

  private async fetchTwitterPosts(): Promise<void> {
    const accountNameOrUrl = this.clubs.getCurrentClub().socialHandles?.twitter;
    if (!accountNameOrUrl) return;

    const screenName = accountNameOrUrl.slice(accountNameOrUrl.lastIndexOf('/') + 1);
    const knownIds = this.posts.map(({ twitterId = -1 }) => twitterId);
    const { timeline } = await this.socket.request(
      'getTwitterTimeline',
      { screenName, sinceId: Math.max(-1, ...knownIds) },
      { noDuplicates: true },
    );
    this.upsertWasChecked(FeedSourceKind.twitter, DAY_MS);
    await this.mergeNew(timeline.map(convertTwitterPost));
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
    if (!this.loadedPosts.value) return;

    const removedIds = this.posts
      .filter((post) => !isMembersPost(post))
      .map(({ newsfeedPostId }) => newsfeedPostId);
    this.loadedPosts.next(this.posts.filter(isMembersPost));
    this.publishFeed();
    if (removedIds.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, removedIds);
    }
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    await this.refreshNewsFeed();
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
