import { inject, Injectable } from '@angular/core';
import { MenuController } from '@ionic/angular/menu-controller';
import { ModalController } from '@ionic/angular/modal-controller';
import { Platform } from '@ionic/angular/platform';
import { PopoverController } from '@ionic/angular/popover-controller';
import { firstValueFrom } from 'rxjs';
import { AlertsService } from '../platform/data/alerts.service';
import { SheetsService } from '../platform/data/sheets.service';
import { uncoverPage } from '../shared/data/close-on-back';
import { MobileHomeService } from '../shared/data/mobile-home.service';
import { goBackOrDismiss, topCoveringModal } from '../shared/data/modal-leaving';

/** Handles Android's back button. Each press undoes one thing, beginning with the topmost. */
@Injectable({ providedIn: 'root' })
export class BackButtonService {
  private readonly sheets = inject(SheetsService);
  private readonly alerts = inject(AlertsService);
  private readonly home = inject(MobileHomeService);
  private readonly menu = inject(MenuController);
  private readonly modalController = inject(ModalController);
  private readonly popovers = inject(PopoverController);

  /** A modal that was told to close. It may still be asking the person about unsaved changes. */
  private closingModal?: HTMLIonModalElement;

  constructor() {
    const { backButton } = inject(Platform);
    backButton.subscribeWithPriority(101, (next) => void this.handlePress(next));
    // When there is nothing left to go back to, the app is minimised. Android only does this by itself if an app
    // doesn't listen to the button.
    backButton.subscribeWithPriority(-1, async () => (await import('@capacitor/app')).App.minimizeApp());
  }

  async handlePress(next: () => void): Promise<void> {
    const alert = await this.alerts.getTop();
    // An alert that has to be answered stays open. Ionic's own handler closes all others, so that their callers are
    // notified.
    if (alert) return alert.backdropDismiss ? next() : undefined;
    const steps = {
      actionSheet: async () => (await this.sheets.getTop())?.dismiss(),
      popover: async () => (await this.popovers.getTop())?.dismiss(),
      modal: () => this.closeTopModal(),
      menu: async () => (await this.menu.isOpen()) && this.menu.close(),
      cover: async () => uncoverPage(),
      stack: () => goBackInPage(),
      slides: () => this.returnToFirstSlide(),
      history: async () => canGoBack() && (history.back(), true),
    };
    for (const [name, step] of Object.entries(steps)) {
      try {
        if (await step()) return;
      } catch (error) {
        console.warn('The back button failed at', name, error);
      }
    }
    next();
  }

  /**
   * Closes the topmost modal, or goes back in it. Returns true if there is one, even if it stays open because of
   * unsaved changes, so that nothing below it changes.
   */
  private async closeTopModal(): Promise<boolean> {
    const top = topCoveringModal(await this.modalController.getTop());
    if (top && top !== this.closingModal) {
      this.closingModal = top;
      await goBackOrDismiss(top).finally(() => (this.closingModal = undefined));
    }
    return !!top;
  }

  private async returnToFirstSlide(): Promise<boolean> {
    const slides = document.querySelector<HTMLElement>('.homeSlides');
    if (!slides?.offsetWidth || !(await firstValueFrom(this.home.getMobileSlides()))) return false;
    this.home.setMobileSlide(0);
    return true;
  }
}

/** `history.length` also counts the pages from which the person has returned, so it is only used in older browsers. */
function canGoBack(): boolean {
  const { navigation } = globalThis as { navigation?: { canGoBack: boolean } };
  return navigation?.canGoBack ?? history.length > 1;
}

/** Goes back within a page that has its own stack of pages. */
async function goBackInPage(): Promise<boolean> {
  for (const stack of document.querySelectorAll('ion-nav')) {
    if (stack.offsetWidth && stack.offsetHeight && (await stack.canGoBack())) return stack.pop();
  }
  return false;
}
