/*
 * Turns the member list into two sets of chart slices and shows them side by side in a scrolling
 * strip. The scroll position decides which slide is current: swipes and arrow buttons both just
 * scroll, the scroll event updates the index, and the index then disables arrows at the ends and
 * starts a delayed highlight in the visible chart.
 */
import {
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  untracked,
  viewChild,
  viewChildren,
} from '@angular/core';
import { RingChartComponent } from '@app/shared/components/ring-chart.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Contact } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { dataFromMembers, dataFromMembersAppInstalls } from '../data/club-usage';

/** Two charts: how often members open the app, and on which devices. */
@Component({
  selector: 'app-usage-charts',
  imports: [ionic, RingChartComponent, TranslatePipe],
  template: `
    <div #slides class="slides" [class.swiped]="!hasArrows()" (scroll)="updateSlideIndex()">
      @for (chart of charts(); track chart.title) {
        <section class="card">
          <h2>{{ 'manageClub.membersCenter.' + chart.title | translate }}</h2>
          @if (chart.slices; as slices) {
            <app-ring-chart [slices]="slices" />
          } @else {
            <ion-skeleton-text aria-busy="true" />
            <ion-skeleton-text aria-busy="true" />
          }
        </section>
      }
    </div>
    @if (hasArrows()) {
      <p>
        <ion-button
          fill="clear"
          size="small"
          [disabled]="isStart()"
          [attr.aria-label]="'membersCenter.usage.back' | translate"
          (click)="showSlide(-1)"
        >
          <ion-icon slot="icon-only" name="chevron-back" />
        </ion-button>
        <ion-button
          fill="clear"
          size="small"
          [disabled]="isEnd()"
          [attr.aria-label]="'membersCenter.usage.next' | translate"
          (click)="showSlide(1)"
        >
          <ion-icon slot="icon-only" name="chevron-forward" />
        </ion-button>
      </p>
    }
  `,
  styles: `
    :host {
      display: block;
    }
    .slides {
      display: flex;
      gap: var(--space-3);
      overflow-x: auto;
      scroll-snap-type: x mandatory;
      scrollbar-width: none;
    }
    section {
      flex: 0 0 100%;
      display: grid;
      gap: var(--space-3);
      align-content: start;
      scroll-snap-align: start;
    }
    /* Leaves a part of the next slide visible. */
    .swiped section {
      flex-basis: calc(100% - 32px);
    }
    h2 {
      font: var(--kit-title);
    }
    ion-skeleton-text {
      block-size: 40px;
    }
    p {
      display: flex;
      justify-content: center;
    }
  `,
})
export class UsageChartsComponent {
  /**
   * Undefined means that the members are still to come, and placeholders are shown. An empty list
   * counts as loaded.
   */
  readonly members = input.required<readonly Contact[] | undefined>();
  /** Shows buttons to change the slide. On touch screens, people can swipe instead. */
  readonly hasArrows = input(true);

  /**
   * The titles are translation keys and also the `track` keys, so both slides stay in place when
   * the members change.
   */
  protected readonly charts = computed(() => {
    const members = this.members();
    return [
      { title: 'memberEngagement', slices: members && dataFromMembers(members) },
      { title: 'deviceUsage', slices: members && dataFromMembersAppInstalls(members) },
    ];
  });
  /**
   * Set only from the scroll position, so it can't disagree with what is on screen.
   */
  private readonly slideIndex = signal(0);
  protected readonly isStart = computed(() => this.slideIndex() === 0);
  protected readonly isEnd = computed(() => this.slideIndex() === this.charts().length - 1);

  private readonly slides = viewChild<ElementRef<HTMLElement>>('slides');
  /**
   * Matched to the slides by position. It is empty while placeholders are shown, and the effect
   * below runs again once the charts exist.
   */
  private readonly rings = viewChildren(RingChartComponent);
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    effect(() => {
      const chart = this.rings()[this.slideIndex()];
      // Drops the highlight planned for the previous slide, so that swiping on quickly doesn't
      // highlight a chart that has already left the view.
      clearTimeout(this.timer);
      if (chart) {
        const highlight = () => untracked(() => chart.highlightLargestSlice());
        this.timer = setTimeout(highlight, SLIDE_ANIMATION_MS);
      }
    });
    // Without this, a pending timer could still call a chart after the component is gone.
    inject(DestroyRef).onDestroy(() => clearTimeout(this.timer));
  }

  protected updateSlideIndex(): void {
    const slides = this.slides()?.nativeElement;
    // An element without a layout has a width of 0, and dividing by it would make the index NaN.
    if (slides?.clientWidth) {
      // The nearest slide wins: at a width of 400, a scroll position of 250 gives 0.625 and so
      // index 1. Rounding also absorbs the gap and the narrower slides of the swiped layout.
      this.slideIndex.set(Math.round(slides.scrollLeft / slides.clientWidth));
    }
  }

  protected showSlide(direction: 1 | -1): void {
    const slides = this.slides()?.nativeElement;
    const newIndex = this.slideIndex() + direction;
    // Leaves the index alone, because the scroll events that follow will update it.
    slides?.scrollTo({ left: newIndex * slides.clientWidth, behavior: 'smooth' });
  }
}

/** After this time, a slide has stopped moving. */
const SLIDE_ANIMATION_MS = 1000;
