import { inject, Injectable } from '@angular/core';
import type { AlertOptions } from '@ionic/angular';
import { AlertController } from '@ionic/angular/alert-controller';
import { LanguageService } from './language.service';
import { typesWithKeys } from './keyboard-at-hand';
import { escapeMarkup, type Markup } from './markup';

/** Texts may be keys of the dictionary; a message with emphasis is made with the tag `markup`. */
export type Alert = Omit<AlertOptions, 'message'> & { message?: string | Markup };

/** Questions that hold a person up until they are answered. */
@Injectable({ providedIn: 'root' })
export class AlertsService {
  private readonly controller = inject(AlertController);
  private readonly language = inject(LanguageService);

  alerts: HTMLIonAlertElement[] = [];

  /** Makes an alert without showing it. */
  async create(options: Alert): Promise<HTMLIonAlertElement> {
    const text = (value?: string) => value && this.language.text(value);
    const alert = await this.controller.create({
      ...options,
      header: text(options.header),
      subHeader: text(options.subHeader),
      message:
        typeof options.message === 'string'
          ? escapeMarkup(this.language.text(options.message))
          : options.message,
      buttons: options.buttons?.map((button) =>
        typeof button === 'string'
          ? this.language.text(button)
          : { ...button, text: this.language.text(button.text) },
      ),
    });
    if (options.inputs && typesWithKeys()) {
      alert.addEventListener('ionAlertDidPresent', () =>
        alert.querySelector<HTMLElement>('.alert-input')?.focus(),
      );
    }
    // What a tap beside it may not close can still be left with the keyboard, where there is a way out.
    const canLeave = options.buttons?.some(
      (button) => typeof button !== 'string' && button.role === 'cancel',
    );
    if (options.backdropDismiss === false && canLeave) {
      alert.addEventListener('keydown', ({ key }) => {
        if (key === 'Escape') void alert.dismiss(undefined, 'cancel');
      });
    }
    this.alerts.push(alert);
    return alert;
  }

  async presentAlertConfirm(header: string, message: string | Markup, confirm?: () => void): Promise<void> {
    const alert = await this.create({
      header,
      message,
      buttons: [
        { text: 'Cancel', role: 'cancel', cssClass: 'secondary' },
        { text: 'Okay', handler: () => confirm?.() },
      ],
    });
    await alert.present();
  }

  /** Asks a yes-or-no question and waits for the answer. */
  async confirm(header: string, message: string | Markup, yes = 'Okay', no = 'Cancel'): Promise<boolean> {
    const alert = await this.create({
      header,
      message,
      buttons: [
        { text: no, role: 'cancel', cssClass: 'secondary' },
        { text: yes, role: 'confirm' },
      ],
    });
    await alert.present();
    return (await alert.onDidDismiss()).role === 'confirm';
  }

  /** The alert that holds the person up now. */
  getTop(): Promise<HTMLIonAlertElement | undefined> {
    return this.controller.getTop();
  }

  dismissAllAlerts(): void {
    for (const alert of this.alerts) void alert.dismiss();
    this.alerts = [];
  }
}
