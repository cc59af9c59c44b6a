import { inject, Service } from '@angular/core';
import { BehaviorSubject, filter, firstValueFrom, map } from 'rxjs';
import { PlatformService } from './platform.service';

export type KeyboardState = '' | 'keyboardOpen' | 'keyboardDidShow' | 'keyboardClosed' | 'keyboardDidHide';

/**
 * Knows whether the on-screen keyboard is open. The stylesheets make room for the keyboard with the class `keyboardOpen`
 * and two variables of the root element.
 */
@Service()
export class KeyboardService {
  readonly keyboardState = new BehaviorSubject<KeyboardState>('');

  private readonly platform = inject(PlatformService);

  constructor() {
    if (this.platform.isNative) {
      void this.updateWithKeyboard();
    }
  }

  /** Shows or hides the bar above an iPhone's keyboard with the buttons for the next and the previous field. */
  async showAccessoryBar(isVisible: boolean): Promise<void> {
    if (!this.platform.isNative || this.platform.name !== 'ios') return;
    const { Keyboard } = await import('@capacitor/keyboard');
    await Keyboard.setAccessoryBarVisible({ isVisible });
  }

  /** Resolves once the keyboard has opened for the first time. In a browser, this never happens. */
  ready(): Promise<true> {
    const openedKeyboard = this.keyboardState.pipe(
      filter((state) => state !== ''),
      map(() => true as const),
    );
    return firstValueFrom(openedKeyboard);
  }

  private async updateWithKeyboard(): Promise<void> {
    const { classList, style } = document.documentElement;
    const { Keyboard } = await import('@capacitor/keyboard');
    await Keyboard.addListener('keyboardWillShow', ({ keyboardHeight }) => {
      style.setProperty('--app-keyboard-height', `${keyboardHeight}px`);
      classList.add('keyboardOpen');
      this.keyboardState.next('keyboardOpen');
    });
    await Keyboard.addListener('keyboardDidShow', () => this.keyboardState.next('keyboardDidShow'));
    await Keyboard.addListener('keyboardWillHide', () => {
      classList.remove('keyboardOpen');
      this.keyboardState.next('keyboardClosed');
    });
    await Keyboard.addListener('keyboardDidHide', () => {
      classList.remove('keyboardOpen');
      style.setProperty('--app-height', `${window.innerHeight}px`);
      this.keyboardState.next('keyboardDidHide');
    });
  }
}
