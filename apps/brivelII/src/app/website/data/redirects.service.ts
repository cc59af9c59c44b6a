import { inject, Injectable } from '@angular/core';
import { firstDefinedValue } from '@common/loadable';
import type { RedirectLink } from '@common/wire/website';
import { map, type Observable } from 'rxjs';
import { SiteSettingsService } from './site-settings.service';

/** Where addresses of the club's former site lead now. They lie in the site's settings. */
@Injectable({ providedIn: 'root' })
export class RedirectsService {
  private readonly settings = inject(SiteSettingsService);

  getViewRedirectLinks(): Observable<RedirectLink[] | undefined> {
    return this.settings
      .getViewSiteSettings()
      .pipe(map((settings) => settings && (settings.redirectMap ?? [])));
  }

  /** Reads them again. False when they can't be had now. */
  loadLinks(): Promise<boolean> {
    return this.settings.loadSettings();
  }

  /** Puts a link in the place of another, or adds it, also when somebody has deleted that one meanwhile. */
  save(link: RedirectLink, before?: RedirectLink): Promise<boolean> {
    return this.change((links) =>
      before && links.some((other) => isSame(other, before))
        ? links.map((other) => (isSame(other, before) ? link : other))
        : [...links, link],
    );
  }

  delete(link: RedirectLink): Promise<boolean> {
    return this.change((links) => links.filter((other) => !isSame(other, link)));
  }

  private async change(edit: (links: RedirectLink[]) => RedirectLink[]): Promise<boolean> {
    const known = await firstDefinedValue(this.settings.getViewSiteSettings());
    // Another webmaster may have added some meanwhile.
    return this.settings.change((settings = known) => ({
      ...settings,
      redirectMap: edit(settings.redirectMap ?? []),
    }));
  }
}

const isSame = (one: RedirectLink, other: RedirectLink) =>
  one.oldLink === other.oldLink && one.newLink === other.newLink;
