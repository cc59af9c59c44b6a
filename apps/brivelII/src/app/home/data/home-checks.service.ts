import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import type { RegistrationDesk } from '@app/area-slots';
import { AlertsService } from '@app/platform/data/alerts.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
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

/**
 * Asks important questions when somebody opens a club, such as missing details in their profile. It asks one question
 * at a time, and each of them only once.
 */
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

  /** Called each time the home page is opened. */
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
      // Without a connection, the questions have to wait until the next time.
      if (!(error instanceof RequestError)) throw error;
    } finally {
      this.running = false;
    }
  }

  async checkUserProfile(user: CurrentUser, club: ClubRecord): Promise<void> {
    const { fromReinit, justRegistered, didReload } = this.account;
    // People who wait to be accepted are asked later. Support staff aren't members of any club.
    const isNoMember = justRegistered || isWaiting(user) || user.isSupportUser;
    if (isNoMember || this.haveCalledCheckedProfile || this.onWelcome()) return;

    this.haveCalledCheckedProfile = true;
    // Reset these flags, because they only apply to the first check. The next club may have its own questions.
    this.account.fromReinit = false;
    this.account.didReload = false;
    if (fromReinit && !didReload) return;

    const isContactAccount = !!user.address?.contactAccount;
    if (user.hasCheckedProfile && !isContactAccount) return;
    if (didReload) return this.account.updateContactIsMe(user, false, true);

    if (this.isNative) {
      this.userActions.record('phoneVerified');
    }
    // Wait until people can see their club, because the code for these questions is large.
    await this.firstView.firstPageVisible;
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

  /** Reactivates an inactive member after they have filled in the forms that the club requires. */
  private async profileContinue(user: CurrentUser, club: ClubRecord, desk?: RegistrationDesk): Promise<void> {
    const isInactive = (user.address?.inactive ?? -1) > 1;
    if (!isInactive && !club.registrationSettings?.['registrationCompulsory']) return;
    const isDue = desk ? await desk.checkRegistrationRequired(user.userAccountId, club) : false;
    if (isDue) {
      await desk?.openRegistrationForm();
    }
    // If it is unknown whether forms are missing, the member stays inactive.
    else if (isInactive && isDue === false) {
      await this.activate(user.userAccountId);
    }
  }

  private async activate(targetUserAccountId: number): Promise<void> {
    const activation = this.wss.request('activateUser', {
      targetUserAccountId,
      active: true,
      notifyAll: true,
    });
    await toastOnError(this.toasts, activation);
  }

  /** Waits until other questions are closed. They may lead to another page, and must not be covered. */
  private async afterOtherQuestions(isAlone: boolean): Promise<void> {
    let question: HTMLIonAlertElement | HTMLIonModalElement | undefined;
    // Questions about an unfinished club or a child's guardian may take some seconds to appear, so wait longer for
    // them.
    let patience = isAlone || (await this.clubSetup.pendingStep()) !== undefined ? 10 : 1;
    do {
      await wait(500);
      await this.modals.whenAllOpened();
      question = (await this.alerts.getTop()) ?? (await this.modalController.getTop());
      await question?.onDidDismiss();
      patience = question ? 1 : patience - 1;
    } while (patience && !this.onWelcome());
  }

  /** Whether the person is joining a club or filling in a registration form. */
  private onWelcome(): boolean {
    const next = this.router.currentNavigation()?.extractedUrl.toString() ?? '';
    return /\/welcome|\/club\/register/.test(`${this.router.url} ${next}`);
  }
}
