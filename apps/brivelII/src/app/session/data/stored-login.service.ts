import { inject, Injectable } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { PlatformService } from '@app/platform/data/platform.service';
import type { LoginDetails } from '@common/wire/session';
import { BehaviorSubject, filter, type Observable } from 'rxjs';
import type { PersistedRequest } from './request-queue';
import { clubOfTab, deleteClubOfTab, storeClubOfTab } from './tab-club';
import { unsentFilesFolder, type UnsentTexts } from './written-here';

/** The unsent data of a person who was signed out. */
export interface UnsentData {
  userAccountId: number;
  requests: PersistedRequest[];
  written?: UnsentTexts;
}

const noLoginDetails: LoginDetails = {
  userAccountId: 0,
  userHash: '',
  lastClubCode: '',
  noPushTokens: true,
  isAdminTest: false,
};
/** The key of a record with all login details, which the native app reads. */
const nativeRecordKey = 'userDetails';
/** The key for what the tabs and the header showed last, so that they appear at once at the next start. */
export const lastPlaceKey = 'lastPlace';
/** The key for requests that can only be sent after their author has signed in again. */
const unsent = 'unsent';
/** The key for unsent chat messages and unsaved website texts that wait for the same reason. */
const written = 'written';
/** The key for the clubs in which the person has to fill in a registration form. */
export const formsDueKey = 'formsDue';
/** The keys of unfinished drafts. They are deleted before somebody else signs in on this device. */
export const draftStorageKeys = {
  post: 'vimblyPost',
  firstTemplates: 'vimblyTemplates',
  newClub: 'newClub',
  newClubStep: 'newClubStep',
  /** Set while the person waits for a text message with a code. */
  phoneLogin: 'phoneLogin',
  /** Drafts for the newsfeeds of the person's clubs. */
  news: 'newPosts',
  /** Messages to clubs that the person has asked to join. */
  requests: 'requestMessages',
} as const;
/** The key for the author of drafts that wait while nobody is signed in. */
const draftAuthorKey = 'begunBy';
const loginDetailKeys = ['userAccountId', 'userHash', 'lastClubCode', 'noPushTokens', 'isAdminTest'] as const;

/** The key for the login details of somebody who is signed in only in this tab. */
const tabLoginKey = 'joined';

/** True in the preview frame, where an administrator tries how people join the club. Nobody is signed in there. */
const isPreview = window.name === 'preview' && window.self !== window.top;

/** Stores the login details on the device if the person chose to be remembered. Errors are only logged. */
@Injectable({ providedIn: 'root' })
export class StoredLoginService {
  private readonly storage = inject(KeyValueStorage);
  private readonly files = inject(DeviceFilesService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly storedDetails = new BehaviorSubject<LoginDetails | null | undefined>(undefined);

  /** True if the login details are valid only in this tab. The device doesn't store them permanently. */
  isOnlyInTab = false;
  /** True if somebody joined a club in this tab, but was signed out when the page was opened anew. */
  wasSignedOutAfterJoining = false;
  private unsentData?: UnsentData;

  /** The stored login details, or null if there are none. It emits nothing until they have been read. */
  readonly details: Observable<LoginDetails | null> = this.storedDetails.pipe(
    filter((details) => details !== undefined),
  );

  /** Emits when somebody signs in or out in another window. */
  readonly changedElsewhere = this.storage
    .changedElsewhere('userAccountId')
    .pipe(
      filter((userAccountId) => Number(userAccountId ?? 0) !== (this.currentDetails?.userAccountId ?? 0)),
    );

  /** The login details, if they have been read already. */
  get currentDetails(): LoginDetails | undefined {
    return this.storedDetails.value ?? undefined;
  }

  async load(): Promise<LoginDetails | undefined> {
    if (isPreview) {
      this.storedDetails.next(this.currentDetails ?? null);
    } else if (!this.storedDetails.value) {
      const stored = await this.readDetails();
      const lastClubCode = clubOfTab(stored.userAccountId) ?? stored.lastClubCode;
      const details = { ...stored, lastClubCode };
      const isKept = !!details.userAccountId && !!details.userHash;
      // Somebody may have signed in while the device was reading.
      if (!this.storedDetails.value) {
        const joined = isKept ? undefined : this.readTabLogin();
        this.isOnlyInTab = !!joined;
        this.storedDetails.next(isKept ? details : (joined ?? null));
      }
    }
    return this.currentDetails;
  }

  /** Whether login details are stored on the device. All tabs use them, so a sign-out ends the session in every tab. */
  async isOnDevice(): Promise<boolean> {
    return !!(await this.readDetails()).userAccountId;
  }

  /**
   * Reads the login details of this tab. If the page was opened anew, it deletes them, because somebody else may be
   * using the club's tablet now.
   */
  private readTabLogin(): LoginDetails | undefined {
    const joined = JSON.parse(sessionStorage.getItem(tabLoginKey) ?? 'null') as LoginDetails | null;
    if (!joined || !isNewNavigation()) return joined ?? undefined;
    sessionStorage.removeItem(tabLoginKey);
    this.wasSignedOutAfterJoining = true;
    return undefined;
  }

  /**
   * Stores login details for this tab, so that they outlive a reload. They belong to somebody who has just joined a
   * club and wasn't asked whether to be remembered.
   */
  storeInTab(details: LoginDetails): void {
    if (!isPreview) {
      sessionStorage.setItem(tabLoginKey, JSON.stringify(details));
    }
  }

  /** Stores the login details. Returns false if the device can't. */
  async storeDetails(details: LoginDetails): Promise<boolean> {
    const kept = { ...noLoginDetails, ...details };
    sessionStorage.removeItem(tabLoginKey);
    this.isOnlyInTab = false;
    this.storedDetails.next(kept);
    storeClubOfTab(kept.userAccountId, kept.lastClubCode);
    return this.writeDetails(kept, loginDetailKeys);
  }

  async setLastClub(lastClubCode: string): Promise<void> {
    if (!this.currentDetails || this.isOnlyInTab) return;

    storeClubOfTab(this.currentDetails.userAccountId, lastClubCode);
    if (this.currentDetails.lastClubCode === lastClubCode) return;

    const kept = { ...this.currentDetails, lastClubCode };
    this.storedDetails.next(kept);
    await this.writeDetails(kept, ['lastClubCode']);
  }

  /** Keeps unsent data while nobody is signed in. If the person isn't remembered, it is lost when the page closes. */
  async storeUnsentData(unsentHere: UnsentData, isRemembered: boolean): Promise<void> {
    this.unsentData = unsentHere;
    if (!isRemembered) return;
    const { requests, ...rest } = unsentHere;
    if (requests.length) {
      await undefinedOnError(this.storage.set(unsent, JSON.stringify(requests)));
    }
    // These texts may be too long for the device, so the requests were stored first.
    if (rest.written?.chats.length || rest.written?.pages.length) {
      await undefinedOnError(this.storage.set(written, JSON.stringify(rest)));
    }
  }

  /** Reads the drafts of posts. A sign-out deletes them, unless `keep` stores them again for the same person. */
  async readPostDrafts(userAccountId: number): Promise<{ keep: () => Promise<void> }> {
    const news = sessionStorage.getItem(draftStorageKeys.news);
    const post = await undefinedOnError(this.storage.get(draftStorageKeys.post));
    const keep = async () => {
      if (news) {
        sessionStorage.setItem(draftStorageKeys.news, news);
      }
      if (post) {
        await undefinedOnError(this.storage.set(draftStorageKeys.post, post));
      }
      if (news || post) {
        await undefinedOnError(this.storage.set(draftAuthorKey, String(userAccountId)));
      }
    };
    return { keep };
  }

  /** Returns the unsent data of the person who signs in, and deletes that of anybody else. */
  async takeUnsentData(userAccountId: number): Promise<Omit<UnsentData, 'userAccountId'>> {
    const author = await this.takeStoredValue<number>(draftAuthorKey);
    if (author && author !== userAccountId) {
      sessionStorage.removeItem(draftStorageKeys.news);
      await undefinedOnError(this.storage.remove(draftStorageKeys.post));
    }
    const here = this.unsentData;
    this.unsentData = undefined;
    const requests = (await this.takeStoredValue<PersistedRequest[]>(unsent)) ?? here?.requests ?? [];
    const rest = (await this.takeStoredValue<Omit<UnsentData, 'requests'>>(written)) ?? here;
    const isTheirs = rest?.userAccountId === userAccountId;
    if (rest && !isTheirs) {
      await undefinedOnError(this.files.remove('data', unsentFilesFolder));
    }
    return {
      requests: requests.filter((row) => row.userAccountId === userAccountId),
      written: isTheirs ? rest.written : undefined,
    };
  }

  private async takeStoredValue<T>(key: string): Promise<T | undefined> {
    const text = await undefinedOnError(this.storage.get(key));
    if (text) {
      await undefinedOnError(this.storage.remove(key));
    }
    return text ? (JSON.parse(text) as T) : undefined;
  }

  async deleteLoginAndDrafts(): Promise<void> {
    this.storedDetails.next(null);
    if (isPreview) return;

    deleteClubOfTab();
    sessionStorage.removeItem(tabLoginKey);
    this.isOnlyInTab = false;
    sessionStorage.removeItem(draftStorageKeys.news);
    this.deleteDraftsOfTab();
    await undefinedOnError(
      this.storage.remove(
        nativeRecordKey,
        lastPlaceKey,
        formsDueKey,
        draftStorageKeys.post,
        draftStorageKeys.firstTemplates,
        ...loginDetailKeys,
      ),
    );
  }

  /** Deletes the drafts in this tab. Those for the newsfeed stay, because they name their author. */
  deleteDraftsOfTab(): void {
    const { newClub, newClubStep, phoneLogin, requests } = draftStorageKeys;
    for (const key of [newClub, newClubStep, phoneLogin, requests]) {
      sessionStorage.removeItem(key);
    }
  }

  private async writeDetails(
    details: LoginDetails,
    changed: readonly (typeof loginDetailKeys)[number][],
  ): Promise<boolean> {
    const writes = changed.map((key) => this.storage.set(key, String(details[key])));
    if (this.isNative) {
      writes.push(this.storage.set(nativeRecordKey, JSON.stringify(details)));
    }
    return !!(await undefinedOnError(Promise.all(writes)));
  }

  private async readDetails(): Promise<LoginDetails> {
    const whole =
      this.isNative &&
      (await undefinedOnError(this.storage.get(nativeRecordKey).then((text) => text && JSON.parse(text))));
    if (whole?.userAccountId && whole.userHash) return { ...noLoginDetails, ...whole };
    const read = await undefinedOnError(Promise.all(loginDetailKeys.map((key) => this.storage.get(key))));
    const [userAccountId, userHash = '', lastClubCode = '', noPushTokens, isAdminTest] = read ?? [];
    return {
      userAccountId: Number(userAccountId) || 0,
      userHash,
      lastClubCode,
      noPushTokens: noPushTokens === 'true',
      isAdminTest: isAdminTest === 'true',
    };
  }
}

async function undefinedOnError<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    console.warn('The login details could not be kept or read', error);
    return undefined;
  }
}
