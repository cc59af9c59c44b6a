import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';
import { ToastService } from './toast.service';

/** More of a text says nothing more about it. */
const LONG = 200;

@Injectable({ providedIn: 'root' })
export class ClipboardService {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly toasts = inject(ToastService);

  /** With a toast text, it also says what was copied. */
  async write(content: { string: string }, toastText?: string): Promise<void> {
    // Browsers only allow it right after a tap, so nothing is loaded first.
    if (this.isNative) {
      await (await import('@capacitor/clipboard')).Clipboard.write(content);
    } else {
      await this.copy(content.string);
    }
    if (!toastText) return;
    const beginning = `${toastText.slice(0, 55)}...`;
    void this.toasts.presentToastWithOptions(beginning, 'Copied to clipboard', undefined, 1000);
  }

  /** A link may have come from the server since the tap: then it takes another one. */
  private async copy(text: string): Promise<void> {
    const write = async () => {
      try {
        await navigator.clipboard.writeText(text);
      } catch (error) {
        // A page that frames the app may not hand on the right to copy.
        if (!copySelected(text)) throw error;
      }
    };
    const shown = text.length > LONG ? `${text.slice(0, LONG)}…` : text;
    await write().catch(() => this.alerts.runAfterTap('platform.copy', shown, 'platform.copyNow', write));
  }

  async read(): Promise<{ value: string; type: string }> {
    if (this.isNative) return (await import('@capacitor/clipboard')).Clipboard.read();
    return { value: await navigator.clipboard.readText(), type: 'text/plain' };
  }
}

/** The way of older browsers, which needs no permission, but a tap as well. */
function copySelected(text: string): boolean {
  const place = document.createElement('pre');
  place.textContent = text;
  Object.assign(place.style, { position: 'fixed', opacity: '0', userSelect: 'text' });
  document.body.append(place);
  getSelection()?.selectAllChildren(place);
  const isCopied = document.execCommand('copy');
  place.remove();
  return isCopied;
}
