import { Service, signal } from '@angular/core';
import type { ClubRecord, ClubSitesData } from '@common/wire/session';
import type { SiteMenu, SiteSettings } from '@common/wire/website';

interface Draft {
  menu?: Partial<SiteMenu>;
  settings?: Partial<SiteSettings>;
  sitesData?: Partial<ClubSitesData>;
}

/** How long to wait after a change before the preview is updated, in milliseconds. */
const PREVIEW_DELAY_MS = 400;

/** The webmaster's unsaved changes of the website's design and settings. They are only visible in the preview. */
@Service()
export class SiteDraftService {
  private draft: Draft = {};
  private timer?: ReturnType<typeof setTimeout>;
  private readonly draftCount = signal(0);
  /** A number that changes with each draft. Use it for the `dt` input of a preview, so that the preview is updated. */
  readonly version = this.draftCount.asReadonly();

  setDraft(draft: Draft): void {
    this.draft = draft;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.draftCount.update((count) => count + 1), PREVIEW_DELAY_MS);
  }

  clear(): void {
    clearTimeout(this.timer);
    this.draft = {};
  }

  applyToMenu(menu: SiteMenu): SiteMenu {
    return { ...menu, ...this.draft.menu };
  }

  applyToSettings(settings: SiteSettings): SiteSettings {
    return { ...settings, ...this.draft.settings };
  }

  applyToClub(club: ClubRecord): ClubRecord {
    const changedData = this.draft.sitesData;
    if (!changedData) return club;
    return { ...club, sitesData: { ...club.sitesData, ...changedData } };
  }
}
