import { inject, Injectable } from '@angular/core';
import type { LoadingOptions } from '@ionic/angular';
import { LoadingController } from '@ionic/angular/loading-controller';
import { LanguageService } from './language.service';
import { escapeMarkup, type Markup } from './markup';
import { trackWork } from './pending-work';
import { UserFacingError } from './user-facing-error';

/** The work took longer than it was given, and may still end well; or it didn't begin, without a connection. */
export class TimeOutError extends UserFacingError {}

type Look = Omit<LoadingOptions, 'message'> & {
  message?: string | Markup;
  /** The work needs no server. */
  offline?: boolean;
};

/** Holds the screen still while something short runs. Where the layout is known, show its shape instead. */
@Injectable({ providedIn: 'root' })
export class LoaderService {
  private readonly controller = inject(LoadingController);
  private readonly language = inject(LanguageService);

  /** Whether the server can be asked. The connection to it says so. */
  isConnected = () => Promise.resolve(true);

  /** For work that holds the screen in its own way: fails when there is no connection. */
  async requireConnection(): Promise<void> {
    if (!(await this.isConnected())) throw this.noConnection();
  }

  noConnection(): TimeOutError {
    return this.failure('noConnection');
  }

  /**
   * Shows a loader until the work answers, fails, or has taken `limit` milliseconds. Without a connection the work
   * doesn't begin.
   */
  async withLoader<T>(
    work: () => Promise<T>,
    limit = 20_000,
    { message = '', offline = false, ...options }: Look = {},
  ): Promise<T> {
    const loader = await this.controller.create({
      ...options,
      message: typeof message === 'string' ? escapeMarkup(this.language.text(message)) : message,
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    try {
      await loader.present();
      if (!offline) {
        await this.requireConnection();
      }
      const late = new Promise<never>((_, reject) => {
        timer = setTimeout(() => reject(this.failure('tookTooLong')), limit);
      });
      return await trackWork(Promise.race([work(), late]));
    } finally {
      clearTimeout(timer);
      await loader.dismiss();
    }
  }

  private failure(why: 'noConnection' | 'tookTooLong'): TimeOutError {
    return new TimeOutError(this.language.text(`platform.${why}`));
  }
}

/** Dismisses loaders that lie over each other, the topmost first. */
export async function dismissStackedLoaders(
  getTop: () => Promise<HTMLIonLoadingElement | undefined>,
  dismiss: () => Promise<boolean>,
): Promise<void> {
  while (await getTop()) {
    if (!(await dismiss())) throw new Error('Could not dismiss the topmost loader. Aborting...');
  }
}
