import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';
import { ToastService } from './toast.service';

/** How many characters of the text are shown when the person is asked for another tap. */
const MAX_PREVIEW_LENGTH = 200;

@Injectable({ providedIn: 'root' })
export class ClipboardService {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly toasts = inject(ToastService);

  /** Copies a text. If `toastText` is given, a toast confirms it. */
  async write(content: { string: string }, toastText?: string): Promise<void> {
    // Browsers allow this only right after a tap, so no code may be loaded before it.
    if (this.isNative) {
      await (await import('@capacitor/clipboard')).Clipboard.write(content);
    } else {
      await this.copy(content.string);
    }
    if (!toastText) return;
    const beginning = `${toastText.slice(0, 55)}...`;
    void this.toasts.presentToastWithOptions(beginning, 'Copied to clipboard', undefined, 1000);
  }

  /** Copies a text in the browser. If the last tap was too long ago, it asks for another one. */
  private async copy(text: string): Promise<void> {
    const write = async () => {
      try {
        await navigator.clipboard.writeText(text);
      } catch (error) {
        // If the app runs in a frame, the page around it may not allow access to the clipboard.
        if (!copyWithSelection(text)) throw error;
      }
    };
    const shown = text.length > MAX_PREVIEW_LENGTH ? `${text.slice(0, MAX_PREVIEW_LENGTH)}…` : text;
    await write().catch(() => this.alerts.runAfterTap('platform.copy', shown, 'platform.copyNow', write));
  }

  async read(): Promise<{ value: string; type: string }> {
    if (this.isNative) return (await import('@capacitor/clipboard')).Clipboard.read();
    return { value: await navigator.clipboard.readText(), type: 'text/plain' };
  }
}

/** Copies a text in the way of older browsers. It needs no permission, but also has to follow a tap. */
function copyWithSelection(text: string): boolean {
  const place = document.createElement('pre');
  place.textContent = text;
  Object.assign(place.style, { position: 'fixed', opacity: '0', userSelect: 'text' });
  document.body.append(place);
  getSelection()?.selectAllChildren(place);
  const isCopied = document.execCommand('copy');
  place.remove();
  return isCopied;
}
