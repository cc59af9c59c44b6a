import { Component, computed, inject, input, type OnInit, signal } from '@angular/core';
import { PlatformService } from '@app/platform/data/platform.service';
import { GeneralUtilsService } from '@app/shared/data/general-utils.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { Environment } from '@common/environment';
import type { TeamRegistrationData } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ClubHeadComponent } from '../components/club-head.component';
import { ClubEntranceService } from '../data/club-entrance.service';
import { invitesToClub, teamLink } from '../data/team-link';

/** Where an invitation leads: the team, its code for the app, and the ways to go on. */
@Component({
  selector: 'app-show-team-code',
  imports: [ionic, ClubHeadComponent, TranslatePipe],
  templateUrl: './show-team-code.page.html',
  styleUrl: './show-team-code.page.css',
})
export class ShowTeamCodePage implements OnInit {
  private readonly entrance = inject(ClubEntranceService);
  private readonly navigation = inject(NavController);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly generalUtils = inject(GeneralUtilsService);

  readonly teamCode = input('');

  protected readonly teamData = signal<TeamRegistrationData | undefined>(undefined);
  protected readonly getTeam = new Task(async () => {
    const found = await this.entrance.findTeam(this.teamCode());
    if (found) {
      this.entrance.wear(found.dravoVoucher);
    }
    this.teamData.set(found);
  });
  protected readonly isClub = (team: TeamRegistrationData) =>
    !!team.dravoVoucher.singleTeam || invitesToClub(team);
  /** The code of a team. That of a club is longer than the boxes for it. */
  protected readonly canBeTyped = computed(() => /^[\da-s]{1,5}$/i.test(this.teamCode()));
  /** A phone that has the app opens it there. */
  protected readonly hasAppLink = !!Environment.dynamicLinks.host;

  async ngOnInit(): Promise<void> {
    if (!this.teamCode()) {
      await this.navigation.navigateRoot('/welcome');
    } else if (this.isNative) {
      await this.join();
    } else {
      await this.getTeam.run();
    }
  }

  protected async join(): Promise<void> {
    await this.navigation.navigateForward(['/welcome/joinTeam', this.teamCode()]);
  }

  protected async leave(): Promise<void> {
    await this.navigation.navigateRoot('/');
  }

  protected openApp(): void {
    this.generalUtils.openTab(teamLink(this.teamCode()));
  }
}
