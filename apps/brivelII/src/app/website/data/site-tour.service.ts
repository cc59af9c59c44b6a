import { inject, Service } from '@angular/core';
import { countOpenDialogs } from '@app/platform/data/focus-manager';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { siteTutorial } from '@app/shared/shared.screens';
import { firstDefinedValue } from '@common/loadable';

/**
 * For each tutorial, the name under which the server stores that the person has seen it. Tutorials without a name only
 * open on request.
 */
const seenActions: Partial<Record<SiteTutorialView, string>> = {
  ADD_SPONSORS: 'seenSitesAddSponsors',
  FEATURED_REEL: 'seenFeaturedReel',
  PAGE_BUILDER: 'seenSitesPageBuilder',
  SITE_SETTINGS: 'seenSitesSettings',
  TEAMS_SETTINGS: 'seenSitesTeamsSettings',
  TEAMS_SETTINGS_MOBILE: 'seenSitesTeamsSettings',
};

/** Shows the tutorials of the website editor: once automatically, and on request. */
@Service()
export class SiteTourService {
  private readonly userActions = inject(UserActionService);
  private readonly generalModals = inject(GeneralModalService);
  private readonly modals = inject(ModalService);

  async showTutorial(view: SiteTutorialView): Promise<void> {
    await this.generalModals.openSiteSettingsTutorial(view, seenActions[view], true);
  }

  /** Opens a tutorial on the first visit, unless the person has already left the page or started to work. */
  async offerTutorial(view: SiteTutorialView, page: HTMLElement): Promise<void> {
    const seenAction = seenActions[view];
    if (!seenAction) return;
    const hasSeenTutorial = await firstDefinedValue(this.userActions.hasAction(seenAction));
    if (hasSeenTutorial) return;

    // Load the tutorial before checking what the person is doing, because loading may take a while.
    await siteTutorial();
    await this.modals.whenAllOpened();
    const hasLeftPage = !page.getClientRects().length;
    const isTyping = document.activeElement?.matches('input, textarea, [contenteditable=true]');
    if (hasLeftPage || isTyping || countOpenDialogs()) return;

    await this.generalModals.openSiteSettingsTutorial(view);
    await this.modals.whenAllOpened();
    const tutorial = document.querySelector<HTMLIonModalElement>('ion-modal#siteTutorial');
    // Another modal was opened at the same time, and would be hidden below the tutorial.
    const hidesOtherModal = countOpenDialogs() > 1;
    if (hidesOtherModal) {
      await tutorial?.dismiss();
    } else if (tutorial) {
      this.userActions.record(seenAction);
    }
  }
}
