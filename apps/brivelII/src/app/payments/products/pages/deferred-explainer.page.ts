/*
 * Shows a row of slides about deferred payments, with one more slide for administrators. The
 * scroll position of the strip decides which slide is active: moving on just scrolls, and the
 * index is then worked out from where the strip stands. Administrators can open the limits from
 * here.
 */
import { Component, computed, type ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen, ModalService } from '@app/shared/modal.service';
import { TranslatePipe } from '@ngx-translate/core';
import { DeferredDrawingComponent } from '../components/deferred-drawing.component';
import { deferredLimits } from '../products.screens';

/** Explains deferred payments to members, and the limits for them to administrators. */
@Component({
  selector: 'app-deferred-payments-explainer',
  imports: [ionic, ModalHeadComponent, DeferredDrawingComponent, TranslatePipe],
  templateUrl: './deferred-explainer.page.html',
  styleUrl: './deferred-explainer.page.css',
})
export class DeferredPaymentsExplainerComponent extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly modals = inject(ModalService);

  /** Shows the explanation for members, even if the user is an administrator. */
  readonly forceUserView = input<boolean>();

  private readonly strip = viewChild.required<ElementRef<HTMLElement>>('strip');
  protected readonly isAdmin = computed(() => !this.forceUserView() && this.rights().clubAdmin);
  protected readonly deferredInfo = computed(() =>
    this.isAdmin() ? (['limits', 'defer', 'reached'] as const) : (['defer', 'reached'] as const),
  );
  protected readonly activeIndex = signal(0);
  /**
   * The last index depends on the role: 2 for administrators, 1 for members.
   */
  protected readonly isEndSlide = computed(() => this.activeIndex() >= this.deferredInfo().length - 1);

  protected slideNext(): void {
    const { nativeElement: strip } = this.strip();
    const nextIndex = this.activeIndex() + 1;
    // `activeIndex` isn't set here. It follows in `slideChanged`, so swiping and this method share
    // one path.
    strip.scrollTo({ left: nextIndex * strip.clientWidth, behavior: 'smooth' });
  }

  protected slideChanged(): void {
    const { scrollLeft, clientWidth } = this.strip().nativeElement;
    // A strip without a width would lead to 0 / 0 and an index of NaN. Rounding picks the nearest
    // slide: 410 / 375 gives 1.
    const slideWidth = Math.max(clientWidth, 1);
    this.activeIndex.set(Math.round(scrollLeft / slideWidth));
  }

  protected async setLimits(): Promise<void> {
    const areSaved = await this.modals.open(deferredLimits, {});
    // If the limits modal closes without saving, the explanation stays open.
    if (areSaved) {
      await this.close();
    }
  }
}
