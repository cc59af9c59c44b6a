import { inject, Injectable } from '@angular/core';
import { ToastController } from '@ionic/angular/toast-controller';
import { LanguageService } from './language.service';
import { escapeMarkup } from './markup';
import { ResolutionService } from './resolution.service';

type Position = 'top' | 'bottom' | 'middle';

/** Parts of one page that fail for the same reason do so within this time. */
const AT_ONCE = 1000;

interface Way {
  text: string;
  go: () => unknown;
  /** With which `dismiss` takes it back, once it would undo something newer. */
  id?: string;
}

/** Short messages over the screen. Texts may be keys of the dictionary. */
@Injectable({ providedIn: 'root' })
export class ToastService {
  private readonly controller = inject(ToastController);
  private readonly language = inject(LanguageService);
  private readonly resolution = inject(ResolutionService);
  private last: { text: string; said: number; toast?: HTMLIonToastElement } = { text: '', said: 0 };

  /** Says something for two seconds, or longer when it offers a way on. */
  presentToast(message: string, header?: string, way?: Way): Promise<void> {
    return this.present(message, header, 'top', way);
  }

  /** At the foot, for what a page says by itself while a person begins to work at its top. */
  presentBelow(message: string): Promise<void> {
    return this.present(message, undefined, 'bottom');
  }

  protected async present(
    message: string,
    header: string | undefined,
    position: Position,
    way?: Way,
  ): Promise<void> {
    const said = Date.now();
    const text = [header, message, position].join('\n');
    const before = this.last.text === text ? this.last : undefined;
    this.last = { ...before, text, said };
    if (before && said - before.said < AT_ONCE) return;

    await this.language.loadAllTexts();
    const positionAnchor = barAt(position);
    const toast = await this.controller.create({
      header: header && this.language.text(header),
      message: escapeMarkup(this.language.text(message)),
      duration: way ? 5000 : 2000,
      position,
      positionAnchor,
      ...(way && { buttons: [{ text: this.language.text(way.text), handler: () => void way.go() }] }),
      ...(way?.id && { id: way.id }),
    });
    // The same words again take the place of those that still stand there.
    if (before) {
      void before.toast?.dismiss();
    }
    if (this.last.text === text) {
      this.last.toast = toast;
    }
    below(toast);
    await toast.present();
    positionAnchor?.remove();
  }

  /** Stays until the person presses "Ok", unless it has a duration or `keepOpen` is false. Answers once it is gone. */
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
    const positionAnchor = barAt(position);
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
    below(toast);
    await toast.present();
    positionAnchor?.remove();
    return toast.onDidDismiss();
  }

  /** Why something failed. Who tries it again takes that back first, with `dismiss(what)`: it may work now. */
  presentRefusal(what: string, message: string, header?: string) {
    return this.presentToastWithOptions(message, header, undefined, undefined, true, undefined, what);
  }

  /** Takes back what was said with this id. */
  async dismiss(id: string): Promise<void> {
    const toast = document.getElementById(id) as HTMLIonToastElement | null;
    await toast?.dismiss();
  }

  protected position(): Position {
    return this.resolution.isMobileResolution ? 'top' : 'bottom';
  }
}

/** Escape and a phone's way back close what stands last in the page: that has to be a dialog, and no message over it. */
export function below(toast: HTMLIonToastElement): void {
  toast.parentElement?.prepend(toast);
}

/**
 * The ways out of a page stay free. A space of its own keeps the place: the bar itself may slide away with its modal just
 * then, and would take the message along.
 */
function barAt(position: Position): HTMLElement | undefined {
  if (position === 'middle') return undefined;

  const isTop = position === 'top';
  // A loader may lie over the page.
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
