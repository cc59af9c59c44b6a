import { inject, Injectable } from '@angular/core';
import { ToastController } from '@ionic/angular/toast-controller';
import { LanguageService } from './language.service';
import { escapeMarkup } from './markup';
import { moveBelowDialogs } from './toast.service';

/** Tells the person that the server is still recovering the requested data, at most once in five seconds. */
@Injectable({ providedIn: 'root' })
export class RecoveryConflictService {
  private readonly controller = inject(ToastController);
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
    }, 5000);
    this.toast = await this.controller.create({
      message: escapeMarkup(this.language.text(`recoveryConflict.${this.getRandom(9)}`)),
      position: 'middle',
      buttons: [{ text: this.language.text('Ok'), role: 'cancel' }],
    });
    moveBelowDialogs(this.toast);
    await this.toast.present();
  }

  /** A random whole number from 0 to `bound`, as text. */
  getRandom(bound: number): string {
    return String(Math.floor(Math.random() * (bound + 1)));
  }
}
