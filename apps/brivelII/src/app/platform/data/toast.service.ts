import { inject, Injectable } from '@angular/core';
import { ToastController } from '@ionic/angular/toast-controller';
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
@Injectable({ providedIn: 'root' })
export class ToastService {
  private readonly controller = inject(ToastController);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private lastToast: { text: string; said: number; toast?: HTMLIonToastElement } = { text: '', said: 0 };

  /** Shows a message for two seconds, or for five if it has a button. */
  presentToast(message: string, header?: string, button?: ToastButton): Promise<void> {
    return this.present(message, header, 'top', button);
  }

  /** Shows a message at the bottom, so that it doesn't cover the part of the page where the person is working. */
  presentAtBottom(message: string): Promise<void> {
    return this.present(message, undefined, 'bottom');
  }

  protected async present(
    message: string,
    header: string | undefined,
    position: Position,
    button?: ToastButton,
  ): Promise<void> {
    const said = Date.now();
    const text = [header, message, position].join('\n');
    const before = this.lastToast.text === text ? this.lastToast : undefined;
    this.lastToast = { ...before, text, said };
    if (before && said - before.said < REPETITION_PERIOD_MS) return;

    await this.language.loadAllTexts();
    const positionAnchor = createPositionAnchor(position);
    const toast = await this.controller.create({
      header: header && this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      duration: button ? 5000 : 2000,
      position,
      positionAnchor,
      ...(button && {
        buttons: [{ text: this.language.text(button.text), handler: () => void button.action() }],
      }),
      ...(button?.id && { id: button.id }),
    });
    // The new toast replaces one with the same text that may still be open.
    if (before) {
      void before.toast?.dismiss();
    }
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
    await this.language.loadAllTexts();
    const positionAnchor = createPositionAnchor(position);
    const toast = await this.controller.create({
      header: this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      position,
      positionAnchor,
      duration: duration || (keepOpen ? undefined : 2000),
      color,
      cssClass: position === 'bottom' ? 'foot' : undefined,
      translucent: !color,
      animated: true,
      keyboardClose: true,
      buttons: [{ text: this.language.text('Ok'), role: 'cancel' }],
      ...(id && { id }),
    });
    moveBelowDialogs(toast);
    await toast.present();
    positionAnchor?.remove();
    return toast.onDidDismiss();
  }

  /** Shows why something failed. Before the next attempt, call `dismiss(what)` to remove the message. */
  presentError(id: string, message: string, header?: string) {
    return this.presentToastWithOptions(message, header, undefined, undefined, true, undefined, id);
  }

  /** Removes the toast with this id. */
  async dismiss(id: string): Promise<void> {
    const toast = document.getElementById(id) as HTMLIonToastElement | null;
    await toast?.dismiss();
  }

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
 * An element at the place of the header or the footer, next to which a toast can open, so that it doesn't cover their
 * buttons. The bar itself can't be used, because it may disappear with its modal and take the toast along.
 */
function createPositionAnchor(position: Position): HTMLElement | undefined {
  if (position === 'middle') return undefined;

  const isTop = position === 'top';
  // A spinner may cover the bar, so all elements at this point are searched.
  const atEdge = document.elementsFromPoint?.(innerWidth / 2, isTop ? 24 : innerHeight - 24) ?? [];
  const bars = atEdge.map((element) => element.closest(isTop ? 'ion-header' : 'ion-footer, ion-tab-bar'));
  const bar = bars.find((found) => found !== null);
  if (!bar) return undefined;

  const space = document.createElement('div');
  const { top, bottom } = bar.getBoundingClientRect();
  const place = isTop ? { top: '0', height: `${bottom}px` } : { top: `${top}px`, bottom: '0' };
  Object.assign(space.style, { position: 'absolute', ...place });
  document.body.append(space);
  return space;
}
