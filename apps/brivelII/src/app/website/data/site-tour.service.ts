import { inject, Injectable } from '@angular/core';
import { countOpenDialogs } from '@app/platform/data/focus-manager';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { siteTutorial } from '@app/shared/shared.screens';
import { firstDefinedValue } from '@common/loadable';

/**
 * The names under which it is stored that the person has seen a tutorial. Tutorials without one only open on request.
 */
const seen: Partial<Record<SiteTutorialView, string>> = {
  ADD_SPONSORS: 'seenSitesAddSponsors',
  FEATURED_REEL: 'seenFeaturedReel',
  PAGE_BUILDER: 'seenSitesPageBuilder',
  SITE_SETTINGS: 'seenSitesSettings',
  TEAMS_SETTINGS: 'seenSitesTeamsSettings',
  TEAMS_SETTINGS_MOBILE: 'seenSitesTeamsSettings',
};

/** Shows the tutorials of the website editor: once automatically, and on request. */
@Injectable({ providedIn: 'root' })
export class SiteTourService {
  private readonly userActions = inject(UserActionService);
  private readonly general = inject(GeneralModalService);
  private readonly screens = inject(ModalService);

  async show(view: SiteTutorialView): Promise<void> {
    await this.general.openSiteSettingsTutorial(view, seen[view], true);
  }

  /** Opens a tutorial on the first visit, unless the person has already left the page or started to work. */
  async offer(view: SiteTutorialView, page: HTMLElement): Promise<void> {
    const action = seen[view];
    if (!action || (await firstDefinedValue(this.userActions.hasAction(action)))) return;

    // Load the tutorial before checking what the person is doing, because this may take a while.
    await siteTutorial();
    await this.screens.whenAllOpened();
    const isTyping = document.activeElement?.matches('input, textarea, [contenteditable=true]');
    if (!page.getClientRects().length || countOpenDialogs() || isTyping) return;

    await this.general.openSiteSettingsTutorial(view);
    await this.screens.whenAllOpened();
    const tutorial = document.querySelector<HTMLIonModalElement>('ion-modal#siteTutorial');
    // Another modal was opened at the same time, and would be hidden below the tutorial.
    if (countOpenDialogs() > 1) {
      await tutorial?.dismiss();
    } else if (tutorial) {
      this.userActions.record(action);
    }
  }
}
