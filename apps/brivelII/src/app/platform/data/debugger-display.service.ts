import { inject, Injectable } from '@angular/core';
import { registerPlugin } from '@capacitor/core';
import { PlatformService } from './platform.service';

const DebugFlag = registerPlugin<{ getIsDebug(): Promise<{ isDebug: boolean }> }>('DebugFlag');

/** Shows errors on the screen, for devices without a console. It works only in debug builds. */
@Injectable({ providedIn: 'root' })
export class DebuggerDisplayService {
  private readonly isNative = inject(PlatformService).isNative;

  /** The element with the id "debugger-display" in the root component. */
  debuggerMe?: HTMLElement;

  async makeScreen(force = false, skip = false): Promise<void> {
    if (skip || !((await this.isDebug()) || force) || !this.debuggerMe) return;
    const screen = this.debuggerMe;
    screen.hidden = false;
    screen.style.cssText = 'z-index: 999999; color: red;height: fit-content;';
    console.error = (message: unknown, ...more: unknown[]) => {
      console.warn(message, ...more);
      screen.textContent = `${message} ${toShortJson(more)}`;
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
    return DebugFlag.getIsDebug().then(
      ({ isDebug }) => isDebug,
      () => false,
    );
  }
}

function toShortJson(values: unknown[]): unknown {
  try {
    return JSON.stringify(values).slice(0, 500);
  } catch {
    return values;
  }
}
