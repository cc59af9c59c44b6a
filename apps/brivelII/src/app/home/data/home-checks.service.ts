import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import type { RegistrationDesk } from '@app/area-slots';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { NewClubSetupService } from '@app/sign-up/data/new-club-setup.service';
import { completeProfile } from '@app/sign-up/sign-up.screens';
import { firstDefinedValue } from '@common/loadable';
import { isWaiting, lacksGuardian } from '@common/members';
import { wait } from '@common/wait';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { ModalController } from '@ionic/angular/modal-controller';
import { PlayCricketCheckService } from './play-cricket-check.service';
import { RegistrationDeskService } from './registration-desk.service';
import { SeasonQuestionService } from './season-question.service';

/** What home has to settle with a person who enters a club. One question at a time, and each once while home stands. */
@Injectable()
export class HomeChecksService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly clubSetup = inject(NewClubSetupService);
  private readonly firstView = inject(FirstViewService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly playCricket = inject(PlayCricketCheckService);
  private readonly router = inject(Router);
  private readonly registration = inject(RegistrationDeskService);
  private readonly season = inject(SeasonQuestionService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  private haveCalledCheckedProfile = false;
  private running = false;

  /** Called each time that the page is entered. */
  async run(user: CurrentUser, club: ClubRecord): Promise<void> {
    if (this.running) return;
    this.running = true;
    try {
      await this.checkUserProfile(user, club);
      if (!this.season.isPutOff(user, club)) {
        await this.season.ask(user, club);
      }
      await this.playCricket.run(user, club);
    } catch (error) {
      // Without a connection they are asked another time.
      if (!(error instanceof RequestError)) throw error;
    } finally {
      this.running = false;
    }
  }

  async checkUserProfile(user: CurrentUser, club: ClubRecord): Promise<void> {
    const { fromReinit, justRegistered, didReload } = this.account;
    // Who waits for the club's yes is asked once they are in, and our support staff are members of none.
    const isNoMember = justRegistered || isWaiting(user) || user.isSupportUser;
    if (isNoMember || this.haveCalledCheckedProfile || this.onWelcome()) return;

    this.haveCalledCheckedProfile = true;
    // They count for the first start of home only: the next club may have something to ask.
    this.account.fromReinit = false;
    this.account.didReload = false;
    if (fromReinit && !didReload) return;

    const isContactAccount = !!user.address?.contactAccount;
    if (user.hasCheckedProfile && !isContactAccount) return;
    if (didReload) return this.account.updateContactIsMe(user, false, true);

    if (this.isNative) {
      this.userActions.record('phoneVerified');
    }
    // What asks them is much to load: they see their club first.
    await this.firstView.shown;
    const desk = await this.registration.desk();
    if (desk && !(await desk.checkForPrivacy(club))) return;

    const completed = await firstDefinedValue(this.userActions.hasAction('hasCompletedProfile'));
    if (!completed || isContactAccount) {
      await this.afterOtherQuestions(lacksGuardian(user, club.addressBookId));
    }
    if (this.onWelcome()) {
      this.haveCalledCheckedProfile = false;
      return;
    }

    if (!completed || isContactAccount) {
      await this.modals.open(completeProfile, {}, { cssClass: 'new-check-profile', backdropDismiss: false });
    }
    await this.profileContinue(user, club, desk);
  }

  /** Brings back who was inactive, after the forms that the club wants filled in. */
  private async profileContinue(user: CurrentUser, club: ClubRecord, desk?: RegistrationDesk): Promise<void> {
    const isInactive = (user.address?.inactive ?? -1) > 1;
    if (!isInactive && !club.registrationSettings?.['registrationCompulsory']) return;
    const isDue = desk ? await desk.checkRegistrationRequired(user.userAccountId, club) : false;
    if (isDue) {
      await desk?.openRegistrationForm();
    }
    // While nobody can say what they have to answer first, they stay as they are.
    else if (isInactive && isDue === false) {
      await this.activate(user.userAccountId);
    }
  }

  private async activate(targetUserAccountId: number): Promise<void> {
    try {
      await this.wss.request('activateUser', { targetUserAccountId, active: true, notifyAll: true });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (isWorthReporting(error)) {
        await this.toasts.presentToast(error.message);
      }
    }
  }

  /** They may lead away from here. Nor does it cover what the person has just opened. */
  private async afterOtherQuestions(isAlone: boolean): Promise<void> {
    let question: HTMLIonAlertElement | HTMLIonModalElement | undefined;
    // Whether to finish a new club, and who a child's guardian is, is asked in the first seconds of a start, if at all.
    let patience = isAlone || (await this.clubSetup.pendingStep()) !== undefined ? 10 : 1;
    do {
      await wait(500);
      await this.modals.whenAllOpened();
      question = (await this.alerts.getTop()) ?? (await this.modalController.getTop());
      await question?.onDidDismiss();
      patience = question ? 1 : patience - 1;
    } while (patience && !this.onWelcome());
  }

  /** Whether the person is joining a club, or has opened a form for a guardian. */
  private onWelcome(): boolean {
    const next = this.router.currentNavigation()?.extractedUrl.toString() ?? '';
    return /\/welcome|\/club\/register/.test(`${this.router.url} ${next}`);
  }
}
