import { inject, Injectable } from '@angular/core';
import type { ActionSheetButton, ActionSheetOptions } from '@ionic/angular';
import { ActionSheetController } from '@ionic/angular/action-sheet-controller';
import type { Choice } from './alerts.service';
import { LanguageService } from './language.service';
import { openOnce } from './open-once';

interface Sheet<T> extends Omit<ActionSheetOptions, 'buttons'> {
  buttons: ActionSheetButton<T>[];
}

/** Red for what takes something away, marked for what holds now. */
interface Look {
  role?: 'destructive' | 'selected';
  icon?: string;
  /** Shown, but not for this person to choose: its text says why. */
  disabled?: boolean;
}

interface SheetWay extends Look {
  text: string;
}

/** What can be done, by name, with its texts. One without a text isn't offered. */
export type SheetWays<Way extends string> = Partial<Record<Way, string | SheetWay>>;

/** What can be done with something that was tapped, and short lists, at the foot of the window. */
@Injectable({ providedIn: 'root' })
export class SheetsService {
  private readonly controller = inject(ActionSheetController);
  private readonly language = inject(LanguageService);

  /** Makes a sheet without showing it. What people or the club named stands on its buttons as it is. */
  async create<T>(options: Sheet<T>): Promise<HTMLIonActionSheetElement> {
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

  /** What the person wants to do; nothing when they turn back. */
  ask<Way extends string>(
    header: string | undefined,
    ways: SheetWays<Way>,
    subHeader?: string,
  ): Promise<Way | undefined> {
    const named = Object.entries(ways) as [Way, string | SheetWay | undefined][];
    const buttons = named.flatMap(([data, way]) => {
      const { text, ...look } = typeof way === 'object' ? way : { text: way };
      return text ? [{ ...look, text, data }] : [];
    });
    return this.show({ header, subHeader, buttons });
  }

  /** One of a list; nothing when the person turns back. */
  choose<T>(
    header: string | undefined,
    list: readonly (Choice<T> & Look)[],
    subHeader?: string,
  ): Promise<T | undefined> {
    const buttons = list.map(({ label, value, checked, role, icon, disabled }) => ({
      text: label,
      data: value,
      role: checked ? 'selected' : role,
      icon,
      disabled,
    }));
    return this.show({ header, subHeader, buttons });
  }

  /** The sheet that is open now. */
  getTop(): Promise<HTMLIonActionSheetElement | undefined> {
    return this.controller.getTop();
  }

  private async show<T>(options: Sheet<T>): Promise<T | undefined> {
    const buttons = [...options.buttons, { text: 'Cancel', role: 'cancel' }];
    const words = [options.header, options.subHeader, ...buttons.map(({ text }) => text)];
    const sheet = await openOnce(words, () => this.create({ ...options, buttons }));
    return (await sheet?.onDidDismiss<T | undefined>())?.data;
  }
}
