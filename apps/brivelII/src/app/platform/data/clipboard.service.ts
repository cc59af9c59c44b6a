import { inject, Injectable } from '@angular/core';
import { PlatformService } from './platform.service';
import { ToastService } from './toast.service';

@Injectable({ providedIn: 'root' })
export class ClipboardService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly toast = inject(ToastService);

  /** With a toast text, it also says what was copied. */
  async write(content: { string: string }, toastText?: string): Promise<void> {
    // Browsers only allow it right after a tap, so nothing is loaded first.
    if (this.isNative) await (await import('@capacitor/clipboard')).Clipboard.write(content);
    else await navigator.clipboard.writeText(content.string);
    if (!toastText) return;
    const beginning = `${toastText.slice(0, 55)}...`;
    void this.toast.presentToastWithOptions(beginning, 'Copied to clipboard', undefined, 1000);
  }

  async read(): Promise<{ value: string; type: string }> {
    if (this.isNative) return (await import('@capacitor/clipboard')).Clipboard.read();
    return { value: await navigator.clipboard.readText(), type: 'text/plain' };
  }
}
