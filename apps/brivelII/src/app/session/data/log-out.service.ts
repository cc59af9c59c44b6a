import { inject, Service } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { BrandingService } from '@app/platform/data/branding.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import {
  forceReload,
  hasUnsavedChanges,
  hasUnsavedChangesInOtherTab,
  stopAskingAboutChanges,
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

const { UNSENT_MESSAGES, CLUB_MEDIA_UPLOADS } = StoreCollection;

/** How long a sign-out waits until unsent data has reached the server. */
const SEND_TIMEOUT_MS = 3000;
const CHECK_INTERVAL_MS = 100;
const RELOAD_DELAY_MS = 1000;

interface LogOutOptions {
  /** Whether to say that the person is signed out. */
  showToast: boolean;
  navigation?: NavigationOptions;
}

/** Signs a person out when they ask for it, and removes everything of theirs from the screen. */
@Service()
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
    const isWindowOfOtherMember = this.account.loggedInUsingAssume;
    if (isWindowOfOtherMember) {
      window.close();
      forceReload();
      return;
    }

    if (hasUnsavedChanges()) {
      const discardsChanges = await this.alerts.confirmDiscard();
      if (!discardsChanges) return;
    }
    const isConfirmed = await this.confirmDataLoss();
    if (!isConfirmed) return;

    stopAskingAboutChanges();
    // The reload removes the person's data from memory, even if the welcome page can't be downloaded.
    const reloadSoon = () => setTimeout(forceReload, RELOAD_DELAY_MS);
    await this.logOutAndOpenWelcomePage({ showToast: true }).finally(reloadSoon);
  }

  /**
   * Asks for confirmation if the person would lose unsent data, because a sign-out deletes it. Returns false if they
   * want to stay signed in.
   */
  async confirmDataLoss(): Promise<boolean> {
    const count = await this.countUnsentItems();
    if (count) {
      const text = this.language.text('session.notSent.text', { count });
      const isConfirmed = await this.alerts.confirm('session.notSent.title', text, 'session.notSent.leave');
      if (!isConfirmed) return false;
    }
    return this.confirmLossInOtherTabs();
  }

  async logOutAndOpenWelcomePage({ showToast, navigation }: LogOutOptions): Promise<void> {
    const clearStored = true;
    await this.account.logout(clearStored, showToast);
    await this.navigation.navigateRoot(signedOutPage(this.platform), navigation);
    const defaultBranding = {};
    this.branding.setBrandingDirectly(defaultBranding, '');
  }

  private async confirmLossInOtherTabs(): Promise<boolean> {
    // Without a stored login, each tab has its own sign-in. This sign-out then doesn't end the others.
    const doTabsShareLogin = await this.storedLogin.hasStoredLogin();
    if (!doTabsShareLogin) return true;

    const isWriting = await hasUnsavedChangesInOtherTab();
    if (!isWriting) return true;

    const text = 'session.notSent.elsewhere';
    return this.alerts.confirm(`${text}.title`, `${text}.text`, 'session.notSent.leave');
  }

  /** Counts what the person has written or done and would lose by signing out. */
  private async countUnsentItems(): Promise<number> {
    const isDatabaseOpen = await this.waitForDatabase();
    if (isDatabaseOpen) {
      await this.persistedRequests.addRequestsOfOtherTabs().catch(() => undefined);
    }
    const { count, isBeingSent } = await this.findUnsentItems(isDatabaseOpen);
    if (!isBeingSent) return count;

    const hasNetwork = await firstValueFrom(this.socket.networkConnected);
    if (!hasNetwork) return count;

    // With a connection, the data is usually sent within moments.
    const spinnerTimeout = 2 * SEND_TIMEOUT_MS;
    return this.loader.withLoader(() => this.waitUntilSent(isDatabaseOpen), spinnerTimeout, {
      offline: true,
    });
  }

  /**
   * Waits until the database is open, because the person may have just opened the app. Returns false after a timeout.
   */
  private waitForDatabase(): Promise<boolean> {
    const isOpen = this.store.isLoaded.pipe(filter(Boolean));
    const timeout = timer(SEND_TIMEOUT_MS).pipe(map(() => false));
    return firstValueFrom(race(isOpen, timeout));
  }

  /** Waits until everything is sent, or until the timeout. Returns how many items are still unsent. */
  private async waitUntilSent(isDatabaseOpen: boolean): Promise<number> {
    const end = Date.now() + SEND_TIMEOUT_MS;
    for (;;) {
      const { count, isBeingSent } = await this.findUnsentItems(isDatabaseOpen);
      if (!isBeingSent || Date.now() > end) return count;

      await wait(CHECK_INTERVAL_MS);
    }
  }

  /** Returns the number of unsent items, and whether some of them are being sent now. */
  private async findUnsentItems(isDatabaseOpen: boolean): Promise<{ count: number; isBeingSent: boolean }> {
    const requestIds = this.socket.unsentRequestIds;
    const messages = isDatabaseOpen ? await this.store.getRowsOfAllTabs(UNSENT_MESSAGES) : [];
    const uploads = isDatabaseOpen ? await this.store.getRowsOfAllTabs(CLUB_MEDIA_UPLOADS) : [];
    const posts = await this.files.list('data', unsentPostsFolder).catch(() => []);
    // A message and the request that sends it have the same id, so that they count as one item.
    const ids = new Set([
      ...requestIds,
      ...messages.map(({ uuid, message }) => message.sendUuid ?? uuid),
      ...uploads.map(({ clubMediaId }) => `upload ${clubMediaId}`),
      ...posts.map(({ name }) => name),
    ]);
    const isSendingMessage = messages.some(({ message }) => !message.sendFailed);
    const isSendingOther = requestIds.length + uploads.length + posts.length > 0;
    return { count: ids.size, isBeingSent: isSendingMessage || isSendingOther };
  }
}
