/*
 * Asks whether the person wants to join the club they found, then opens its registration. The
 * native app hands the club over through TeamDataService and stays inside the app, while the
 * browser leaves for the registration page on the web host.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { TeamDataService } from '@app/shared/data/team-data.service';
import { Environment } from '@common/environment';
import type { FoundClub } from '@common/wire/sign-up';
import { NavController } from '@ionic/angular/nav-controller';

/** Opens the registration of an existing club. */
@Service()
export class JoinClubService {
  private readonly alerts = inject(AlertsService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(PlatformService);
  private readonly teams = inject(TeamDataService);

  async selectClub(club: FoundClub): Promise<void> {
    const wantsToJoin = await this.alerts.confirm('joinClub', 'joinClubExplain', 'continueButton', 'Cancel', {
      subHeader: club.title,
    });
    if (!wantsToJoin) return;

    // The code becomes one segment of a path, so "a/b" has to turn into "a%2Fb". The shared state
    // below keeps the plain code.
    const clubCode = encodeURIComponent(club.club);
    if (this.platform.isNative) {
      const dravoVoucher = { ...club, groupIcon: club.branding.logo ?? '' };
      // Filled before navigating, so that the next page can find the club there. The members are
      // not known yet and start out empty.
      this.teams.teamCode = club.club;
      this.teams.teamData = { dravoVoucher, members: [], membersCount: 0 };
      await this.navigation.navigateRoot(`/welcome/joinTeam/${clubCode}`);
    } else {
      location.assign(`${Environment.webHost}/club/register/${clubCode}`);
    }
  }
}
