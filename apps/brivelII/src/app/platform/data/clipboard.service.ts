import { inject, Service } from '@angular/core';
import { AlertsService } from './alerts.service';
import { PlatformService } from './platform.service';
import { ToastService } from './toast.service';

/** How many characters of the text are shown when the person is asked for another tap. */
const MAX_PREVIEW_LENGTH = 200;

@Service()
export class ClipboardService {
  private readonly alerts = inject(AlertsService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly toasts = inject(ToastService);

  /** Copies a text. If `toastText` is given, a toast confirms it. */
  async write(content: { string: string }, toastText?: string): Promise<void> {
    if (this.isNative) {
      const { Clipboard } = await import('@capacitor/clipboard');
      await Clipboard.write(content);
    } else {
      // Browsers allow this only during a tap, so no code may be loaded before it.
      await this.copy(content.string);
    }
    if (toastText) {
      const beginning = `${toastText.slice(0, 55)}...`;
      void this.toasts.presentTimedToast(beginning, { duration: 1000, header: 'Copied to clipboard' });
    }
  }

  private copy(text: string): Promise<void> {
    const isLong = text.length > MAX_PREVIEW_LENGTH;
    const preview = isLong ? `${text.slice(0, MAX_PREVIEW_LENGTH)}…` : text;
    return this.alerts.runInTap('platform.copy', preview, 'platform.copyNow', () => writeInBrowser(text));
  }

  async read(): Promise<{ value: string; type: string }> {
    if (this.isNative) {
      const { Clipboard } = await import('@capacitor/clipboard');
      return Clipboard.read();
    }
    const text = await navigator.clipboard.readText();
    return { value: text, type: 'text/plain' };
  }
}

/** Copies a text. Throws a `NotAllowedError` if the browser refuses. */
async function writeInBrowser(text: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(text);
  } catch {
    // If the app runs in a frame, the page around it may not allow access to the clipboard.
    const isCopied = copyWithSelection(text);
    if (!isCopied) throw new DOMException('The text was not copied', 'NotAllowedError');
  }
}

/**
 * Copies a text without the clipboard API, so no permission is needed. Browsers allow this only during a tap, too.
 */
function copyWithSelection(text: string): boolean {
  const element = document.createElement('pre');
  element.textContent = text;
  Object.assign(element.style, { position: 'fixed', opacity: '0', userSelect: 'text' });
  document.body.append(element);
  getSelection()?.selectAllChildren(element);
  const isCopied = document.execCommand('copy');
  element.remove();
  return isCopied;
}
