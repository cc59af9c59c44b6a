import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { hasPage } from '@app/home/data/tabs';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import type { StackPage } from '@app/shared/modal.service';
import { allTeams, teamPage, teamsList } from '@app/team/team.screens';
import { firstKnown } from '@common/first-known';
import type { ContactLabel } from '@common/wire/contacts';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens the pages of teams: by their address on a phone, and beside the dashboard on a wide window. */
@Injectable({ providedIn: 'root' })
export class TeamPagesService {
  private readonly clubs = inject(ClubService);
  private readonly labels = inject(ContactLabelService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly router = inject(Router);
  private readonly toast = inject(ToastService);

  readonly canOpenAll = !!allTeams;

  async open(contactLabel: ContactLabel): Promise<void> {
    const { contactLabelId } = contactLabel;
    const page = `club/team/${contactLabelId}`;
    // Until teams have pages of their own, their members stand for them.
    if (!hasPage(page, this.router.config))
      await this.navigation.navigateForward(`/app/contacts/${contactLabelId}`);
    else await this.show(page, teamPage, { contactLabel, currentClub: this.clubs.getCurrentClub() });
  }

  async openById(contactLabelId: number): Promise<void> {
    const labels = await firstKnown(this.labels.currentContactLabels);
    const label = labels.find((known) => known.contactLabelId === contactLabelId);
    if (label) await this.open(label);
  }

  async openList(): Promise<void> {
    if (!hasPage('club/teams', this.router.config)) await this.navigation.navigateForward('/app/contacts');
    else await this.show('club/teams', teamsList, { currentClub: this.clubs.getCurrentClub() });
  }

  async allTeams(): Promise<void> {
    await this.show('club/allTeams', allTeams, {});
  }

  private async show<Inputs extends object>(
    address: string,
    page: StackPage<Inputs> | undefined,
    inputs: Inputs,
  ): Promise<void> {
    if (this.resolution.isMobileResolution) {
      await this.navigation.navigateForward(`/app/${address}`);
      return;
    }
    const stacks = document.querySelectorAll<HTMLIonNavElement>('.clubBase');
    const stack = [...stacks].find(({ offsetWidth, offsetHeight }) => offsetWidth && offsetHeight);
    if (page && stack) await stack.push(await page(), inputs);
    else await this.toast.presentToast('clubPage.teamError');
  }
}
