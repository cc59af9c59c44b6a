/*
 * Asks the websocket whether the server answers, with a spinner for slow checks and a short notice
 * if it can't be reached. The caller gets the result without waiting for the notice to close.
 * Loader failures are swallowed in both places, so they don't change the result.
 */
import { inject, Service } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { wait, withTimeout } from '@common/wait';
import { firstValueFrom } from 'rxjs';
import { WebsocketService } from './websocket.service';

/** A spinner appears only if the check takes longer than this. */
const SPINNER_DELAY_MS = 200;
const NOTICE_DURATION_MS = 2000;

@Service()
export class OfflineCheckService {
  private readonly socket = inject(WebsocketService);
  private readonly loader = inject(LoaderService);
  private readonly language = inject(LanguageService);
  private openNotice?: Promise<void>;

  /** Checks whether the server can be reached. If it can't, the person gets a message, unless `showsNotice` is false. */
  async checkNow({ showsNotice = true } = {}): Promise<{ offline: boolean }> {
    const isReachable = await this.isServerReachable();
    // Several checks at the same time share one message.
    if (!isReachable && showsNotice && !this.openNotice) {
      this.openNotice = this.showOfflineNotice().finally(() => {
        // Once the notice has closed or failed, the next failed check can show a new one.
        this.openNotice = undefined;
      });
    }
    return { offline: !isReachable };
  }

  private async isServerReachable(): Promise<boolean> {
    // The same promise is raced against the delay, given to the spinner and returned, so the
    // socket is asked only once per check.
    const check = firstValueFrom(this.socket.superConnectCheck());
    const earlyResult = await withTimeout(check, SPINNER_DELAY_MS);
    // False is a result too: a quick "offline" returns here without a spinner.
    if (earlyResult !== undefined) return earlyResult;

    const spinner = this.loader.withLoader(() => check, undefined, { offline: true, spinner: 'dots' });
    // A failure of the loader ends here, but one of the check still reaches the caller through the
    // return below.
    await spinner.catch(() => undefined);
    return check;
  }

  private async showOfflineNotice(): Promise<void> {
    const text = this.language.text('socketErrors.noConnection');
    const sadFace = markup`<svg viewBox="0 0 64 64">
        <circle cx="32" cy="32" r="28" />
        <path d="M22 25v2M42 25v2M20 46q12-12 24 0" />
      </svg>`;
    const notice = this.loader.withLoader(() => wait(NOTICE_DURATION_MS), undefined, {
      offline: true,
      spinner: null,
      translucent: true,
      cssClass: 'offlineWarning',
      message: markup`${sadFace}${text}`,
    });
    // Nobody awaits this promise, so an error would otherwise become an unhandled rejection.
    await notice.catch(() => undefined);
  }
}
