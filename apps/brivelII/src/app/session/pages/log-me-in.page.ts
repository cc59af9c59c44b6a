/*
 * Takes over the login details of another member, signs in with them and opens home. Details that
 * are missing or no longer valid lead to a message and the administrator's own home instead. The
 * sign-in must be complete before home opens, so `signInAs` only returns once the new member's
 * record has arrived.
 */
import { Component, inject } from '@angular/core';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { Environment } from '@common/environment';
import type { CurrentUser } from '@common/wire/session';
import type { ViewDidEnter } from '@ionic/angular';
import { IonContent } from '@ionic/angular/ion-content';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import { type AssumedLogin, assumedLogin, isLinkStillValid } from '../data/assumed-login';
import { StoreWorkerAdapterService } from '../data/store/store-worker-adapter.service';
import { UserAccountService } from '../data/user-account.service';

const SECOND_NAVIGATION_DELAY_MS = 1000;

/** Signs an administrator in as another member, but only in this window. */
@Component({
  selector: 'app-log-me-in',
  imports: [IonContent, IonSpinner],
  template: '<ion-content><ion-spinner name="dots" color="primary" /></ion-content>',
  styles: 'ion-spinner { display: block; margin: 40vh auto; }',
})
export class LogMeInPage implements ViewDidEnter {
  private readonly account = inject(UserAccountService);
  private readonly language = inject(LanguageService);
  private readonly navigation = inject(NavController);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly toasts = inject(ToastService);

  async ionViewDidEnter(): Promise<void> {
    // The imported binding is read when the page has opened, not when the class is created, so it
    // has the value of that moment.
    const login = assumedLogin;
    const isLinkValid = !!login && isLinkStillValid(login);
    if (!isLinkValid) {
      void this.toasts.presentToast('session.linkTimedOut');
      await this.navigation.navigateRoot('/app/dashboard');
      return;
    }

    await this.signInAs(login);
    const { developerWord } = Environment;
    const home = developerWord ? `/app/dashboard?${developerWord}` : '/app/dashboard';
    const openHome = () => this.navigation.navigateRoot(home);
    await openHome();
    // Home is opened a second time after one second. Nothing waits for this timer, so the method
    // ends before it fires.
    setTimeout(() => void openHome(), SECOND_NAVIGATION_DELAY_MS);
  }

  private async signInAs({ userAccountId, userHash, lastClubCode }: AssumedLogin): Promise<void> {
    // The administrator stays signed in elsewhere, so their data on the device must not change.
    await this.store.closeDatabases();
    // Both flags are set before the login starts, so code that runs during the login can already
    // see them.
    this.account.adminLogin = true;
    this.account.loggedInUsingAssume = true;
    const details = { userAccountId, userHash, lastClubCode, noPushTokens: true };
    await this.account.loginOnThisPage(details, { rememberMe: false });
    // The stream may still hold the previous user, or a record without a name. Only a record with
    // the requested id and a first name ends the wait; `Number` lets an id that arrives as text
    // match too.
    const isLoadedMember = (user: CurrentUser) =>
      Number(user.userAccountId) === userAccountId && !!user.firstName;
    const { firstName } = await firstValueFrom(this.account.currentUser.pipe(filter(isLoadedMember)));
    void this.toasts.presentToast(this.language.text('session.welcomeUser', { name: firstName }));
  }
}
