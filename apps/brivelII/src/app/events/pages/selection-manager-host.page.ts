import { Component, computed, inject, signal, viewChild } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { guardUnsavedChanges } from '@app/platform/data/unsaved-changes';
import { RightsService } from '@app/session/data/rights.service';
import type { AsksBeforeLeaving } from '@app/shared/can-deactivate.guard';
import { StandardHeaderComponent } from '@app/shared/components/standard-header.component';
import { createListBackHandler } from '@app/shared/data/go-back';
import { ignoreNextClick } from '@app/shared/data/ignore-release';
import { PaneMessagesService } from '@app/shared/data/pane-messages.service';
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
const STOPS: Record<PaneStop, number> = { size_small: 0.15, size_medium: 0.5, size_big: 0.8 };
/** A shorter movement counts as a tap, in pixels. */
const TAP = 6;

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

  private readonly isLarge = toSignal(this.resolution.isLarge, { requireSync: true });
  protected readonly actuallyMobile = computed(() => !this.isLarge());
  /** Whether to say first that this page is made for large screens. */
  protected readonly isMobile = signal(!this.resolution.isLarge.value);
  protected readonly pane = viewChild(IonNav);
  protected readonly stop = signal<PaneStop>('size_big');
  /** The height of the sheet while a finger moves it. */
  protected readonly height = signal<number | undefined>(undefined);
  private from = 0;
  private readonly guard = inject(SelectionManagerLeaveGuard);
  private readonly paneMessages = inject(PaneMessagesService);
  private readonly rights = inject(RightsService).rights;
  protected readonly back = createListBackHandler(() =>
    this.rights().clubAdmin ? '/app/manage' : '/app/events',
  );

  constructor() {
    const { hasUnconfirmedChanges } = this.paneMessages;
    guardUnsavedChanges(
      () => !this.paneMessages.selectionManagerHasNotPending || hasUnconfirmedChanges(),
      this,
    );
  }

  canDeactivate(): Promise<boolean> {
    return this.guard.canDeactivate();
  }

  protected toggle(): void {
    this.stop.update((stop) => (stop === 'size_small' ? 'size_big' : 'size_small'));
  }

  protected hold(event: PointerEvent): void {
    (event.target as Element).setPointerCapture(event.pointerId);
    this.from = event.clientY;
  }

  protected drag({ clientY, buttons }: PointerEvent): void {
    const isMoved = this.height() !== undefined || Math.abs(clientY - this.from) > TAP;
    if (buttons && isMoved) {
      this.height.set(clamp(1 - clientY / innerHeight));
    }
  }

  protected release(): void {
    const height = this.height();
    this.height.set(undefined);
    if (height === undefined) return;

    const stops = Object.entries(STOPS) as [PaneStop, number][];
    const away = ([, place]: [PaneStop, number]) => Math.abs(place - height);
    const [nearest] = stops.sort((a, b) => away(a) - away(b));
    if (nearest) {
      this.stop.set(nearest[0]);
    }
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

const clamp = (height: number) => Math.min(STOPS.size_big, Math.max(STOPS.size_small, height));
