import { inject, Injectable } from '@angular/core';
import type { AlertInput, AlertOptions } from '@ionic/angular';
import { AlertController } from '@ionic/angular/alert-controller';
import { LanguageService } from './language.service';
import { escapeMarkup, type Markup } from './markup';
import { openOnce } from './open-once';
import { hasPhysicalKeyboard } from './physical-keyboard';

/** Texts may be keys of the dictionary; a message with emphasis is made with the tag `markup`. */
export type Alert = Omit<AlertOptions, 'message'> & { message?: string | Markup };

/** One of a list. What people or the club named stands in `label` as it is, the app's own words as their key. */
export interface Choice<T> {
  label: string;
  value: T;
  checked?: boolean;
}

/**
 * The ways on that a question offers, by name, with their texts. One without a text isn't offered. The way back is
 * `cancel`; where it isn't named, it is added.
 */
export type Ways<Way extends string> = Partial<Record<Way, string>>;

/** What only some questions need. */
export interface Manner {
  subHeader?: string;
  /** The way back, where it isn't called "Cancel". */
  back?: string;
  /** False for what stays when somebody taps beside it. */
  backdropDismiss?: boolean;
}

/** Questions that hold a person up until they are answered. */
@Injectable({ providedIn: 'root' })
export class AlertsService {
  private readonly controller = inject(AlertController);
  private readonly language = inject(LanguageService);

  alerts: HTMLIonAlertElement[] = [];

  /** Makes an alert without showing it. */
  async create(options: Alert): Promise<HTMLIonAlertElement> {
    await this.language.loadAllTexts();
    const text = (value?: string) => value && this.language.text(value);
    const alert = await this.controller.create({
      ...options,
      header: text(options.header),
      subHeader: text(options.subHeader),
      message:
        typeof options.message === 'string'
          ? escapeMarkup(this.language.text(options.message)).replaceAll('\n', '<br>')
          : options.message,
      buttons: options.buttons?.map((button) =>
        typeof button === 'string'
          ? this.language.text(button)
          : { ...button, text: this.language.text(button.text) },
      ),
    });
    if (options.inputs && hasPhysicalKeyboard()) {
      alert.addEventListener('ionAlertDidPresent', () =>
        // Ionic itself gives the focus to the whole alert right after this.
        setTimeout(() => alert.querySelector<HTMLElement>('.alert-input')?.focus()),
      );
    }
    if (options.inputs) {
      alert.addEventListener('keydown', ({ key, target, isComposing }) => {
        if (key !== 'Enter' || isComposing || !(target as Element).matches('input.alert-input')) return;
        const ways = alert.querySelectorAll<HTMLElement>('.alert-button:not(.alert-button-role-cancel)');
        if (ways.length === 1) {
          ways[0]?.click();
        }
      });
    }
    // What a tap beside it may not close can still be left with the keyboard, where there is a way out.
    const canLeave = options.buttons?.some(
      (button) => typeof button !== 'string' && button.role === 'cancel',
    );
    if (options.backdropDismiss === false && canLeave) {
      alert.addEventListener('keydown', ({ key }) => {
        if (key === 'Escape') {
          void alert.dismiss(undefined, 'cancel');
        }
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
  async confirm(
    header: string | undefined,
    message?: string | Markup,
    yes = 'Okay',
    no = 'Cancel',
    manner: Omit<Manner, 'back'> = {},
  ): Promise<boolean> {
    const buttons = [
      { text: no, role: 'cancel', cssClass: 'secondary' },
      { text: yes, role: 'confirm' },
    ];
    return (await this.answer({ ...manner, header, message, buttons })).role === 'confirm';
  }

  /** Whether what somebody changed and didn't save may go. */
  confirmDiscard(header = 'platform.unsaved.title', message = 'platform.unsaved.more'): Promise<boolean> {
    return this.confirm(header, message, 'platform.unsaved.leave');
  }

  /** Says what the person has to know before they go on. */
  async tell(
    header: string | undefined,
    message?: string | Markup,
    ok = 'Ok',
    manner: Omit<Manner, 'back'> = {},
  ): Promise<void> {
    await this.answer({ ...manner, header, message, buttons: [ok] });
  }

  /** Does what browsers allow only right after a tap, when the last one was too long ago. */
  async runAfterTap<T>(header: string, message: string, yes: string, work: () => Promise<T>): Promise<T> {
    let done: Promise<T> | undefined;
    const handler = () => {
      done = work();
      // Who waits hears of it once the question is gone.
      done.catch(() => undefined);
    };
    const buttons = [{ text: yes, handler }];
    await this.answer({ header, message, buttons, backdropDismiss: false });
    return done ?? work();
  }

  /** Which way the person goes on; nothing when they turn back. */
  async ask<Way extends string>(
    header: string | undefined,
    message: string | Markup | undefined,
    ways: Ways<Way>,
    { back = 'Cancel', ...manner }: Manner = {},
  ): Promise<Exclude<Way, 'cancel'> | undefined> {
    const buttons = Object.entries<string | undefined>(ways).flatMap(([role, text]) =>
      text ? [{ role, text }] : [],
    );
    const cancel = { role: 'cancel', text: back };
    // Two stand side by side. Of more, one below the other, the last is the way out.
    if (!('cancel' in ways)) {
      buttons.splice(buttons.length > 1 ? buttons.length : 0, 0, cancel);
    }
    const { role = '' } = await this.answer({ ...manner, header, message, buttons });
    return role !== 'cancel' && role in ways ? (role as Exclude<Way, 'cancel'>) : undefined;
  }

  /** One of a list; nothing when the person turns back. */
  async choose<T>(
    header: string,
    message: string | Markup | undefined,
    list: readonly Choice<T>[],
    yes = 'Ok',
    manner: Manner = {},
  ): Promise<T | undefined> {
    return (await this.pick('radio', header, message, list, yes, manner))?.[0];
  }

  /** Any of a list, or none of it; nothing when the person turns back. */
  chooseSome<T>(
    header: string,
    message: string | Markup | undefined,
    list: readonly Choice<T>[],
    yes = 'Ok',
    manner: Manner = {},
  ): Promise<T[] | undefined> {
    return this.pick('checkbox', header, message, list, yes, manner);
  }

  /** What the person typed, which may be empty; nothing when they turn back. */
  async prompt(
    header: string,
    message?: string | Markup,
    { placeholder, ...field }: AlertInput = {},
    yes = 'Ok',
    { back = 'Cancel', ...manner }: Manner = {},
  ): Promise<string | undefined> {
    const { role, data } = await this.answer<{ values?: { text?: string } }>({
      ...manner,
      header,
      message,
      inputs: [
        { type: 'text', ...field, name: 'text', placeholder: placeholder && this.language.text(placeholder) },
      ],
      buttons: [
        { text: back, role: 'cancel' },
        { text: yes, role: 'confirm' },
      ],
    });
    return role === 'confirm' ? String(data?.values?.text ?? '').trim() : undefined;
  }

  /** The alert that holds the person up now. */
  getTop(): Promise<HTMLIonAlertElement | undefined> {
    return this.controller.getTop();
  }

  dismissAllAlerts(): void {
    for (const alert of this.alerts) {
      void alert.dismiss();
    }
    this.alerts = [];
  }

  /** What the person chose, and what stands in the fields. */
  private async answer<T>(question: Alert): Promise<{ role?: string; data?: T }> {
    const { header, subHeader, message } = question;
    const alert = await openOnce([header, subHeader, message], () => this.create(question));
    return alert?.onDidDismiss<T>() ?? { role: 'cancel' };
  }

  private async pick<T>(
    type: 'radio' | 'checkbox',
    header: string,
    message: string | Markup | undefined,
    list: readonly Choice<T>[],
    yes: string,
    { back = 'Cancel', ...manner }: Manner,
  ): Promise<T[] | undefined> {
    const confirm = {
      text: yes,
      role: 'confirm',
      // One of a list has to be chosen first.
      htmlAttributes: { disabled: type === 'radio' && !list.some(({ checked }) => checked) },
    };
    const { role, data } = await this.answer<{ values?: number | number[] }>({
      ...manner,
      header,
      message,
      inputs: list.map(({ label, checked }, value) => ({
        type,
        label: label.includes('.') ? this.language.text(label) : label,
        value,
        checked,
        handler: () => {
          confirm.htmlAttributes.disabled = false;
        },
      })),
      buttons: [{ text: back, role: 'cancel' }, confirm],
    });
    if (role !== 'confirm') return undefined;
    return [data?.values ?? []]
      .flat()
      .flatMap((index) => list[index] ?? [])
      .map(({ value }) => value);
  }
}
