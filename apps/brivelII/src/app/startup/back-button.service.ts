import { inject, Service } from '@angular/core';
import { MenuController } from '@ionic/angular/menu-controller';
import { ModalController } from '@ionic/angular/modal-controller';
import { Platform } from '@ionic/angular/platform';
import { PopoverController } from '@ionic/angular/popover-controller';
import { firstValueFrom } from 'rxjs';
import { AlertsService } from '../platform/data/alerts.service';
import { SheetsService } from '../platform/data/sheets.service';
import { closeTopCover } from '../shared/data/close-on-back';
import { MobileHomeService } from '../shared/data/mobile-home.service';
import { goBackOrDismiss, topCoveringModal } from '../shared/data/modal-leaving';

/** Handles Android's back button. Each press undoes one thing, beginning with the topmost. */
@Service()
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
    // When there is nothing left to go back to, the app is minimised. Android doesn't do this by itself, because the app
    // listens to the button.
    backButton.subscribeWithPriority(-1, () => minimiseApp());
  }

  /** Tries the steps one after another until one of them has done something. If none has, calls `next`. */
  async handlePress(next: () => void): Promise<void> {
    const alert = await this.alerts.getTop();
    if (alert) {
      // An alert that has to be answered stays open. Ionic's own handler closes all others, so that their callers are
      // notified.
      if (alert.backdropDismiss) {
        next();
      }
      return;
    }

    const steps = {
      actionSheet: () => dismissTopOverlay(this.sheets),
      popover: () => dismissTopOverlay(this.popovers),
      modal: () => this.closeTopModal(),
      menu: () => this.closeMenu(),
      cover: async () => closeTopCover(),
      stack: () => goBackInPage(),
      slides: () => this.returnToFirstSlide(),
      history: async () => goBackInHistory(),
    };
    for (const [name, step] of Object.entries(steps)) {
      try {
        const hasDoneSomething = await step();
        if (hasDoneSomething) return;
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
    const topModal = topCoveringModal(await this.modalController.getTop());
    if (!topModal) return false;

    const isAlreadyClosing = topModal === this.closingModal;
    if (!isAlreadyClosing) {
      this.closingModal = topModal;
      try {
        await goBackOrDismiss(topModal);
      } finally {
        this.closingModal = undefined;
      }
    }
    return true;
  }

  private async closeMenu(): Promise<boolean> {
    const isOpen = await this.menu.isOpen();
    return isOpen && this.menu.close();
  }

  /**
   * Shows the first slide of home again, because home has several slides on a phone. Returns false if another page is
   * open, or if the first slide is already visible.
   */
  private async returnToFirstSlide(): Promise<boolean> {
    const slides = document.querySelector<HTMLElement>('.homeSlides');
    const isHomeVisible = !!slides?.offsetWidth;
    if (!isHomeVisible) return false;

    const currentSlide = await firstValueFrom(this.home.getMobileSlides());
    if (currentSlide === 0) return false;

    this.home.setMobileSlide(0);
    return true;
  }
}

/** A service that can close the topmost of its dialogs. */
interface OverlayController {
  getTop(): Promise<{ dismiss(): Promise<boolean> } | undefined>;
}

async function dismissTopOverlay(controller: OverlayController): Promise<boolean> {
  const overlay = await controller.getTop();
  return overlay ? overlay.dismiss() : false;
}

async function minimiseApp(): Promise<void> {
  const { App } = await import('@capacitor/app');
  await App.minimizeApp();
}

/** Returns false if this is the first page. */
function goBackInHistory(): boolean {
  const { navigation } = globalThis as { navigation?: { canGoBack: boolean } };
  // `history.length` also counts the pages from which the person has returned, so it is only used in older browsers.
  const canGoBack = navigation?.canGoBack ?? history.length > 1;
  if (canGoBack) {
    history.back();
  }
  return canGoBack;
}

/** Goes back within a page that has its own stack of pages. */
async function goBackInPage(): Promise<boolean> {
  for (const stack of document.querySelectorAll('ion-nav')) {
    const isVisible = !!stack.offsetWidth && !!stack.offsetHeight;
    if (isVisible && (await stack.canGoBack())) return stack.pop();
  }
  return false;
}
