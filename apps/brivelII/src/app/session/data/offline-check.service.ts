import { inject, Injectable } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { wait, withTimeout } from '@common/wait';
import { firstValueFrom } from 'rxjs';
import { WebsocketService } from './websocket.service';

/** If the result is known within this many milliseconds, no spinner appears. */
const SPINNER_DELAY_MS = 200;
const NOTICE_DURATION_MS = 2000;

@Injectable({ providedIn: 'root' })
export class OfflineCheckService {
  private readonly wss = inject(WebsocketService);
  private readonly loader = inject(LoaderService);
  private readonly language = inject(LanguageService);
  private openNotice?: Promise<void>;

  /**
   * Checks the connection before something that needs the server. If there is none, it tells the person, unless `tells`
   * is false.
   */
  async checkNow({ tells = true } = {}): Promise<{ offline: boolean }> {
    const check = firstValueFrom(this.wss.superConnectCheck('', '', 'BRIVEL'));
    if ((await withTimeout(check, SPINNER_DELAY_MS)) === undefined) {
      await this.loader
        .withLoader(() => check, undefined, { offline: true, spinner: 'dots' })
        .catch(() => undefined);
    }
    const offline = !(await check);
    // Several checks at the same time share one message.
    if (offline && tells) {
      this.openNotice ??= this.showOfflineNotice().finally(() => (this.openNotice = undefined));
    }
    return { offline };
  }

  private async showOfflineNotice(): Promise<void> {
    const text = this.language.text('socketErrors.noConnection');
    const shown = this.loader.withLoader(() => wait(NOTICE_DURATION_MS), undefined, {
      offline: true,
      spinner: null,
      translucent: true,
      cssClass: 'offlineWarning',
      message: markup`<svg viewBox="0 0 64 64">
        <circle cx="32" cy="32" r="28" />
        <path d="M22 25v2M42 25v2M20 46q12-12 24 0" />
      </svg>${text}`,
    });
    await shown.catch(() => undefined);
  }
}
