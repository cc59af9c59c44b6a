import { inject, Service } from '@angular/core';
import type { ActionSheetButton, ActionSheetOptions } from '@ionic/angular';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import type { Choice } from './alerts.service';
import { LanguageService } from './language.service';
import { openOnce } from './open-once';

interface SheetSettings<T> extends Omit<ActionSheetOptions, 'buttons'> {
  buttons: ActionSheetButton<T>[];
}

interface ButtonStyle {
  /** "destructive" makes a button red, for deleting something. "selected" marks the current choice. */
  role?: 'destructive' | 'selected';
  icon?: string;
  /** Shows the button, but the person can't choose it. Its text says why. */
  disabled?: boolean;
}

interface SheetButton extends ButtonStyle {
  text: string;
}

/** The buttons of a sheet by their names. A button without a text is left out. */
export type SheetButtons<ButtonName extends string> = Partial<Record<ButtonName, string | SheetButton>>;

/** Shows action sheets: menus and short lists at the bottom of the window. */
@Service()
export class SheetsService {
  private readonly controller = inject(ActionSheetController);
  private readonly language = inject(LanguageService);

  /**
   * Creates a sheet without showing it. Button texts with a dot are keys of the dictionary. Others, such as names, are
   * shown as they are.
   */
  async create<T>(settings: SheetSettings<T>): Promise<HTMLIonActionSheetElement> {
    await this.language.loadAllTexts();
    const { header, subHeader, buttons } = settings;
    return this.controller.create({
      ...settings,
      header: header && this.language.text(header),
      subHeader: subHeader && this.language.text(subHeader),
      buttons: buttons.map((button) => this.translateButton(button)),
    });
  }

  private translateButton<T>(button: ActionSheetButton<T>): ActionSheetButton<T> {
    const { text = '', role } = button;
    const needsTranslation = role === 'cancel' || text.includes('.');
    return needsTranslation ? { ...button, text: this.language.text(text) } : button;
  }

  /** Shows a menu. Returns the name of the chosen button, or undefined if the person cancels. */
  ask<ButtonName extends string>(
    header: string | undefined,
    buttonsByName: SheetButtons<ButtonName>,
    subHeader?: string,
  ): Promise<ButtonName | undefined> {
    const entries = Object.entries(buttonsByName) as [ButtonName, string | SheetButton | undefined][];
    const buttons = entries.flatMap(([name, textOrButton]) => {
      const button = typeof textOrButton === 'object' ? textOrButton : { text: textOrButton };
      return button.text ? [{ ...button, text: button.text, data: name }] : [];
    });
    return this.showSheet({ header, subHeader, buttons });
  }

  /** Lets the person choose one option from a list. Returns undefined if they cancel. */
  choose<T>(
    header: string | undefined,
    choices: readonly (Choice<T> & ButtonStyle)[],
    subHeader?: string,
  ): Promise<T | undefined> {
    const buttons = choices.map(({ label, value, checked, role, icon, disabled }) => ({
      text: label,
      data: value,
      role: checked ? 'selected' : role,
      icon,
      disabled,
    }));
    return this.showSheet({ header, subHeader, buttons });
  }

  /** The sheet that is open now, if there is one. */
  getTop(): Promise<HTMLIonActionSheetElement | undefined> {
    return this.controller.getTop();
  }

  /** Shows a sheet with a cancel button. Returns the `data` of the chosen button, or undefined if the person cancels. */
  private async showSheet<T>(settings: SheetSettings<T>): Promise<T | undefined> {
    const buttons = [...settings.buttons, { text: 'Cancel', role: 'cancel' }];
    const texts = [settings.header, settings.subHeader, ...buttons.map(({ text }) => text)];
    const sheet = await openOnce(texts, () => this.create({ ...settings, buttons }));
    const result = await sheet?.onDidDismiss<T | undefined>();
    return result?.data;
  }
}
