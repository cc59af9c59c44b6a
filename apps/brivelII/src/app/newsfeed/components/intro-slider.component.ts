/*
 * Draws one of two rows of cards that scroll sideways: a tour with slides from a service, or a
 * fixed welcome. `showsTour` decides both which row is drawn and whether the slides are loaded at
 * all. Tapping a slide opens a modal with the whole list, starting at that slide. Clicks stop at
 * the host element, so handlers on surrounding elements do not react to them.
 */
import { Component, computed, inject, input, resource } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { OnboardingSlidesService } from '@app/sign-up/data/onboarding-slides.service';
import { onboardingSlides } from '@app/sign-up/sign-up.screens';
import { TranslatePipe } from '@ngx-translate/core';

/** Shown in a newsfeed with few posts: it welcomes members, and shows administrators what the app can do. */
@Component({
  selector: 'app-intro-slider',
  imports: [ionic, TranslatePipe],
  template: `
    @if (showsTour()) {
      <p>{{ 'introSlides.features' | translate }}</p>
      <ul tabindex="0">
        @for (slide of slides.value(); track slide.label) {
          <li>
            <button type="button" (click)="openSlide(slide.label)">
              <img [src]="slide.image" alt="" loading="lazy" />
              <h3>{{ slide.dashMessage | translate }}</h3>
              <span>{{ slide.dashCTA | translate }}</span>
            </button>
          </li>
        }
      </ul>
    } @else {
      <p>{{ 'introSlides.playerWelcome' | translate }}</p>
      <ul tabindex="0">
        @for (icon of icons; track icon) {
          <li>
            <span class="avatar"><ion-icon [name]="icon" /></span>
            <h3>{{ 'introSlides.' + 'slide' + ($index + 1) + 'Head' | translate }}</h3>
            <p>{{ 'introSlides.' + 'slide' + ($index + 1) + 'Msg' | translate }}</p>
          </li>
        }
      </ul>
    }
  `,
  styles: `
    ul {
      display: flex;
      gap: var(--space-3);
      margin: var(--space-3) calc(-1 * var(--space-4)) 0;
      padding-inline: var(--space-4);
      overflow-x: auto;
      scroll-snap-type: x mandatory;
      scroll-padding: var(--space-4);
      scrollbar-width: none;
    }
    li {
      flex: none;
      display: grid;
      align-content: start;
      gap: var(--space-2);
      inline-size: min(78%, 320px);
      padding: var(--space-4);
      border-radius: var(--radius-control);
      background: var(--sunk);
      scroll-snap-align: start;
    }
    h3 {
      font: var(--text-name);
    }
    li p {
      color: var(--ink-soft);
      font: var(--text-small);
    }
    button {
      display: grid;
      justify-items: start;
      gap: var(--space-2);
      text-align: start;
    }
    img {
      justify-self: center;
      block-size: 120px;
      max-inline-size: 100%;
      object-fit: contain;
    }
    button span {
      color: var(--first-text);
      font: var(--text-small);
      font-weight: 650;
    }
  `,
  host: { '(click)': '$event.stopPropagation()' },
})
export class IntroSliderComponent {
  private readonly modals = inject(ModalService);
  private readonly onboardingSlides = inject(OnboardingSlidesService);

  /** Shows a tour of the app's features instead of the welcome. */
  readonly features = input(false);
  private readonly rights = inject(RightsService).rights;
  /** Only people who can set up the club get the tour. */
  protected readonly showsTour = computed(() => this.features() && this.rights().canSetUpClub);

  protected readonly slides = resource({
    // A resource stays idle while its params are undefined. Plain `false` would count as a value
    // and start the loader, so members who get the welcome would load slides they do not see.
    params: () => this.showsTour() || undefined,
    loader: () => this.onboardingSlides.getSlides(),
  });
  /**
   * The position in this list selects the texts: the first icon goes with `slide1Head` and
   * `slide1Msg`, the fifth with `slide5Head` and `slide5Msg`. A further icon needs its own pair of
   * translations. The names must differ, because the template tracks the cards by them.
   */
  protected readonly icons = [
    'calendar-outline',
    'chatbubbles-outline',
    'people-outline',
    'newspaper-outline',
    'gift-outline',
  ];

  protected async openSlide(label: string): Promise<void> {
    // The value is undefined until the slides have loaded. A slide can be tapped only after that,
    // so the empty list mainly satisfies the type.
    const tutSlides = this.slides.value() ?? [];
    // The label identifies a slide, here and in the template's `track`, so labels have to be
    // unique. Tapping the third slide gives 2; if two slides shared a label, the first of them
    // would open.
    const startIndex = tutSlides.findIndex((slide) => slide.label === label);
    await this.modals.open(onboardingSlides, { tutSlides, startIndex }, { cssClass: 'fullHeight480' });
  }
}
