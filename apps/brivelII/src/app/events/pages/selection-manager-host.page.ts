/*
 * Hosts the selection manager and controls the sheet that holds its pane on a narrow screen. The
 * sheet rests at one of three stops. While a finger drags it, draggedHeight holds a free height
 * instead, and on release the nearest stop takes over. A drag runs from startDragging through
 * dragSheet to stopDragging, and a movement that is too short leaves the stop alone. The page also
 * reports unsaved work, and leaves the decision about leaving to the guard.
 */
import { Component, computed, inject, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { RightsService } from '@app/session/data/rights.service';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { createListBackHandler } from '@app/shared/data/go-back';
import { ignoreNextClick } from '@app/shared/data/ignore-release';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { CoversPageDirective } from '@app/shared/directives/covers-page.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonNav } from '@ionic/angular/ion-nav';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { SelectionManagerLeaveGuard } from '../selection-manager-leave.guard';
import { type PaneStop, SelectionManagerPage } from './selection-manager.page';

/**
 * The heights at which the sheet can stop, as parts of the screen. When a finger releases it, it moves to the nearest
 * one.
 */
const SHEET_HEIGHTS: Record<PaneStop, number> = { size_small: 0.15, size_medium: 0.5, size_big: 0.8 };
/** A shorter movement counts as a tap, in pixels. */
const MAX_TAP_MOVEMENT = 6;

/** The selection manager with its pane. On a narrow screen, the pane is a sheet at the bottom of the page. */
@Component({
  selector: 'app-selection-manager',
  imports: [CoversPageDirective, ionic, SelectionManagerPage, StandardHeaderComponent, TranslatePipe],
  templateUrl: './selection-manager-host.page.html',
  styleUrl: './selection-manager-host.page.css',
})
export class SelectionManagerHostPage implements AsksBeforeLeaving {
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly tutorials = inject(TutorialOpenerService);

  /**
   * With requireSync, toSignal throws unless the source emits on subscription, so this signal has
   * a real value from the first read.
   */
  private readonly isLarge = toSignal(this.resolution.isLarge, { requireSync: true });
  /**
   * Follows later changes of the screen size, while isMobile takes its first value from the size
   * at creation and doesn't follow it.
   */
  protected readonly actuallyMobile = computed(() => !this.isLarge());
  /** Whether to say first that this page is made for large screens. */
  protected readonly isMobile = signal(!this.resolution.isLarge.value);
  protected readonly pane = viewChild(IonNav);
  protected readonly sheetStop = signal<PaneStop>('size_big');
  /** The height of the sheet while a finger moves it. */
  protected readonly draggedHeight = signal<number | undefined>(undefined);
  private dragStart = 0;
  private readonly guard = inject(SelectionManagerLeaveGuard);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly rights = inject(RightsService).rights;
  protected readonly goBack = createListBackHandler(() =>
    this.rights().clubAdmin ? '/app/manage' : '/app/events',
  );

  constructor() {
    const { hasUnconfirmedChanges } = this.paneMessages;
    // Work is unsaved if the board has pending updates or the pane holds moves that aren't
    // confirmed. Both are read inside the callback, so that each check sees the current state.
    guardUnsavedChanges(
      () => !this.paneMessages.selectionManagerHasNotPending || hasUnconfirmedChanges(),
      this,
    );
  }

  canDeactivate(): Promise<boolean> {
    return this.guard.canDeactivate();
  }

  protected toggle(): void {
    // A half-open sheet also goes to the small stop. Only a sheet at the small stop opens.
    this.sheetStop.update((stop) => (stop === 'size_small' ? 'size_big' : 'size_small'));
  }

  protected startDragging(event: PointerEvent): void {
    const handle = event.target as Element;
    // The capture keeps sending the pointer's events to the handle after the finger has left it,
    // as it does in a fast drag.
    handle.setPointerCapture(event.pointerId);
    this.dragStart = event.clientY;
  }

  protected dragSheet({ clientY, buttons }: PointerEvent): void {
    // From a start at 700, a move to 695 is ignored, and a move to 693 starts the drag. After
    // that, the sheet keeps following the finger even if it comes back to 700.
    const isAlreadyDragging = this.draggedHeight() !== undefined;
    const isDragging = isAlreadyDragging || Math.abs(clientY - this.dragStart) > MAX_TAP_MOVEMENT;
    // Without a pressed button or a touching finger, buttons is 0, so a mouse that just passes
    // over the handle moves nothing.
    if (buttons && isDragging) {
      // clientY counts from the top but the sheet grows from the bottom. At 300 of 1000 pixels,
      // the height is 1 - 0.3 = 0.7.
      this.draggedHeight.set(limitHeight(1 - clientY / innerHeight));
    }
  }

  protected stopDragging(): void {
    const height = this.draggedHeight();
    // Reset before the early return, so that no drag outlives its release. An undefined height
    // means a tap, whose click must still get through.
    this.draggedHeight.set(undefined);
    if (height === undefined) return;

    this.sheetStop.set(nearestStop(height));
    // The finger has moved the sheet, so this wasn't a tap.
    ignoreNextClick();
  }

  protected async openDesktopLogin(): Promise<void> {
    await this.navigation.navigateForward('/app/desktopLogin');
  }

  protected learnMore(): void {
    void this.tutorials.openTutorial('selectionManager', '');
  }
}

/**
 * Keeps a dragged sheet between the outer stops: 0.95 becomes 0.8, and 0.05 becomes 0.15.
 */
const limitHeight = (height: number) =>
  Math.min(SHEET_HEIGHTS.size_big, Math.max(SHEET_HEIGHTS.size_small, height));

function nearestStop(height: number): PaneStop {
  const distanceTo = (stop: PaneStop) => Math.abs(SHEET_HEIGHTS[stop] - height);
  const stops: PaneStop[] = ['size_small', 'size_medium', 'size_big'];
  // A height of 0.4 is 0.25 from the small stop, 0.1 from the medium and 0.4 from the big one, so
  // it gives size_medium. The strict comparison keeps the smaller stop when two are equally near.
  return stops.reduce((nearest, stop) => (distanceTo(stop) < distanceTo(nearest) ? stop : nearest));
}
