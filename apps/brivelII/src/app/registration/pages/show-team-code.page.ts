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

/** The page for an invitation to a team. It shows the team, its code for the app, and ways to continue. */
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
    const team = await this.entrance.findTeam(this.teamCode());
    if (team) {
      this.entrance.applyBranding(team.dravoVoucher);
    }
    this.teamData.set(team);
  });
  protected readonly isClub = (team: TeamRegistrationData) =>
    !!team.dravoVoucher.singleTeam || invitesToClub(team);
  /**
   * Whether the code can be typed into the app. This is only possible for teams, because the codes of clubs are longer.
   */
  protected readonly canBeTyped = computed(() => /^[\da-s]{1,5}$/i.test(this.teamCode()));
  /** Whether there is a link that opens the team in the app. */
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
