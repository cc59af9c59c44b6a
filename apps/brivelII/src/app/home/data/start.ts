import type { Injector } from '@angular/core';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { TextZoomService } from '@app/platform/data/text-zoom.service';
import { LastPageService } from '@app/shared/data/last-page.service';

/** What works from the first moment, before any page asks for it. */
export async function startShell(app: Injector): Promise<void> {
  app.get(KeyboardService);
  app.get(TextZoomService);
  app.get(LastPageService);
  if (app.get(PlatformService).isNative) {
    await followLinks(app);
  }
}

/** A browser opens links as pages. */
async function followLinks(app: Injector): Promise<void> {
  const { DeepLinkService } = await import('./deep-link.service');
  app.get(DeepLinkService).bootLinks();
  const { UniversalLinksService } = await import('./universal-links.service');
  app.get(UniversalLinksService).initDynamicLinks();
}
