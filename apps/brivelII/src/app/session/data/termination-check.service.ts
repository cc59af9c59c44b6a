import { inject, Service } from '@angular/core';
import { AppGroupStorage } from '@app/platform/data/app-group-storage';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';

/** The key under which the native app stores when iOS has closed it. */
const terminationKey = 'brivelDidTerminate';
/** The app only loads everything again if it was closed less than this time ago. */
const RECENT_TERMINATION_MS = 5000;
/** How long the app waits until a page has opened or closed. */
const PAGE_CHANGE_MS = 1000;
const SPLASH_CLOSE_DELAY_MS = 500;

/**
 * iOS may close the app while it saves data. The native app then stores the time, and the next start loads all data
 * again.
 */
@Service()
export class TerminationCheckService {
  private readonly account = inject(UserAccountService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  private readonly shared = inject(AppGroupStorage);
  private readonly store = inject(StoreWorkerAdapterService);

  /** Loads all data again if iOS has just closed the app, or if `force` is set. Returns true if it did. */
  async checkBrivelDidTerminate(force = false): Promise<boolean> {
    await firstValueFrom(this.store.isLoaded.pipe(filter(Boolean)));
    const terminatedAt = Number(await this.shared.get(terminationKey));
    const wasJustTerminated = !!terminatedAt && Date.now() - terminatedAt <= RECENT_TERMINATION_MS;
    if (!force && !wasJustTerminated) {
      console.log('didTerminateAt more than 5 seconds ago, do nothing...');
      return false;
    }

    console.log('Reloading, for the app was terminated at', new Date(terminatedAt));
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    await this.shared.set(terminationKey, '');
    this.account.didReload = true;
    await this.account.reinit();
    await this.restartPages();
    return true;
  }

  /** Opens an empty page and then home, so that all tabs are created again. A splash screen covers this. */
  private async restartPages(): Promise<void> {
    await wait(PAGE_CHANGE_MS);
    await this.navigation.navigateRoot('/resume');
    const { ResumeSplashComponent } = await import('../components/resume-splash.component');
    const splash = await this.modalController.create({
      component: ResumeSplashComponent,
      cssClass: 'modal-fullscreen',
    });
    await splash.present();
    await wait(PAGE_CHANGE_MS);
    await this.navigation.navigateRoot('/app/dashboard');
    await wait(SPLASH_CLOSE_DELAY_MS);
    await splash.dismiss();
  }
}
