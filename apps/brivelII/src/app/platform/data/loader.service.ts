import { inject, Service } from '@angular/core';
import type { LoadingOptions } from '@ionic/angular';
import { injectLater } from './inject-later';
import { LanguageService } from './language.service';
import { escapeMarkup, type Markup } from './markup';
import { trackWork } from './pending-work';
import { UserFacingError } from './user-facing-error';

/**
 * Thrown if work took too long, or if it couldn't start without a connection. Work that took too long may still
 * succeed.
 */
export class TimeOutError extends UserFacingError {}

type LoaderSettings = Omit<LoadingOptions, 'message'> & {
  message?: string | Markup;
  /** True for work that doesn't need the server. */
  offline?: boolean;
};

/**
 * Covers the screen with a spinner during short work. While a page loads its data, show a skeleton of the page instead.
 */
@Service()
export class LoaderService {
  private readonly loadController = injectLater(
    async () => (await import('./overlay-controllers')).LoadingController,
  );
  private readonly language = inject(LanguageService);

  /** Whether the server can be reached. The service for the connection replaces this function. */
  isConnected = () => Promise.resolve(true);

  /** Throws an error if there is no connection. For work that doesn't use `withLoader()`. */
  async requireConnection(): Promise<void> {
    const isConnected = await this.isConnected();
    if (!isConnected) throw this.noConnectionError();
  }

  noConnectionError(): TimeOutError {
    return this.createTimeOutError('noConnection');
  }

  /**
   * Shows a spinner while the work is running. Throws a `TimeOutError` if the work takes too long, or if it can't start
   * because there is no connection.
   */
  async withLoader<T>(
    work: () => Promise<T>,
    timeoutMs = 20_000,
    { message = '', offline = false, ...options }: LoaderSettings = {},
  ): Promise<T> {
    const controller = await this.loadController();
    const loader = await controller.create({
      ...options,
      message: typeof message === 'string' ? escapeMarkup(this.language.text(message)) : message,
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      await loader.present();
      if (!offline) {
        await this.requireConnection();
      }
      const timeout = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(this.createTimeOutError('tookTooLong')), timeoutMs);
      });
      return await trackWork(Promise.race([work(), timeout]));
    } finally {
      clearTimeout(timer);
      await loader.dismiss();
    }
  }

  private createTimeOutError(reason: 'noConnection' | 'tookTooLong'): TimeOutError {
    return new TimeOutError(this.language.text(`platform.${reason}`));
  }
}

/** Closes all open spinners, beginning with the top one. */
export async function dismissStackedLoaders(
  getTop: () => Promise<HTMLIonLoadingElement | undefined>,
  dismiss: () => Promise<boolean>,
): Promise<void> {
  while (await getTop()) {
    const isDismissed = await dismiss();
    if (!isDismissed) throw new Error('Could not dismiss the topmost loader. Aborting...');
  }
}
