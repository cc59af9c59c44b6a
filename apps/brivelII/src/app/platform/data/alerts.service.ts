import { inject, Injectable } from '@angular/core';
import type { AlertInput, AlertOptions } from '@ionic/angular';
import { AlertController } from '@ionic/angular/alert-controller';
import { LanguageService } from './language.service';
import { escapeMarkup, type Markup } from './markup';
import { openOnce } from './open-once';
import { hasPhysicalKeyboard } from './physical-keyboard';

/**
 * The options of an alert. Texts may be keys of the dictionary. For a message with bold words, use the tag `markup`.
 */
export type AlertSettings = Omit<AlertOptions, 'message'> & { message?: string | Markup };

/**
 * An option in a list. If the label contains a dot, it is a key of the dictionary. Other labels are shown as they are.
 */
export interface Choice<T> {
  label: string;
  value: T;
  checked?: boolean;
}

/**
 * The buttons of a question: their names and texts. A button without a text is left out. A cancel button is added if
 * there is no `cancel`.
 */
export type ButtonTexts<ButtonName extends string> = Partial<Record<ButtonName, string>>;

/** Optional settings of a question. */
export interface QuestionOptions {
  subHeader?: string;
  /** The text of the cancel button, if it isn't "Cancel". */
  cancelText?: string;
  /** False if a tap outside the alert must not close it. */
  backdropDismiss?: boolean;
}

/** Shows alerts: questions and messages that the person has to answer before they can go on. */
@Injectable({ providedIn: 'root' })
export class AlertsService {
  private readonly controller = inject(AlertController);
  private readonly language = inject(LanguageService);

  alerts: HTMLIonAlertElement[] = [];

  /** Creates an alert without showing it. */
  async create(options: AlertSettings): Promise<HTMLIonAlertElement> {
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
        // Ionic focuses the alert itself right after this event, so the field has to wait for that.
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
    // If a tap outside can't close the alert, Escape still cancels it, provided that it has a cancel button.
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

  /** Asks a yes-or-no question. Returns true for yes. */
  async confirm(
    header: string | undefined,
    message?: string | Markup,
    confirmText = 'Okay',
    cancelText = 'Cancel',
    options: Omit<QuestionOptions, 'back'> = {},
  ): Promise<boolean> {
    const buttons = [
      { text: cancelText, role: 'cancel', cssClass: 'secondary' },
      { text: confirmText, role: 'confirm' },
    ];
    return (await this.waitForAnswer({ ...options, header, message, buttons })).role === 'confirm';
  }

  confirmDiscard(header = 'platform.unsaved.title', message = 'platform.unsaved.more'): Promise<boolean> {
    return this.confirm(header, message, 'platform.unsaved.leave');
  }

  /** Shows a message with a single button, and waits until the person has closed it. */
  async showMessage(
    header: string | undefined,
    message?: string | Markup,
    buttonText = 'Ok',
    options: Omit<QuestionOptions, 'back'> = {},
  ): Promise<void> {
    await this.waitForAnswer({ ...options, header, message, buttons: [buttonText] });
  }

  /** Asks for another tap before work that browsers allow only right after one, such as copying a text. */
  async runAfterTap<T>(
    header: string,
    message: string,
    buttonText: string,
    action: () => Promise<T>,
  ): Promise<T> {
    let done: Promise<T> | undefined;
    const handler = () => {
      done = action();
      // The caller gets this error, but only after the alert has closed. Until then, nothing else handles it.
      done.catch(() => undefined);
    };
    const buttons = [{ text: buttonText, handler }];
    await this.waitForAnswer({ header, message, buttons, backdropDismiss: false });
    return done ?? action();
  }

  /** Asks a question with several buttons. Returns the name of the chosen one, or undefined if the person cancels. */
  async ask<ButtonName extends string>(
    header: string | undefined,
    message: string | Markup | undefined,
    buttonTexts: ButtonTexts<ButtonName>,
    { cancelText = 'Cancel', ...manner }: QuestionOptions = {},
  ): Promise<Exclude<ButtonName, 'cancel'> | undefined> {
    const buttons = Object.entries<string | undefined>(buttonTexts).flatMap(([role, text]) =>
      text ? [{ role, text }] : [],
    );
    const cancel = { role: 'cancel', text: cancelText };
    // Two buttons stand side by side, with "Cancel" first. More buttons stand in a column, with "Cancel" last.
    if (!('cancel' in buttonTexts)) {
      buttons.splice(buttons.length > 1 ? buttons.length : 0, 0, cancel);
    }
    const { role = '' } = await this.waitForAnswer({ ...manner, header, message, buttons });
    return role !== 'cancel' && role in buttonTexts ? (role as Exclude<ButtonName, 'cancel'>) : undefined;
  }

  /** Lets the person choose one option from a list. Returns undefined if they cancel. */
  async choose<T>(
    header: string,
    message: string | Markup | undefined,
    choices: readonly Choice<T>[],
    confirmText = 'Ok',
    options: QuestionOptions = {},
  ): Promise<T | undefined> {
    return (await this.chooseFromList('radio', header, message, choices, confirmText, options))?.[0];
  }

  /** Lets the person choose any number of options from a list. Returns undefined if they cancel. */
  chooseSeveral<T>(
    header: string,
    message: string | Markup | undefined,
    choices: readonly Choice<T>[],
    confirmText = 'Ok',
    options: QuestionOptions = {},
  ): Promise<T[] | undefined> {
    return this.chooseFromList('checkbox', header, message, choices, confirmText, options);
  }

  /** Asks for a text, which may be empty. Returns undefined if the person cancels. */
  async prompt(
    header: string,
    message?: string | Markup,
    { placeholder, ...field }: AlertInput = {},
    confirmText = 'Ok',
    { cancelText = 'Cancel', ...manner }: QuestionOptions = {},
  ): Promise<string | undefined> {
    const { role, data } = await this.waitForAnswer<{ values?: { text?: string } }>({
      ...manner,
      header,
      message,
      inputs: [
        { type: 'text', ...field, name: 'text', placeholder: placeholder && this.language.text(placeholder) },
      ],
      buttons: [
        { text: cancelText, role: 'cancel' },
        { text: confirmText, role: 'confirm' },
      ],
    });
    return role === 'confirm' ? String(data?.values?.text ?? '').trim() : undefined;
  }

  /** The alert that is open now, if there is one. */
  getTop(): Promise<HTMLIonAlertElement | undefined> {
    return this.controller.getTop();
  }

  dismissAllAlerts(): void {
    for (const alert of this.alerts) {
      void alert.dismiss();
    }
    this.alerts = [];
  }

  /** Shows the alert. Returns the role of the chosen button and the values of the fields. */
  private async waitForAnswer<T>(question: AlertSettings): Promise<{ role?: string; data?: T }> {
    const { header, subHeader, message } = question;
    const alert = await openOnce([header, subHeader, message], () => this.create(question));
    return alert?.onDidDismiss<T>() ?? { role: 'cancel' };
  }

  private async chooseFromList<T>(
    type: 'radio' | 'checkbox',
    header: string,
    message: string | Markup | undefined,
    choices: readonly Choice<T>[],
    confirmText: string,
    { cancelText = 'Cancel', ...manner }: QuestionOptions,
  ): Promise<T[] | undefined> {
    const confirm = {
      text: confirmText,
      role: 'confirm',
      // With radio buttons, the person has to choose an option before they can confirm.
      htmlAttributes: { disabled: type === 'radio' && !choices.some(({ checked }) => checked) },
    };
    const { role, data } = await this.waitForAnswer<{ values?: number | number[] }>({
      ...manner,
      header,
      message,
      inputs: choices.map(({ label, checked }, value) => ({
        type,
        label: label.includes('.') ? this.language.text(label) : label,
        value,
        checked,
        handler: () => {
          confirm.htmlAttributes.disabled = false;
        },
      })),
      buttons: [{ text: cancelText, role: 'cancel' }, confirm],
    });
    if (role !== 'confirm') return undefined;
    return [data?.values ?? []]
      .flat()
      .flatMap((index) => choices[index] ?? [])
      .map(({ value }) => value);
  }
}
