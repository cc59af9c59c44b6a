import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  afterRenderEffect,
  type AnimationCallbackEvent,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  Injector,
  linkedSignal,
  signal,
  type Type,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterLink } from '@angular/router';
import { AREA_SLOTS, type Panel } from '@app/area-slots';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { SkeletonCardComponent } from '@app/shared/components/skeleton-card.component';
import { lazySignal } from '@app/shared/data/lazy-signal';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService, sidePanel } from '@app/shared/modal.service';
import { newsfeedSponsors } from '@app/website/website.screens';
import { liveAdvert } from '@common/adverts';
import type { NewsfeedPost } from '@common/wire/newsfeed';
import { TranslatePipe } from '@ngx-translate/core';
import { FeedPostsService } from '../data/feed-posts.service';
import { isMembersPost, wideScreenModalOptions } from '../data/newsfeed-posts';
import { NewsfeedUtilsService } from '../data/newsfeed-utils.service';
import { NewsfeedService } from '../data/newsfeed.service';
import { newPost, postDetail } from '../newsfeed.screens';
import { NewsfeedCardComponent } from './newsfeed-card.component';
import { PostViewComponent } from './post-view.component';

const INITIAL_POST_COUNT = 5;
/** While a new post grows, the scroll position is corrected for this number of frames. */
const SCROLL_CORRECTION_FRAMES = 20;
const POSTS_PER_SCROLL = 10;
/** How long the spinner at the end of the feed stays after more posts have loaded. */
const SPINNER_MS = 500;
/** The index of the post before which the club's advert is shown. */
const ADVERT_POSITION = 1;

/** The newsfeed on the home page. It starts with a few posts and adds more as the person scrolls. */
@Component({
  selector: 'app-newsfeed',
  imports: [
    ionic,
    LoadingStateComponent,
    NewsfeedCardComponent,
    NgComponentOutlet,
    PostViewComponent,
    SkeletonCardComponent,
    TranslatePipe,
    RouterLink,
  ],
  templateUrl: './newsfeed-list.component.html',
  styleUrl: './newsfeed-list.component.css',
})
export class NewsfeedListComponent {
  protected readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modals = inject(ModalService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly feedPosts = inject(FeedPostsService);
  private readonly newsfeedUtils = inject(NewsfeedUtilsService);
  private readonly feedSlots = inject(AREA_SLOTS).flatMap(({ feed }) => feed ?? []);
  protected readonly injector = inject(Injector);
  private readonly isMobile = inject(ResolutionService).isMobileResolution;

  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly userMap = toSignal(this.newsfeed.userMap, { requireSync: true });
  private readonly feedView = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });

  private readonly localNewsFeed = computed(() =>
    this.feedView().feedPosts.filter(({ deleted }) => deleted === -1),
  );
  /** How many posts are shown. Each club starts with the first few. */
  private readonly postWindow = signal({ club: '', size: INITIAL_POST_COUNT });
  private readonly windowSize = computed(() =>
    this.postWindow().club === this.currentClub().club ? this.postWindow().size : INITIAL_POST_COUNT,
  );
  protected readonly brivelNewsFeed = linkedSignal<PostRange, NewsfeedPost[]>({
    source: () => ({ posts: this.localNewsFeed(), count: this.windowSize() }),
    computation: (range, previous) => firstPosts(range, previous?.value),
  });
  /** Cards are rendered one after another, so that a slow phone can react to taps in between. */
  private readonly renderedCount = signal(0);
  protected readonly renderedPosts = linkedSignal<PostRange, NewsfeedPost[]>({
    source: () => ({ posts: this.brivelNewsFeed(), count: this.renderedCount() }),
    computation: (range, previous) => firstPosts(range, previous?.value),
  });
  /** True if there were posts, but all of them have been deleted. */
  protected readonly doneLoading = computed(
    () => this.feedView().feedPosts.length > 2 && !this.localNewsFeed().length,
  );

  /** Undefined while the first posts are loading, false if they couldn't be loaded. */
  protected readonly hasLoaded = computed(() => {
    if (this.renderedPosts().length || this.doneLoading()) return true;
    return this.feedView().failed ? false : undefined;
  });

  protected readonly prompts = this.loadPanels(this.feedSlots.flatMap(({ prompts }) => prompts ?? []));
  private readonly leaderboard = this.loadPanels(
    this.feedSlots.flatMap(({ leaderboard }) => leaderboard ?? []),
  );
  private readonly adverts = this.loadPanels(this.feedSlots.flatMap(({ advert }) => advert ?? []));
  private readonly sponsors = this.loadPanels([newsfeedSponsors as Panel]);

  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly canPost = computed(
    () =>
      this.currentUser().userAccountId > 0 &&
      this.newsfeedUtils.postPermission(this.labels() ?? [], this.currentUser(), this.currentClub()),
  );

  private readonly clubCode = computed(() => this.currentClub().club);
  /**
   * The positions of the advert, the sponsors and the leaderboard in the feed. The last two are random, but stay the
   * same while the club is open.
   */
  private readonly blockPositions = computed(() => ({
    club: this.clubCode(),
    advert: ADVERT_POSITION,
    sponsors: randomBetween(2, 7),
    leaderboard: randomBetween(1, 5),
  }));
  /**
   * The id of the post below each block, such as the advert. When new posts arrive, the block stays above the same
   * post.
   */
  private readonly postIdsBelowBlocks = linkedSignal<
    { positions: BlockPositions; posts: readonly NewsfeedPost[] },
    PostIdsBelowBlocks
  >({
    source: () => ({ positions: this.blockPositions(), posts: this.renderedPosts() }),
    computation: ({ positions, posts }, previous) => {
      const isSameClub = previous?.source.positions === positions;
      const previousIds = isSameClub ? previous?.value : undefined;
      // If there are too few posts for a block's position, show it before the last post.
      const lastPosition = this.localNewsFeed().length - 1;
      const postIdBelow = (block: Block) => {
        const position = Math.min(positions[block], lastPosition);
        return findPostIdBelowBlock(posts, position, previousIds?.[block]);
      };
      return {
        advert: postIdBelow('advert'),
        sponsors: postIdBelow('sponsors'),
        leaderboard: postIdBelow('leaderboard'),
      };
    },
  });

  private scrollElement?: HTMLElement;

  constructor() {
    afterRenderEffect((onCleanup) => {
      const renderedCount = this.renderedPosts().length;
      const postCount = this.brivelNewsFeed().length;
      if (!postCount) return;

      const areAllRendered = renderedCount === postCount;
      if (areAllRendered) {
        this.renderedCount.set(this.windowSize());
        return;
      }
      const timer = setTimeout(() => this.renderedCount.set(renderedCount + 1));
      onCleanup(() => clearTimeout(timer));
    });
    let previousPosts: NewsfeedPost[] = [];
    effect(() => {
      const posts = this.renderedPosts();
      // Posts that are added at the end don't move any others.
      const hasNewPostsBetween = previousPosts.some(
        ({ newsfeedPostId }, index) => posts[index]?.newsfeedPostId !== newsfeedPostId,
      );
      previousPosts = posts;
      if (hasNewPostsBetween) {
        untracked(() => this.keepScrollPosition(posts[0]));
      }
    });
    afterNextRender(() => void this.findScrollElement());
    inject(DestroyRef).onDestroy(() => this.newsfeed.updateCalculatedHeights(this.measureCards()));
  }

  private async findScrollElement(): Promise<void> {
    const content = this.element.closest('ion-content');
    this.scrollElement = await content?.getScrollElement();
  }

  protected retry(): void {
    void ignoreRequestError(this.newsfeed.refreshNewsFeed());
  }

  /**
   * Posts from social media arrive late. This corrects the scroll position, so that the post on the screen doesn't
   * move.
   */
  private keepScrollPosition(newestPost?: NewsfeedPost): void {
    const { scrollElement } = this;
    // People who have just posted something want to see their own post.
    const isOwnPost = newestPost?.userAccountId === this.currentUser().userAccountId;
    if (!scrollElement?.scrollTop || isOwnPost) return;

    const middleOfScreen = innerHeight / 2;
    const cards = [...this.element.querySelectorAll('[data-post]')];
    const visibleCard = cards.find((card) => card.getBoundingClientRect().bottom > middleOfScreen);
    const cardTop = visibleCard?.getBoundingClientRect().top ?? innerHeight;
    const isBelowScreen = cardTop >= innerHeight;
    if (!visibleCard || isBelowScreen) return;

    afterNextRender(() => holdInPlace(visibleCard, cardTop, scrollElement), { injector: this.injector });
  }

  /** The blocks that are shown before this post, such as the advert. */
  protected blocksBefore({ newsfeedPostId }: NewsfeedPost): Type<unknown>[] {
    const club = this.currentClub();
    const postIds = this.postIdsBelowBlocks();
    const league = club.partnerData?.['brivelKindred'] as { live?: boolean } | undefined;
    const hasLeaderboard = !!league && league.live !== false;
    const showsSponsors = !!club.sitesData?.['showSponsorsOnNewsfeed'];
    const blocks: Type<unknown>[] = [];
    if (newsfeedPostId === postIds.advert && liveAdvert(club)) {
      blocks.push(...this.adverts());
    }
    if (newsfeedPostId === postIds.leaderboard && hasLeaderboard) {
      blocks.push(...this.leaderboard());
    }
    if (newsfeedPostId === postIds.sponsors && showsSponsors) {
      blocks.push(...this.sponsors());
    }
    return blocks;
  }

  protected isMembersPost(post: NewsfeedPost): boolean {
    return isMembersPost(post);
  }

  /** Fades out a deleted post. Angular also calls this for posts that only move. These have to stay visible. */
  protected fadeOut({ target, animationComplete }: AnimationCallbackEvent): void {
    const id = Number((target as HTMLElement).dataset['post']);
    const isStillShown = this.renderedPosts().some(({ newsfeedPostId }) => newsfeedPostId === id);
    if (isStillShown) {
      animationComplete();
      return;
    }

    const duration = parseFloat(getComputedStyle(target).getPropertyValue('--move')) || 0;
    const animation = target.animate({ opacity: 0 }, { duration, fill: 'forwards' });
    animation.onfinish = () => animationComplete();
  }

  /** Shows more posts when the person has scrolled to the end. Loads older ones if there are none left. */
  protected async loadDataStart({ target }: { target: HTMLIonInfiniteScrollElement }): Promise<void> {
    const loadedCount = this.localNewsFeed().length;
    const shownCount = this.windowSize();
    const { club } = this.currentClub();
    const nextCount = shownCount + POSTS_PER_SCROLL;
    if (shownCount < loadedCount) {
      this.postWindow.set({ club, size: Math.min(nextCount, loadedCount) });
    } else if (this.feedPosts.posts.length) {
      this.postWindow.set({ club, size: nextCount });
      await ignoreRequestError(this.newsfeed.getOlder());
    }
    setTimeout(() => void target.complete(), SPINNER_MS);
  }

  protected async startNewPost(): Promise<void> {
    await this.modals.open(newPost, {}, { cssClass: 'inset-growing-modal' });
  }

  /** Opens the upload for a post with many photos and videos, each with its own caption and tags. */
  protected async startUpload(): Promise<void> {
    const { MediaService } = await import('@app/vimbly/data/media.service');
    await this.injector.get(MediaService).createModal();
  }

  /** Opens a post in full. `startWith` says whether it opens with a new comment, or with one of its pictures. */
  protected async openCard(
    cardData: NewsfeedPost,
    startWith: { commentsFocused?: boolean; itemIndex?: number } = {},
  ): Promise<void> {
    const inputs = {
      cardData,
      userFromMap: this.userMap().get(cardData.userAccountId),
      currentClub: this.currentClub(),
      ...startWith,
    };
    await this.modals.open(postDetail, inputs, this.isMobile ? sidePanel : wideScreenModalOptions(cardData));
  }

  protected async recordReaction(reaction: {
    newsfeedPostId: number;
    reactionTypeId: number;
  }): Promise<void> {
    await this.newsfeed.recordReaction(reaction.newsfeedPostId, reaction.reactionTypeId);
  }

  /** The heights of the cards on the screen, by the ids of their posts. */
  private measureCards(): Map<number, number> {
    const cards = [...this.element.querySelectorAll<HTMLElement>('[data-post]')];
    return new Map(cards.map((card) => [Number(card.dataset['post']), card.offsetHeight]));
  }

  /** Loads components of other areas. The signal contains an empty list until they are there. */
  private loadPanels(panels: Panel[]) {
    const components = lazySignal(() => Promise.all(panels.map((loadPanel) => loadPanel())));
    return computed(() => components() ?? []);
  }
}

type Block = 'advert' | 'sponsors' | 'leaderboard';

type BlockPositions = Record<Block, number>;

type PostIdsBelowBlocks = Record<Block, number | undefined>;

interface PostRange {
  posts: NewsfeedPost[];
  count: number;
}

/**
 * Returns the first posts. Posts that were already shown stay, even if new ones arrive on top, because somebody may be
 * reading them.
 */
function firstPosts({ posts, count }: PostRange, shownPosts: readonly NewsfeedPost[] = []): NewsfeedPost[] {
  const shownIds = new Set(shownPosts.map(({ newsfeedPostId }) => newsfeedPostId));
  const stillShown = posts.filter(({ newsfeedPostId }) => shownIds.has(newsfeedPostId));
  const lastShownPost = stillShown.at(-1);
  const countUntilLastShown = lastShownPost ? posts.indexOf(lastShownPost) + 1 : 0;
  return posts.slice(0, Math.max(count, countUntilLastShown));
}

/** A block stays before the same post. If that post is gone, the one at the block's position takes its place. */
function findPostIdBelowBlock(
  posts: readonly NewsfeedPost[],
  position: number,
  previousId: number | undefined,
): number | undefined {
  const isPreviousPostShown = posts.some(({ newsfeedPostId }) => newsfeedPostId === previousId);
  return isPreviousPostShown ? previousId : posts[position]?.newsfeedPostId;
}

/**
 * Scrolls for some frames so that a card stays in the same place on the screen, while the new posts above are growing.
 * Stops as soon as the person scrolls.
 */
function holdInPlace(card: Element, cardTop: number, scrollElement: HTMLElement): void {
  let lastCorrection: number | undefined;
  const correctScrollPosition = (remainingFrames: number) => {
    const hasPersonScrolled = lastCorrection !== undefined && lastCorrection !== scrollElement.scrollTop;
    if (!card.isConnected || hasPersonScrolled) return;

    scrollElement.scrollTop += card.getBoundingClientRect().top - cardTop;
    lastCorrection = scrollElement.scrollTop;
    if (remainingFrames) {
      requestAnimationFrame(() => correctScrollPosition(remainingFrames - 1));
    }
  };
  correctScrollPosition(SCROLL_CORRECTION_FRAMES);
}

/** Requests fail without a connection. The feed then stays as it is. */
async function ignoreRequestError(request: Promise<unknown>): Promise<void> {
  try {
    await request;
  } catch (error) {
    if (!(error instanceof RequestError)) throw error;
  }
}

const randomBetween = (min: number, max: number) => min + Math.floor(Math.random() * (max - min + 1));
