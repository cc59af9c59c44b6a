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
        const list = await this.sponsors.getCachedSponsors(club);
        return list?.headline && list.secondary ? [...list.headline, ...list.secondary] : undefined;
      }),
    ),
  );
  protected readonly currentIndex = signal(1);
  protected readonly touched = signal(false);
  protected readonly imageUrl = toSafeImageUrl;

  constructor() {
    afterRenderEffect(() => {
      if (this.slides() && this.data()?.length) {
        this.showSlide(1, 'instant');
      }
    });
    const still = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const timer = setInterval(() => {
      const count = this.data()?.length ?? 0;
      if (!still && !this.touched() && count > 1) {
        this.showSlide((this.currentIndex() + 1) % count);
      }
    }, SLIDE_DURATION_MS);
    inject(DestroyRef).onDestroy(() => clearInterval(timer));
  }

  protected readonly sponsorUrl = (sponsor: Sponsor) => sponsorUrl(sponsor, this.currentClub());

  protected showSlide(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const list = this.slides()?.nativeElement;
    const slide = list?.children[Math.min(index, list.children.length - 1)];
    if (!list || !(slide instanceof HTMLElement)) return;
    const left = slide.offsetLeft - (list.clientWidth - slide.offsetWidth) / 2;
    list.scrollTo({ left, behavior });
  }

  protected updateCurrentSlide(): void {
    const list = this.slides()?.nativeElement;
    if (!list) return;

    const middle = list.scrollLeft + list.clientWidth / 2;
    const distance = (slide: Element) =>
      slide instanceof HTMLElement ? Math.abs(slide.offsetLeft + slide.offsetWidth / 2 - middle) : Infinity;
    const distances = [...list.children].map(distance);
    this.currentIndex.set(distances.indexOf(Math.min(...distances)));
  }
}
