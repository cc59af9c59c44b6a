import { inject, Injectable } from '@angular/core';
import type { LoadingOptions } from '@ionic/angular';
import { LoadingController } from '@ionic/angular/loading-controller';
import { escapeMarkup, type Markup } from './markup';
import { LanguageService } from './language.service';

/** The work took longer than it was given. It may still end well. */
export class TimeOutError extends Error {}

/** Holds the screen still while something short runs. Where the layout is known, show its shape instead. */
@Injectable({ providedIn: 'root' })
export class LoaderService {
  private readonly controller = inject(LoadingController);
  private readonly language = inject(LanguageService);

  /** Shows a loader until the work answers, fails, or has taken `limit` milliseconds. */
  async withLoader<T>(
    work: () => Promise<T>,
    limit = 20_000,
    { message = '', ...options }: Omit<LoadingOptions, 'message'> & { message?: string | Markup } = {},
  ): Promise<T> {
    const loader = await this.controller.create({
      ...options,
      message: typeof message === 'string' ? escapeMarkup(this.language.text(message)) : message,
    });
    let timer: ReturnType<typeof setTimeout> | undefined;
    const late = new Promise<never>((_, reject) => {
      const text = this.language.text('platform.tookTooLong');
      timer = setTimeout(() => reject(new TimeOutError(text)), limit);
    });
    try {
      await loader.present();
      return await Promise.race([work(), late]);
    } finally {
      clearTimeout(timer);
      await loader.dismiss();
    }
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
