import { inject, Service } from '@angular/core';
import { injectLater } from './inject-later';
import { LanguageService } from './language.service';
import { escapeMarkup } from './markup';
import { moveBelowDialogs } from './toast.service';

const TOAST_DURATION_MS = 5000;

/** Tells the person that the server is still recovering the requested data, at most once in five seconds. */
@Service()
export class RecoveryConflictService {
  private readonly loadController = injectLater(
    async () => (await import('./overlay-controllers')).ToastController,
  );
  private readonly language = inject(LanguageService);

  gotToast = false;
  toast?: HTMLIonToastElement;

  async wsReport(reply: { responseBody?: unknown }, silent = false): Promise<void> {
    console.error('conflict with recovery', String(reply.responseBody).slice(0, 99));
    if (this.gotToast || silent) return;

    this.gotToast = true;
    setTimeout(() => {
      this.gotToast = false;
      this.toast?.dismiss().catch(() => undefined);
    }, TOAST_DURATION_MS);
    // There are ten texts that say the same in different words.
    const message = this.language.text(`recoveryConflict.${this.getRandom(9)}`);
    const controller = await this.loadController();
    this.toast = await controller.create({
      message: escapeMarkup(message),
      position: 'middle',
      buttons: [{ text: this.language.text('Ok'), role: 'cancel' }],
    });
    moveBelowDialogs(this.toast);
    await this.toast.present();
  }

  /** A random whole number from 0 to `max`, as text. */
  getRandom(max: number): string {
    const randomNumber = Math.floor(Math.random() * (max + 1));
    return String(randomNumber);
  }
}
