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
    computation: (wanted, before) => firstPosts(wanted, before?.value),
  });
  /** Cards are rendered one after another, so that a slow phone can react to taps in between. */
  private readonly renderedCount = signal(1);
  protected readonly renderedPosts = linkedSignal<PostRange, NewsfeedPost[]>({
    source: () => ({ posts: this.brivelNewsFeed(), count: this.renderedCount() }),
    computation: (wanted, before) => firstPosts(wanted, before?.value),
  });
  /** True if there were posts, but all of them have been deleted. */
  protected readonly doneLoading = computed(
    () => this.feedView().feedPosts.length > 2 && !this.localNewsFeed().length,
  );

  /** Undefined while the first posts are loading, false if they couldn't be loaded. */
  protected readonly hasLoaded = computed(() => {
    if (this.brivelNewsFeed().length || this.doneLoading()) return true;
    return this.feedView().failed ? false : undefined;
  });

  protected retry(): void {
    void this.newsfeed.refreshNewsFeed().catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
    });
  }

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
   * For the advert, the sponsors and the leaderboard: the id of the post before which each is shown. They stay with
   * this post when new ones arrive.
   */
  private readonly postIdsBelowBlocks = linkedSignal<
    { places: BlockPositions; posts: readonly NewsfeedPost[] },
    PostIdsBelowBlocks
  >({
    source: () => ({ places: this.blockPositions(), posts: this.renderedPosts() }),
    computation: ({ places, posts }, before) => {
      const known = before?.source.places === places ? before.value : undefined;
      // If there are too few posts for a block's position, show it before the last post.
      const lastPlace = this.localNewsFeed().length - 1;
      const roomOf = (block: Block) =>
        posts.find(({ newsfeedPostId }) => newsfeedPostId === known?.[block])?.newsfeedPostId ??
        posts[Math.min(places[block], lastPlace)]?.newsfeedPostId;
      return {
        advert: roomOf('advert'),
        sponsors: roomOf('sponsors'),
        leaderboard: roomOf('leaderboard'),
      };
    },
  });

  constructor() {
    afterRenderEffect((onCleanup) => {
      const { length } = this.renderedPosts();
      if (length === this.brivelNewsFeed().length) return this.renderedCount.set(this.windowSize());
      const next = setTimeout(() => this.renderedCount.set(length + 1));
      onCleanup(() => clearTimeout(next));
    });
    effect(() => {
      const [newest] = this.renderedPosts();
      untracked(() => this.keepScrollPosition(newest));
    });
    afterNextRender(
      () =>
        void this.element
          .closest('ion-content')
          ?.getScrollElement()
          .then((scroller) => (this.scrollElement = scroller)),
    );
    inject(DestroyRef).onDestroy(() => this.newsfeed.updateCalculatedHeights(this.measureCards()));
  }

  private scrollElement?: HTMLElement;

  /**
   * Posts from social media arrive late. This corrects the scroll position, so that the post on the screen doesn't
   * move.
   */
  private keepScrollPosition(newest?: NewsfeedPost): void {
    const { scrollElement } = this;
    // People who have just posted something want to see their own post.
    const isOwn = newest?.userAccountId === this.currentUser().userAccountId;
    if (!scrollElement?.scrollTop || isOwn) return;

    const middle = innerHeight / 2;
    const card = [...this.element.querySelectorAll('[data-post]')].find(
      (other) => other.getBoundingClientRect().bottom > middle,
    );
    const top = card?.getBoundingClientRect().top ?? innerHeight;
    if (!card || top >= innerHeight) return;

    let own: number | undefined;
    // A new post keeps growing for some frames. Stop correcting as soon as the person scrolls.
    const settle = (frames: number) => {
      if (!card.isConnected || (own !== undefined && own !== scrollElement.scrollTop)) return;
      scrollElement.scrollTop += card.getBoundingClientRect().top - top;
      own = scrollElement.scrollTop;
      if (frames) {
        requestAnimationFrame(() => settle(frames - 1));
      }
    };
    afterNextRender(() => settle(SCROLL_CORRECTION_FRAMES), { injector: this.injector });
  }

  /** The blocks that are shown before this post, such as the advert. */
  protected blocksBefore({ newsfeedPostId: id }: NewsfeedPost): Type<unknown>[] {
    const { partnerData, sitesData } = this.currentClub();
    const { advert, sponsors, leaderboard } = this.postIdsBelowBlocks();
    const kindred = partnerData?.['brivelKindred'] as { live?: boolean } | undefined;
    return [
      ...(id === advert && liveAdvert(this.currentClub()) ? this.adverts() : []),
      ...(kindred && kindred.live !== false && id === leaderboard ? this.leaderboard() : []),
      ...(sitesData?.['showSponsorsOnNewsfeed'] && id === sponsors ? this.sponsors() : []),
    ];
  }

  protected isMembersPost(post: NewsfeedPost): boolean {
    return isMembersPost(post);
  }

  /** Fades out a deleted post. Angular also calls this for posts that only move. These have to stay visible. */
  protected fadeOut({ target, animationComplete }: AnimationCallbackEvent): void {
    const id = Number((target as HTMLElement).dataset['post']);
    if (this.renderedPosts().some(({ newsfeedPostId }) => newsfeedPostId === id)) return animationComplete();
    const duration = parseFloat(getComputedStyle(target).getPropertyValue('--move')) || 0;
    target.animate({ opacity: 0 }, { duration, fill: 'forwards' }).onfinish = () => animationComplete();
  }

  protected async loadDataStart({ target }: { target: HTMLIonInfiniteScrollElement }): Promise<void> {
    const known = this.localNewsFeed().length;
    const size = this.windowSize();
    const { club } = this.currentClub();
    if (size < known) {
      this.postWindow.set({ club, size: Math.min(size + POSTS_PER_SCROLL, known) });
    } else if (this.newsfeed.posts.length) {
      this.postWindow.set({ club, size: size + POSTS_PER_SCROLL });
      await this.newsfeed.getOlder().catch((error: unknown) => {
        if (!(error instanceof RequestError)) throw error;
      });
    }
    setTimeout(() => void target.complete(), 500);
  }

  protected async startNewPost(): Promise<void> {
    await this.modals.open(newPost, {}, { cssClass: 'inset-growing-modal' });
  }

  /** Opens the upload for a post with many photos and videos, each with its own caption and tags. */
  protected async startUpload(): Promise<void> {
    const { MediaService } = await import('@app/vimbly/data/media.service');
    await this.injector.get(MediaService).createModal();
  }

  protected async openCard(
    cardData: NewsfeedPost,
    at: { commentsFocused?: boolean; itemIndex?: number } = {},
  ): Promise<void> {
    const inputs = {
      cardData,
      userFromMap: this.userMap().get(cardData.userAccountId),
      currentClub: this.currentClub(),
      ...at,
    };
    await this.modals.open(postDetail, inputs, this.isMobile ? sidePanel : wideScreenModalOptions(cardData));
  }

  protected async recordReaction(reaction: {
    newsfeedPostId: number;
    reactionTypeId: number;
  }): Promise<void> {
    await this.newsfeed.recordReaction(reaction.newsfeedPostId, reaction.reactionTypeId);
  }

  private measureCards(): Map<number, number> {
    const cards = [...this.element.querySelectorAll<HTMLElement>('[data-post]')];
    return new Map(cards.map((card) => [Number(card.dataset['post']), card.offsetHeight]));
  }

  private loadPanels(panels: Panel[]) {
    const parts = lazySignal(() => Promise.all(panels.map((load) => load())));
    return computed(() => parts() ?? []);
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
function firstPosts({ posts, count }: PostRange, before: readonly NewsfeedPost[] = []): NewsfeedPost[] {
  const shown = new Set(before.map(({ newsfeedPostId }) => newsfeedPostId));
  const places = posts.map(({ newsfeedPostId }, at) => (shown.has(newsfeedPostId) ? at + 1 : 0));
  return posts.slice(0, Math.max(count, ...places));
}

const randomBetween = (from: number, to: number) => from + Math.floor(Math.random() * (to - from + 1));
