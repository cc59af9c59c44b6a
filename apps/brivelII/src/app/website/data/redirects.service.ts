import { inject, Injectable } from '@angular/core';
import { firstDefinedValue } from '@common/loadable';
import type { RedirectLink } from '@common/wire/website';
import { map, type Observable } from 'rxjs';
import { SiteSettingsService } from './site-settings.service';

/** Manages the redirects of old addresses, which are stored in the website's settings. */
@Injectable({ providedIn: 'root' })
export class RedirectsService {
  private readonly settings = inject(SiteSettingsService);

  getViewRedirectLinks(): Observable<RedirectLink[] | undefined> {
    return this.settings
      .getViewSiteSettings()
      .pipe(map((settings) => settings && (settings.redirectMap ?? [])));
  }

  /** Loads the redirects again. Returns false if this fails. */
  loadLinks(): Promise<boolean> {
    return this.settings.loadSettings();
  }

  /** Adds a redirect, or replaces `before`. If somebody else has deleted `before`, the redirect is added again. */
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
    // Use the latest settings, because another webmaster may have added redirects.
    return this.settings.change((settings = known) => ({
      ...settings,
      redirectMap: edit(settings.redirectMap ?? []),
    }));
  }
}

const isSame = (one: RedirectLink, other: RedirectLink) =>
  one.oldLink === other.oldLink && one.newLink === other.newLink;
