/*
 * Asks whether to go on with a club setup that still has a pending step, and acts on the answer.
 * NewClubSetupService is asked for that step twice: before the question, and again after a yes,
 * once fresh data has been loaded. Only whether there is a step matters here, since the setup page
 * is opened without passing it on.
 */
import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ActionsAndAttributesService } from '@app/shared/data/actions-and-attributes.service';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import { NewClubSetupService, SetupStep } from './new-club-setup.service';

/** Reminds people of a club whose setup they haven't finished. */
@Service()
export class UnfinishedClubService {
  private readonly alerts = inject(AlertsService);
  private readonly language = inject(LanguageService);
  private readonly store = inject(ActionsAndAttributesService);
  private readonly navigation = inject(NavController);
  private readonly clubSetup = inject(NewClubSetupService);
  private readonly account = inject(UserAccountService);
  private readonly toasts = inject(ToastService);

  /**
   * Offers to continue the setup. People who decline aren't asked again, because they can do everything in the club's
   * settings.
   */
  async offerToContinue(): Promise<void> {
    const pendingStep = await this.clubSetup.pendingStep();
    // Compared with undefined, so that a step with the value 0 would still count as pending.
    if (pendingStep === undefined) return;

    const club = this.account.clubService.getCurrentClub();
    const question = this.language.text('signUp.unfinished', { club: club.title });
    const wantsToContinue = await this.alerts.confirm(question, 'signUp.unfinishedHelp', 'continueButton');
    if (wantsToContinue) {
      await this.continueSetup(club);
    } else {
      const { userAccountId } = this.account.getCurrentUser();
      // Saying no is stored as the Finished step for this club and account, which is what prevents
      // the question next time.
      this.clubSetup.setAttribute(SetupStep.Finished, club, userAccountId);
    }
  }

  /**
   * Both reloads must be complete before the step is read again, or the answer could come from old
   * data. They don't depend on each other, so they run at the same time. If one of them rejects,
   * neither the toast nor the page appears.
   */
  private async continueSetup({ club, title }: ClubRecord): Promise<void> {
    // The person may have finished the setup on another device while the question was open.
    await Promise.all([
      this.store.refresh(),
      this.account.getLatestDravoVoucher(club, { forceReload: true, hideError: true }),
    ]);
    const pendingStep = await this.clubSetup.pendingStep();
    if (pendingStep === undefined) {
      await this.toasts.presentToast(this.language.text('signUp.finishedElsewhere', { club: title }));
    } else {
      await this.navigation.navigateForward('/welcome/create');
    }
  }
}
