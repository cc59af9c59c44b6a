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

const PATIENCE = 20_000;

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
  private readonly form = inject(ClubRegistrationOptionsService);
  private readonly navigation = inject(NavController);
  private readonly question = inject(SeasonQuestionService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  readonly viewAs = input<string>();
  readonly justLive = input<string>();
  /** Set if the club only asks whether the member stays for the season. */
  readonly season = input<string>();

  async ionViewDidEnter(): Promise<void> {
    if (!registrationLink || !(await this.signIn())) {
      void this.toasts.presentToastWithOptions('session.linkTimedOut');
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }
    // The member has left the club since the link was sent. Reloading the page tells them that the link has expired,
    // and removes the sign-in.
    if (!(await this.account.setCurrentClubByCode(registrationLink.club))) {
      // People without a club may have been sent to the page that creates one. This restores the address first.
      this.location.replaceState('/reg');
      return forceReload();
    }
    if (this.season()) {
      const { currentUser, clubService } = this.account;
      const user = await firstValueFrom(currentUser);
      const isSaid = await toastOnError(this.toasts, this.question.ask(user, clubService.getCurrentClub()));
      const done = `/registrationForm/done?season=${isSaid ? 'said' : 'open'}`;
      const next = this.account.isSignedInByLink ? done : this.form.whereFrom();
      return void (await this.navigation.navigateRoot(next));
    }

    const form = ['/registrationForm/membership'];
    const preview = this.viewAs() ? ['preview', this.viewAs(), String(this.justLive() === 'true')] : [];
    await this.navigation.navigateRoot([...form, ...preview]);
  }

  /** Signs in the member from the link for this window only, unless they are already signed in on this device. */
  private async signIn(): Promise<boolean> {
    const { userAccountId, userHash, club } = registrationLink!;
    const stored = await firstValueFrom(this.account.observeNativeStorage());
    const isThere = this.account.currentUser.pipe(
      filter((user) => Number(user.userAccountId) === userAccountId),
    );
    if (Number(stored?.userAccountId) !== userAccountId) {
      if (stored) {
        // Somebody else is signed in on this device. Their data has to stay as it is.
        await this.store.closeDatabases();
        this.account.loggedInUsingAssume = true;
      }
      const details = { userAccountId, userHash, lastClubCode: club, noPushTokens: true };
      await this.account.login(details, false, false);
    }
    return !!(await firstValueFrom(race(isThere, timer(PATIENCE))));
  }
}
