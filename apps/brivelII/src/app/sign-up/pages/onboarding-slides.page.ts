/*
 * Shows the slides side by side in a scrolling element and derives the current slide from the
 * scroll position. After the modal has opened, it jumps to the start slide and sets the visible
 * index. From then on, scrolling updates that index, the first and last flags follow from it, and
 * an effect records each slide that comes into view. Buttons scroll by index, so they take the
 * same path as a swipe.
 */
import {
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  signal,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { GotoPageService } from '@app/home/data/goto-page.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { isLive } from '@common/members';
import type { ViewDidEnter } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { TeamEmailListComponent } from '../components/team-email-list.component';
import type { OnboardingSlide } from '../data/onboarding-slides';
import { OnboardingSlidesService } from '../data/onboarding-slides.service';

/** Shows the slides of the tour, each with a button that opens the feature. */
@Component({
  selector: 'app-onboarding-slides',
  imports: [ionic, ModalHeadComponent, SafePipe, TeamEmailListComponent, TranslatePipe],
  templateUrl: './onboarding-slides.page.html',
  styleUrl: './onboarding-slides.page.css',
})
export class OnboardingSlidesComponent extends ModalScreen<void> implements ViewDidEnter {
  private readonly pageOpener = inject(GotoPageService);
  private readonly onboardingSlidesService = inject(OnboardingSlidesService);
  private readonly tutorials = inject(TutorialOpenerService);

  readonly tutSlides = input.required<OnboardingSlide[]>();
  /** The index of the first slide. If it is after the last one, the tour starts from the beginning. */
  readonly startIndex = input(0);

  /**
   * Undefined until the labels arrive, which is why the list of teams below falls back to an empty
   * array.
   */
  private readonly contactLabels = toSignal(inject(ContactLabelService).currentContactLabels);
  /** The first few teams with an email address. The slide about chats shows these addresses. */
  protected readonly teams = computed(() => {
    const teamsWithEmail = (this.contactLabels() ?? []).filter(
      (label) => isLive(label) && label.displayTeam && label.emailUserName,
    );
    return teamsWithEmail.slice(0, 3);
  });

  private readonly slider = viewChild.required<ElementRef<HTMLElement>>('slider');
  /** The index of the visible slide. Undefined until the tour has scrolled to its first slide. */
  private readonly visibleIndex = signal<number | undefined>(undefined);
  /**
   * Uses the start slide until the tour has scrolled, so the first and last flags are already
   * right before that. It may refer to a field declared further down, because a computed signal
   * runs only when it is read.
   */
  protected readonly activeIndex = computed(() => this.visibleIndex() ?? this.validStartIndex());
  protected readonly isFirst = computed(() => this.activeIndex() === 0);
  protected readonly isLast = computed(() => this.activeIndex() === this.tutSlides().length - 1);
  /**
   * With 5 slides, a start index of 4 is kept and 5 becomes 0.
   */
  private readonly validStartIndex = computed(() =>
    this.startIndex() < this.tutSlides().length ? this.startIndex() : 0,
  );

  constructor() {
    super();
    effect(() => {
      // Index -1 finds no slide, so nothing is recorded before the tour has reached its first one.
      // Scrolling within the same slide sets an equal index, which doesn't run the effect again.
      const visibleSlide = this.tutSlides()[this.visibleIndex() ?? -1];
      if (visibleSlide) {
        void this.onboardingSlidesService.record(visibleSlide.label);
      }
    });
  }

  /**
   * The jump depends on the width of the slider, which is measurable only once the modal is laid
   * out.
   */
  ionViewDidEnter(): void {
    this.goToActive();
  }

  private goToActive(): void {
    const startIndex = this.validStartIndex();
    // The jump must be instant. A smooth scroll would pass the slides before the start slide, and
    // they would be recorded as seen.
    this.scrollToSlide(startIndex, 'instant');
    this.visibleIndex.set(startIndex);
  }

  /** Called while the person scrolls to another slide. */
  protected slideChange(): void {
    const { scrollLeft, clientWidth: slideWidth } = this.slider().nativeElement;
    const hasStarted = this.visibleIndex() !== undefined;
    // Scroll events before the first jump are ignored. A width of 0, as in a hidden element, would
    // give NaN or Infinity as the index.
    if (hasStarted && slideWidth) {
      // The index changes halfway between two slides. With a width of 375, a position of 560 gives
      // 1.49 and so slide 1, while 570 gives 1.52 and so slide 2.
      this.visibleIndex.set(Math.round(scrollLeft / slideWidth));
    }
  }

  protected scrollToSlide(index: number, behavior: ScrollBehavior = 'smooth'): void {
    const slider = this.slider().nativeElement;
    const slideWidth = slider.clientWidth;
    // The reverse of the calculation in slideChange: slide 2 with a width of 375 starts at 750.
    slider.scrollTo({ left: index * slideWidth, behavior });
  }

  /** Opens the feature that this slide is about. */
  protected async doCTA(slide: OnboardingSlide): Promise<void> {
    // The tour closes first, so that the feature doesn't open underneath the modal.
    await this.close();
    await this.pageOpener.open(slide.link);
  }

  protected async openHelp(slide: OnboardingSlide): Promise<void> {
    await this.tutorials.openTutorial(slide.helpCenter, '');
  }

  protected async skip(): Promise<void> {
    // Takes the place of a slide's label in the record. Closing doesn't wait for it.
    void this.onboardingSlidesService.record('dismissed');
    await this.close();
  }
}
