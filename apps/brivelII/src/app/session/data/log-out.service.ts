import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import {
  forceReload,
  giveUpChanges,
  hasUnsavedChanges,
  isWritingElsewhere,
} from '@app/platform/data/unsaved-changes';
import { wait } from '@common/wait';
import { NavController, type NavigationOptions } from '@ionic/angular/nav-controller';
import { filter, firstValueFrom, map, race, timer } from 'rxjs';
import { PersistedQueue } from './persisted-queue';
import { signedOutPage } from './signed-out-page';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { UserAccountService } from './user-account.service';
import { WebsocketService } from './websocket.service';
import { unsentPosts } from './written-here';

/** By then all has left over a working connection. */
const PATIENCE = 3000;
const BETWEEN_LOOKS = 100;

/** Signs a person out, and leaves nothing of them on the screen. */
@Injectable({ providedIn: 'root' })
export class LogOutService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly branding = inject(BrandingService);
  private readonly files = inject(DeviceFilesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly platform = inject(PlatformService);
  private readonly queue = inject(PersistedQueue);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly stored = inject(StoredLoginService);

  async logout(): Promise<void> {
    // There is nothing of the member on the device, and the rest is the administrator's own.
    if (this.account.loggedInUsingAssume) {
      window.close();
      return forceReload();
    }
    if (hasUnsavedChanges() && !(await this.alerts.confirmDiscard())) return;
    if (!(await this.confirmDataLoss())) return;
    giveUpChanges();
    // A fresh start leaves nothing of the person in memory, also where no network brings the page for visitors.
    await this.leave(true).finally(() => setTimeout(forceReload, 1000));
  }

  /** Asks who would lose something by it, since all that the device keeps of them goes. False when they stay. */
  async confirmDataLoss(): Promise<boolean> {
    const count = await this.notSent();
    const text = this.language.text('session.notSent.text', { count });
    const isSure =
      !count || (await this.alerts.confirm('session.notSent.title', text, 'session.notSent.leave'));
    return isSure && this.mayEndTabs();
  }

  async leave(toast: boolean, next: NavigationOptions = {}): Promise<void> {
    await this.account.logout(true, toast);
    await this.navigation.navigateRoot(signedOutPage(this.platform), next);
    this.branding.setBrandingDirectly({}, '');
  }

  private async mayEndTabs(): Promise<boolean> {
    const words = 'session.notSent.elsewhere';
    // Who isn't remembered is signed in at each tab apart.
    if (!(await this.stored.isOnDevice()) || !(await isWritingElsewhere())) return true;
    return this.alerts.confirm(`${words}.title`, `${words}.text`, 'session.notSent.leave');
  }

  /** How much of what the person wrote or did would go with what the device keeps of them. */
  private async notSent(): Promise<number> {
    const isOpen = await firstValueFrom(
      // Who has just opened the app by a link.
      race(this.store.isLoaded.pipe(filter(Boolean)), timer(PATIENCE).pipe(map(() => false))),
    );
    if (isOpen) {
      await this.queue.takeOthers().catch(() => undefined);
    }
    const waiting = await this.waiting(isOpen);
    if (!waiting.isLeaving || !(await firstValueFrom(this.socket.networkConnected))) return waiting.count;
    // With a connection it is there in a moment.
    return this.loader.withLoader(() => this.untilSent(isOpen), 2 * PATIENCE, { offline: true });
  }

  private async untilSent(isOpen: boolean): Promise<number> {
    const end = Date.now() + PATIENCE;
    for (;;) {
      const { count, isLeaving } = await this.waiting(isOpen);
      if (!isLeaving || Date.now() > end) return count;
      await wait(BETWEEN_LOOKS);
    }
  }

  /** What has not reached the server, and whether some of it is on its way by itself. */
  private async waiting(isOpen: boolean): Promise<{ count: number; isLeaving: boolean }> {
    const requests = this.socket.notSent;
    const messages = isOpen ? await this.store.getRowsOfAllTabs(StoreCollection.UNSENT_MESSAGES) : [];
    const uploads = isOpen ? await this.store.getRowsOfAllTabs(StoreCollection.CLUB_MEDIA_UPLOADS) : [];
    const posts = await this.files.list('data', unsentPosts).catch(() => []);
    const names = [
      ...requests,
      ...messages.map(({ uuid, message }) => message.sendUuid ?? uuid),
      ...uploads.map(({ clubMediaId }) => `upload ${clubMediaId}`),
      ...posts.map(({ name }) => name),
    ];
    const isLeaving =
      requests.length + uploads.length + posts.length > 0 ||
      messages.some(({ message }) => !message.sendFailed);
    return { count: new Set(names).size, isLeaving };
  }
}
