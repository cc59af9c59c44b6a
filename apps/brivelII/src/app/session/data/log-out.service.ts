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
import { unsentPostsFolder } from './written-here';

/** How many milliseconds to wait for unsent data. With a working connection, this is enough. */
const SEND_TIMEOUT_MS = 3000;
const CHECK_INTERVAL_MS = 100;

/** Signs a person out, and removes everything of theirs from the screen. */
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
  private readonly persistedRequests = inject(PersistedQueue);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedLogin = inject(StoredLoginService);

  async logout(): Promise<void> {
    // An administrator has opened this window as another member. The device stores nothing of this member, and the
    // administrator stays signed in.
    if (this.account.loggedInUsingAssume) {
      window.close();
      return forceReload();
    }
    if (hasUnsavedChanges() && !(await this.alerts.confirmDiscard())) return;
    if (!(await this.confirmDataLoss())) return;
    giveUpChanges();
    // The reload removes the person's data from memory, even if the welcome page can't be downloaded.
    await this.logOutAndOpenWelcomePage(true).finally(() => setTimeout(forceReload, 1000));
  }

  /**
   * Asks for confirmation if the person would lose unsent data, because a sign-out deletes it. Returns false if they
   * stay.
   */
  async confirmDataLoss(): Promise<boolean> {
    const count = await this.countUnsentItems();
    const text = this.language.text('session.notSent.text', { count });
    const isSure =
      !count || (await this.alerts.confirm('session.notSent.title', text, 'session.notSent.leave'));
    return isSure && this.confirmLossInOtherTabs();
  }

  async logOutAndOpenWelcomePage(toast: boolean, next: NavigationOptions = {}): Promise<void> {
    await this.account.logout(true, toast);
    await this.navigation.navigateRoot(signedOutPage(this.platform), next);
    this.branding.setBrandingDirectly({}, '');
  }

  private async confirmLossInOtherTabs(): Promise<boolean> {
    const words = 'session.notSent.elsewhere';
    // A person who isn't remembered is signed in separately in each tab.
    if (!(await this.storedLogin.isOnDevice()) || !(await isWritingElsewhere())) return true;
    return this.alerts.confirm(`${words}.title`, `${words}.text`, 'session.notSent.leave');
  }

  /** The number of things that the person wrote or did and that would be lost. */
  private async countUnsentItems(): Promise<number> {
    const isOpen = await firstValueFrom(
      // If the person has just opened the app by a link, the database may not be open yet.
      race(this.store.isLoaded.pipe(filter(Boolean)), timer(SEND_TIMEOUT_MS).pipe(map(() => false))),
    );
    if (isOpen) {
      await this.persistedRequests.addRequestsOfOtherTabs().catch(() => undefined);
    }
    const waiting = await this.findUnsentItems(isOpen);
    if (!waiting.isLeaving || !(await firstValueFrom(this.socket.networkConnected))) return waiting.count;
    // With a connection, the data is usually sent within moments.
    return this.loader.withLoader(() => this.waitUntilSent(isOpen), 2 * SEND_TIMEOUT_MS, { offline: true });
  }

  private async waitUntilSent(isOpen: boolean): Promise<number> {
    const end = Date.now() + SEND_TIMEOUT_MS;
    for (;;) {
      const { count, isLeaving } = await this.findUnsentItems(isOpen);
      if (!isLeaving || Date.now() > end) return count;
      await wait(CHECK_INTERVAL_MS);
    }
  }

  /** The number of unsent items, and whether some of them are being sent now. */
  private async findUnsentItems(isOpen: boolean): Promise<{ count: number; isLeaving: boolean }> {
    const requests = this.socket.unsentRequestIds;
    const messages = isOpen ? await this.store.getRowsOfAllTabs(StoreCollection.UNSENT_MESSAGES) : [];
    const uploads = isOpen ? await this.store.getRowsOfAllTabs(StoreCollection.CLUB_MEDIA_UPLOADS) : [];
    const posts = await this.files.list('data', unsentPostsFolder).catch(() => []);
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
