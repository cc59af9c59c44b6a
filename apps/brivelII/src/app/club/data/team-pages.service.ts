import { inject, Injectable, type Type } from '@angular/core';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { PageLoader } from '@app/shared/modal.service';
import { allTeams, teamPage, teamsList } from '@app/team/team.screens';
import { firstDefinedValue } from '@common/loadable';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens pages of teams. On wide screens, they appear beside the dashboard. */
@Injectable({ providedIn: 'root' })
export class TeamPagesService {
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  async openTeam(contactLabel: ContactLabel): Promise<void> {
    const address = `club/team/${contactLabel.contactLabelId}`;
    await this.openPage(address, teamPage, { contactLabel, currentClub: this.clubs.getCurrentClub() });
  }

  async openTeamById(contactLabelId: number): Promise<void> {
    const labels = await firstDefinedValue(this.labels.currentContactLabels);
    const label = labels.find((known) => known.contactLabelId === contactLabelId);
    if (label) {
      await this.openTeam(label);
    } else {
      await this.toasts.presentToast('clubPage.teamError');
    }
  }

  async openTeamList(): Promise<void> {
    await this.openPage('club/teams', teamsList, { currentClub: this.clubs.getCurrentClub() });
  }

  async openAllTeams(): Promise<void> {
    await this.openPage('club/allTeams', allTeams, {});
  }

  private async openPage<Inputs extends object>(
    address: string,
    page: PageLoader<Inputs> | undefined,
    inputs: Inputs,
  ): Promise<void> {
    if (page && (await this.pushOnClubPage(page, inputs))) return;
    await this.navigation.navigateForward(`/app/${address}`);
  }

  /**
   * Opens a page above the club's page. Returns false on phones and if the club's page isn't visible, so that the
   * caller can open it in another way.
   */
  async pushOnClubPage(page: () => Promise<Type<unknown>>, inputs: object): Promise<boolean> {
    if (this.resolution.isMobileResolution) return false;

    const stacks = document.querySelectorAll<HTMLIonNavElement>('.clubBase');
    const stack = [...stacks].find(({ offsetWidth, offsetHeight }) => offsetWidth && offsetHeight);
    if (!stack || !(await stack.push(await page(), inputs))) return false;

    await this.closeWithBackButton(stack);
    return true;
  }

  /** Makes the browser's back button close this page first, instead of leaving the dashboard. */
  private async closeWithBackButton(stack: HTMLIonNavElement): Promise<void> {
    const pushed = (await stack.getActive())?.element;
    if (!pushed) return;
    Object.assign(pushed, { close: () => stack.pop() });
    pushed.dispatchEvent(new CustomEvent('pageCovered', { bubbles: true }));
  }
}
