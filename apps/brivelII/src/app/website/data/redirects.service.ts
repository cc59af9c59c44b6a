import { inject, Service } from '@angular/core';
import { firstDefinedValue } from '@common/loadable';
import type { RedirectLink } from '@common/wire/website';
import { map, type Observable } from 'rxjs';
import { SiteSettingsService } from './site-settings.service';

/** Manages the redirects of old addresses, which are stored in the website's settings. */
@Service()
export class RedirectsService {
  private readonly settings = inject(SiteSettingsService);

  getViewRedirectLinks(): Observable<RedirectLink[] | undefined> {
    const settingsStream = this.settings.getViewSiteSettings();
    return settingsStream.pipe(map((settings) => (settings ? (settings.redirectMap ?? []) : undefined)));
  }

  /** Loads the redirects again. Returns false if this fails. */
  loadLinks(): Promise<boolean> {
    return this.settings.loadSettings();
  }

  /** Adds a redirect, or replaces `before`. If somebody else has deleted `before`, the redirect is added again. */
  save(link: RedirectLink, before?: RedirectLink): Promise<boolean> {
    return this.changeLinks((links) => {
      if (!before || !links.some((other) => isSameLink(other, before))) return [...links, link];
      return links.map((other) => (isSameLink(other, before) ? link : other));
    });
  }

  delete(link: RedirectLink): Promise<boolean> {
    return this.changeLinks((links) => links.filter((other) => !isSameLink(other, link)));
  }

  private async changeLinks(edit: (links: RedirectLink[]) => RedirectLink[]): Promise<boolean> {
    const loadedSettings = await firstDefinedValue(this.settings.getViewSiteSettings());
    return this.settings.changeSettings((latestSettings) => {
      // Use the latest settings, because another webmaster may have added redirects.
      const settings = latestSettings ?? loadedSettings;
      return { ...settings, redirectMap: edit(settings.redirectMap ?? []) };
    });
  }
}

const isSameLink = (one: RedirectLink, other: RedirectLink) =>
  one.oldLink === other.oldLink && one.newLink === other.newLink;
