/*
 * Renders one entry of the feed and reports what people do with it. Computed signals derive from
 * `cardData` and `postItems` what the card shows and whether it can be opened. Opening and
 * reacting are emitted to the parent, while the menu, the info text, sharing and watched reels go
 * straight to services. The host listens for clicks on the whole card, so handlers of inner
 * controls such as the menu stop the event first.
 */
import { NgComponentOutlet } from '@angular/common';
import { Component, computed, inject, input, output } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AREA_SLOTS } from '@app/area-slots';
import { ShareService } from '@app/platform/data/share.service';
import { ReelsPlayerComponent } from '@app/shared/components/reels-player.component';
import { ActionsAndAttributesService } from '@app/shared/data/actions-and-attributes.service';
import type { Reel } from '@app/shared/data/media/reels.service';
import { MoreInfoService } from '@app/shared/data/more-info.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Environment } from '@common/environment';
import type { NewsfeedPost, PostItem } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map, of, switchMap, take } from 'rxjs';
import { isMembersPost, isSocialMediaPost, isValidId } from '../data/newsfeed-posts';
import { NewsfeedService } from '../data/newsfeed.service';
import type { Author } from '../data/post-authors.service';
import { countReactions, type ReactionType } from '../data/reactions';
import { IntroSliderComponent } from './intro-slider.component';
import { LinkPreviewComponent } from './link-preview.component';
import { NewsfeedPostItemComponent } from './newsfeed-post-item.component';
import { NewsfeedReactionComponent } from './newsfeed-reaction.component';
import { PostCaptionComponent } from './post-caption.component';
import { PostEventFixtureComponent } from './post-event-fixture.component';
import { PostHeadComponent } from './post-head.component';

/** The names of the recorded actions begin with this, followed by the reel's id. */
const WATCHED_REEL_PREFIX = 'watchedReel';
/** The space below a card, which isn't a part of its own height. */
const CARD_MARGIN = 20;

/**
 * A post from the club's social media, a card that the app adds itself, or a member's post that is shown on its own.
 */
@Component({
  selector: 'app-newsfeed-card',
  imports: [
    ionic,
    IntroSliderComponent,
    LinkPreviewComponent,
    NewsfeedPostItemComponent,
    NgComponentOutlet,
    PostCaptionComponent,
    PostEventFixtureComponent,
    PostHeadComponent,
    ReelsPlayerComponent,
    TranslatePipe,
  ],
  templateUrl: './newsfeed-card.component.html',
  styleUrl: './newsfeed-card.component.css',
  host: {
    class: 'card',
    '[id]': 'index()',
    '[class.made]': 'cardData().productSlider || cardData().brivelReels',
    '[class.products]': 'cardData().productSlider',
    '[style.min-block-size.px]': 'minHeight()',
    '[attr.tabindex]': 'canOpen() ? 0 : null',
    '(keydown.enter)': 'openOnEnter($event)',
    '(click)': 'openCardDetail()',
  },
})
export class NewsfeedCardComponent {
  private readonly userActions = inject(UserActionService);
  private readonly moreInfo = inject(MoreInfoService);
  private readonly newsfeed = inject(NewsfeedService);
  private readonly popovers = inject(PopoverController);
  private readonly sharing = inject(ShareService);

  readonly cardData = input.required<NewsfeedPost>();
  readonly postItems = input.required<PostItem[]>();
  readonly userFromMap = input<Author>();
  readonly currentClub = input.required<ClubRecord>();
  readonly currentUserId = input.required<number>();
  readonly voucherAdmin = input(false);
  readonly index = input(0);
  /** False in a report, where the post is only shown for reference. */
  readonly showCardOptions = input(true);
  readonly openCard = output<void>();
  readonly recordReaction = output<{ newsfeedPostId: number; reactionTypeId: number }>();

  protected readonly isWrittenByMember = computed(() => isMembersPost(this.cardData()));
  /**
   * Cards with products or reels have no head. `canOpen` builds on this, so they can't be opened
   * either.
   */
  protected readonly hasHead = computed(() => !this.cardData().productSlider && !this.cardData().brivelReels);
  /**
   * A stored height of 320 gives a minimum of 300 pixels. If the height is missing or 0, the
   * result is undefined and no minimum is set.
   */
  protected readonly minHeight = computed(() => {
    const { calculatedHeight } = this.cardData();
    return calculatedHeight ? calculatedHeight - CARD_MARGIN : undefined;
  });
  /**
   * The pictures and videos to show. A post from social media only shows the first one if it contains something that was
   * uploaded to the app.
   */
  protected readonly items = computed(() => {
    const items = this.postItems();
    // Only the first two items are checked. An upload in third place doesn't shorten the list.
    const hasUpload = items.slice(0, 2).some((item) => isValidId(item.customPracticeId));
    const showsOnlyFirst = isSocialMediaPost(this.cardData()) && hasUpload;
    return showsOnlyFirst ? items.slice(0, 1) : items;
  });
  protected readonly hasFixture = computed(
    () => isValidId(this.cardData().eventFixtureId) && !!this.currentClub().club,
  );
  protected readonly reactions = computed(() => countReactions(this.cardData().userReactions));

  /**
   * Takes the loader of the first area that offers products. If there is none, `products` stays
   * undefined.
   */
  private readonly loadProducts = inject(AREA_SLOTS).find(({ feed }) => feed?.products)?.feed?.products;
  /** The row with the club's products. Few cards have one, so it is only loaded for these. */
  protected readonly products = toSignal(
    toObservable(this.cardData).pipe(
      filter(({ productSlider }) => !!productSlider),
      take(1),
      switchMap(() => this.loadProducts?.() ?? of(undefined)),
    ),
  );
  /**
   * Undefined means that the actions haven't loaded yet, whereas an empty list means that no reel
   * has been watched.
   */
  protected readonly watchedBrivelReels = toSignal(
    inject(ActionsAndAttributesService).actionsAndAttributes.pipe(
      map((loaded) => (loaded ? watchedReelIds(loaded.actions) : undefined)),
    ),
  );

  /**
   * Decides about the tab stop, the Enter key and the click together, so a card that can't be
   * opened doesn't take the keyboard focus either.
   */
  protected readonly canOpen = computed(() => this.hasHead() && !this.cardData().brivelPost);

  /**
   * Returns nothing on purpose: if a listener returns false, Angular prevents the default action, and the buttons
   * inside would ignore the key.
   */
  protected openOnEnter({ target, currentTarget }: Event): void {
    // Enter also bubbles up from the buttons and links inside. Only when the card itself has the
    // focus are both targets the same, so pressing Enter on an inner button doesn't open the post
    // as well.
    if (target === currentTarget) {
      this.openCardDetail();
    }
  }

  /**
   * Clicks reach this even on cards that can't be opened, because the host listener is always
   * attached. The check therefore has to be here.
   */
  protected openCardDetail(): void {
    if (this.canOpen()) {
      this.openCard.emit();
    }
  }

  protected async reactMenu(event: Event): Promise<void> {
    // Without this, the click would bubble to the host and open the post behind the popover.
    event.stopPropagation();
    const { newsfeedPostId } = this.cardData();
    // The popover is created outside this card's template, so it can't bind to an output. It gets
    // this callback instead, which adds the post's id to the chosen reaction and emits both to the
    // parent.
    const react = ({ reactionTypeId }: ReactionType) =>
      this.recordReaction.emit({ newsfeedPostId, reactionTypeId });
    // Passing the event lets Ionic place the popover next to the element that was tapped.
    const popover = await this.popovers.create({
      component: NewsfeedReactionComponent,
      componentProps: { newsfeedPostId, react },
      event,
      cssClass: 'reactions',
    });
    await popover.present();
  }

  protected async openMenu(event: Event): Promise<void> {
    event.stopPropagation();
    await this.newsfeed.cardOptions(this.cardData(), this.currentUserId(), this.voucherAdmin());
  }

  protected async showInfo(event: Event): Promise<void> {
    event.stopPropagation();
    await this.moreInfo.moreInfo(event, {
      heading: 'home.newsfeed.reels',
      message: 'home.newsfeed.reelsInfo',
    });
  }

  /**
   * The reel's id becomes part of the action's name, so each reel is recorded separately: id 42
   * gives `watchedReel42`. `watchedReelIds` reads the names back, so both have to use the same
   * prefix.
   */
  protected recordViewed({ customPracticeId }: Reel): void {
    this.userActions.recordOnce(`${WATCHED_REEL_PREFIX}${customPracticeId}`);
  }

  protected async shareThis({ title, helpLink }: Reel): Promise<void> {
    // A relative `helpLink` is resolved against `webHost`, while an absolute one ignores it. `||`
    // also skips an empty link, so the public site is used next and finally `webHost` itself.
    const { href } = new URL(helpLink || Environment.publicSite || '', Environment.webHost);
    await this.sharing.shareWithOptions({ title, url: href });
  }
}

/**
 * Reverses the naming in `recordViewed`. Other actions are dropped, and the 11 characters of the
 * prefix are cut off, so `watchedReel42` becomes `42`. The ids stay texts, which matters when they
 * are compared with numeric ids.
 */
function watchedReelIds(actions: readonly { name: string }[]): string[] {
  const watchActions = actions.filter(({ name }) => name.startsWith(WATCHED_REEL_PREFIX));
  return watchActions.map(({ name }) => name.slice(WATCHED_REEL_PREFIX.length));
}
