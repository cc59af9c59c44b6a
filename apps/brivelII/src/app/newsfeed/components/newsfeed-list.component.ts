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
import { besideComments, isMembersPost } from '../data/newsfeed-posts';
import { NewsfeedUtilsService } from '../data/newsfeed-utils.service';
import { NewsfeedService } from '../data/newsfeed.service';
import { newPost, postDetail } from '../newsfeed.screens';
import { NewsfeedCardComponent } from './newsfeed-card.component';
import { PostViewComponent } from './post-view.component';

const FIRST = 5;
/** Frames in which a post that came late takes its size. */
const SETTLING = 20;
const MORE = 10;
/** The post before which the club's advert stands. */
const ADVERT = 1;

/** The club's newsfeed on the first page: a few posts, and more as the person scrolls. */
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
  private readonly slots = inject(AREA_SLOTS).flatMap(({ feed }) => feed ?? []);
  protected readonly injector = inject(Injector);
  private readonly isMobile = inject(ResolutionService).isMobileResolution;

  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly userMap = toSignal(this.newsfeed.userMap, { requireSync: true });
  private readonly view = toSignal(this.newsfeed.watchNewsFeed(), { requireSync: true });

  private readonly localNewsFeed = computed(() =>
    this.view().feedPosts.filter(({ deleted }) => deleted === -1),
  );
  /** Starts anew in each club. */
  private readonly window = signal({ club: '', size: FIRST });
  private readonly windowSize = computed(() =>
    this.window().club === this.currentClub().club ? this.window().size : FIRST,
  );
  protected readonly brivelNewsFeed = linkedSignal<Wanted, NewsfeedPost[]>({
    source: () => ({ posts: this.localNewsFeed(), size: this.windowSize() }),
    computation: (wanted, before) => firstOf(wanted, before?.value),
  });
  /** A slow phone draws them one after another, so that no tap waits for all of them. */
  private readonly drawn = signal(1);
  protected readonly cards = linkedSignal<Wanted, NewsfeedPost[]>({
    source: () => ({ posts: this.brivelNewsFeed(), size: this.drawn() }),
    computation: (wanted, before) => firstOf(wanted, before?.value),
  });
  /** All that there was is deleted. */
  protected readonly doneLoading = computed(
    () => this.view().feedPosts.length > 2 && !this.localNewsFeed().length,
  );

  /** Undefined while the first posts are on their way, false when they can't be had. */
  protected readonly known = computed(() =>
    this.brivelNewsFeed().length || this.doneLoading() ? true : this.view().failed ? false : undefined,
  );

  protected again(): void {
    void this.newsfeed.refreshNewsFeed().catch((error: unknown) => {
      if (!(error instanceof RequestError)) throw error;
    });
  }

  protected readonly prompts = this.load(this.slots.flatMap(({ prompts }) => prompts ?? []));
  private readonly leaderboard = this.load(this.slots.flatMap(({ leaderboard }) => leaderboard ?? []));
  private readonly adverts = this.load(this.slots.flatMap(({ advert }) => advert ?? []));
  private readonly sponsors = this.load([newsfeedSponsors as Panel]);

  private readonly labels = toSignal(inject(ContactLabelService).currentContactLabels);
  protected readonly canPost = computed(
    () =>
      this.currentUser().userAccountId > 0 &&
      this.newsfeedUtils.postPermission(this.labels() ?? [], this.currentUser(), this.currentClub()),
  );

  private readonly clubCode = computed(() => this.currentClub().club);
  /** Drawn once for each club: where the feed makes room for others. */
  private readonly places = computed(() => ({
    club: this.clubCode(),
    advert: ADVERT,
    sponsors: between(2, 7),
    leaderboard: between(1, 5),
  }));
  /** Before which posts that is. New ones on top don't move it past what somebody reads. */
  private readonly rooms = linkedSignal<{ places: Places; posts: readonly NewsfeedPost[] }, Rooms>({
    source: () => ({ places: this.places(), posts: this.cards() }),
    computation: ({ places, posts }, before) => {
      const known = before?.source.places === places ? before.value : undefined;
      // In a young club with a few posts, all blocks stand before the last one at the latest.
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
      const { length } = this.cards();
      if (length === this.brivelNewsFeed().length) return this.drawn.set(this.windowSize());
      const next = setTimeout(() => this.drawn.set(length + 1));
      onCleanup(() => clearTimeout(next));
    });
    effect(() => {
      const [newest] = this.cards();
      untracked(() => this.keepInPlace(newest));
    });
    afterNextRender(
      () =>
        void this.element
          .closest('ion-content')
          ?.getScrollElement()
          .then((scroller) => (this.scroller = scroller)),
    );
    inject(DestroyRef).onDestroy(() => this.newsfeed.updateCalculatedHeights(this.heights()));
  }

  private scroller?: HTMLElement;

  /** Posts of other networks come late, and take their place among those that somebody reads by then. */
  private keepInPlace(newest?: NewsfeedPost): void {
    const { scroller } = this;
    // Who has just posted something wants to see it.
    const isOwn = newest?.userAccountId === this.currentUser().userAccountId;
    if (!scroller?.scrollTop || isOwn) return;

    const middle = innerHeight / 2;
    const card = [...this.element.querySelectorAll('[data-post]')].find(
      (other) => other.getBoundingClientRect().bottom > middle,
    );
    const top = card?.getBoundingClientRect().top ?? innerHeight;
    if (!card || top >= innerHeight) return;

    let own: number | undefined;
    // A new post grows for some frames more. Whoever scrolls by then goes on from where they are.
    const settle = (frames: number) => {
      if (!card.isConnected || (own !== undefined && own !== scroller.scrollTop)) return;
      scroller.scrollTop += card.getBoundingClientRect().top - top;
      own = scroller.scrollTop;
      if (frames) {
        requestAnimationFrame(() => settle(frames - 1));
      }
    };
    afterNextRender(() => settle(SETTLING), { injector: this.injector });
  }

  /** What stands before the post. */
  protected blocksAt({ newsfeedPostId: id }: NewsfeedPost): Type<unknown>[] {
    const { partnerData, sitesData } = this.currentClub();
    const { advert, sponsors, leaderboard } = this.rooms();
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

  /** Fades out. What only makes room for another post comes by here, too, and stays. */
  protected leave({ target, animationComplete }: AnimationCallbackEvent): void {
    const id = Number((target as HTMLElement).dataset['post']);
    if (this.cards().some(({ newsfeedPostId }) => newsfeedPostId === id)) return animationComplete();
    const duration = parseFloat(getComputedStyle(target).getPropertyValue('--move')) || 0;
    target.animate({ opacity: 0 }, { duration, fill: 'forwards' }).onfinish = () => animationComplete();
  }

  protected async loadDataStart({ target }: { target: HTMLIonInfiniteScrollElement }): Promise<void> {
    const known = this.localNewsFeed().length;
    const size = this.windowSize();
    const { club } = this.currentClub();
    if (size < known) {
      this.window.set({ club, size: Math.min(size + MORE, known) });
    } else if (this.newsfeed.posts.length) {
      this.window.set({ club, size: size + MORE });
      await this.newsfeed.getOlder().catch((error: unknown) => {
        if (!(error instanceof RequestError)) throw error;
      });
    }
    setTimeout(() => void target.complete(), 500);
  }

  protected async startNewPost(): Promise<void> {
    await this.modals.open(newPost, {}, { cssClass: 'inset-growing-modal' });
  }

  /** Many photos and videos, with captions and tags of their own. */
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
    await this.modals.open(postDetail, inputs, this.isMobile ? sidePanel : besideComments(cardData));
  }

  protected async recordReaction(reaction: {
    newsfeedPostId: number;
    reactionTypeId: number;
  }): Promise<void> {
    await this.newsfeed.recordReaction(reaction.newsfeedPostId, reaction.reactionTypeId);
  }

  private heights(): Map<number, number> {
    const cards = [...this.element.querySelectorAll<HTMLElement>('[data-post]')];
    return new Map(cards.map((card) => [Number(card.dataset['post']), card.offsetHeight]));
  }

  private load(panels: Panel[]) {
    const parts = lazySignal(() => Promise.all(panels.map((load) => load())));
    return computed(() => parts() ?? []);
  }
}

type Block = 'advert' | 'sponsors' | 'leaderboard';
type Places = Record<Block, number>;
type Rooms = Record<Block, number | undefined>;

interface Wanted {
  posts: NewsfeedPost[];
  size: number;
}

/** What comes on top pushes nothing out at the foot: somebody may be looking at it. */
function firstOf({ posts, size }: Wanted, before: readonly NewsfeedPost[] = []): NewsfeedPost[] {
  const shown = new Set(before.map(({ newsfeedPostId }) => newsfeedPostId));
  const places = posts.map(({ newsfeedPostId }, at) => (shown.has(newsfeedPostId) ? at + 1 : 0));
  return posts.slice(0, Math.max(size, ...places));
}

const between = (from: number, to: number) => from + Math.floor(Math.random() * (to - from + 1));
