import { Location } from '@angular/common';
import { Component, inject, input } from '@angular/core';
import { SeasonQuestionService } from '@app/home/data/season-question.service';
import { ToastService } from '@app/platform/data/toast.service';
import { forceReload } from '@app/platform/data/unsaved-changes';
import { registrationLink } from '@app/session/data/registration-link';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ionic } from '@app/shared/ionic';
import type { ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, race, timer } from 'rxjs';
import { ClubRegistrationOptionsService } from '../data/club-registration-options.service';

const SIGN_IN_TIMEOUT_MS = 20_000;

/** Opens the club's questions, or a preview of them, for people who have followed a link. */
@Component({
  selector: 'app-registration-link',
  imports: [ionic],
  template: '<ion-content><ion-spinner name="dots" color="primary" /></ion-content>',
  styles: 'ion-spinner { display: block; margin: 40vh auto; }',
})
export class RegistrationLinkPage implements ViewDidEnter {
  private readonly account = inject(UserAccountService);
  private readonly location = inject(Location);
  private readonly registrationOptions = inject(ClubRegistrationOptionsService);
  private readonly navigation = inject(NavController);
  private readonly seasonQuestion = inject(SeasonQuestionService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  readonly viewAs = input<string>();
  readonly justLive = input<string>();
  /** Set if the club only asks whether the member stays for the season. */
  readonly season = input<string>();

  async ionViewDidEnter(): Promise<void> {
    const isSignedIn = registrationLink ? await this.signIn(registrationLink) : false;
    if (!registrationLink || !isSignedIn) {
      void this.toasts.presentToastWithOptions('session.linkTimedOut');
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    const isInClub = await this.account.setCurrentClubByCode(registrationLink.club);
    if (!isInClub) {
      // The member has left the club since the link was sent. Reloading the page tells them that the link has expired,
      // and removes the sign-in. Before that, the address is restored, because people without a club may have been sent
      // to the page that creates one.
      this.location.replaceState('/reg');
      forceReload();
    } else if (this.season()) {
      await this.askForSeason();
    } else {
      const preview = this.viewAs() ? ['preview', this.viewAs(), String(this.justLive() === 'true')] : [];
      await this.navigation.navigateRoot(['/registrationForm/membership', ...preview]);
    }
  }

  /** Asks whether the member stays for the season, and opens the final page. */
  private async askForSeason(): Promise<void> {
    const user = await firstValueFrom(this.account.currentUser);
    const club = this.account.clubService.getCurrentClub();
    const isAnswered = await toastOnError(this.toasts, this.seasonQuestion.askWhoTakesPart(user, club));
    const finalPage = `/registrationForm/done?season=${isAnswered ? 'said' : 'open'}`;
    const nextPage = this.account.isSignedInByLink ? finalPage : this.registrationOptions.takePreviousPage();
    await this.navigation.navigateRoot(nextPage);
  }

  /** Signs in the member from the link for this window only, unless they are already signed in on this device. */
  private async signIn(link: NonNullable<typeof registrationLink>): Promise<boolean> {
    const { userAccountId, userHash, club } = link;
    const storedLogin = await firstValueFrom(this.account.observeNativeStorage());
    const isAlreadySignedIn = Number(storedLogin?.userAccountId) === userAccountId;
    const signedInUser = this.account.currentUser.pipe(
      filter((user) => Number(user.userAccountId) === userAccountId),
    );
    if (!isAlreadySignedIn) {
      if (storedLogin) {
        // Somebody else is signed in on this device. Their data has to stay as it is.
        await this.store.closeDatabases();
        this.account.loggedInUsingAssume = true;
      }
      const details = { userAccountId, userHash, lastClubCode: club, noPushTokens: true };
      await this.account.loginOnThisPage(details, { rememberMe: false });
    }
    // The timer emits 0, so the result is a user only if the sign-in was fast enough.
    const userOrZero = await firstValueFrom(race(signedInUser, timer(SIGN_IN_TIMEOUT_MS)));
    return !!userOrZero;
  }
}
