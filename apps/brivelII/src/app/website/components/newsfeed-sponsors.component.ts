/*
 * Loads the sponsors of the current club and moves a scrollable row of slides so that one of them
 * is in the middle. The position lives in the scroll container: `showSlide` only scrolls, and
 * `updateCurrentSlide` reads the position back into `currentIndex`. The timer takes its next step
 * from that index, so the two have to work together for the slides to advance. Setting `touched`
 * stops the steps but not the timer.
 */
import {
  afterRenderEffect,
  Component,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { toSafeImageUrl } from '@app/platform/data/urls';
import type { ClubRecord } from '@common/wire/session';
import type { Sponsor } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { sponsorUrl } from '../data/site-links';
import { SponsorsService } from '../data/sponsors.service';

const SLIDE_DURATION_MS = 1500;

/**
 * Shows the club's sponsors one after another. The slides stop moving once somebody touches them, and never move if the
 * person prefers reduced motion.
 */
@Component({
  selector: 'app-newsfeed-sponsors',
  imports: [TranslatePipe],
  templateUrl: './newsfeed-sponsors.component.html',
  styleUrl: './newsfeed-sponsors.component.css',
})
export class NewsfeedSponsorsComponent {
  private readonly sponsors = inject(SponsorsService);

  readonly currentClub = input.required<ClubRecord>();

  private readonly slides = viewChild<ElementRef<HTMLElement>>('slides');
  /** The sponsors, with headline sponsors first. Undefined until they are loaded. */
  protected readonly data = toSignal(
    toObservable(this.currentClub).pipe(
      switchMap(async (club) => {
        // `switchMap` drops the answer for a previous club if the club changes before it arrives.
        const sponsors = await this.sponsors.getCachedSponsors(club);
        // Both lists must be there. Empty lists count as loaded, so a club without sponsors gives
        // an empty array rather than undefined.
        const areLoaded = !!sponsors?.headline && !!sponsors.secondary;
        return areLoaded ? [...sponsors.headline, ...sponsors.secondary] : undefined;
      }),
    ),
  );
  protected readonly currentIndex = signal(1);
  protected readonly touched = signal(false);
  protected readonly imageUrl = toSafeImageUrl;

  constructor() {
    // Waits until the slides are rendered, as their sizes are needed for centring. It runs again
    // when other sponsors arrive, but doesn't read `currentIndex`, so scrolling never throws the
    // person back to the start.
    afterRenderEffect(() => {
      const areSlidesVisible = !!this.slides() && !!this.data()?.length;
      if (areSlidesVisible) {
        this.showSlide(1, 'instant');
      }
    });
    const prefersReducedMotion = matchMedia('(prefers-reduced-motion: reduce)').matches;
    if (!prefersReducedMotion) {
      const timer = setInterval(() => this.showNextSlide(), SLIDE_DURATION_MS);
      // Without this the interval would go on after the component is gone.
      inject(DestroyRef).onDestroy(() => clearInterval(timer));
    }
  }

  private showNextSlide(): void {
    const slideCount = this.data()?.length ?? 0;
    if (!this.touched() && slideCount > 1) {
      // The remainder leads from the last slide back to the first: with 3 slides, index 2 is
      // followed by (2 + 1) % 3 = 0.
      this.showSlide((this.currentIndex() + 1) % slideCount);
    }
  }

  protected readonly sponsorUrl = (sponsor: Sponsor) => sponsorUrl(sponsor, this.currentClub());

  protected showSlide(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const container = this.slides()?.nativeElement;
    if (!container) return;

    const lastIndex = container.children.length - 1;
    // The limit matters for a single sponsor, where the start index 1 becomes 0. Without any
    // slides the index is -1, no element is found, and the next check ends the method.
    const slide = container.children[Math.min(index, lastIndex)];
    if (!(slide instanceof HTMLElement)) return;

    // Half of the free width goes to each side. In a container of 300 px, a slide of 200 px at
    // offset 400 leaves 50 px per side, so the container scrolls to 350.
    const spaceBesideSlide = (container.clientWidth - slide.offsetWidth) / 2;
    container.scrollTo({ left: slide.offsetLeft - spaceBesideSlide, behavior });
  }

  /** Finds out which slide is in the middle after somebody has scrolled. */
  protected updateCurrentSlide(): void {
    const container = this.slides()?.nativeElement;
    if (!container) return;

    const middle = container.scrollLeft + container.clientWidth / 2;
    // Measures how far the middle of each slide is from the middle of the visible area. Scrolled
    // to 350 in a container of 300 px, the visible middle is 500, which is also the middle of a
    // 200 px slide at offset 400, so its distance is 0. Children that aren't HTML elements get
    // Infinity to keep the indexes aligned with `children`.
    const distances = Array.from(container.children, (slide) => {
      if (!(slide instanceof HTMLElement)) return Infinity;
      const slideMiddle = slide.offsetLeft + slide.offsetWidth / 2;
      return Math.abs(slideMiddle - middle);
    });
    // If two slides are equally far away, the first one wins.
    this.currentIndex.set(distances.indexOf(Math.min(...distances)));
  }
}
