import { inject, Injectable, Injector } from '@angular/core';
import { Router } from '@angular/router';
import { AlertsService } from '@app/platform/data/alerts.service';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { markup } from '@app/platform/data/markup';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { forceReload } from '@app/platform/data/unsaved-changes';
import { inAppPath, withoutCredentials } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { wait, withTimeout } from '@common/wait';
import type { Branding } from '@common/wire/club';
import type { Contact, Relations } from '@common/wire/contacts';
import type {
  ClubRecord,
  Consent,
  CurrentUser,
  LoginDetails,
  SignedIn,
  TwitterProfile,
} from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import {
  BehaviorSubject,
  distinctUntilChanged,
  distinctUntilKeyChanged,
  filter,
  first,
  firstValueFrom,
  merge,
  type Observable,
  of,
  race,
  ReplaySubject,
  Subject,
  throttleTime,
  timer,
} from 'rxjs';
import { mergeClubRecord } from './club-record';
import { type ClubChange, ClubRecordsService, type ToastPlace } from './club-records.service';
import { ClubService, LOGOUT_CLUB } from './club.service';
import { memberInCurrentClub } from './member-in-current-club';
import { OfflineCheckService } from './offline-check.service';
import { PersistedQueue } from './persisted-queue';
import { registrationLink } from './registration-link';
import { loginFormParams, signedOutPage } from './signed-out-page';
import { StoreCollection, type Stored } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { RequestError, WebsocketService } from './websocket.service';
import {
  readUnsentTexts,
  restoreMessages,
  restoreWebsitePages,
  unsentFilesFolder,
  type UnsentTexts,
} from './written-here';

/**
 * The current user while nobody is signed in, so that it is never undefined. To recognise it, check `userAccountId`.
 */
export const noUser: CurrentUser = {
  userAccountId: 0,
  userHash: '',
  firstName: '',
  lastName: '',
  email: '',
  mobiles: [],
  dob: null,
  gender: '',
  occupation: '',
  portraitSource: '',
  hasProfileImage: false,
};

/** Somebody who has just joined a club. They can only open the pages that complete their registration. */
export interface JustRegistered {
  uaId: number;
  userHash: string;
  lastClub?: string;
  from?: 'addRelative' | 'loginAndPay';
}

/** How a session starts. Pages that show something in a member's name, such as widgets, start it in their own way. */
export interface SignInMethod {
  connect(): void;
  loadUserAndClubs(): Promise<SignedIn>;
}

/** If a person was signed out on another device and only reads, they are asked to sign in at most once in this time. */
const SIGN_IN_QUESTION_INTERVAL_MS = 300_000;
/** How many milliseconds the database has to return unsent data before a sign-out. */
const UNSENT_DATA_TIMEOUT_MS = 3000;
/**
 * The pages for signing in, which the app leaves after the sign-in. People who create or join a club stay where they
 * are.
 */
const signInPages = /^\/(welcome(?!\/(create|joinTeam))|doQR)/;
/**
 * The pages that people without a club can use: to create or join one, and public pages. From all others, they are sent
 * to the page that creates a club.
 */
const pagesWithoutClub =
  /^\/(welcome\/(create|joinTeam)|club\/(register|team)|teamCode|kestro|features|fundraising\/forecast|bweb)/;
/** The pages that complete a registration. */
const registrationPages = /^\/(registrationForm|payments)(\/|$)/;
const pageWithinTab = /^\/app\/[^/?]+\/./;
/** Pages that don't open again after the sign-in, because they are for visitors. The register of an event may open. */
const visitorPages = /(?<!events\/)register|registrationForm|login|resetPassword|forgot|accessDenied|resume/;
const forwardNavigation = { replaceUrl: true, animationDirection: 'forward' } as const;

/** Manages the session: who is signed in, in which club, and what the device stores about it. */
@Injectable({ providedIn: 'root' })
export class UserAccountService {
  readonly clubService = inject(ClubService);
  private readonly alerts = inject(AlertsService);
  private readonly files = inject(DeviceFilesService);
  private readonly injector = inject(Injector);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly persistedRequests = inject(PersistedQueue);
  private readonly platform = inject(PlatformService);
  private readonly clubRecords = inject(ClubRecordsService);
  private readonly router = inject(Router);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedLogin = inject(StoredLoginService);
  private readonly toasts = inject(ToastService);

  private readonly user = new BehaviorSubject<Stored<CurrentUser>>(noUser);
  private readonly authenticated = new BehaviorSubject(false);
  /** Emits when the server refuses the login details. */
  private readonly refusedSignIns = new Subject<false>();
  private readonly loginDetailsKnown = new BehaviorSubject(false);
  private readonly mayRegisterForPush = new BehaviorSubject(false);
  private readonly developerMode = new BehaviorSubject(false);
  /** Increases with each sign-in and sign-out, so that work for an earlier session can stop. */
  private sessionNumber = 0;
  private isSwitchingAccount = false;
  /** The login details of the current session. */
  private loginDetails: LoginDetails = {
    userAccountId: 0,
    userHash: '',
    lastClubCode: '',
    noPushTokens: true,
  };
  private signInMethod = this.memberSignIn(this.loginDetails);
  /** The club whose email contained the link that the person followed. */
  private invitingClub = '';
  private adminQr = false;
  private signInOfferedAt = 0;
  private isOfferingSignIn = false;
  /** Unsaved website texts that are stored again when the database of their club opens. */
  private textsWaitingForClub?: UnsentTexts;
  /**
   * When the person last used each club. Only the device knows this, so it is kept here while the session starts again.
   */
  private clubLastUsedTimes = new Map<string, number | undefined>();

  /** Emits a club to which the person was added since the last request. */
  readonly newClub = new ReplaySubject<ClubRecord>(1);
  readonly currentUser: Observable<CurrentUser> = this.user;
  /** The signed-in person as a member of the current club, or undefined until this record has loaded. */
  readonly member = memberInCurrentClub(this.user, this.clubService.currentClub);
  readonly isAuthenticated = this.authenticated.pipe(distinctUntilChanged());
  /** True if somebody is signed in, or if the device has stored login details. */
  readonly hasLoginDetails = this.loginDetailsKnown.pipe(distinctUntilChanged());
  readonly nativeStorageReady = this.storedLogin.details.pipe(
    filter((details) => details !== null),
    distinctUntilKeyChanged('userAccountId'),
  );
  /** True when the device may register for push notifications. */
  readonly pushNotificationTrigger = this.mayRegisterForPush.pipe(distinctUntilChanged());
  /** Whether the developers' pages can be opened. */
  readonly isDeveloper: Observable<boolean> = this.developerMode;

  /** The newest versions of the app that people can install. */
  readonly appVersion = of(Environment.appVersion);

  /** Whether the person chose to stay signed in on this device. */
  rememberMe = false;
  /** True after a refresh. Home doesn't repeat its questions then. */
  fromReinit = false;
  didReload = false;
  /** The main version of the device's operating system, or 0 until it is known. */
  osVersionMajor = 0;
  /** Set this before an administrator signs in as somebody else. The sign-in resets it. */
  adminLogin = false;
  /** True if an administrator sees the app as another member. This member's chats must stay hidden. */
  get isAdministratorAsMember(): boolean {
    return this.adminLogin || this.adminQr;
  }
  /** True if an administrator has opened this window as another member. */
  loggedInUsingAssume = false;
  /** True if the person was signed in by a link in an email. Such a link only opens the club's registration form. */
  get isSignedInByLink(): boolean {
    return !!registrationLink && registrationLink.userHash === this.user.value.userHash;
  }
  /** True if an automated browser is signed in to make a picture of a page. */
  isAutomatedBrowser = false;
  waitingIsLive = true;
  /** Support staff load the chats of this many days at most. */
  lastActive = 30;
  justRegistered?: JustRegistered;
  /** Somebody who has signed up, but isn't in a club yet. */
  pendingUser?: CurrentUser;
  /** The outlet for the pages of the signed-in app, while it exists. Modals that look like a card need its element. */
  tabsRouterOutlet?: { nativeEl: HTMLElement };

  constructor() {
    // Requests and the database have to use the new club before anybody else hears of it.
    this.clubService.beforeClubChange.subscribe(({ club }) => {
      this.socket.setCurrentClubCode(club);
      if (!club) return;
      void this.store.loadClubDataBase(club);
      if (this.storesLogin && club !== LOGOUT_CLUB) {
        void this.storedLogin.setLastClub(club);
      }
    });
    this.clubService.clubsJustUsed.subscribe((row) => {
      // In another club, home may ask its questions again.
      this.fromReinit = false;
      this.didReload = false;
      void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row });
    });
    this.storedLogin.details.subscribe((details) => {
      if (details) {
        this.loginDetailsKnown.next(true);
      }
    });
    this.socket.signedOutElsewhere
      .pipe(filter(() => this.authenticated.value))
      .subscribe(
        (isNeeded) => void this.offerSignInAgain(this.language.text('session.signInAgain.text'), isNeeded),
      );
    merge(
      this.socket.removedFromClub.pipe(throttleTime(10_000)),
      this.socket.pushes('deleteContact', { everyClub: true }),
    )
      .pipe(filter(() => this.authenticated.value))
      .subscribe(() => this.syncUser().catch(() => undefined));
    // These changes waited on the device, and the server may have sent the older values in the meantime.
    this.socket.completedInBackground
      .pipe(filter(({ method }) => ['updateBrivelSettings', 'updateProfile'].includes(method)))
      .subscribe(() => this.getFreshUserDetails().catch(() => undefined));
    // The databases of this window have been deleted, or now belong to another person.
    this.storedLogin.changedElsewhere.subscribe(() => {
      if (!this.storesLogin || !this.authenticated.value) return;
      this.storedLogin.deleteDraftsOfTab();
      forceReload();
    });
    void this.signInFromDevice();
  }

  getCurrentUser(): CurrentUser {
    return this.user.value;
  }

  isSupportUser(): boolean {
    return !!this.user.value.isSupportUser;
  }

  setIsDeveloper(isDeveloper: boolean): void {
    this.developerMode.next(isDeveloper);
  }

  /** Emits the stored login details, or null if there are none. It emits nothing until they have been read. */
  observeNativeStorage(): Observable<LoginDetails | null> {
    return this.storedLogin.details;
  }

  /**
   * Signs a person in. Resolves when their database is open, and `isAuthenticated` becomes true later. With `forward`,
   * the app then leaves the sign-in page and opens the page that the person wanted.
   */
  async login(
    details: LoginDetails,
    rememberMe: boolean,
    forward = true,
    signIn = this.memberSignIn(details),
  ): Promise<void> {
    if (passLoginToWebShop(details)) return;

    const turn = ++this.sessionNumber;
    if (this.user.value.userAccountId) {
      this.resetSession();
    }
    this.loginDetails = details;
    this.invitingClub = clubOfInvitationLink();
    this.signInMethod = signIn;
    this.isAutomatedBrowser = false;
    this.rememberMe = rememberMe;
    // This is a normal sign-in, and not an administrator who sees the app as another member.
    if (rememberMe) {
      this.loggedInUsingAssume = false;
    }
    if (this.storesLogin && !this.loginDetailsKnown.value) {
      void this.storedLogin.storeDetails(details);
    }

    this.socket.clearQueue();
    // Pages may open and send requests before the club's record has loaded.
    if (details.lastClubCode) {
      this.socket.setCurrentClubCode(details.lastClubCode);
    }
    this.store.setRememberUser(rememberMe);
    this.files.remember(rememberMe);
    signIn.connect();
    void this.warnIfConnectionIsBlocked(turn);
    await this.store.initMasterDB(rememberMe);
    if (turn !== this.sessionNumber) return;

    void this.loadUserAndClubs(forward, turn);
    const { requests, written } = await this.storedLogin.takeUnsentData(details.userAccountId);
    if (turn !== this.sessionNumber) return;

    if (requests.length) {
      void this.persistedRequests.restore(requests);
    }
    // There is still time to restore these messages, because the chats are only read after the server has answered.
    if (!written) return;

    restoreMessages(this.store, written);
    this.restorePagesWhenClubOpens(written);
  }

  /**
   * Signs the person out, and deletes their data on the device. Without `clearStored`, the login details and unsent
   * data stay.
   */
  async logout(clearStored: boolean, toast = true, neededFiles?: string): Promise<void> {
    this.sessionNumber++;
    const { firstName } = this.user.value;
    if (clearStored && !this.loggedInUsingAssume) {
      this.socket.endCredential();
    }
    this.authenticated.next(false);
    this.socket.clearQueue();
    this.socket.closeConnection();
    if (this.loggedInUsingAssume) {
      // The data on the device belongs to the administrator.
      await this.store.closeDatabases();
    } else {
      const clubs = this.clubService.getClubs();
      await (clearStored ? this.store.remove(clubs) : this.store.deleteSyncedData(clubs));
      if (clearStored) {
        await this.files.clear(neededFiles);
      }
      if (clearStored) {
        await withTimeout(this.storedLogin.deleteLoginAndDrafts(), 20_000);
      }
    }
    if (firstName && toast) {
      void this.toasts.presentToast(this.language.text('session.loggedOut', { firstName }));
    }
    this.resetSession();
    if (!clearStored) {
      this.clubService.nextToLogoutClub();
    }
    this.socket.clearQueue();
    this.socket.setCurrentClubCode('');
  }

  /** Signs in with another account of the same person, which has replaced this one in the club. */
  async switchTo(details: LoginDetails): Promise<void> {
    const { rememberMe } = this;
    // The server may now report that the person was removed from the club. This would only alarm them.
    this.isSwitchingAccount = true;
    await wait(1000);
    await this.logout(true, false);
    this.isSwitchingAccount = false;
    await this.login(details, rememberMe);
  }

  /** Loads all data from the server again, by signing out and in. */
  async reinit(): Promise<void> {
    // Without a connection, the data on the device would be deleted and couldn't be loaded again.
    if ((await this.offlineCheck.checkNow()).offline) return;
    try {
      const isIn = await this.loader.withLoader(() => this.signOutAndInAgain(), 10_000, {
        offline: true,
        message: 'session.reloading',
      });
      if (isIn) {
        await this.navigation.navigateRoot('/app/dashboard');
      }
    } catch (error) {
      console.error('reinit', error);
    }
  }

  /**
   * Switches to another club. Resolves to true when its database is open, or to false if the person isn't a member
   * there.
   */
  async setCurrentClubByCode(code: string): Promise<boolean> {
    if (!this.clubService.nextCurrentClub(code)) {
      await this.getFreshUserDetails();
      if (!this.clubService.nextCurrentClub(code)) return false;
    }
    return firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
  }

  /** Sets the club that opens after the next sign-in. */
  setLastClub(code: string): void {
    void this.storedLogin.setLastClub(code);
  }

  /** Loads the person's record and their clubs from the server again. */
  async getFreshUserDetails(): Promise<void> {
    await this.syncUser();
  }

  /** Updates the signed-in person with their record from the club's address book. */
  updateContactIsMe(
    contact: Omit<CurrentUser, 'userHash'>,
    portraitChanged = false,
    hasCheckedProfile?: boolean,
  ): void {
    const known = this.user.value;
    if (!this.authenticated.value || Number(contact.userAccountId) !== Number(known.userAccountId)) return;
    const user = mergeUserRecord(known, contact, portraitChanged);
    this.publishUser({ ...user, hasCheckedProfile: hasCheckedProfile ?? user.hasCheckedProfile });
  }

  /** Finds the signed-in person among the members that were loaded from the device, and updates their record. */
  processContactIsMe(contacts: Contact[]): void {
    const { userAccountId } = this.user.value;
    const me = contacts.find((contact) => Number(contact.userAccountId) === Number(userAccountId));
    // The server may already have sent newer settings than those on the device.
    if (me) {
      this.updateContactIsMe({ ...me, brivelSettings: null, notificationSettings: undefined });
    }
  }

  /** Loads the club's latest record. Returns false if this fails. */
  getLatestDravoVoucher(
    club: string,
    options?: { forceReload?: boolean; hideError?: boolean },
  ): Promise<ClubRecord | false> {
    return this.clubRecords.getLatestDravoVoucher(club, options);
  }

  /**
   * Saves the given fields of the current club, and shows the result. A nested record has to be complete. Returns the
   * saved record, or the reason why it wasn't saved. If another page opens now, pass "below", so that the message
   * doesn't cover its heading.
   */
  updateClubWS(
    changes: Partial<ClubRecord>,
    club: string,
    toastPlace?: ToastPlace,
  ): Promise<ClubRecord | string> {
    return this.clubRecords.updateClubWS(changes, club, toastPlace);
  }

  /**
   * Changes a part of a nested record. `change` gets the club's latest record. Returns false if it couldn't be saved.
   */
  editClub(club: string, change: ClubChange, toastPlace?: ToastPlace): Promise<ClubRecord | false> {
    return this.clubRecords.editClub(club, change, toastPlace);
  }

  updateClub(record: ClubRecord, club: string): void {
    this.clubRecords.updateClub(record, club);
  }

  /** Like the two methods for consents, this returns false if it fails. The person has seen the reason by then. */
  setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    return this.clubRecords.setVoucherBranding(branding);
  }

  findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    return this.clubRecords.findConsent(client, targetUserAccountId);
  }

  recordConsent(client: string, consent: Consent, targetUserAccountId: number): Promise<Consent | false> {
    return this.clubRecords.recordConsent(client, consent, targetUserAccountId);
  }

  async searchTwitter(handle: string): Promise<TwitterProfile[]> {
    const { users } = await this.socket.request('searchTwitter', { handle });
    return users ?? [];
  }

  /** Whether the login details of this session are stored on the device. A page in a frame doesn't store them. */
  private get storesLogin(): boolean {
    return this.rememberMe && window.top === window.self;
  }

  private memberSignIn(details: LoginDetails): SignInMethod {
    return {
      connect: () => this.socket.initSocketWithCredentials(details),
      loadUserAndClubs: () => this.socket.request('initUser', {}),
    };
  }

  private async signInFromDevice(): Promise<void> {
    const details = await this.storedLogin.load();
    // If the address is a link that signs somebody in, its page decides what opens next, so `login()` must not do it.
    const { pathname } = location;
    // This page begins without a session, because people come to it to create a club.
    if (pathname.startsWith('/welcome/push/')) return;
    if (!details || this.sessionNumber) return;

    const { isOnlyInTab } = this.storedLogin;
    if (isOnlyInTab && registrationPages.test(pathname)) {
      const { userAccountId: uaId, userHash, lastClubCode: lastClub } = details;
      this.justRegistered = { uaId, userHash, lastClub };
    }
    await this.login(details, !isOnlyInTab, withoutCredentials(pathname) === pathname);
  }

  /** Explains to somebody who has joined a club in this tab why they have to sign in again. */
  explainSignOutAfterJoining(): void {
    if (!this.storedLogin.wasSignedOutAfterJoining) return;
    this.storedLogin.wasSignedOutAfterJoining = false;
    void this.toasts.presentToastWithOptions('session.joinedHereText', 'session.joinedHere');
  }

  /** Lets somebody who has just joined a club stay signed in after a reload. */
  storeLoginInTab(): void {
    if (!this.rememberMe) {
      this.storedLogin.storeInTab(this.loginDetails);
    }
  }

  /** Signs out and in again. Returns false if the server refuses this, because the person was signed out elsewhere. */
  private async signOutAndInAgain(): Promise<boolean> {
    this.fromReinit = true;
    const { userAccountId, userHash } = this.user.value;
    const { noPushTokens = true } = this.storedLogin.currentDetails ?? {};
    const lastClubCode = this.socket.currentClubCode;
    const details = { userAccountId, userHash, noPushTokens, lastClubCode, isAdminTest: this.adminQr };
    const unanswered = this.persistedRequests.requests.value;
    const written = await readUnsentTexts(this.store, lastClubCode);
    this.clubLastUsedTimes = new Map(
      this.clubService.getClubs().map((club) => [club.club, club.clubLastUsed]),
    );
    await this.logout(false, false);
    const isIn = firstValueFrom(race(this.authenticated.pipe(filter(Boolean)), this.refusedSignIns));
    const login = this.login(details, this.rememberMe, false);
    // The store handles these calls after it has opened the new database, and before anybody reads the chats.
    restoreMessages(this.store, written);
    await login;
    void this.persistedRequests.restore(unanswered);
    this.restorePagesWhenClubOpens(written);
    return isIn;
  }

  /**
   * Stores unsaved website texts as soon as their club's database opens. If the person isn't in this club any more,
   * this never happens.
   */
  private restorePagesWhenClubOpens(written: UnsentTexts): void {
    if (!written.pages.length) return;
    this.textsWaitingForClub = written;
    const isThere = () => this.clubService.getCurrentClub().club === written.club;
    const isOver = () => this.textsWaitingForClub !== written;
    this.store.clubIsLoaded.pipe(first((isLoaded) => isOver() || (isLoaded && isThere()))).subscribe(() => {
      if (isOver()) return;
      this.textsWaitingForClub = undefined;
      restoreWebsitePages(this.store, written);
    });
  }

  /** Shows the data on the device first, and then loads it from the server. */
  private async loadUserAndClubs(forward: boolean, turn: number): Promise<void> {
    const known = await this.readStoredUserAndClubs();
    if (turn !== this.sessionNumber) return;

    this.adminQr = this.adminLogin || this.loggedInUsingAssume || !!this.loginDetails.isAdminTest;
    this.adminLogin = false;
    if (known) {
      // The stored record may have an older credential that isn't valid any more.
      this.publishUser({ ...known.user, userHash: this.loginDetails.userHash });
      const isIn = known.clubs.some(({ club }) => club === this.invitingClub);
      this.clubService.nextAllClubs(known.clubs, isIn ? this.invitingClub : this.loginDetails.lastClubCode);
      this.completeSignIn(forward);
    }
    try {
      const { lastClubCode } = this.loginDetails;
      // If the person has just created or joined this club, they may have closed the page before the device had stored
      // it.
      const isLastKnown = known?.clubs.some(({ club }) => club === lastClubCode);
      await this.syncUserUntilAnswered(isLastKnown ? this.invitingClub : lastClubCode || this.invitingClub);
      if (!known && turn === this.sessionNumber) {
        this.completeSignIn(forward);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (turn === this.sessionNumber) {
        await this.handleRefusedSignIn(error, !!known);
      }
    }
  }

  private async readStoredUserAndClubs(): Promise<{ user: CurrentUser; clubs: ClubRecord[] } | undefined> {
    const [users, clubs] = await Promise.all([
      this.store.getCollectionData(StoreCollection.USER),
      this.store.getCollectionData(StoreCollection.CLUBS),
    ]);
    const user = users.at(-1);
    if (user && Number(user.userAccountId) !== Number(this.loginDetails.userAccountId)) {
      // Another person was signed in on this device before.
      await this.store.remove(clubs);
      await this.store.initMasterDB(this.rememberMe);
      return undefined;
    }
    return user && clubs.length ? { user, clubs } : undefined;
  }

  /**
   * Repeats the request as long as the server doesn't answer in time. A slow connection is no reason to sign somebody
   * out.
   */
  private async syncUserUntilAnswered(lastClubCode: string): Promise<void> {
    for (;;) {
      try {
        return await this.syncUser(lastClubCode);
      } catch (error) {
        if (!(error instanceof RequestError) || error.reason !== 'late') throw error;
      }
    }
  }

  /**
   * Loads the person's record and their clubs. This answer doesn't say what the person is in the current club, so the
   * values from its address book stay. Without `lastClubCode`, the current club stays, too.
   */
  private async syncUser(lastClubCode = ''): Promise<void> {
    const { sessionNumber } = this;
    const { user, dravoVouchers } = await this.signInMethod.loadUserAndClubs();
    if (sessionNumber !== this.sessionNumber || this.isSwitchingAccount) return;

    const { addressBookId, voucherAdministrator } = this.user.value;
    // In the server's answer, this field may refer to another club that the person manages.
    const ofClub = addressBookId && !user.addressBookId ? { voucherAdministrator } : {};
    this.publishUser(mergeUserRecord(this.user.value, { ...this.user.value, ...user, ...ofClub }));
    if (user.userHash && user.userHash !== this.loginDetails.userHash) {
      this.replaceCredential(user.userHash);
    }
    const known = new Map(this.clubService.getClubs().map((club) => [club.club, club]));
    const clubs = dravoVouchers.map((sent) => ({
      clubLastUsed: this.clubLastUsedTimes.get(sent.club),
      ...mergeClubRecord(known.get(sent.club), sent),
    }));
    const added = known.size ? clubs.find(({ club }) => !known.has(club)) : undefined;
    if (added) {
      this.newClub.next(added);
    }
    const before = this.clubService.getCurrentClub();
    this.clubService.nextAllClubs(clubs, lastClubCode || before.club);
    if (known.has(before.club) && !clubs.some(({ club }) => club === before.club)) {
      void this.handleRemovalFromClub(before);
    }
    void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs }, true);
  }

  /** Called when the person was removed from the current club. */
  private async handleRemovalFromClub({ title: club }: ClubRecord): Promise<void> {
    // Open dialogs are closed, because an answer in them would go to the next club.
    void this.closeAllModals();
    // On the welcome page, the person can join or create another club.
    const leave = () => this.navigation.navigateRoot('/welcome', forwardNavigation);
    // A tap at this moment can cancel the navigation. It is then repeated, because the other pages need a club.
    if (!this.clubService.getClubs().length) {
      void leave().then((isThere) => isThere || leave());
    }
    // The open page may show an event or a team of the previous club.
    else if (pageWithinTab.test(this.router.url)) {
      void this.navigation.navigateRoot('/app/dashboard');
    }
    // The club's name is inserted into this text, so the text has to be loaded first.
    await this.language.loadAllTexts();
    const text = this.language.text('session.notLinked', { club });
    void this.toasts.presentToastWithOptions(text, 'session.takenOut');
  }

  private publishUser(person: CurrentUser): void {
    const user = {
      ...person,
      userHash: person.userHash || this.loginDetails.userHash,
      rememberUser: this.rememberMe,
      adminQr: this.adminQr,
    };
    this.loginDetailsKnown.next(true);
    this.user.next(user);
    this.authenticated.next(true);
    void this.store.updateStore({ collectionName: StoreCollection.USER, row: user });
  }

  /** Called when the person is signed in: stores the login details, and opens the next page. */
  private completeSignIn(forward: boolean): void {
    const { userAccountId, userHash } = this.user.value;
    const { noPushTokens } = this.loginDetails;
    const { club } = this.clubService.getCurrentClub();
    if (this.storesLogin) {
      const isAdminTest = this.adminQr;
      void this.storeLogin({ userAccountId, userHash, noPushTokens, isAdminTest, lastClubCode: club });
    }
    if (this.rememberMe && !this.adminQr && !noPushTokens) {
      this.mayRegisterForPush.next(true);
    }
    const hasNone = !this.clubService.getClubs().length && !this.justRegistered;
    if (hasNone && !pagesWithoutClub.test(location.pathname)) {
      void this.navigation.navigateRoot('/welcome/create', forwardNavigation);
    } else if (forward && signInPages.test(location.pathname)) {
      void this.openPageAfterSignIn();
    }
  }

  /** Uses the new credential with which the server has replaced an older one. */
  private replaceCredential(userHash: string): void {
    this.loginDetails = { ...this.loginDetails, userHash };
    this.socket.setCredential(userHash);
    const { currentDetails } = this.storedLogin;
    if (this.storesLogin && currentDetails) {
      void this.storeLogin({ ...currentDetails, userHash });
    }
  }

  private async storeLogin(details: LoginDetails): Promise<void> {
    if (!(await this.storedLogin.storeDetails(details))) {
      void this.toasts.presentToast('session.notKept');
    }
  }

  private async openPageAfterSignIn(): Promise<void> {
    const { returnUrl } = this.router.routerState.snapshot.root.queryParams;
    const target = inAppPath(returnUrl);
    if (target && !visitorPages.test(target)) {
      await this.navigation.navigateRoot(target, forwardNavigation);
    } else if (!this.justRegistered) {
      const isThere = [this.clubService.getCurrentClub().club, ''].includes(this.invitingClub);
      // Home checks whether the person is in this club, and tells them if they aren't.
      const home = isThere ? '/' : `/app/dashboard/${encodeURIComponent(this.invitingClub)}`;
      await this.navigation.navigateRoot(home, forwardNavigation);
    }
  }

  /**
   * Called when the server refuses the login details. If the person is already using the app, they are asked before
   * they are signed out.
   */
  private async handleRefusedSignIn({ message, reason }: RequestError, isIn: boolean): Promise<void> {
    if (!isIn) {
      this.refusedSignIns.next(false);
      void this.toasts.presentToastWithOptions(message, 'session.signInRefused');
      // The person may have refreshed the app without knowing that they had been signed out elsewhere, so their unsent
      // data is kept.
      await this.signOutAndKeepUnsentData(this.loginDetails.userAccountId);
    } else if (reason === 'refused') {
      await this.offerSignInAgain(message);
    }
  }

  /**
   * Asks the person to sign in again. While they only read, this happens rarely. What they write can't be sent without
   * it, so then they are asked at once.
   */
  private async offerSignInAgain(message: string, isNeeded = false): Promise<void> {
    if (
      this.isOfferingSignIn ||
      (!isNeeded && Date.now() - this.signInOfferedAt < SIGN_IN_QUESTION_INTERVAL_MS)
    )
      return;
    this.signInOfferedAt = Date.now();
    this.isOfferingSignIn = true;
    try {
      await this.signOutIfConfirmed(message);
    } finally {
      this.isOfferingSignIn = false;
    }
  }

  private async signOutIfConfirmed(message: string): Promise<void> {
    const again = 'session.signInAgain';
    if (!(await this.alerts.confirm(`${again}.header`, message, `${again}.yes`))) return;
    // An open form would cover the sign-in page.
    if (!(await this.closeAllModals())) return;
    this.signInOfferedAt = 0;
    await this.signOutAndKeepUnsentData(this.user.value.userAccountId);
  }

  /** Signs the person out, but keeps their unsent data on the device until they have signed in again. */
  private async signOutAndKeepUnsentData(userAccountId: number): Promise<void> {
    const taken = this.persistedRequests
      .addRequestsOfOtherTabs()
      .then(() => readUnsentTexts(this.store, this.clubService.getCurrentClub().club))
      .catch(() => undefined);
    // If the device doesn't return this data in time, the person is signed out all the same.
    const here = await withTimeout(taken, UNSENT_DATA_TIMEOUT_MS);
    const requests = this.persistedRequests.requests.value.filter(
      (row) => row.userAccountId === userAccountId,
    );
    const waiting = this.textsWaitingForClub;
    const written = here && waiting ? { ...here, pages: waiting.pages, club: waiting.club } : here;
    const isRemembered = this.storesLogin;
    const posts = await this.storedLogin.readPostDrafts(userAccountId);
    await this.signOutAndOpenWelcomePage(written?.unsent.length ? unsentFilesFolder : undefined);
    if (isRemembered) {
      await posts.keep();
    }
    await this.storedLogin.storeUnsentData({ userAccountId, requests, written }, isRemembered);
  }

  private async closeAllModals(): Promise<boolean> {
    const { ModalService } = await import('@app/shared/modal.service');
    const modals = this.injector.get(ModalService);
    await modals.whenAllOpened();
    return modals.dismissAll();
  }

  private async signOutAndOpenWelcomePage(neededFiles?: string): Promise<void> {
    await this.logout(true, false, neededFiles);
    // Visitors can use the check-in, too, so this page stays open.
    if (location.pathname.startsWith('/kestro')) return;
    const page = signedOutPage(this.platform);
    // Only the welcome page has a login form. A widget has none.
    await this.navigation.navigateRoot(page, page.startsWith('/welcome') ? loginFormParams : undefined);
  }

  private resetSession(): void {
    this.textsWaitingForClub = undefined;
    this.authenticated.next(false);
    this.loginDetailsKnown.next(!!this.storedLogin.currentDetails);
    this.mayRegisterForPush.next(false);
    this.user.next(noUser);
    this.clubService.clubLogout();
  }

  private async warnIfConnectionIsBlocked(turn: number): Promise<void> {
    // If the connection opens at least once, the network doesn't block it. Later interruptions are shown in the banner.
    const opened = this.socket.socketConnected.pipe(first((state) => state === 'isOpenWs'));
    if ((await firstValueFrom(race(opened, timer(5000)))) || turn !== this.sessionNumber) return;
    if (location.pathname.includes('app/join') || (await this.alerts.getTop())) return;
    // The check shows no message of its own, because the alert below explains everything.
    if (await firstValueFrom(this.socket.superConnectCheck('', '', 'BRIVEL'))) return;

    await this.language.loadAllTexts();
    const text = (key: string) => this.language.text(`session.networkProtocolError.${key}`);
    const message = markup`${text('message')}<br/><br/>${text('advice')}`;
    const alert = await this.alerts.create({ header: text('header'), message, buttons: ['Ok'] });
    await alert.present();
    // When the connection opens after all, the person doesn't need this advice any more.
    await firstValueFrom(opened);
    await alert.dismiss();
  }
}

/** Updates the person's record, and keeps the fields that only this device knows. */
function mergeUserRecord(
  known: Stored<CurrentUser>,
  sent: Omit<CurrentUser, 'userHash'> & { userHash?: string },
  portraitChanged = false,
): Stored<CurrentUser> {
  const { rowId, meta, localPortraitSource } = known;
  // Each club needs different details, so the person has to check their profile in each.
  const hasCheckedProfile = sent.addressBookId === known.addressBookId && known.hasCheckedProfile;
  const samePortrait = !portraitChanged && sent.portraitSource === known.portraitSource;
  return {
    ...sent,
    dependants: mergeDependants(known, sent),
    rowId,
    meta,
    hasCheckedProfile,
    userHash: sent.userHash || known.userHash,
    isSupportUser: sent.isSupportUser ?? known.isSupportUser,
    localPortraitSource: samePortrait ? localPortraitSource : undefined,
    brivelSettings: sent.brivelSettings ?? known.brivelSettings,
    notificationSettings: sent.notificationSettings ?? known.notificationSettings,
  };
}

/**
 * The children for whom the person is responsible, by the id of their club's address book. Each club only sends its own
 * members, and its list also contains relatives for whom the person isn't responsible, such as a niece.
 */
function mergeDependants(
  known: CurrentUser,
  { addressBookId, dependants }: Pick<CurrentUser, 'addressBookId' | 'dependants'>,
): CurrentUser['dependants'] {
  const clubs: Relations = { ...known.dependants };
  if (addressBookId) {
    clubs[addressBookId] = {};
  }
  return Object.fromEntries(
    Object.entries({ ...clubs, ...dependants }).map(([club, links]) => [
      club,
      Object.fromEntries(Object.entries(links).filter(([, link]) => link?.guardian !== false)),
    ]),
  );
}

/**
 * If the web shop shows the app in a frame to sign somebody in, this passes the login details to the shop and returns
 * true.
 */
function passLoginToWebShop(details: LoginDetails): boolean {
  if (!(window as { webshopLogin?: boolean }).webshopLogin) return false;
  const { webShopOrigin } = Environment;
  if (webShopOrigin) {
    window.parent.postMessage(JSON.stringify({ webshop: { details } }), webShopOrigin);
  }
  return true;
}

/** The club that is named in the address. The links in a club's emails lead to the welcome page and name the club. */
function clubOfInvitationLink(): string {
  const { pathname, search } = location;
  return (pathname.startsWith('/welcome') && new URLSearchParams(search).get('club')) || '';
}
