/*
 * Shows a strip of slides and lets the person activate the club's documents from the same modal.
 * `activate` runs in a fixed order: confirm, activate, close, navigate, and it ends early if
 * either of the first two steps says no. The slides work separately: `scrollToSlide()` moves the
 * strip, and `updateCurrentSlide()` turns the scroll position back into an index.
 */
import { Component, computed, type ElementRef, inject, input, signal, viewChild } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { Task } from '@app/shared/task';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { DocumentsSwitchService } from '../data/documents-switch.service';

/** Explains the club's documents. Administrators can activate them here. */
@Component({
  selector: 'app-explain-club-documents',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  templateUrl: './explain-club-documents.page.html',
  styleUrl: './explain-club-documents.page.css',
})
export class ExplainClubDocumentsComponent extends ModalScreen<void> {
  private readonly rights = inject(RightsService).rights;
  private readonly alerts = inject(AlertsService);
  private readonly documents = inject(DocumentsSwitchService);
  private readonly navigation = inject(NavController);

  readonly currentClub = input.required<ClubRecord>();

  protected readonly isAdmin = computed(() => this.rights().clubAdmin);
  protected readonly slides = ['together', 'locked', 'attached'] as const;
  protected readonly currentSlide = signal(0);
  private readonly slideStrip = viewChild.required<ElementRef<HTMLElement>>('strip');

  protected readonly activate = new Task(async () => {
    const isConfirmed = await this.alerts.confirm(
      'explainClubDocuments.activatePopHead',
      'explainClubDocuments.activatePopMessage',
      'explainClubDocuments.activate',
    );
    if (!isConfirmed) return;

    const isActivated = await this.documents.activateDocuments(this.currentClub());
    if (!isActivated) return;

    // The modal closes before the navigation starts, so that the documents page doesn't open
    // behind it.
    await this.close();
    await this.navigation.navigateForward('/app/club/documents');
  });

  protected updateCurrentSlide(): void {
    const { scrollLeft, clientWidth } = this.slideStrip().nativeElement;
    // Rounding switches the index halfway between two slides. With a strip 400 wide, a position of
    // 190 gives 0 and 210 gives 1.
    this.currentSlide.set(Math.round(scrollLeft / clientWidth));
  }

  protected scrollToSlide(index: number): void {
    const strip = this.slideStrip().nativeElement;
    // Relies on each slide being as wide as the strip: with a width of 400, slide 2 starts at 800.
    // `currentSlide` isn't set here.
    strip.scrollTo({ left: index * strip.clientWidth, behavior: 'smooth' });
  }
}
