import { inject, Service } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { PlatformService } from '@app/platform/data/platform.service';
import type { LoginDetails } from '@common/wire/session';
import { BehaviorSubject, filter, type Observable } from 'rxjs';
import type { PersistedRequest } from './request-queue';
import { clubOfTab, deleteClubOfTab, storeClubOfTab } from './tab-club';
import { unsentFilesFolder, type UnsentTexts } from './written-here';

/** What a person had written or done when they were signed out, and the server doesn't have yet. */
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
/** The key for the content of the tabs and the header, so that they appear at once at the next start. */
export const lastPlaceKey = 'lastPlace';
/** The key for requests that can only be sent after their author has signed in again. */
const unsentRequestsKey = 'unsent';
/** The key for unsent chat messages and unsaved website texts, which wait until their author has signed in again. */
const unsentTextsKey = 'written';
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
  broadcast: 'broadcastMessage',
  /** Unsaved changes of a new or existing event. */
  event: 'eventChanges',
} as const;
type LoginDetailKey = (typeof loginDetailKeys)[number];
/** The key for the id of the person whose drafts are stored while nobody is signed in. */
const draftAuthorIdKey = 'begunBy';
const loginDetailKeys = ['userAccountId', 'userHash', 'lastClubCode', 'noPushTokens', 'isAdminTest'] as const;

/** The key for the login details of somebody who is signed in only in this tab. */
const tabLoginKey = 'joined';

/** True if an administrator previews how people join the club. Nobody is signed in there. */
const isPreview = window.name === 'preview' && window.self !== window.top;

/** Stores the login details on the device if the person chose to be remembered. Errors are only logged. */
@Service()
export class StoredLoginService {
  private readonly storage = inject(KeyValueStorage);
  private readonly files = inject(DeviceFilesService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly storedDetails = new BehaviorSubject<LoginDetails | null | undefined>(undefined);

  /** True if the person is signed in only in this tab. The device doesn't store their login details permanently. */
  isOnlyInTab = false;
  /** True if somebody has joined a club in this tab, but was signed out because the page was opened anew. */
  wasTabSignedOut = false;
  private unsentData?: UnsentData;

  /** The stored login details, or null if there are none. It emits nothing until they have been read. */
  readonly details: Observable<LoginDetails | null> = this.storedDetails.pipe(
    filter((details) => details !== undefined),
  );

  /** Emits when somebody signs in or out in another window. */
  readonly changedElsewhere = this.storage.changesInOtherWindows('userAccountId').pipe(
    filter((storedId) => {
      const currentId = this.currentDetails?.userAccountId ?? 0;
      return Number(storedId ?? 0) !== currentId;
    }),
  );

  /** The login details, if they have been read already. */
  get currentDetails(): LoginDetails | undefined {
    return this.storedDetails.value ?? undefined;
  }

  /** Reads the login details when the app starts. Returns undefined if nobody is signed in on this device. */
  async load(): Promise<LoginDetails | undefined> {
    if (isPreview) {
      this.storedDetails.next(this.currentDetails ?? null);
    } else if (!this.currentDetails) {
      const details = await this.readDetails();
      // Somebody may have signed in while the stored details were being read.
      if (!this.currentDetails) {
        this.useStoredDetails(details);
      }
    }
    return this.currentDetails;
  }

  private useStoredDetails(details: LoginDetails): void {
    const isComplete = !!details.userAccountId && !!details.userHash;
    if (isComplete) {
      const lastClubCode = clubOfTab(details.userAccountId) ?? details.lastClubCode;
      this.isOnlyInTab = false;
      this.storedDetails.next({ ...details, lastClubCode });
      return;
    }

    const tabLogin = this.continueTabLogin();
    this.isOnlyInTab = !!tabLogin;
    this.storedDetails.next(tabLogin ?? null);
  }

  /** Whether login details are stored on the device. All tabs use them, so a sign-out ends the session in every tab. */
  async hasStoredLogin(): Promise<boolean> {
    const { userAccountId } = await this.readDetails();
    return !!userAccountId;
  }

  /**
   * Returns the login details of this tab. If the page was opened anew, it deletes them instead, because somebody else
   * may be using the club's tablet now.
   */
  private continueTabLogin(): LoginDetails | undefined {
    const storedLogin = sessionStorage.getItem(tabLoginKey);
    if (!storedLogin) return undefined;

    const mayBeOtherPerson = isNewNavigation();
    if (mayBeOtherPerson) {
      sessionStorage.removeItem(tabLoginKey);
      this.wasTabSignedOut = true;
      return undefined;
    }
    return JSON.parse(storedLogin) as LoginDetails;
  }

  /**
   * Stores the login details of somebody who has just joined a club, so that they are still signed in after a reload.
   * They are only stored for this tab, because nobody has asked yet whether the device may remember them.
   */
  storeInTab(details: LoginDetails): void {
    if (!isPreview) {
      sessionStorage.setItem(tabLoginKey, JSON.stringify(details));
    }
  }

  /** Stores the login details on the device. Returns false if this fails. */
  async storeDetails(details: LoginDetails): Promise<boolean> {
    const allDetails = { ...noLoginDetails, ...details };
    sessionStorage.removeItem(tabLoginKey);
    this.isOnlyInTab = false;
    this.storedDetails.next(allDetails);
    storeClubOfTab(allDetails.userAccountId, allDetails.lastClubCode);
    return this.writeDetails(allDetails, loginDetailKeys);
  }

  async setLastClub(lastClubCode: string): Promise<void> {
    const { currentDetails } = this;
    if (!currentDetails || this.isOnlyInTab) return;

    storeClubOfTab(currentDetails.userAccountId, lastClubCode);
    if (currentDetails.lastClubCode === lastClubCode) return;

    const newDetails = { ...currentDetails, lastClubCode };
    this.storedDetails.next(newDetails);
    await this.writeDetails(newDetails, ['lastClubCode']);
  }

  /** Keeps unsent data while nobody is signed in. If the person isn't remembered, it is lost when the page closes. */
  async storeUnsentData(unsentData: UnsentData, isRemembered: boolean): Promise<void> {
    this.unsentData = unsentData;
    if (!isRemembered) return;

    const { requests, ...textsAndAuthor } = unsentData;
    if (requests.length) {
      await undefinedOnError(this.storage.set(unsentRequestsKey, JSON.stringify(requests)));
    }
    const { written } = textsAndAuthor;
    const hasTexts = !!written?.chats.length || !!written?.pages.length;
    // The device may have no room for long texts, so the requests are stored first.
    if (hasTexts) {
      await undefinedOnError(this.storage.set(unsentTextsKey, JSON.stringify(textsAndAuthor)));
    }
  }

  /**
   * Reads the drafts of posts before a sign-out deletes them. Afterwards, `restore` stores them again for the same
   * person.
   */
  async readPostDrafts(userAccountId: number): Promise<{ restore: () => Promise<void> }> {
    const newsDrafts = sessionStorage.getItem(draftStorageKeys.news);
    const vimblyDraft = await undefinedOnError(this.storage.get(draftStorageKeys.post));
    const restore = async () => {
      if (newsDrafts) {
        sessionStorage.setItem(draftStorageKeys.news, newsDrafts);
      }
      if (vimblyDraft) {
        await undefinedOnError(this.storage.set(draftStorageKeys.post, vimblyDraft));
      }
      if (newsDrafts || vimblyDraft) {
        await undefinedOnError(this.storage.set(draftAuthorIdKey, String(userAccountId)));
      }
    };
    return { restore };
  }

  /** Returns the unsent data of the person who signs in, and deletes that of anybody else. */
  async takeUnsentData(userAccountId: number): Promise<Omit<UnsentData, 'userAccountId'>> {
    await this.deleteDraftsOfOthers(userAccountId);
    const dataInMemory = this.unsentData;
    this.unsentData = undefined;
    const storedRequests = await this.takeStoredValue<PersistedRequest[]>(unsentRequestsKey);
    const requests = storedRequests ?? dataInMemory?.requests ?? [];
    const storedTexts = await this.takeStoredValue<Omit<UnsentData, 'requests'>>(unsentTextsKey);
    const texts = storedTexts ?? dataInMemory;
    const isSameAuthor = texts?.userAccountId === userAccountId;
    if (texts && !isSameAuthor) {
      await undefinedOnError(this.files.remove('data', unsentFilesFolder));
    }
    return {
      requests: requests.filter((request) => request.userAccountId === userAccountId),
      written: isSameAuthor ? texts.written : undefined,
    };
  }

  private async deleteDraftsOfOthers(userAccountId: number): Promise<void> {
    const authorId = await this.takeStoredValue<number>(draftAuthorIdKey);
    const isOtherAuthor = !!authorId && authorId !== userAccountId;
    if (isOtherAuthor) {
      sessionStorage.removeItem(draftStorageKeys.news);
      await undefinedOnError(this.storage.remove(draftStorageKeys.post));
    }
  }

  /** Reads a value from the device, and deletes it there. */
  private async takeStoredValue<T>(key: string): Promise<T | undefined> {
    const text = await undefinedOnError(this.storage.get(key));
    if (!text) return undefined;

    await undefinedOnError(this.storage.remove(key));
    return JSON.parse(text) as T;
  }

  async deleteLoginAndDrafts(): Promise<void> {
    this.storedDetails.next(null);
    if (isPreview) return;

    deleteClubOfTab();
    sessionStorage.removeItem(tabLoginKey);
    this.isOnlyInTab = false;
    sessionStorage.removeItem(draftStorageKeys.news);
    this.deleteDraftsOfTab();
    const keys = [
      nativeRecordKey,
      lastPlaceKey,
      formsDueKey,
      draftStorageKeys.post,
      draftStorageKeys.firstTemplates,
      ...loginDetailKeys,
    ];
    await undefinedOnError(this.storage.remove(...keys));
  }

  /** Deletes the drafts in this tab. Drafts for the newsfeed stay, because only their author can see them. */
  deleteDraftsOfTab(): void {
    const { newClub, newClubStep, phoneLogin, requests, broadcast, event } = draftStorageKeys;
    for (const key of [newClub, newClubStep, phoneLogin, requests, broadcast, event]) {
      sessionStorage.removeItem(key);
    }
  }

  /**
   * Writes the fields with these keys. On a phone, it also writes the whole record, because the native app reads it.
   */
  private async writeDetails(
    details: LoginDetails,
    changedKeys: readonly LoginDetailKey[],
  ): Promise<boolean> {
    const writes = changedKeys.map((key) => this.storage.set(key, String(details[key])));
    if (this.isNative) {
      writes.push(this.storage.set(nativeRecordKey, JSON.stringify(details)));
    }
    const results = await undefinedOnError(Promise.all(writes));
    return !!results;
  }

  /** Returns the stored login details. If there are none, `userAccountId` is 0. */
  private async readDetails(): Promise<LoginDetails> {
    const nativeRecord = this.isNative ? await undefinedOnError(this.readNativeRecord()) : undefined;
    const isNativeRecordComplete = !!nativeRecord?.userAccountId && !!nativeRecord.userHash;
    return isNativeRecordComplete ? { ...noLoginDetails, ...nativeRecord } : this.readSeparateDetails();
  }

  /** Reads the login details that are stored under a key for each field. */
  private async readSeparateDetails(): Promise<LoginDetails> {
    const values = await undefinedOnError(Promise.all(loginDetailKeys.map((key) => this.storage.get(key))));
    const [userAccountId, userHash = '', lastClubCode = '', noPushTokens, isAdminTest] = values ?? [];
    return {
      userAccountId: Number(userAccountId) || 0,
      userHash,
      lastClubCode,
      noPushTokens: noPushTokens === 'true',
      isAdminTest: isAdminTest === 'true',
    };
  }

  private async readNativeRecord(): Promise<Partial<LoginDetails> | undefined> {
    const text = await this.storage.get(nativeRecordKey);
    return text ? JSON.parse(text) : undefined;
  }
}

/** Returns the result of `work`. If it fails, the error is logged, and the result is undefined. */
async function undefinedOnError<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    console.warn('The login details could not be kept or read', error);
    return undefined;
  }
}
