/*
 * Derives the progress in the tour from two sources: the slides, which are requested again for
 * each club that is emitted, and the label of the last seen slide. The card, its step text and its
 * bars all follow from these signals. A click only emits `opened`, so the parent decides what
 * happens next.
 */
import { Component, computed, inject, output } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UserAccountService } from '@app/session/data/user-account.service';
import { OnboardingSlidesService } from '@app/sign-up/data/onboarding-slides.service';
import { DAY_MS } from '@common/time';
import { TranslatePipe } from '@ngx-translate/core';
import { from, switchMap } from 'rxjs';

const NEW_CLUB_MS = 14 * DAY_MS;

/** Shows an administrator's progress in the tour of the app. It disappears when the tour is finished or dismissed. */
@Component({
  selector: 'app-onboarding-card',
  imports: [TranslatePipe],
  template: `
    @if (isVisible()) {
      <button type="button" class="card" (click)="opened.emit()">
        <strong>{{ (isNewClub() ? 'sideMenu.tour.newClub' : 'sideMenu.tour.club') | translate }}</strong>
        <span class="soft">{{
          'sideMenu.tour.step' | translate: { step: seenSlideCount() + 1, count: slides().length + 1 }
        }}</span>
        <span class="steps" aria-hidden="true">
          @for (slide of slides(); track slide.label) {
            <i [class.done]="$index < seenSlideCount()"></i>
          }
        </span>
      </button>
    }
  `,
  styles: `
    .card {
      display: grid;
      gap: var(--space-1);
      inline-size: 100%;
      text-align: start;
    }
    strong {
      font: var(--text-name);
    }
    .steps {
      display: flex;
      gap: 4px;
      margin-block-start: var(--space-1);
    }
    i {
      flex: 1;
      block-size: 6px;
      border-radius: var(--radius-round);
      background: var(--sunk);
    }
    .done {
      background: var(--first-text);
    }
  `,
})
export class OnboardingCardComponent {
  private readonly account = inject(UserAccountService);
  private readonly tour = inject(OnboardingSlidesService);

  readonly opened = output();

  /**
   * With `requireSync`, the source must emit as soon as it is subscribed to, or Angular throws an
   * error. In return, the signal is never undefined for lack of a first value.
   */
  private readonly club = toSignal(this.account.clubService.currentClub, { requireSync: true });
  private readonly lastSeenSlide = toSignal(this.tour.lastSeenSubject, { requireSync: true });
  protected readonly slides = toSignal(
    this.account.clubService.currentClub.pipe(switchMap(() => from(this.tour.getSlides('sideMenu')))),
    { initialValue: [] },
  );
  /** The number of slides that the person has seen. */
  protected readonly seenSlideCount = computed(
    () => this.slides().findIndex(({ label }) => label === this.lastSeenSlide()) + 1,
  );
  /**
   * With 5 slides and the third one seen last, 3 < 5 shows the card at step 4 of 6. After the
   * fifth, 5 < 5 hides it, as does 0 < 0 before the slides arrive. An unknown label counts as 0
   * seen slides, so 'dismissed' needs its own check.
   */
  protected readonly isVisible = computed(
    () => this.lastSeenSlide() !== 'dismissed' && this.seenSlideCount() < this.slides().length,
  );
  /**
   * The clock isn't a signal, so this is calculated again only when the club changes, not when the
   * 14 days run out.
   */
  protected readonly isNewClub = computed(() => Date.now() - this.club().createdDateTimestamp < NEW_CLUB_MS);
}
