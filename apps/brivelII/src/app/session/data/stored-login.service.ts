import { inject, Injectable } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { isNewNavigation } from '@app/platform/data/new-navigation';
import { PlatformService } from '@app/platform/data/platform.service';
import type { LoginDetails } from '@common/wire/session';
import { BehaviorSubject, filter, type Observable } from 'rxjs';
import type { PersistedRequest } from './request-queue';
import { clubOfTab, forgetClubOfTab, keepClubOfTab } from './tab-club';
import { unsentFiles, type Written } from './written-here';

/** What somebody wrote, and who. */
export interface Unsent {
  userAccountId: number;
  requests: PersistedRequest[];
  written?: Written;
}

const nobody: LoginDetails = {
  userAccountId: 0,
  userHash: '',
  lastClubCode: '',
  noPushTokens: true,
  isAdminTest: false,
};
/** The native shell reads them as one record. */
const record = 'userDetails';
/** What the frame around the pages showed the last time. */
export const lastPlace = 'lastPlace';
/** What somebody wrote who has to sign in again before it can be sent. */
const unsent = 'unsent';
/** The same in their chats and for the website. */
const written = 'written';
/** Where the person had a form to fill in. */
export const formsDue = 'formsDue';
/** What the person began to make. Who signs in next on this device doesn't find it. */
export const draftStorageKeys = {
  post: 'vimblyPost',
  firstTemplates: 'vimblyTemplates',
  newClub: 'newClub',
  newClubStep: 'newClubStep',
  /** A text message with a code is on its way to them. */
  phoneLogin: 'phoneLogin',
  /** For the newsfeed of each club. */
  news: 'newPosts',
  /** To the clubs into which they want to be let. */
  requests: 'requestMessages',
} as const;
/** Who began the posts that wait on a device where nobody is signed in. */
const begunBy = 'begunBy';
const keys = ['userAccountId', 'userHash', 'lastClubCode', 'noPushTokens', 'isAdminTest'] as const;

/** Of who stays signed in as long as the tab. */
const ofTab = 'joined';

/** In the frame where an administrator tries how people join, everybody is a visitor. */
const isPreview = window.name === 'preview' && window.self !== window.top;

/** The login details that the device keeps of who chose to be remembered. What can't be kept is only logged. */
@Injectable({ providedIn: 'root' })
export class StoredLoginService {
  private readonly storage = inject(KeyValueStorage);
  private readonly files = inject(DeviceFilesService);
  private readonly isNative = inject(PlatformService).isNative;
  private readonly known = new BehaviorSubject<LoginDetails | null | undefined>(undefined);

  /** They hold for this tab, and nothing is written of them. */
  isOfTab = false;
  /** Somebody had joined a club in this tab, and was signed out when the page was opened anew. */
  hasForgottenJoined = false;
  private unsent?: Unsent;

  /** Waits until the device was asked; null when it keeps none. */
  readonly details: Observable<LoginDetails | null> = this.known.pipe(
    filter((details) => details !== undefined),
  );

  /** Somebody signed out or in at another window of the app. */
  readonly changedElsewhere = this.storage
    .changedElsewhere('userAccountId')
    .pipe(filter((userAccountId) => Number(userAccountId ?? 0) !== (this.current?.userAccountId ?? 0)));

  /** What is known by now. */
  get current(): LoginDetails | undefined {
    return this.known.value ?? undefined;
  }

  async load(): Promise<LoginDetails | undefined> {
    if (isPreview) {
      this.known.next(this.current ?? null);
    } else if (!this.known.value) {
      const stored = await this.read();
      const lastClubCode = clubOfTab(stored.userAccountId) ?? stored.lastClubCode;
      const details = { ...stored, lastClubCode };
      const isKept = !!details.userAccountId && !!details.userHash;
      // Somebody may have signed in while the device was looking.
      if (!this.known.value) {
        const joined = isKept ? undefined : this.readTab();
        this.isOfTab = !!joined;
        this.known.next(isKept ? details : (joined ?? null));
      }
    }
    return this.current;
  }

  /** Whether other tabs are signed in by what the device keeps, and end with it. */
  async isOnDevice(): Promise<boolean> {
    return !!(await this.read()).userAccountId;
  }

  /** The next person who opens the page at the club's own tablet isn't them. */
  private readTab(): LoginDetails | undefined {
    const joined = JSON.parse(sessionStorage.getItem(ofTab) ?? 'null') as LoginDetails | null;
    if (!joined || !isNewNavigation()) return joined ?? undefined;
    sessionStorage.removeItem(ofTab);
    this.hasForgottenJoined = true;
    return undefined;
  }

  /** Of who has just joined a club, and wasn't asked whether the device may remember them. It outlives a reload. */
  keepInTab(details: LoginDetails): void {
    if (!isPreview) {
      sessionStorage.setItem(ofTab, JSON.stringify(details));
    }
  }

  /** False when the device can't keep them. */
  async set(details: LoginDetails): Promise<boolean> {
    const kept = { ...nobody, ...details };
    sessionStorage.removeItem(ofTab);
    this.isOfTab = false;
    this.known.next(kept);
    keepClubOfTab(kept.userAccountId, kept.lastClubCode);
    return this.write(kept, keys);
  }

  async setLastClub(lastClubCode: string): Promise<void> {
    if (!this.current || this.isOfTab) return;

    keepClubOfTab(this.current.userAccountId, lastClubCode);
    if (this.current.lastClubCode === lastClubCode) return;

    const kept = { ...this.current, lastClubCode };
    this.known.next(kept);
    await this.write(kept, ['lastClubCode']);
  }

  /** Keeps it while nobody is signed in. Who isn't remembered has until the page is left. */
  async keepUnsent(unsentHere: Unsent, isRemembered: boolean): Promise<void> {
    this.unsent = unsentHere;
    if (!isRemembered) return;
    const { requests, ...rest } = unsentHere;
    if (requests.length) {
      await attempt(this.storage.set(unsent, JSON.stringify(requests)));
    }
    // It may be too long for the device, which has kept the requests by then.
    if (rest.written?.chats.length || rest.written?.pages.length) {
      await attempt(this.storage.set(written, JSON.stringify(rest)));
    }
  }

  /** Posts that the person has begun. They go with the login details, unless `keep` has them wait for that person. */
  async begunPosts(userAccountId: number): Promise<{ keep: () => Promise<void> }> {
    const news = sessionStorage.getItem(draftStorageKeys.news);
    const post = await attempt(this.storage.get(draftStorageKeys.post));
    const keep = async () => {
      if (news) {
        sessionStorage.setItem(draftStorageKeys.news, news);
      }
      if (post) {
        await attempt(this.storage.set(draftStorageKeys.post, post));
      }
      if (news || post) {
        await attempt(this.storage.set(begunBy, String(userAccountId)));
      }
    };
    return { keep };
  }

  /** For whoever signs in next. What was somebody else's is gone then. */
  async takeUnsent(userAccountId: number): Promise<Omit<Unsent, 'userAccountId'>> {
    const author = await this.take<number>(begunBy);
    if (author && author !== userAccountId) {
      sessionStorage.removeItem(draftStorageKeys.news);
      await attempt(this.storage.remove(draftStorageKeys.post));
    }
    const here = this.unsent;
    this.unsent = undefined;
    const requests = (await this.take<PersistedRequest[]>(unsent)) ?? here?.requests ?? [];
    const rest = (await this.take<Omit<Unsent, 'requests'>>(written)) ?? here;
    const isTheirs = rest?.userAccountId === userAccountId;
    if (rest && !isTheirs) {
      await attempt(this.files.remove('data', unsentFiles));
    }
    return {
      requests: requests.filter((row) => row.userAccountId === userAccountId),
      written: isTheirs ? rest.written : undefined,
    };
  }

  private async take<T>(key: string): Promise<T | undefined> {
    const text = await attempt(this.storage.get(key));
    if (text) {
      await attempt(this.storage.remove(key));
    }
    return text ? (JSON.parse(text) as T) : undefined;
  }

  async empty(): Promise<void> {
    this.known.next(null);
    if (isPreview) return;

    forgetClubOfTab();
    sessionStorage.removeItem(ofTab);
    this.isOfTab = false;
    sessionStorage.removeItem(draftStorageKeys.news);
    this.forgetBegun();
    await attempt(
      this.storage.remove(
        record,
        lastPlace,
        formsDue,
        draftStorageKeys.post,
        draftStorageKeys.firstTemplates,
        ...keys,
      ),
    );
  }

  /** Of this tab. What is written for the newsfeed names its writer. */
  forgetBegun(): void {
    const { newClub, newClubStep, phoneLogin, requests } = draftStorageKeys;
    for (const key of [newClub, newClubStep, phoneLogin, requests]) {
      sessionStorage.removeItem(key);
    }
  }

  private async write(details: LoginDetails, changed: readonly (typeof keys)[number][]): Promise<boolean> {
    const writes = changed.map((key) => this.storage.set(key, String(details[key])));
    if (this.isNative) {
      writes.push(this.storage.set(record, JSON.stringify(details)));
    }
    return !!(await attempt(Promise.all(writes)));
  }

  private async read(): Promise<LoginDetails> {
    const whole =
      this.isNative && (await attempt(this.storage.get(record).then((text) => text && JSON.parse(text))));
    if (whole?.userAccountId && whole.userHash) return { ...nobody, ...whole };
    const read = await attempt(Promise.all(keys.map((key) => this.storage.get(key))));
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

async function attempt<T>(work: Promise<T>): Promise<T | undefined> {
  try {
    return await work;
  } catch (error) {
    console.warn('The login details could not be kept or read', error);
    return undefined;
  }
}
