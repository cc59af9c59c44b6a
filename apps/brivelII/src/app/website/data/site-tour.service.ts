import { inject, Injectable } from '@angular/core';
import { GeneralModalService } from '@app/shared/data/general-modal.service';
import type { SiteTutorialView } from '@app/shared/data/site-tutorial';
import { UserActionService } from '@app/shared/data/user-action.service';
import { firstKnown } from '@common/first-known';

/** Shows how a page of the website editor works: by itself once, and whenever the person asks. */
@Injectable({ providedIn: 'root' })
export class SiteTourService {
  private readonly actions = inject(UserActionService);
  private readonly modals = inject(GeneralModalService);

  async show(view: SiteTutorialView, action: string, force = false): Promise<void> {
    if (!force && (await firstKnown(this.actions.hasAction(action)))) return;
    await this.modals.openSiteSettingsTutorial(view, action, force);
  }
}
