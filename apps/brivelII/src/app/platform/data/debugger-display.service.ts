import { inject, Service } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { PlatformService } from './platform.service';

const DebugFlag = registerPlugin<{ getIsDebug(): Promise<{ isDebug: boolean }> }>('DebugFlag');

/** Shows errors on the screen, for devices without a console. It works only in debug builds. */
@Service()
export class DebuggerDisplayService {
  private readonly isNative = inject(PlatformService).isNative;

  /** The element with the id "debugger-display" in the root component. */
  debuggerMe?: HTMLElement;

  /** Shows all later errors on the screen, in debug builds or if `force` is set. */
  async makeScreen(force = false, skip = false): Promise<void> {
    if (skip) return;

    const isEnabled = (await this.isDebug()) || force;
    const screen = this.debuggerMe;
    if (!isEnabled || !screen) return;

    screen.hidden = false;
    screen.style.cssText = 'z-index: 999999; color: red;height: fit-content;';
    console.error = (message: unknown, ...details: unknown[]) => {
      console.warn(message, ...details);
      screen.textContent = `${message} ${toShortJson(details)}`;
      screen.append(this.makeClearButton());
    };
  }

  makeClearButton(): HTMLButtonElement {
    const button = document.createElement('button');
    button.textContent = 'Clear';
    button.onclick = () => document.getElementById('debugger-display')?.replaceChildren();
    return button;
  }

  private async isDebug(): Promise<boolean> {
    if (!this.isNative) return location.href.includes('localhost:999');
    try {
      const { isDebug } = await DebugFlag.getIsDebug();
      return isDebug;
    } catch {
      return false;
    }
  }
}

/** Converts values to JSON with at most 500 characters. Values that can't be converted are returned as they are. */
function toShortJson(values: unknown[]): unknown {
  try {
    return JSON.stringify(values).slice(0, 500);
  } catch {
    return values;
  }
}
