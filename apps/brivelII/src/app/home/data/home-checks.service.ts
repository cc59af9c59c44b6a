import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import type { RegistrationDesk } from '@app/area-slots';
import { AlertsService } from '@app/platform/data/alerts.service';
import { injectLater } from '@app/platform/data/inject-later';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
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
@Service({ autoProvided: false })
export class HomeChecksService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly alerts = inject(AlertsService);
  private readonly loadClubSetup = injectLater(async () => {
    const { NewClubSetupService } = await import('@app/sign-up/data/new-club-setup.service');
    return NewClubSetupService;
  });
  private readonly loadEnteredPerson = injectLater(async () => {
    const { EnteredPersonService } = await import('@app/sign-up/data/entered-person.service');
    return EnteredPersonService;
  });
  private readonly firstView = inject(FirstViewService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly modals = inject(ModalService);
  private readonly modalController = inject(ModalController);
  private readonly playCricket = inject(PlayCricketCheckService);
  private readonly router = inject(Router);
  private readonly registration = inject(RegistrationDeskService);
  private readonly seasonQuestion = inject(SeasonQuestionService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  private haveCalledCheckedProfile = false;
  private isRunning = false;

  /** Called each time the home page is opened. */
  async askOpenQuestions(user: CurrentUser, club: ClubRecord): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    try {
      await this.checkUserProfile(user, club);
      if (!this.seasonQuestion.isPostponed(user, club)) {
        await this.seasonQuestion.askWhoTakesPart(user, club);
      }
      await this.playCricket.askForConsent(user, club);
    } catch (error) {
      // Without a connection, the questions have to wait until the next time.
      if (!(error instanceof RequestError)) throw error;
    } finally {
      this.isRunning = false;
    }
  }

  async checkUserProfile(user: CurrentUser, club: ClubRecord): Promise<void> {
    const { fromReinit, justRegistered, didReload } = this.account;
    // People who wait to be accepted are asked later. Support staff aren't members of any club.
    const isNoMember = justRegistered || isWaiting(user) || user.isSupportUser;
    if (isNoMember || this.haveCalledCheckedProfile || this.isJoiningOrRegistering()) return;

    this.haveCalledCheckedProfile = true;
    // Reset these flags, because they only apply to the first check. The next club may have its own questions.
    this.account.fromReinit = false;
    this.account.didReload = false;
    if (fromReinit && !didReload) return;

    const needsProfileCheck = !user.hasCheckedProfile || !!user.address?.contactAccount;
    if (!needsProfileCheck) return;
    if (didReload) return this.account.updateContactIsMe(user, false, true);

    if (this.isNative) {
      this.userActions.record('phoneVerified');
    }
    await this.askForMissingDetails(user, club);
  }

  /** Asks for everything that the club needs from the person: their consent, their details and its forms. */
  private async askForMissingDetails(user: CurrentUser, club: ClubRecord): Promise<void> {
    // Wait until people can see their club, because the code for these questions is large.
    await this.firstView.firstPageVisible;
    const registrationDesk = await this.registration.loadDesk();
    if (registrationDesk && !(await registrationDesk.checkForPrivacy(club))) return;

    const completion = await firstDefinedValue(this.userActions.hasAction('hasCompletedProfile'));
    const isProfileIncomplete = !completion || !!user.address?.contactAccount;
    if (isProfileIncomplete) {
      await this.waitForOtherQuestions(lacksGuardian(user, club.addressBookId));
    }
    if (this.isJoiningOrRegistering()) {
      // Ask again when the person returns to the home page.
      this.haveCalledCheckedProfile = false;
      return;
    }

    if (isProfileIncomplete) {
      const enteredPerson = await this.loadEnteredPerson();
      const whoItIs = await enteredPerson.askWhoItIs(user, user);
      if (whoItIs === 'later') return;

      const { completeProfile } = await import('@app/sign-up/sign-up.screens');
      const style = { cssClass: 'new-check-profile', backdropDismiss: false };
      await this.modals.open(completeProfile, { whoItIs }, style);
    }
    await this.finishRegistration(user, club, registrationDesk);
  }

  /** Opens the club's forms if some are missing. Otherwise, it reactivates an inactive member. */
  private async finishRegistration(
    user: CurrentUser,
    club: ClubRecord,
    registrationDesk?: RegistrationDesk,
  ): Promise<void> {
    const isInactive = (user.address?.inactive ?? -1) > 1;
    const isRegistrationCompulsory = !!club.registrationSettings?.['registrationCompulsory'];
    if (!isInactive && !isRegistrationCompulsory) return;

    const areFormsMissing = registrationDesk
      ? await registrationDesk.checkRegistrationRequired(user.userAccountId, club)
      : false;
    if (areFormsMissing) {
      await registrationDesk?.openRegistrationForm();
      return;
    }
    // If it is unknown whether forms are missing, the member stays inactive.
    if (isInactive && areFormsMissing === false) {
      await this.activateMember(user.userAccountId);
    }
  }

  private async activateMember(targetUserAccountId: number): Promise<void> {
    const activation = this.socket.request('activateUser', {
      targetUserAccountId,
      active: true,
      notifyAll: true,
    });
    await toastOnError(this.toasts, activation);
  }

  /** Waits until other questions are closed. They may lead to another page, and must not be covered. */
  private async waitForOtherQuestions(isGuardianMissing: boolean): Promise<void> {
    // Questions about an unfinished club or a child's guardian may take some seconds to appear, so wait longer for
    // them.
    const isQuestionExpected = isGuardianMissing || (await this.isClubUnfinished());
    let remainingChecks = isQuestionExpected ? 10 : 1;
    do {
      await wait(500);
      await this.modals.whenAllOpened();
      const question = (await this.alerts.getTop()) ?? (await this.modalController.getTop());
      if (question) {
        await question.onDidDismiss();
        remainingChecks = 1;
      } else {
        remainingChecks--;
      }
    } while (remainingChecks > 0 && !this.isJoiningOrRegistering());
  }

  private async isClubUnfinished(): Promise<boolean> {
    const clubSetup = await this.loadClubSetup();
    const pendingStep = await clubSetup.pendingStep();
    return pendingStep !== undefined;
  }

  /** Whether the person is joining a club or filling in a registration form. */
  private isJoiningOrRegistering(): boolean {
    const currentAddress = this.router.url;
    const nextAddress = this.router.currentNavigation()?.extractedUrl.toString() ?? '';
    return [currentAddress, nextAddress].some((address) => /\/welcome|\/club\/register/.test(address));
  }
}
