import type { Injector } from '@angular/core';
import { KeyboardService } from '@app/platform/data/keyboard.service';
import { TextZoomService } from '@app/platform/data/text-zoom.service';
import { LastPageService } from '@app/shared/data/last-page.service';
import { ClubThemeService } from './club-theme.service';

/** What works from the first moment, before any page asks for it. */
export function startShell(app: Injector): void {
  for (const service of [ClubThemeService, KeyboardService, TextZoomService, LastPageService])
    app.get(service);
}
