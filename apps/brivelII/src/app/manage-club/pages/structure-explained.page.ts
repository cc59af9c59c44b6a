/*
 * Shows example rows of a club beside slides that can be swiped, and tells which rows the current
 * slide is about. The scroll position is the source of truth: updateIndex derives the index from
 * it, and scrollToSlide only moves the slider.
 */
import { Component, type ElementRef, inject, signal, viewChild } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';

/** An example of a small club. Each slide explains one type of row. */
const rows = [
  { name: 'club', depth: 0, icon: 'shield-outline' },
  { name: 'section', depth: 1, icon: 'albums-outline' },
  { name: 'squad', depth: 2, icon: 'people-outline' },
  { name: 'team', depth: 3, icon: 'shirt-outline' },
  { name: 'otherTeam', depth: 3, icon: 'shirt-outline' },
  { name: 'committee', depth: 1, icon: 'ribbon-outline' },
] as const;
/**
 * The names in shown have to match those in rows. An empty list, as in the first slide, stands for
 * all rows.
 */
const slides = [
  { name: 'start', shown: [] },
  { name: 'sections', shown: ['section'] },
  { name: 'teams', shown: ['team', 'otherTeam'] },
  { name: 'squads', shown: ['squad'] },
  { name: 'committees', shown: ['committee'] },
  { name: 'managers', shown: ['section', 'squad', 'team', 'otherTeam'] },
] as const;

/** Explains sections, squads, teams and groups. */
@Component({
  selector: 'app-structure-explained',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './structure-explained.page.html',
  styleUrl: './structure-explained.page.css',
})
export class StructureExplainedComponent extends ModalScreen<void> {
  protected readonly rows = rows;
  protected readonly slides = slides;
  protected readonly index = signal(0);
  private readonly slider = viewChild.required<ElementRef<HTMLElement>>('slider');

  constructor() {
    super();
    // Recorded on opening, so somebody who closes the modal at the first slide counts as having
    // seen it.
    inject(UserActionService).record('seenClubStuctureExplained');
  }

  protected isExplained(slide: (typeof slides)[number], name: string): boolean {
    return !slide.shown.length || (slide.shown as readonly string[]).includes(name);
  }

  protected updateIndex(): void {
    const { scrollLeft, clientWidth } = this.slider().nativeElement;
    // Rounds to the nearest slide, so the index changes halfway through a swipe. At a width of
    // 360, a position of 500 gives 1 and 560 gives 2.
    this.index.set(Math.round(scrollLeft / clientWidth));
  }

  /**
   * Counts from 0. It doesn't set the index itself, which follows from the new scroll position
   * through updateIndex.
   */
  protected scrollToSlide(index: number): void {
    const slider = this.slider().nativeElement;
    slider.scrollTo({ left: index * slider.clientWidth, behavior: 'smooth' });
  }
}
