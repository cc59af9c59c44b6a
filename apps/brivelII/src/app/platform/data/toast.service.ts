import { inject, Service } from '@angular/core';
import type { ToastOptions } from '@ionic/angular';
import { injectLater } from './inject-later';
import { LanguageService } from './language.service';
import { escapeMarkup } from './markup';
import { ResolutionService } from './resolution.service';

type Position = 'top' | 'bottom' | 'middle';

/**
 * The same message is ignored for this many milliseconds, because several parts of a page can fail for the same reason.
 */
const REPETITION_PERIOD_MS = 1000;

interface ToastButton {
  text: string;
  action: () => unknown;
  /** The toast's id, with which `dismiss()` can remove it when its button is out of date. */
  id?: string;
}

/** Shows short messages over the page. Texts may be keys of the dictionary. */
@Service()
export class ToastService {
  private readonly loadController = injectLater(
    async () => (await import('./overlay-controllers')).ToastController,
  );
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private lastToast: { text: string; requestedAt: number; toast?: HTMLIonToastElement } = {
    text: '',
    requestedAt: 0,
  };

  /** The latest request to show each toast with an id. `dismiss()` removes it, so that the toast doesn't open later. */
  private readonly latestRequests = new Map<string, symbol>();

  /** Shows a message for two seconds, or for five if it has a button. */
  presentToast(message: string, header?: string, button?: ToastButton): Promise<void> {
    return this.present(message, header, 'top', button);
  }

  /** Shows a message at the bottom, so that it doesn't cover the part of the page where the person is working. */
  presentAtBottom(message: string): Promise<void> {
    return this.present(message, undefined, 'bottom');
  }

  /** Shows a message, unless the same one was shown within the last second. */
  protected async present(
    message: string,
    header: string | undefined,
    position: Position,
    button?: ToastButton,
  ): Promise<void> {
    const requestedAt = Date.now();
    const text = [header, message, position].join('\n');
    const previous = this.lastToast.text === text ? this.lastToast : undefined;
    this.lastToast = { ...previous, text, requestedAt };
    const isRepetition = !!previous && requestedAt - previous.requestedAt < REPETITION_PERIOD_MS;
    if (isRepetition) return;

    await this.language.loadAllTexts();
    const positionAnchor = createPositionAnchor(position);
    const options: ToastOptions = {
      header: header && this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      duration: button ? 5000 : 2000,
      position,
      positionAnchor,
    };
    if (button) {
      options.buttons = [{ text: this.language.text(button.text), handler: () => void button.action() }];
    }
    if (button?.id) {
      options.id = button.id;
    }
    const controller = await this.loadController();
    const toast = await controller.create(options);
    // If a toast with the same text is still open, the new one replaces it.
    void previous?.toast?.dismiss();
    if (this.lastToast.text === text) {
      this.lastToast.toast = toast;
    }
    moveBelowDialogs(toast);
    await toast.present();
    positionAnchor?.remove();
  }

  /**
   * Shows a message until the person presses "Ok", or until its duration ends. With `keepOpen: false`, it closes after
   * two seconds. Resolves when the message has closed.
   */
  async presentToastWithOptions(
    message: string,
    header = '',
    position: Position = this.position(),
    duration?: number,
    keepOpen = true,
    color?: string,
    id?: string,
  ) {
    const request = Symbol(id);
    if (id) {
      this.latestRequests.set(id, request);
    }
    await this.language.loadAllTexts();
    const positionAnchor = createPositionAnchor(position);
    const defaultDuration = keepOpen ? undefined : 2000;
    const options: ToastOptions = {
      header: this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      position,
      positionAnchor,
      duration: duration || defaultDuration,
      color,
      cssClass: position === 'bottom' ? 'foot' : undefined,
      translucent: !color,
      animated: true,
      keyboardClose: true,
      buttons: [{ text: this.language.text('Ok'), role: 'cancel' }],
    };
    if (id) {
      options.id = id;
    }
    const controller = await this.loadController();
    // The code for toasts may load so slowly that the message is already out of date.
    const isOutdated = !!id && this.latestRequests.get(id) !== request;
    if (isOutdated) {
      positionAnchor?.remove();
      return undefined;
    }

    const toast = await controller.create(options);
    moveBelowDialogs(toast);
    await toast.present();
    positionAnchor?.remove();
    return toast.onDidDismiss();
  }

  /** Shows why something failed. Before the next attempt, call `dismiss(id)` to remove the message. */
  presentError(id: string, message: string, header?: string) {
    return this.presentToastWithOptions(message, header, undefined, undefined, true, undefined, id);
  }

  /** Shows a message for some milliseconds. The person can close it earlier. */
  presentTimedToast(
    message: string,
    options: { duration: number; header?: string; position?: Position; color?: string; id?: string },
  ) {
    const { duration, header, position, color, id } = options;
    return this.presentToastWithOptions(message, header, position, duration, true, color, id);
  }

  async dismiss(id: string): Promise<void> {
    this.latestRequests.delete(id);
    const toast = document.getElementById(id) as HTMLIonToastElement | null;
    await toast?.dismiss();
  }

  /** Where toasts open if the caller doesn't say it. */
  protected position(): Position {
    return this.resolution.isMobileResolution ? 'top' : 'bottom';
  }
}

/**
 * Moves a toast before all other overlays in the page. Escape and Android's back button close the last one, which must
 * be a dialog and not a toast.
 */
export function moveBelowDialogs(toast: HTMLIonToastElement): void {
  toast.parentElement?.prepend(toast);
}

/**
 * Creates an element at the position of the header or the footer. Next to it a toast can open without covering their
 * buttons. The header itself can't be used, because it may disappear with its modal, and the toast with it.
 */
function createPositionAnchor(position: Position): HTMLElement | undefined {
  if (position === 'middle') return undefined;

  const isTop = position === 'top';
  const bar = isTop
    ? findBarAt(24, 'ion-header, header[slot=top]')
    : findBarAt(innerHeight - 24, 'ion-footer, ion-tab-bar');
  if (!bar) return undefined;

  const anchor = document.createElement('div');
  const { top, bottom } = bar.getBoundingClientRect();
  anchor.style.position = 'absolute';
  if (isTop) {
    anchor.style.top = '0';
    anchor.style.height = `${bottom}px`;
  } else {
    anchor.style.top = `${top}px`;
    anchor.style.bottom = '0';
  }
  document.body.append(anchor);
  return anchor;
}

/** Finds a header or footer at this height of the window, also if a spinner covers it. */
function findBarAt(y: number, selector: string): Element | undefined {
  const elementsAtPoint = document.elementsFromPoint?.(innerWidth / 2, y) ?? [];
  return elementsAtPoint.flatMap((element) => element.closest(selector) ?? [])[0];
}
