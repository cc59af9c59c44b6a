import { inject, Service } from '@angular/core';
import { AlertsService } from './alerts.service';
import { ClipboardService } from './clipboard.service';
import { PlatformService } from './platform.service';
import { isCancellation } from './user-facing-error';

export interface SharedLink {
  title: string;
  description?: string;
  url?: string;
}

/** Opens the device's share sheet. In a browser without one, the link is copied instead. */
@Service()
export class ShareService {
  private readonly alerts = inject(AlertsService);
  private readonly clipboard = inject(ClipboardService);
  private readonly isNative = inject(PlatformService).isNative;

  /** Shares a link. Calls `onShared` unless the person cancels. */
  async shareWithOptions(link: SharedLink, options?: { url?: string }, onShared?: () => void): Promise<void> {
    const content = { title: link.title, text: link.description, url: options?.url ?? link.url };
    const isShared = await this.shareOrCopy(content);
    if (isShared) {
      onShared?.();
    }
  }

  /** Shares a file. Returns false if the device can't, or if the person cancels. */
  async shareFile(file: File, title = file.name): Promise<boolean> {
    const canShareFiles = navigator.canShare?.({ files: [file] });
    if (!canShareFiles) return false;

    return this.shareInBrowser({ title, files: [file] });
  }

  /** Returns false if the person cancels. */
  private async shareOrCopy(content: { title: string; text?: string; url?: string }): Promise<boolean> {
    if (this.isNative) return shareOnPhone(content);
    if (navigator.canShare?.(content)) return this.shareInBrowser(content);

    const textToCopy = content.url ?? content.text ?? content.title;
    await this.clipboard.write({ string: textToCopy }, textToCopy);
    return true;
  }

  /** Returns false if the person cancels. */
  private async shareInBrowser(content: ShareData): Promise<boolean> {
    try {
      const description = content.url ?? content.title ?? '';
      await this.alerts.runInTap('platform.share', description, 'Share', () => navigator.share(content));
      return true;
    } catch (error) {
      if (isCancellation(error)) return false;

      throw error;
    }
  }
}

/** Opens the phone's share sheet. Returns false if the person cancels. */
async function shareOnPhone(content: { title: string; text?: string; url?: string }): Promise<boolean> {
  const { Share } = await import('@capacitor/share');
  try {
    await Share.share(content);
    return true;
  } catch {
    return false;
  }
}
