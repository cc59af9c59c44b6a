import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { ClipboardService } from './clipboard.service';
import { PlatformService } from './platform.service';

export interface SharedLink {
  title: string;
  description?: string;
  url?: string;
}

/** The device's own share sheet. A browser without one copies the link instead. */
@Injectable({ providedIn: 'root' })
export class ShareService {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly isNative = inject(PlatformService).isNative;

  /** Calls `done` once the person has shared, and not when they turned back. */
  async shareWithOptions(share: SharedLink, options?: { url?: string }, done?: () => void): Promise<void> {
    const url = options?.url ?? share.url;
    const shared = { title: share.title, text: share.description, url };
    if (await this.open(shared)) {
      done?.();
    }
  }

  /** Hands on a picture or a document. False when the device can't; a download serves then. */
  async shareFile(file: File, title = file.name): Promise<boolean> {
    if (!navigator.canShare?.({ files: [file] })) return false;
    return this.inBrowser({ title, files: [file] });
  }

  private async open(shared: { title: string; text?: string; url?: string }): Promise<boolean> {
    if (this.isNative) {
      const { Share } = await import('@capacitor/share');
      return Share.share(shared).then(
        () => true,
        () => false,
      );
    }
    if (navigator.canShare?.(shared)) return this.inBrowser(shared);
    const text = shared.url ?? shared.text ?? shared.title;
    await this.clipboard.write({ string: text }, text);
    return true;
  }

  private async inBrowser(shared: ShareData): Promise<boolean> {
    const share = () => navigator.share(shared);
    const { title = '', url = title } = shared;
    try {
      await share().catch((error: Error) => {
        // What is shared may have come from the server since the tap.
        if (error.name !== 'NotAllowedError') throw error;
        return this.alerts.runAfterTap('platform.share', url, 'Share', share);
      });
      return true;
    } catch (error) {
      if ((error as Error).name === 'AbortError') return false;
      throw error;
    }
  }
}
