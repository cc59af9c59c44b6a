import type { Injector } from '@angular/core';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { TextZoomService } from '@app/platform/data/text-zoom.service';
import { LastPageService } from '@app/shared/data/last-page.service';

/** Starts the services that are needed from the beginning. */
export async function startFirstServices(app: Injector): Promise<void> {
  app.get(KeyboardService);
  app.get(TextZoomService);
  app.get(LastPageService);
  if (app.get(PlatformService).isNative) {
    await openIncomingLinks(app);
  }
}

/** Handles links that open the installed app. In a browser, they simply open a page. */
async function openIncomingLinks(app: Injector): Promise<void> {
  const { DeepLinkService } = await import('./deep-link.service');
  app.get(DeepLinkService).bootLinks();
  const { UniversalLinksService } = await import('./universal-links.service');
  app.get(UniversalLinksService).initDynamicLinks();
}
