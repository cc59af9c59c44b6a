import { inject, Service } from '@angular/core';
import { withTimeout } from '@common/wait';
import { first } from 'rxjs';
import { ClubService } from './club.service';
import { PersistedQueue } from './persisted-queue';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService, UnsentData } from './stored-login.service';
import { readUnsentTexts, restoreMessages, restoreWebsitePages, type UnsentTexts } from './written-here';

/** How long a sign-out waits until the database has returned the unsent data. */
const UNSENT_DATA_TIMEOUT_MS = 3000;

/** Keeps what a person has written but not sent while the app signs them out and in again. */
@Service()
export class UnsentDataService {
  private readonly clubs = inject(ClubService);
  private readonly persistedRequests = inject(PersistedQueue);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedLogin = inject(StoredLoginService);

  /**
   * Unsaved website texts that the app kept when it signed the person out. They are stored again when the database of
   * their club opens.
   */
  private textsWaitingForClub?: UnsentTexts;

  /** Restores what the person hadn't sent when the app signed them out. */
  async restoreUnsentData(userAccountId: number, isOutdated: () => boolean): Promise<void> {
    const { requests, written } = await this.storedLogin.takeUnsentData(userAccountId);
    if (isOutdated()) return;

    if (requests.length) {
      void this.persistedRequests.addRequests(requests);
    }
    if (written) {
      // The chats are only read after the server has answered, so these messages are restored in time.
      restoreMessages(this.store, written);
      this.restorePagesWhenClubOpens(written);
    }
  }

  /**
   * Stores unsaved website texts as soon as their club's database opens. If the person isn't in this club any more,
   * this never happens.
   */
  restorePagesWhenClubOpens(texts: UnsentTexts): void {
    if (!texts.pages.length) return;

    this.textsWaitingForClub = texts;
    const isOutdated = () => this.textsWaitingForClub !== texts;
    const isInClub = () => this.clubs.getCurrentClub().club === texts.club;
    const clubOpened = this.store.clubIsLoaded.pipe(
      first((isLoaded) => isOutdated() || (isLoaded && isInClub())),
    );
    clubOpened.subscribe(() => {
      if (isOutdated()) return;

      this.textsWaitingForClub = undefined;
      restoreWebsitePages(this.store, texts);
    });
  }

  /** Called when the session ends. */
  forgetTexts(): void {
    this.textsWaitingForClub = undefined;
  }

  /** Returns what the person hasn't sent yet. Call this before a sign-out, which deletes it. */
  async collectUnsentData(userAccountId: number): Promise<UnsentData> {
    // If the device doesn't return the texts in time, the person is signed out without them.
    const texts = await withTimeout(this.readUnsentTextsOfAllTabs(), UNSENT_DATA_TIMEOUT_MS);
    const requests = this.persistedRequests.requests.value.filter(
      (request) => request.userAccountId === userAccountId,
    );
    const written = texts ? this.addTextsWaitingForClub(texts) : undefined;
    return { userAccountId, requests, written };
  }

  /** Returns undefined if the database fails. */
  private async readUnsentTextsOfAllTabs(): Promise<UnsentTexts | undefined> {
    try {
      await this.persistedRequests.addRequestsOfOtherTabs();
      return await readUnsentTexts(this.store, this.clubs.getCurrentClub().club);
    } catch {
      return undefined;
    }
  }

  /**
   * Adds the website texts that still wait for their club's database to open. They are only in memory, so a sign-out
   * would delete them.
   */
  private addTextsWaitingForClub(texts: UnsentTexts): UnsentTexts {
    if (!this.textsWaitingForClub) return texts;

    const { pages, club } = this.textsWaitingForClub;
    return { ...texts, pages, club };
  }
}
