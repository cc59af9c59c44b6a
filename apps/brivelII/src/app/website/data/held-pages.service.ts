import { inject, Injectable } from '@angular/core';
import { StoreCollection, type StoreRows } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { PageLayout } from '@common/wire/website';
import { firstValueFrom } from 'rxjs';
import { SaveJsonService } from './save-json.service';
import { SiteFilesReader } from './site-files';

type HeldPage = StoreRows[StoreCollection.HELD_PAGES];

const RETRIES = 15_000;

/** Unlocks pages that the person no longer edits, even if the editor was closed without a connection. */
@Injectable({ providedIn: 'root' })
export class HeldPagesService {
  private readonly account = inject(UserAccountService);
  private readonly saveJson = inject(SaveJsonService);
  private readonly reader = inject(SiteFilesReader);
  private readonly store = inject(StoreWorkerAdapterService);
  private timer?: ReturnType<typeof setTimeout>;

  /**
   * Has to be called before the page is locked. Until the returned function is called, no window on this device unlocks
   * the page.
   */
  async begin(name: string): Promise<() => Promise<void>> {
    if (!navigator.locks) return async () => undefined;
    return new Promise((begun) => {
      const writing = () =>
        new Promise<void>((end) => {
          begun(async () => {
            end();
            await ended;
          });
        });
      const ended = navigator.locks.request(lockOf(name), { mode: 'shared' }, writing);
    });
  }

  async note(row: HeldPage): Promise<void> {
    await this.store.updateStore({ collectionName: StoreCollection.HELD_PAGES, row }).catch(() => undefined);
  }

  /** Forgets a page that is already unlocked. */
  async forget(name: string): Promise<void> {
    await this.store.removeRows(StoreCollection.HELD_PAGES, [name]).catch(() => undefined);
  }

  /** Unlocks all pages that no window is editing. Repeats this until it works. */
  async letGo(waits = RETRIES): Promise<void> {
    clearTimeout(this.timer);
    const rows = await this.store.getCollectionData(StoreCollection.HELD_PAGES).catch(() => []);
    try {
      await Promise.all(rows.map((row) => this.free(row)));
    } catch (error) {
      console.warn('Others can’t write a page yet', error);
      clearTimeout(this.timer);
      this.timer = setTimeout(() => void this.letGo(waits * 2), waits);
    }
  }

  /** Removes only the lock. The text on the website stays the same, and unsaved changes are stored on the device. */
  private async free(row: HeldPage): Promise<void> {
    const { name, srcUrl, addressBookId, lockTimeStamp } = row;
    const { userAccountId } = this.account.getCurrentUser();
    await navigator.locks?.request(lockOf(name), { ifAvailable: true }, async (lock) => {
      if (!lock) return;
      const file = `${srcUrl}.json`;
      const found = await this.reader.find<PageLayout>(row, file);
      if (found?.lockUserId === userAccountId && found.lockTimeStamp === lockTimeStamp) {
        const free = { ...found, lockUserId: undefined, lockTimeStamp: undefined };
        const answer = await firstValueFrom(this.saveJson.save(userAccountId, addressBookId, free, file));
        if (answer.trim() === 'error') throw new Error(`${file} was not written`);
      }
      await this.forget(name);
    });
  }
}

const lockOf = (name: string) => `page ${name}`;
