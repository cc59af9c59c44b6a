import { inject, Service } from '@angular/core';
import type { AlertButton, AlertInput, AlertOptions } from '@ionic/angular';
import { injectLater } from './inject-later';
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
@Service()
export class AlertsService {
  private readonly loadController = injectLater(
    async () => (await import('./overlay-controllers')).AlertController,
  );
  private readonly language = inject(LanguageService);

  alerts: HTMLIonAlertElement[] = [];

  /** Creates an alert without showing it. */
  async create(settings: AlertSettings): Promise<HTMLIonAlertElement> {
    await this.language.loadAllTexts();
    const controller = await this.loadController();
    const alert = await controller.create(this.translateSettings(settings));
    if (settings.inputs && hasPhysicalKeyboard()) {
      focusFirstFieldWhenOpened(alert);
    }
    if (settings.inputs) {
      confirmWithEnterKey(alert);
    }
    if (settings.backdropDismiss === false && hasCancelButton(settings)) {
      cancelWithEscapeKey(alert);
    }
    this.alerts.push(alert);
    return alert;
  }

  private translateSettings(settings: AlertSettings): AlertOptions {
    const { header, subHeader, message, buttons } = settings;
    return {
      ...settings,
      header: header && this.language.text(header),
      subHeader: subHeader && this.language.text(subHeader),
      message: typeof message === 'string' ? this.translateMessage(message) : message,
      buttons: buttons?.map((button) => this.translateButton(button)),
    };
  }

  private translateMessage(message: string): string {
    return escapeMarkup(this.language.text(message)).replaceAll('\n', '<br>');
  }

  private translateButton(button: AlertButton | string): AlertButton | string {
    if (typeof button === 'string') return this.language.text(button);
    return { ...button, text: this.language.text(button.text) };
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
    options: Omit<QuestionOptions, 'cancelText'> = {},
  ): Promise<boolean> {
    const buttons = [
      { text: cancelText, role: 'cancel', cssClass: 'secondary' },
      { text: confirmText, role: 'confirm' },
    ];
    const { role } = await this.waitForAnswer({ ...options, header, message, buttons });
    return role === 'confirm';
  }

  /** Asks whether the person wants to leave the page without saving. Returns true for yes. */
  confirmDiscard(header = 'platform.unsaved.title', message = 'platform.unsaved.more'): Promise<boolean> {
    return this.confirm(header, message, 'platform.unsaved.leave');
  }

  /** Shows a message with a single button, and waits until the person has closed it. */
  async showMessage(
    header: string | undefined,
    message?: string | Markup,
    buttonText = 'Ok',
    options: Omit<QuestionOptions, 'cancelText'> = {},
  ): Promise<void> {
    await this.waitForAnswer({ ...options, header, message, buttons: [buttonText] });
  }

  /**
   * Runs an action that browsers allow only during a tap, such as copying a text. If the app has waited for something
   * since the tap, the browser refuses with a `NotAllowedError`. Then the person is asked to tap a button, which runs
   * the action again. If they close the question instead, this throws an `AbortError`, which the app ignores.
   */
  async runInTap<T>(
    header: string,
    message: string | undefined,
    buttonText: string,
    action: () => Promise<T>,
  ): Promise<T> {
    try {
      return await action();
    } catch (error) {
      const needsTap = (error as Error).name === 'NotAllowedError';
      if (!needsTap) throw error;
    }

    const results: Promise<T>[] = [];
    const handler = () => {
      const result = action();
      // The caller gets this error when the alert has closed. Until then, the browser would report it as unhandled.
      result.catch(() => undefined);
      results.push(result);
    };
    await this.waitForAnswer({ header, message, buttons: [{ text: buttonText, handler }] });
    const [result] = results;
    if (!result) throw new DOMException(`Cancelled: ${header}`, 'AbortError');
    return result;
  }

  /** Asks a question with several buttons. Returns the name of the chosen one, or undefined if the person cancels. */
  async ask<ButtonName extends string>(
    header: string | undefined,
    message: string | Markup | undefined,
    buttonTexts: ButtonTexts<ButtonName>,
    { cancelText = 'Cancel', ...options }: QuestionOptions = {},
  ): Promise<Exclude<ButtonName, 'cancel'> | undefined> {
    const buttons: AlertButton[] = [];
    for (const [role, text] of Object.entries<string | undefined>(buttonTexts)) {
      if (text) {
        buttons.push({ role, text });
      }
    }
    const hasOwnCancelButton = 'cancel' in buttonTexts;
    if (!hasOwnCancelButton) {
      addCancelButton(buttons, cancelText);
    }

    const { role = '' } = await this.waitForAnswer({ ...options, header, message, buttons });
    const isCancelled = role === 'cancel' || !(role in buttonTexts);
    return isCancelled ? undefined : (role as Exclude<ButtonName, 'cancel'>);
  }

  /** Lets the person choose one option from a list. Returns undefined if they cancel. */
  async choose<T>(
    header: string,
    message: string | Markup | undefined,
    choices: readonly Choice<T>[],
    confirmText = 'Ok',
    options: QuestionOptions = {},
  ): Promise<T | undefined> {
    const chosenValues = await this.chooseFromList('radio', header, message, choices, confirmText, options);
    return chosenValues?.[0];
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
    { cancelText = 'Cancel', ...options }: QuestionOptions = {},
  ): Promise<string | undefined> {
    const translatedPlaceholder = placeholder && this.language.text(placeholder);
    const { role, data } = await this.waitForAnswer<{ values?: { text?: string } }>({
      ...options,
      header,
      message,
      inputs: [{ type: 'text', ...field, name: 'text', placeholder: translatedPlaceholder }],
      buttons: [
        { text: cancelText, role: 'cancel' },
        { text: confirmText, role: 'confirm' },
      ],
    });
    if (role !== 'confirm') return undefined;

    const typedText = data?.values?.text ?? '';
    return String(typedText).trim();
  }

  /** The alert that is open now, if there is one. */
  async getTop(): Promise<HTMLIonAlertElement | undefined> {
    if (!this.alerts.length) return undefined;

    const controller = await this.loadController();
    return controller.getTop();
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

  /** Shows a list of options. Returns the values of the chosen ones, or undefined if the person cancels. */
  private async chooseFromList<T>(
    type: 'radio' | 'checkbox',
    header: string,
    message: string | Markup | undefined,
    choices: readonly Choice<T>[],
    confirmText: string,
    { cancelText = 'Cancel', ...options }: QuestionOptions,
  ): Promise<T[] | undefined> {
    // With radio buttons, the person has to choose an option before they can confirm.
    const isChoiceMissing = type === 'radio' && !choices.some(({ checked }) => checked);
    const confirmButton = {
      text: confirmText,
      role: 'confirm',
      htmlAttributes: { disabled: isChoiceMissing },
    };
    const inputs = choices.map(({ label, checked }, index) => ({
      type,
      label: label.includes('.') ? this.language.text(label) : label,
      value: index,
      checked,
      handler: () => {
        confirmButton.htmlAttributes.disabled = false;
      },
    }));
    const { role, data } = await this.waitForAnswer<{ values?: number | number[] }>({
      ...options,
      header,
      message,
      inputs,
      buttons: [{ text: cancelText, role: 'cancel' }, confirmButton],
    });
    if (role !== 'confirm') return undefined;

    const chosenIndexes = [data?.values ?? []].flat();
    return chosenIndexes.flatMap((index) => choices[index] ?? []).map(({ value }) => value);
  }
}

/** Adds a cancel button: before a single button, and after several ones, which stand below each other. */
function addCancelButton(buttons: AlertButton[], text: string): void {
  const cancelButton = { role: 'cancel', text };
  if (buttons.length > 1) {
    buttons.push(cancelButton);
  } else {
    buttons.unshift(cancelButton);
  }
}

function hasCancelButton({ buttons = [] }: AlertSettings): boolean {
  return buttons.some((button) => typeof button !== 'string' && button.role === 'cancel');
}

function focusFirstFieldWhenOpened(alert: HTMLIonAlertElement): void {
  alert.addEventListener('ionAlertDidPresent', () => {
    // Ionic focuses the alert itself right after this event, so the field has to wait for that.
    setTimeout(() => alert.querySelector<HTMLElement>('.alert-input')?.focus());
  });
}

/** Lets people press Enter in a field to confirm, if the alert has only one button besides "Cancel". */
function confirmWithEnterKey(alert: HTMLIonAlertElement): void {
  alert.addEventListener('keydown', ({ key, target, isComposing }) => {
    const isInField = (target as Element).matches('input.alert-input');
    if (key !== 'Enter' || isComposing || !isInField) return;

    const buttons = alert.querySelectorAll<HTMLElement>('.alert-button:not(.alert-button-role-cancel)');
    if (buttons.length === 1) {
      buttons[0]?.click();
    }
  });
}

/** Lets Escape cancel an alert that ignores taps outside. Ionic would ignore the key, too. */
function cancelWithEscapeKey(alert: HTMLIonAlertElement): void {
  alert.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') {
      void alert.dismiss(undefined, 'cancel');
    }
  });
}
