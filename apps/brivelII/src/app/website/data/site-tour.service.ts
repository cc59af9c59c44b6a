import { inject, Injectable } from '@angular/core';
import { openQuestions } from '@app/platform/data/focus-manager';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { siteTutorial } from '@app/shared/shared.screens';
import { firstDefinedValue } from '@common/loadable';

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
  private readonly userActions = inject(UserActionService);
  private readonly general = inject(GeneralModalService);
  private readonly screens = inject(ModalService);

  async show(view: SiteTutorialView): Promise<void> {
    await this.general.openSiteSettingsTutorial(view, seen[view], true);
  }

  /** The first time, to who is still on its page and has begun nothing there. Else it comes another time. */
  async offer(view: SiteTutorialView, page: HTMLElement): Promise<void> {
    const action = seen[view];
    if (!action || (await firstDefinedValue(this.userActions.hasAction(action)))) return;

    // On a slow line somebody may be at work before it is there.
    await siteTutorial();
    await this.screens.whenAllOpened();
    const isTyping = document.activeElement?.matches('input, textarea, [contenteditable=true]');
    if (!page.getClientRects().length || openQuestions() || isTyping) return;

    await this.general.openSiteSettingsTutorial(view);
    await this.screens.whenAllOpened();
    const tutorial = document.querySelector<HTMLIonModalElement>('ion-modal#siteTutorial');
    // A form was opened in the same moment, and would lie below it.
    if (openQuestions() > 1) {
      await tutorial?.dismiss();
    } else if (tutorial) {
      this.userActions.record(action);
    }
  }
}
