import { inject, Service } from '@angular/core';
import { ClipboardService } from '@app/platform/data/clipboard.service';
import { sanitiseToNodes } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { SafariViewControllerService } from '@app/platform/data/safari-view-controller.service';

export interface EmailDraft {
  to: string | string[];
  subject: string;
  body: string;
  isHtml?: boolean;
}

/** Opens an email in the device's mail app. In a browser, it copies the text instead, so that people can paste it. */
@Service()
export class EmailComposerService {
  private readonly clipboard = inject(ClipboardService);
  private readonly browser = inject(SafariViewControllerService);
  private readonly isNative = inject(PlatformService).isNative;

  async isAvailable(): Promise<boolean> {
    return this.isNative;
  }

  async send({ to, subject, body, isHtml }: EmailDraft): Promise<void> {
    const text = isHtml ? (sanitiseToNodes(body).textContent ?? '') : body;
    const hasMailApp = await this.isAvailable();
    if (!hasMailApp) {
      await this.clipboard.write({ string: text }, text);
      return;
    }
    const recipients = [to].flat().map(encodeURIComponent).join(',');
    const fields = `subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(text)}`;
    await this.browser.sysAppOpenUrl(`mailto:${recipients}?${fields}`);
  }
}
