import { inject, Injectable } from '@angular/core';
import { AlertsService } from './alerts.service';
import { ClipboardService } from './clipboard.service';
import { PlatformService } from './platform.service';

export interface SharedLink {
  title: string;
  description?: string;
  url?: string;
}

/** Opens the device's share sheet. In a browser without one, the link is copied instead. */
@Injectable({ providedIn: 'root' })
export class ShareService {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly isNative = inject(PlatformService).isNative;

  /** Shares a link. `done` is called unless the person cancels. */
  async shareWithOptions(share: SharedLink, options?: { url?: string }, done?: () => void): Promise<void> {
    const url = options?.url ?? share.url;
    const shared = { title: share.title, text: share.description, url };
    if (await this.shareOrCopy(shared)) {
      done?.();
    }
  }

  /** Shares a file. Returns false if the device can't, or if the person cancels. */
  async shareFile(file: File, title = file.name): Promise<boolean> {
    if (!navigator.canShare?.({ files: [file] })) return false;
    return this.shareInBrowser({ title, files: [file] });
  }

  private async shareOrCopy(shared: { title: string; text?: string; url?: string }): Promise<boolean> {
    if (this.isNative) {
      const { Share } = await import('@capacitor/share');
      return Share.share(shared).then(
        () => true,
        () => false,
      );
    }
    if (navigator.canShare?.(shared)) return this.shareInBrowser(shared);
    const text = shared.url ?? shared.text ?? shared.title;
    await this.clipboard.write({ string: text }, text);
    return true;
  }

  private async shareInBrowser(shared: ShareData): Promise<boolean> {
    const share = () => navigator.share(shared);
    const { title = '', url = title } = shared;
    try {
      await share().catch((error: Error) => {
        // If loading the link took too long after the tap, the browser refuses to share it. So the person is asked for
        // another tap.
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
