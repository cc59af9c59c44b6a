import { inject, Injectable } from '@angular/core';
import { AppGroupStorage } from '@app/platform/data/app-group-storage';
import { wait } from '@common/wait';
import { ModalController } from '@ionic/angular/modal-controller';
import { NavController } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom } from 'rxjs';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { UserAccountService } from './user-account.service';

const terminationKey = 'brivelDidTerminate';

/**
 * iOS may close the app while it saves data. The native app then leaves a note, and the next start loads everything
 * again.
 */
@Injectable({ providedIn: 'root' })
export class TerminationCheckService {
  private readonly account = inject(UserAccountService);
  private readonly modalController = inject(ModalController);
  private readonly navigation = inject(NavController);
  private readonly shared = inject(AppGroupStorage);
  private readonly store = inject(StoreWorkerAdapterService);

  async checkBrivelDidTerminate(force = false): Promise<boolean> {
    await firstValueFrom(this.store.isLoaded.pipe(filter(Boolean)));
    const terminated = Number(await this.shared.get(terminationKey));
    if (!force && (!terminated || Date.now() - terminated > 5000)) {
      console.log('didTerminateAt more than 5 seconds ago, do nothing...');
      return false;
    }

    console.log('Reloading, for the app was terminated at', new Date(terminated));
    await firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
    await this.shared.set(terminationKey, '');
    this.account.didReload = true;
    await this.account.reinit();
    await this.restartPages();
    return true;
  }

  private async restartPages(): Promise<void> {
    await wait(1000);
    await this.navigation.navigateRoot('/resume');
    const { ResumeSplashComponent } = await import('../components/resume-splash.component');
    const splash = await this.modalController.create({
      component: ResumeSplashComponent,
      cssClass: 'modal-fullscreen',
    });
    await splash.present();
    await wait(1000);
    await this.navigation.navigateRoot('/app/dashboard');
    await wait(500);
    await splash.dismiss();
  }
}
