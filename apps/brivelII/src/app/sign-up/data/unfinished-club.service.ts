import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { NavController } from '@ionic/angular/nav-controller';
import { NewClubSetupService, SetupStep } from './new-club-setup.service';

/** Reminds a person of a club whose setting-up was left half way. */
@Injectable({ providedIn: 'root' })
export class UnfinishedClubService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly ncos = inject(NewClubSetupService);
  private readonly session = inject(UserAccountService);

  /** Who says no isn't asked again: all of it can be done in the club's settings too. */
  async ask(): Promise<void> {
    if ((await this.ncos.pendingStep()) === undefined) return;
    const club = this.session.clubService.getCurrentClub();
    const header = this.language.text('signUp.unfinished', { club: club.title });
    if (await this.alerts.confirm(header, 'signUp.unfinishedHelp', 'continueButton')) {
      await this.navigation.navigateForward('/welcome/create');
    } else {
      this.ncos.setAttribute(SetupStep.Finished, club, this.session.getCurrentUser().userAccountId);
    }
  }
}
