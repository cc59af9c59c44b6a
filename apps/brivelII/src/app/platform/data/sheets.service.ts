import { inject, Injectable } from '@angular/core';
import type { ActionSheetButton, ActionSheetOptions } from '@ionic/angular';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import type { Choice } from './alerts.service';
import { LanguageService } from './language.service';
import { openOnce } from './open-once';

interface SheetSettings<T> extends Omit<ActionSheetOptions, 'buttons'> {
  buttons: ActionSheetButton<T>[];
}

/** How a button looks. "destructive" is red, for deleting something. "selected" marks the current choice. */
interface ButtonStyle {
  role?: 'destructive' | 'selected';
  icon?: string;
  /** Shows the button, but the person can't choose it. Its text says why. */
  disabled?: boolean;
}

interface SheetButton extends ButtonStyle {
  text: string;
}

/** The buttons of a sheet: their names and texts. A button without a text is left out. */
export type SheetButtons<ButtonName extends string> = Partial<Record<ButtonName, string | SheetButton>>;

/** Shows action sheets: menus and short lists at the bottom of the window. */
@Injectable({ providedIn: 'root' })
export class SheetsService {
  private readonly controller = inject(ActionSheetController);
  private readonly language = inject(LanguageService);

  /**
   * Creates a sheet without showing it. Button texts with a dot are keys of the dictionary. Others, such as names, are
   * shown as they are.
   */
  async create<T>(options: SheetSettings<T>): Promise<HTMLIonActionSheetElement> {
    await this.language.loadAllTexts();
    const text = (value?: string) => value && this.language.text(value);
    const isOwn = ({ text = '', role }: ActionSheetButton<T>) => role === 'cancel' || text.includes('.');
    return this.controller.create({
      ...options,
      header: text(options.header),
      subHeader: text(options.subHeader),
      buttons: options.buttons.map((button) =>
        isOwn(button) ? { ...button, text: text(button.text) } : button,
      ),
    });
  }

  /** Shows a menu. Returns the name of the chosen button, or undefined if the person cancels. */
  ask<ButtonName extends string>(
    header: string | undefined,
    buttonsByName: SheetButtons<ButtonName>,
    subHeader?: string,
  ): Promise<ButtonName | undefined> {
    const named = Object.entries(buttonsByName) as [ButtonName, string | SheetButton | undefined][];
    const buttons = named.flatMap(([data, way]) => {
      const { text, ...look } = typeof way === 'object' ? way : { text: way };
      return text ? [{ ...look, text, data }] : [];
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

  private async showSheet<T>(options: SheetSettings<T>): Promise<T | undefined> {
    const buttons = [...options.buttons, { text: 'Cancel', role: 'cancel' }];
    const words = [options.header, options.subHeader, ...buttons.map(({ text }) => text)];
    const sheet = await openOnce(words, () => this.create({ ...options, buttons }));
    return (await sheet?.onDidDismiss<T | undefined>())?.data;
  }
}
