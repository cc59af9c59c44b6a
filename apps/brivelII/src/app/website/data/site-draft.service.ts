import { Injectable, signal } from '@angular/core';
import type { ClubRecord, ClubSitesData } from '@common/wire/session';
import type { SiteMenu, SiteSettings } from '@common/wire/website';

interface Draft {
  menu?: Partial<SiteMenu>;
  settings?: Partial<SiteSettings>;
  sitesData?: Partial<ClubSitesData>;
}

/** How long to wait after a change before the preview is updated, in milliseconds. */
const FOLLOWS = 400;

/** The webmaster's unsaved changes of the website's design and settings. They are only visible in the preview. */
@Injectable({ providedIn: 'root' })
export class SiteDraftService {
  private draft: Draft = {};
  private timer?: ReturnType<typeof setTimeout>;
  private readonly changes = signal(0);
  /** Changes with each draft. Use it for the `dt` input of a preview. */
  readonly version = this.changes.asReadonly();

  show(draft: Draft): void {
    this.draft = draft;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.changes.update((count) => count + 1), FOLLOWS);
  }

  clear(): void {
    clearTimeout(this.timer);
    this.draft = {};
  }

  menu(menu: SiteMenu): SiteMenu {
    return { ...menu, ...this.draft.menu };
  }

  settings(settings: SiteSettings): SiteSettings {
    return { ...settings, ...this.draft.settings };
  }

  club(club: ClubRecord): ClubRecord {
    const { sitesData } = this.draft;
    return sitesData ? { ...club, sitesData: { ...club.sitesData, ...sitesData } } : club;
  }
}
