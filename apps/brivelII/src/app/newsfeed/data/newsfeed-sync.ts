import { inject, Injector } from '@angular/core';
import { AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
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
import type { ClubMedia } from '@common/wire/media';
import type { NewsfeedPost, PostItem, UserReaction } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  filter,
  firstValueFrom,
  map,
  merge,
  type Observable,
  scan,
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

const MIN_REQUEST_INTERVAL_MS = 1000;
const FIVE_MINUTES = 5 * MINUTE_MS;
/** How long to wait for the data of a picture or video. If it doesn't arrive, the next refresh asks again. */
const SKETCH_TIMEOUT_MS = 10 * MIN_REQUEST_INTERVAL_MS;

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
  /** If true, no old posts are removed to save space, because the person may be reading them. */
  keepOldPosts?: boolean;
  event?: FeedView['event'];
}

/** Loads and stores the posts of the current club, and keeps them up to date. */
export abstract class NewsfeedSync {
  protected readonly wss = inject(WebsocketService);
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
  private readonly library = this.clubs.createClubState<{
    items: Promise<ClubMedia[]>;
    lacks: Set<number>;
  }>();
  /** True once the club's posts have loaded, and false if that failed. Undefined until then. */
  private readonly hasLoaded = this.clubs.createClubState<boolean>();
  private readonly publishedFeed = new BehaviorSubject<FeedView>({ feedPosts: [], event: 'init' });
  private readonly authorsById = new BehaviorSubject<ReadonlyMap<number, Author>>(new Map());

  /** For each club and source, the time until which its posts needn't be fetched again. */
  private readonly socialChecks = new Map<string, number>();
  private readonly lastSend = new Map<string, { at: number; done: Promise<void> }>();
  private readonly fetchPostSketchIds = new Set<number>();
  private lastCleared = 0;

  readonly viewNewsfeed: Observable<FeedView> = this.publishedFeed;
  /** The authors of the posts, by their ids. */
  readonly userMap: Observable<ReadonlyMap<number, Author>> = this.authorsById;

  constructor() {
    if (this.isDisabled) return;

    combineLatest([this.store.clubIsLoaded, this.addressBook.fullAddressBookReady])
      .pipe(
        map((ready) => ready.every(Boolean)),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => runInBackground(this.getStoredNewsFeed(), 'The newsfeed'));
    this.loadedPosts
      .pipe(
        skip(1),
        filter((posts) => !posts),
      )
      .subscribe(() => this.publishFeed());
    this.account.currentUser
      .pipe(
        map((user) => [user.userAccountId, !!user.addressLabels, blockedUserIds(user)].join()),
        distinctUntilChanged(),
      )
      .subscribe(() => this.publishFeed());
    // The server refuses the posts to people in the waiting room. Fetch them once the club has accepted the person.
    this.account.currentUser
      .pipe(
        map(isWaiting),
        distinctUntilChanged(),
        skip(1),
        filter((waits) => !waits),
      )
      .subscribe(() => runInBackground(this.refreshNewsFeed(), 'The newsfeed'));
    this.listenForNewSocialAccounts();
    this.subToCommentUpdated();
    this.listenForDeletedPosts();
    // A post may have been sent in the background, while the app was closed.
    this.wss.completedInBackground
      .pipe(filter(({ method }) => method === 'createNewsfeedPost'))
      .subscribe(({ club }) => this.refetchMembersPosts(club));
    combineLatest([this.publishedFeed, this.addressBook.viewAddressBook, this.account.currentUser]).subscribe(
      ([{ feedPosts }]) => this.makeUserArray(feedPosts),
    );
  }

  watchNewsFeed(): Observable<FeedView> {
    return this.viewNewsfeed;
  }

  /** All posts on the device, including old ones and those of blocked members. */
  get posts(): readonly NewsfeedPost[] {
    return this.loadedPosts.value ?? [];
  }

  /** Fetches new posts from all sources, even if that was done a moment ago. */
  refreshNewsFeed(): Promise<void> {
    return this.doFetchChecks(true);
  }

  /** Fetches new comments for an open post, because the server doesn't push them. */
  fetchNewComments(): void {
    if (this.loadedPosts.value) {
      runInBackground(this.wsBrivelNewsFeed(false, true), 'The newsfeed');
    }
  }

  /** Fetches the post that the person has just written, unless they have changed to another club. */
  protected refetchMembersPosts(club: string): void {
    this.socialChecks.delete(this.sourceKey(FeedSourceKind.brivel, club));
    if (club === this.clubs.getCurrentClub().club) {
      runInBackground(this.doFetchChecks(), 'The newsfeed');
    }
  }

  /** Fetches new posts from each source that hasn't been asked for a while. */
  async doFetchChecks(fetchFromAllSources = false): Promise<void> {
    if (!this.loadedPosts.value) return this.getStoredNewsFeed();

    if (fetchFromAllSources) {
      this.socialChecks.clear();
    }
    if (isWaiting(this.account.getCurrentUser())) return;

    const { socialHandles } = this.clubs.getCurrentClub();
    const { facebook, instagram, twitter } = socialHandles ?? {};
    await Promise.all([
      (facebook || instagram) &&
        this.needFetch(FeedSourceKind.facebookInstagram) &&
        this.wsFacebookNewsFeed(),
      twitter && this.needFetch(FeedSourceKind.twitter) && this.wsTwitterNewsFeed(),
      this.needFetch(FeedSourceKind.brivel) && this.wsBrivelNewsFeed(),
    ]);
  }

  /** Loads posts older than the given one, or older than everything on the device. Returns false if there are none. */
  async getOlder(newsfeedPostId = lastPostBeforeGap(this.posts)?.newsfeedPostId): Promise<boolean> {
    if (!newsfeedPostId) return false;
    const { newsfeedPosts = [], userReactions: reactions } = await this.wss.request(
      'olderNewsfeedPosts',
      { newsfeedPostId },
      { noDuplicates: true },
    );
    const next = newsfeedPosts.map((post) => ({ ...post, isApart: false }));
    if (next.length) {
      await this.mergeNew(next, { reactions, keepOldPosts: true });
    }
    return newsfeedPosts.length > 0;
  }

  /** Adds posts to the feed and stores them. All posts have to go through this method. */
  async mergeNew(incoming: NewsfeedPost[], { reactions, keepOldPosts = false, event }: MergeOptions = {}) {
    const now = Date.now();
    const { merged, changed } = mergePosts(this.posts, incoming, reactions);
    const isDue = !keepOldPosts && this.posts.length > MAX_STORED_POSTS && now - this.lastCleared > MINUTE_MS;
    this.lastCleared = now;
    const kept = isDue ? merged.slice(0, MAX_STORED_POSTS) : merged;
    this.loadedPosts.next(kept);
    this.publishFeed(event);
    this.fetchPostItemsData(kept);
    const stays = new Set(kept);
    const gone = merged.filter((post) => !stays.has(post)).map(({ newsfeedPostId }) => newsfeedPostId);
    await this.storePosts(changed.filter((post) => stays.has(post)));
    if (gone.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, gone);
    }
    return kept;
  }

  /** Shows a member's new profile picture on their posts. */
  profilePictureUpdate(contact: Contact): void {
    const mine = this.posts.filter(({ userAccountId }) => userAccountId === contact.userAccountId);
    if (!mine.length) return;
    const changed = mine.map((post) => ({ ...post, user: contact }));
    runInBackground(
      this.mergeNew(changed, { event: 'profilePictureUpdate', keepOldPosts: true }),
      'The newsfeed',
    );
  }

  /** Remembers the heights of cards, so that they don't jump when they are shown again. */
  updateCalculatedHeights(heights: ReadonlyMap<number, number>): void {
    const changed = this.posts
      .filter((post) => (heights.get(post.newsfeedPostId) ?? post.calculatedHeight) !== post.calculatedHeight)
      .map((post) => ({ ...post, calculatedHeight: heights.get(post.newsfeedPostId) }));
    if (!changed.length) return;
    const byId = new Map(changed.map((post) => [post.newsfeedPostId, post]));
    this.loadedPosts.next(this.posts.map((post) => byId.get(post.newsfeedPostId) ?? post));
    runInBackground(this.storePosts(changed), 'The newsfeed');
  }

  private async getStoredNewsFeed(): Promise<void> {
    if (this.isDisabled || this.clubRegister.isRegForm() || this.loadedPosts.value) return;

    await this.store.whenReady(StoreCollection.NEWSFEED);
    const rows = await this.store.getCollectionData(StoreCollection.NEWSFEED);
    if (this.loadedPosts.value) return;

    this.loadedPosts.next([]);
    this.checkForProducts();
    if (rows.length) {
      await this.mergeNew(rows.filter((post) => !isAppCard(post)));
    } else {
      await this.fetchFirstPosts();
    }
    await this.doFetchChecks();
  }

  private async fetchFirstPosts(): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    try {
      await this.wsBrivelNewsFeed(true);
    } catch (error) {
      if (club === this.clubs.getCurrentClub().club) {
        this.hasLoaded.next(false);
      }
      this.publishFeed();
      throw error;
    }
  }

  private async storePosts(row: NewsfeedPost[]): Promise<void> {
    if (row.length) {
      await this.store.updateStore({ collectionName: StoreCollection.NEWSFEED, row });
    }
  }

  private publishFeed(event: FeedView['event'] = 'generic'): void {
    const posts = this.loadedPosts.value;
    const user = this.account.getCurrentUser();
    const blocked = new Set(blockedUserIds(user));
    const hidesInstagram = user.userAccountId === Environment.instagramHiddenUserAccountId;
    const shown = posts?.filter(
      (post) => !post.isApart && !blocked.has(post.userAccountId) && !(hidesInstagram && post.isInstaFeed),
    );
    const cards = {
      clubSince: this.clubs.getCurrentClub().createdDateTimestamp,
      // The introduction must not appear while the posts are still loading.
      canShowIntroduction: !!this.hasLoaded.value || !!shown?.some(isMembersPost),
      hasProducts: !!this.hasProducts.value,
      hasReels: !!user.addressLabels,
    };
    const isKnown = !!shown?.length || this.hasLoaded.value;
    // While the person switches clubs, `hasLoaded` still belongs to the previous club. Having no posts isn't an error then.
    const failed = !!posts && !isKnown && this.hasLoaded.value === false;
    this.publishedFeed.next({
      feedPosts: shown && isKnown ? insertAppCards(shown, cards) : [],
      failed,
      event,
    });
  }

  private checkForProducts(): void {
    const ask = this.slots.find(({ feed }) => feed?.hasProducts)?.feed?.hasProducts;
    if (!ask) return;
    lazyStream(ask, this.injector)
      .pipe(takeUntil(this.clubs.beforeClubChange))
      .subscribe({
        next: (hasProducts) => {
          this.hasProducts.next(hasProducts);
          this.publishFeed();
        },
        error: (error) => runInBackground(Promise.reject(error), 'The newsfeed'),
      });
  }

  private makeUserArray(posts: NewsfeedPost[]): void {
    const known = this.authorsById.value;
    const me = this.account.getCurrentUser();
    const found = new Map(known);
    for (const id of new Set(posts.map(({ userAccountId }) => userAccountId))) {
      const contact = id > 0 && (this.addressBook.getContactSync(id) ?? (id === me.userAccountId && me));
      if (contact) {
        found.set(id, contact);
      }
    }
    if ([...found].some(([id, contact]) => known.get(id) !== contact)) {
      this.authorsById.next(found);
    }
  }

  // Posts of members

  /** If `keepOldPosts` is true, no posts are removed, so that the person can stay where they scrolled to. */
  private wsBrivelNewsFeed(fetchAll = false, keepOldPosts = false): Promise<void> {
    return this.throttleRequest(FeedSourceKind.brivel, async () => {
      // People in the waiting room can't see any posts.
      if (isWaiting(this.account.getCurrentUser())) return this.hasLoaded.next(true);

      const asked = Date.now();
      const last = fetchAll ? undefined : await this.store.getClubSyncTime(SyncTimeKey.newsFeedSyncTime);
      const { newsfeedPostId: lastNewsfeedPostId, posted = 0 } = this.posts.find(isMembersPost) ?? {};
      // If the device's clock is ahead of the server's, the last sync seems too recent. So use the newest post's time
      // if it is earlier.
      const since = last && posted > 0 ? Math.min(last, posted) : last;
      const { newsfeedPosts, userReactions: reactions } = await this.wss.request(
        'syncNewsfeed',
        { syncTimestamp: since ?? -1, lastNewsfeedPostId },
        { noDuplicates: true },
      );
      this.upsertWasChecked(FeedSourceKind.brivel, FIVE_MINUTES);
      this.hasLoaded.next(true);
      if (!newsfeedPosts && !reactions) return console.error('The newsfeed came without posts');

      // A new comment can bring back a very old post. `isApart` marks it, so that the posts between are still loaded
      // when the person scrolls to them.
      const { posted: oldest = 0 } = lastPostBeforeGap(this.posts) ?? {};
      const news = newsfeedPosts?.map((post) => (post.posted < oldest ? { ...post, isApart: true } : post));
      await this.mergeNew(news ?? [], { reactions, keepOldPosts });
      await this.store.setClubSyncTime(SyncTimeKey.newsFeedSyncTime, false, asked);
    });
  }

  /** Sends a request at most once a second. A second caller gets the result of the first request. */
  private throttleRequest(kind: FeedSourceKind, send: () => Promise<void>): Promise<void> {
    const key = this.sourceKey(kind);
    const last = this.lastSend.get(key);
    if (last && Date.now() - last.at < MIN_REQUEST_INTERVAL_MS) return last.done;

    const done = send();
    this.lastSend.set(key, { at: Date.now(), done });
    return done;
  }

  private needFetch(kind: FeedSourceKind): boolean {
    return (this.socialChecks.get(this.sourceKey(kind)) ?? 0) < Date.now();
  }

  private upsertWasChecked(kind: FeedSourceKind, delay: number): void {
    this.socialChecks.set(this.sourceKey(kind), Date.now() + delay);
  }

  private sourceKey(kind: FeedSourceKind, club = this.clubs.getCurrentClub().club): string {
    return `${club} ${kind}`;
  }

  /** Updates a post when somebody flags or deletes one of its comments. */
  private subToCommentUpdated(): void {
    merge(
      this.wss.pushes('flagCommentAdvertisement'),
      this.wss.pushes('flagCommentInappropriate'),
      this.wss.pushes('unFlagCommentAdvertisement'),
      this.wss.pushes('unFlagCommentInappropriate'),
      this.wss.pushes('deleteComment'),
    ).subscribe(({ interactionData: { newsfeedPost } }) => {
      const known = this.posts.find(({ newsfeedPostId }) => newsfeedPostId === newsfeedPost.newsfeedPostId);
      if (!known) return;
      const changed = { ...known, ...newsfeedPost };
      runInBackground(
        this.mergeNew([changed], { event: 'commentUpdate', keepOldPosts: true }),
        'The newsfeed',
      );
    });
  }

  /** Updates a post when it or one of its pictures was deleted. */
  private listenForDeletedPosts(): void {
    merge(this.wss.pushes('deleteNewsfeedPost'), this.wss.pushes('savePostItem')).subscribe(
      ({ newsfeedPost }) => {
        const isKnown = this.posts.some(
          ({ newsfeedPostId }) => newsfeedPostId === newsfeedPost.newsfeedPostId,
        );
        if (isKnown) {
          runInBackground(this.mergeNew([newsfeedPost], { keepOldPosts: true }), 'The newsfeed');
        }
      },
    );
  }

  // Data of pictures and videos

  private fetchPostItemsData(posts: NewsfeedPost[]): void {
    const items = posts.flatMap(({ postItems }) => postItems);
    const practices = items.filter(
      ({ customPracticeId, sketchData }) => isValidId(customPracticeId) && !sketchData,
    );
    for (const id of new Set(practices.map(({ customPracticeId }) => customPracticeId))) {
      if (!this.fetchPostSketchIds.has(id)) {
        runInBackground(this.fetchSketch(id), 'The newsfeed');
      }
    }
    const media = items.flatMap(({ clubMediaId, clubMedia }) =>
      isValidId(clubMediaId) && !clubMedia ? [clubMediaId] : [],
    );
    if (media.length) {
      runInBackground(this.sortMissingClubMedia(media), 'The newsfeed');
    }
  }

  private async fetchSketch(customPracticeId: number): Promise<void> {
    this.fetchPostSketchIds.add(customPracticeId);
    try {
      const asked = { customPracticeId, objectData: {} };
      const { sketch } = await this.wss.request('getCustomPracticeJson', asked, {
        timeLimit: SKETCH_TIMEOUT_MS,
      });
      // Without the data, changing the post would request them again, in an endless loop.
      if (!sketch) return;
      await this.updatePostItems((item) =>
        item.customPracticeId === customPracticeId ? { ...item, sketchData: sketch } : item,
      );
    } finally {
      this.fetchPostSketchIds.delete(customPracticeId);
    }
  }

  /** The server usually sends media with a post. If some are missing, look for them in the media library. */
  private async sortMissingClubMedia(ids: number[]): Promise<void> {
    const { value } = this.library;
    if (value && ids.every((id) => value.lacks.has(id))) return;

    const items = this.clubMedia.refreshMedia().then(({ clubMedia }) => clubMedia);
    this.library.next({ items, lacks: new Set([...(value?.lacks ?? []), ...ids]) });
    const found = new Map((await items).map((item) => [item.clubMediaId, item]));
    await this.updatePostItems((item) => {
      const clubMedia = item.clubMedia ?? found.get(item.clubMediaId ?? 0);
      return clubMedia === item.clubMedia ? item : { ...item, clubMedia };
    });
  }

  private async updatePostItems(change: (item: PostItem) => PostItem): Promise<void> {
    const changed = this.posts.flatMap((post) => {
      const postItems = post.postItems.map(change);
      return postItems.some((item, at) => item !== post.postItems[at]) ? [{ ...post, postItems }] : [];
    });
    if (changed.length) {
      await this.mergeNew(changed, { keepOldPosts: true });
    }
  }

  // Posts from social media

  wsFacebookNewsFeed(): Promise<void> {
    return this.throttleRequest(FeedSourceKind.facebookInstagram, async () => {
      const shown = this.posts.filter(({ isInstaFeed, isFBFeed }) => isInstaFeed || isFBFeed);
      const { insta } = await this.wss.request(
        'getFacebookFeed',
        {
          facebookPageName: 'dummyName',
          feedFields: ['id', 'message', 'created_time', 'full_picture', 'permalink_url'],
          instaMediaFields: ['id', 'timestamp', 'caption', 'media_url', 'media_type', 'children'],
          instaFields: ['profile_picture_url', 'name', 'username', 'media'],
          since: sortNewestFirst(shown)[0]?.posted ?? this.dates.monthsAgoMills(1),
          instaName: this.instagramAccountName(),
        },
        { noDuplicates: true },
      );
      const account = insta?.business_discovery;
      this.upsertWasChecked(FeedSourceKind.facebookInstagram, DAY_MS);
      if (account) {
        await this.mergeNew((account.media?.data ?? []).map((item) => convertInstagramPost(item, account)));
      }
    });
  }

  /**
   * The name of the club's Instagram account. If an administrator entered the address of its page, the setting is
   * corrected for the whole club.
   */
  private instagramAccountName(): string | undefined {
    const { club, socialHandles } = this.clubs.getCurrentClub();
    const instagram = socialHandles?.instagram;
    if (!instagram) return undefined;
    if (!instagram.includes('http') || !this.rights().clubAdmin) {
      return instagram.replace(/^@/, '');
    }

    const name = parseInstagramName(instagram);
    void this.account.editClub(
      club,
      (latest) =>
        latest.socialHandles?.instagram === instagram
          ? { socialHandles: { ...latest.socialHandles, instagram: name } }
          : undefined,
      'nowhere',
    );
    return name.replace(/^@/, '');
  }

  wsTwitterNewsFeed(): Promise<void> {
    return this.throttleRequest(FeedSourceKind.twitter, async () => {
      const handle = this.clubs.getCurrentClub().socialHandles?.twitter;
      if (!handle) return;
      const { timeline } = await this.wss.request(
        'getTwitterTimeline',
        {
          screenName: handle.slice(handle.lastIndexOf('/') + 1),
          sinceId: Math.max(-1, ...this.posts.map(({ twitterId = -1 }) => twitterId)),
        },
        { noDuplicates: true },
      );
      this.upsertWasChecked(FeedSourceKind.twitter, DAY_MS);
      await this.mergeNew(timeline.map(convertTwitterPost));
    });
  }

  /** When the club changes one of its social media accounts, the posts of the old account are removed. */
  private listenForNewSocialAccounts(): void {
    this.clubs.currentClub
      .pipe(
        map(({ club, socialHandles }) => ({ club, handles: JSON.stringify(socialHandles ?? {}) })),
        scan((last, now) => ({ ...now, isNew: last.club === now.club && last.handles !== now.handles }), {
          club: '',
          handles: '',
          isNew: false,
        }),
        filter(({ isNew }) => isNew),
      )
      .subscribe(() => runInBackground(this.replaceSocialPosts(), 'The newsfeed'));
  }

  private async replaceSocialPosts(): Promise<void> {
    if (!this.loadedPosts.value) return;

    const gone = this.posts
      .filter((post) => !isMembersPost(post))
      .map(({ newsfeedPostId }) => newsfeedPostId);
    this.loadedPosts.next(this.posts.filter(isMembersPost));
    this.publishFeed();
    if (gone.length) {
      await this.store.removeRows(StoreCollection.NEWSFEED, gone);
    }
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    await this.refreshNewsFeed();
  }
}

const blockedUserIds = ({ brivelSettings }: Pick<Contact, 'brivelSettings'>): number[] =>
  brivelSettings?.contactsFilter?.blockedUserAccountIds ?? [];
