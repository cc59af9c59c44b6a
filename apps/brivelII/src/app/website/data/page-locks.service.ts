import { inject, Service } from '@angular/core';
import { StoreCollection, type StoreRows } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { SaveJsonService } from '@app/shared/data/files/save-json.service';
import { SiteFilesReader } from '@app/shared/data/files/site-files';
import type { PageLayout } from '@common/wire/website';
import { firstValueFrom } from 'rxjs';

type LockedPage = StoreRows[StoreCollection.HELD_PAGES];

const RETRY_DELAY_MS = 15_000;

/**
 * Remembers which pages of the website were locked for editing on this device, and unlocks them when no editor is open
 * any more. This also works if the editor was closed without a connection.
 */
@Service()
export class PageLocksService {
  private readonly account = inject(UserAccountService);
  private readonly saveJson = inject(SaveJsonService);
  private readonly siteFiles = inject(SiteFilesReader);
  private readonly store = inject(StoreWorkerAdapterService);
  private retryTimer?: ReturnType<typeof setTimeout>;

  /**
   * Makes sure that no window on this device unlocks the page. Call this before you lock the page, and call the
   * returned function when the editor is closed.
   */
  async keepLocked(pageName: string): Promise<() => Promise<void>> {
    // Old browsers have no locks, so there is nothing to release.
    if (!navigator.locks) return async () => undefined;

    return new Promise((returnReleaseFunction) => {
      // The browser keeps its lock until the promise from this function is resolved.
      const holdLock = () =>
        new Promise<void>((releaseLock) => {
          returnReleaseFunction(async () => {
            releaseLock();
            await lockEnd;
          });
        });
      const lockEnd = navigator.locks.request(lockName(pageName), { mode: 'shared' }, holdLock);
    });
  }

  async rememberLock(row: LockedPage): Promise<void> {
    await this.store.updateStore({ collectionName: StoreCollection.HELD_PAGES, row }).catch(() => undefined);
  }

  /** Forgets a lock, because the page was already unlocked. */
  async forgetLock(name: string): Promise<void> {
    await this.store.removeRows(StoreCollection.HELD_PAGES, [name]).catch(() => undefined);
  }

  /** Unlocks all pages that are not open in an editor. If this fails, it is repeated later. */
  async unlockUnusedPages(retryDelayMs = RETRY_DELAY_MS): Promise<void> {
    clearTimeout(this.retryTimer);
    const lockedPages = await this.store.getCollectionData(StoreCollection.HELD_PAGES).catch(() => []);
    try {
      await Promise.all(lockedPages.map((page) => this.unlockIfUnused(page)));
    } catch (error) {
      console.warn('A page could not be unlocked yet', error);
      clearTimeout(this.retryTimer);
      this.retryTimer = setTimeout(() => void this.unlockUnusedPages(retryDelayMs * 2), retryDelayMs);
    }
  }

  /** Unlocks a page, unless it is open in an editor. */
  private async unlockIfUnused(page: LockedPage): Promise<void> {
    const browserLockName = lockName(page.name);
    await navigator.locks?.request(browserLockName, { ifAvailable: true }, async (browserLock) => {
      const isOpenInEditor = !browserLock;
      if (isOpenInEditor) return;
      await this.unlock(page);
      await this.forgetLock(page.name);
    });
  }

  /** Unlocks the page on the server, unless it was locked again since, for example on another device. */
  private async unlock(page: LockedPage): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const fileName = `${page.srcUrl}.json`;
    const layout = await this.siteFiles.readJson<PageLayout>(page, fileName);
    const isSameLock = layout?.lockUserId === userAccountId && layout.lockTimeStamp === page.lockTimeStamp;
    if (!isSameLock) return;

    const unlockedLayout = { ...layout, lockUserId: undefined, lockTimeStamp: undefined };
    const saving = this.saveJson.save(userAccountId, page.addressBookId, unlockedLayout, fileName);
    const reply = await firstValueFrom(saving);
    if (reply.trim() === 'error') throw new Error(`${fileName} was not written`);
  }
}

/** The name of the browser's lock for a page that is open in an editor. */
const lockName = (pageName: string) => `page ${pageName}`;
