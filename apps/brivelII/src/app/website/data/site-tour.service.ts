import { inject, Injectable } from '@angular/core';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import { UserActionService } from '@app/shared/data/user-action.service';
import { firstKnown } from '@common/first-known';

/** By what it is remembered that a person has seen one. The others open only when they ask. */
const seen: Partial<Record<SiteTutorialView, string>> = {
  ADD_SPONSORS: 'seenSitesAddSponsors',
  FEATURED_REEL: 'seenFeaturedReel',
  PAGE_BUILDER: 'seenSitesPageBuilder',
  SITE_SETTINGS: 'seenSitesSettings',
  TEAMS_SETTINGS: 'seenSitesTeamsSettings',
  TEAMS_SETTINGS_MOBILE: 'seenSitesTeamsSettings',
};

/** Shows how a page of the website editor works: by itself once, and whenever the person asks. */
@Injectable({ providedIn: 'root' })
export class SiteTourService {
  private readonly actions = inject(UserActionService);
  private readonly modals = inject(GeneralModalService);

  async show(view: SiteTutorialView, force = false): Promise<void> {
    const action = seen[view];
    if (!force && (!action || (await firstKnown(this.actions.hasAction(action))))) return;
    await this.modals.openSiteSettingsTutorial(view, action, force);
  }
}
