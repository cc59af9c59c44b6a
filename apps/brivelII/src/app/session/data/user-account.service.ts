import { inject, Service } from '@angular/core';
import { DeviceFilesService } from '@app/platform/data/device-files.service';
import { LanguageService } from '@app/platform/data/language.service';
import { LoaderService } from '@app/platform/data/loader.service';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { forceReload } from '@app/platform/data/unsaved-changes';
import { withoutCredentials } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import { wait, withTimeout } from '@common/wait';
import type { Branding } from '@common/wire/club';
import type { Contact } from '@common/wire/contacts';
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
  firstValueFrom,
  merge,
  type Observable,
  of,
  race,
  Subject,
  throttleTime,
} from 'rxjs';
import { BlockedConnectionService } from './blocked-connection.service';
import {
  type ClubChange,
  ClubRecordsService,
  type RecordOptions,
  type ToastPlace,
} from './club-records.service';
import { ClubService, LOGOUT_CLUB } from './club.service';
import { CurrentSession } from './current-session';
import { memberInCurrentClub } from './member-in-current-club';
import { OfflineCheckService } from './offline-check.service';
import { OwnClubsService } from './own-clubs.service';
import { clubOfInvitationLink, PageAfterSignInService } from './page-after-sign-in.service';
import { PersistedQueue } from './persisted-queue';
import { registrationLink } from './registration-link';
import { SignInAgainService } from './sign-in-again.service';
import { loginFormParams, signedOutPage } from './signed-out-page';
import { StoreCollection } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { UnsentDataService } from './unsent-data.service';
import { RequestError, WebsocketService } from './websocket.service';
import { readUnsentTexts, restoreMessages, unsentFilesFolder } from './written-here';

/** Somebody who has just joined a club. They can only open the pages that complete their registration. */
export interface JustRegistered {
  uaId: number;
  userHash: string;
  lastClub?: string;
  from?: 'addRelative' | 'loginAndPay';
}

/** The two steps of a sign-in. For widgets and automated browsers, these steps send other requests than for members. */
export interface SignInMethod {
  connect(): void;
  loadUserAndClubs(): Promise<SignedIn>;
}

/** The id of the message that asks somebody to log in after a reload has signed them out. */
const SIGNED_OUT_TOAST_ID = 'joinedHere';
const DELETE_LOGIN_TIMEOUT_MS = 20_000;
const RELOAD_TIMEOUT_MS = 10_000;
/** When another account replaces the current one, the server's messages about the change arrive within this time. */
const ACCOUNT_SWITCH_DELAY_MS = 1000;
/** The pages that complete a registration. */
const registrationPages = /^\/(registrationForm|payments)(\/|$)/;

/** Signs people in and out, and tells the rest of the app who is signed in. */
@Service()
export class UserAccountService {
  readonly clubService = inject(ClubService);
  private readonly files = inject(DeviceFilesService);
  private readonly language = inject(LanguageService);
  private readonly loader = inject(LoaderService);
  private readonly navigation = inject(NavController);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly persistedRequests = inject(PersistedQueue);
  private readonly platform = inject(PlatformService);
  private readonly clubRecords = inject(ClubRecordsService);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedLogin = inject(StoredLoginService);
  private readonly toasts = inject(ToastService);
  private readonly blockedConnection = inject(BlockedConnectionService);
  private readonly ownClubs = inject(OwnClubsService);
  private readonly pageAfterSignIn = inject(PageAfterSignInService);
  private readonly session = inject(CurrentSession);
  private readonly signInAgain = inject(SignInAgainService);
  private readonly unsentData = inject(UnsentDataService);

  /** Emits when the server refuses the login details. */
  private readonly refusedSignIns = new Subject<false>();
  private readonly mayRegisterForPush = new BehaviorSubject(false);
  private readonly developerMode = new BehaviorSubject(false);
  /** Increases with each sign-in and sign-out, so that work for an earlier session can stop. */
  private sessionNumber = 0;
  private isSwitchingAccount = false;
  private signInMethod = this.memberSignIn(this.session.loginDetails);
  /** The code of the club that has sent the link with which the person opened the app, or an empty text. */
  private invitingClub = '';

  /** Emits a club to which the person was added while they were using the app. */
  readonly newClub: Observable<ClubRecord> = this.ownClubs.newClub;
  readonly currentUser: Observable<CurrentUser> = this.session.user;
  /** The signed-in person as a member of the current club, or undefined until this record has loaded. */
  readonly member = memberInCurrentClub(this.currentUser, this.clubService.currentClub);
  readonly isAuthenticated = this.session.authenticated.pipe(distinctUntilChanged());
  /** True if somebody is signed in, or if the device has stored login details. */
  readonly hasLoginDetails = this.session.loginDetailsKnown.pipe(distinctUntilChanged());
  readonly nativeStorageReady = this.storedLogin.details.pipe(
    filter((details) => details !== null),
    distinctUntilKeyChanged('userAccountId'),
  );
  /** True when the device may register for push notifications. */
  readonly pushNotificationTrigger = this.mayRegisterForPush.pipe(distinctUntilChanged());
  readonly isDeveloper: Observable<boolean> = this.developerMode;

  /** The newest versions of the app that people can install. */
  readonly appVersion = of(Environment.appVersion);

  /** True after the person has refreshed the app. Home doesn't ask them the same questions again then. */
  fromReinit = false;
  didReload = false;
  /** The main version of the device's operating system, or 0 until it is known. */
  osVersionMajor = 0;
  /** Set this before an administrator signs in as somebody else. The sign-in resets it. */
  adminLogin = false;

  /** Whether the person chose to stay signed in on this device. */
  get rememberMe(): boolean {
    return this.session.rememberMe;
  }

  /** True if an administrator sees the app as another member. This member's chats must stay hidden. */
  get isAdministratorAsMember(): boolean {
    return this.adminLogin || this.session.adminQr;
  }
  /** True if an administrator has opened this window as another member. */
  loggedInUsingAssume = false;

  /** True if the person was signed in by a link in an email. Such a link only opens the club's registration form. */
  get isSignedInByLink(): boolean {
    return !!registrationLink && registrationLink.userHash === this.session.user.value.userHash;
  }
  /** True if an automated browser is signed in to make a picture of a page. */
  isAutomatedBrowser = false;
  waitingIsLive = true;
  /** Support staff load the chats of this many days at most. */
  lastActive = 30;
  justRegistered?: JustRegistered;
  /** Somebody who has signed up, but isn't in a club yet. */
  pendingUser?: CurrentUser;
  /**
   * The element that contains the pages of the signed-in app, while there is one. Ionic needs it to open modals that
   * look like a card.
   */
  tabsRouterOutlet?: { nativeEl: HTMLElement };

  constructor() {
    this.clubService.beforeClubChange.subscribe(({ club }) => this.prepareClub(club));
    this.clubService.clubsJustUsed.subscribe((clubs) => this.handleClubChange(clubs));
    this.storedLogin.details
      .pipe(filter((details) => details !== null))
      .subscribe(() => this.session.loginDetailsKnown.next(true));

    const isSignedIn = () => this.session.authenticated.value;
    this.socket.signedOutElsewhere.pipe(filter(isSignedIn)).subscribe((isNeeded) => {
      void this.offerSignInAgain(this.language.text('session.signInAgain.text'), isNeeded);
    });
    const removals = merge(
      this.socket.removedFromClub.pipe(throttleTime(10_000)),
      this.socket.pushes('deleteContact', { everyClub: true }),
    );
    removals.pipe(filter(isSignedIn)).subscribe(() => this.syncUser().catch(() => undefined));
    // The app may have loaded the person's settings and profile before these requests changed them, so load both again.
    this.socket.completedInBackground
      .pipe(filter(({ method }) => ['updateBrivelSettings', 'updateProfile'].includes(method)))
      .subscribe(() => this.getFreshUserDetails().catch(() => undefined));
    this.storedLogin.changedElsewhere.subscribe(() => this.reloadForOtherLogin());
    void this.signInFromDevice();
  }

  /** Called before other services know about the new club, so that their requests and data already belong to it. */
  private prepareClub(club: string): void {
    this.socket.setCurrentClubCode(club);
    if (!club) return;

    void this.store.loadClubDataBase(club);
    if (this.session.storesLogin && club !== LOGOUT_CLUB) {
      void this.storedLogin.setLastClub(club);
    }
  }

  private handleClubChange(changedClubs: ClubRecord[]): void {
    this.letHomeAskQuestionsAgain();
    void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: changedClubs });
  }

  /** Home asks no questions after the app has loaded all data again. This ends when the person changes the club. */
  private letHomeAskQuestionsAgain(): void {
    this.fromReinit = false;
    this.didReload = false;
  }

  /**
   * Called when somebody signs in or out in another window. The databases of this window are then deleted, or belong to
   * another person.
   */
  private reloadForOtherLogin(): void {
    if (this.session.storesLogin && this.session.authenticated.value) {
      this.storedLogin.deleteDraftsOfTab();
      forceReload();
    }
  }

  getCurrentUser(): CurrentUser {
    return this.session.user.value;
  }

  isSupportUser(): boolean {
    return !!this.session.user.value.isSupportUser;
  }

  setIsDeveloper(isDeveloper: boolean): void {
    this.developerMode.next(isDeveloper);
  }

  /** Emits the stored login details, or null if there are none. It emits nothing until they have been read. */
  observeNativeStorage(): Observable<LoginDetails | null> {
    return this.storedLogin.details;
  }

  /**
   * Signs a person in. Resolves when their database is open, and `isAuthenticated` becomes true later. With
   * `opensNextPage`, the app then leaves the sign-in page and opens the page that the person wanted.
   */
  async login(
    details: LoginDetails,
    rememberMe: boolean,
    opensNextPage = true,
    signInMethod = this.memberSignIn(details),
  ): Promise<void> {
    const isInWebShop = passLoginToWebShop(details);
    if (isInWebShop) return;

    void this.toasts.dismiss(SIGNED_OUT_TOAST_ID);
    this.sessionNumber++;
    const { sessionNumber } = this;
    const isOutdated = () => sessionNumber !== this.sessionNumber;
    this.startSession(details, rememberMe, signInMethod);
    void this.blockedConnection.warnIfConnectionIsBlocked(isOutdated);
    await this.store.initMasterDB(rememberMe);
    if (isOutdated()) return;

    void this.loadUserAndClubs(opensNextPage, sessionNumber);
    await this.unsentData.restoreUnsentData(details.userAccountId, isOutdated);
  }

  /** Signs a person in, and leaves the current page open. */
  loginOnThisPage(
    details: LoginDetails,
    options: { rememberMe: boolean; signInMethod?: SignInMethod },
  ): Promise<void> {
    return this.login(details, options.rememberMe, false, options.signInMethod);
  }

  private startSession(details: LoginDetails, rememberMe: boolean, signInMethod: SignInMethod): void {
    if (this.session.user.value.userAccountId) {
      this.resetSession();
    }
    this.session.loginDetails = details;
    this.invitingClub = clubOfInvitationLink();
    this.signInMethod = signInMethod;
    this.isAutomatedBrowser = false;
    this.session.rememberMe = rememberMe;
    // An administrator who signs in as another member is never remembered.
    if (rememberMe) {
      this.loggedInUsingAssume = false;
    }
    if (this.session.storesLogin && !this.session.loginDetailsKnown.value) {
      void this.storedLogin.storeDetails(details);
    }

    this.socket.clearQueue();
    // Pages may open and send requests before the club's record has loaded.
    if (details.lastClubCode) {
      this.socket.setCurrentClubCode(details.lastClubCode);
    }
    this.store.setRememberUser(rememberMe);
    this.files.storePermanently(rememberMe);
    signInMethod.connect();
  }

  /** Shows the data on the device first, and then loads the person's record and clubs from the server. */
  private async loadUserAndClubs(opensNextPage: boolean, sessionNumber: number): Promise<void> {
    const isOutdated = () => sessionNumber !== this.sessionNumber;
    const storedData = await this.session.readStoredUserAndClubs();
    if (isOutdated()) return;

    this.session.adminQr =
      this.adminLogin || this.loggedInUsingAssume || !!this.session.loginDetails.isAdminTest;
    this.adminLogin = false;
    if (storedData) {
      this.showStoredData(storedData, opensNextPage);
    }
    try {
      const clubToOpen = this.clubToOpenAfterSignIn(storedData?.clubs ?? []);
      await this.syncUserUntilAnswered(clubToOpen);
      if (!storedData && !isOutdated()) {
        this.completeSignIn(opensNextPage);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      if (!isOutdated()) {
        const isUsingApp = !!storedData;
        await this.handleRefusedSignIn(error, isUsingApp);
      }
    }
  }

  private showStoredData(
    { user, clubs }: { user: CurrentUser; clubs: ClubRecord[] },
    opensNextPage: boolean,
  ): void {
    const { userHash, lastClubCode } = this.session.loginDetails;
    // The stored record may have an older credential that isn't valid any more.
    this.session.publishUser({ ...user, userHash });
    const isInInvitingClub = clubs.some(({ club }) => club === this.invitingClub);
    this.clubService.nextAllClubs(clubs, isInInvitingClub ? this.invitingClub : lastClubCode);
    this.completeSignIn(opensNextPage);
  }

  /**
   * Returns the code of the club that opens when the server has sent the person's clubs. If it is empty, the current
   * club stays open.
   */
  private clubToOpenAfterSignIn(storedClubs: ClubRecord[]): string {
    const { lastClubCode } = this.session.loginDetails;
    const isStored = storedClubs.some(({ club }) => club === lastClubCode);
    // The person may have just created or joined this club, and closed the page before the device had stored it.
    const isNewClub = !!lastClubCode && !isStored;
    return isNewClub ? lastClubCode : this.invitingClub;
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
        const isTimeout = error instanceof RequestError && error.reason === 'late';
        if (!isTimeout) throw error;
      }
    }
  }

  /**
   * Called when the server refuses the login details. If the person is already using the app, they are asked before
   * they are signed out.
   */
  private async handleRefusedSignIn({ message, reason }: RequestError, isUsingApp: boolean): Promise<void> {
    if (!isUsingApp) {
      this.refusedSignIns.next(false);
      const isFromFormLink = registrationLink?.userHash === this.session.loginDetails.userHash;
      void (isFromFormLink
        ? this.toasts.presentToastWithOptions('session.formLinkEnded', 'session.linkTimedOut')
        : this.toasts.presentToastWithOptions(message, 'session.signInRefused'));
      // The person may have refreshed the app without knowing that they had been signed out elsewhere, so their unsent
      // data is kept.
      await this.signOutAndKeepUnsentData(this.session.loginDetails.userAccountId);
    } else if (reason === 'refused') {
      await this.offerSignInAgain(message);
    }
  }

  /**
   * Signs the person out, and deletes their data on the device. Without `clearStored`, the login details and unsent
   * data stay. The folder `folderToKeep` always stays.
   */
  async logout(clearStored: boolean, showToast = true, folderToKeep?: string): Promise<void> {
    this.sessionNumber++;
    const { firstName } = this.session.user.value;
    if (clearStored && !this.loggedInUsingAssume) {
      this.socket.revokeCredential();
    }
    this.session.authenticated.next(false);
    this.socket.clearQueue();
    this.socket.closeConnection();
    if (this.loggedInUsingAssume) {
      // The data on the device belongs to the administrator who is signed in as this member, so it isn't deleted.
      await this.store.closeDatabases();
    } else if (clearStored) {
      await this.store.remove(this.clubService.getClubs());
      await this.files.deleteAll(folderToKeep);
      await withTimeout(this.storedLogin.deleteLoginAndDrafts(), DELETE_LOGIN_TIMEOUT_MS);
    } else {
      await this.store.deleteSyncedData(this.clubService.getClubs());
    }
    if (firstName && showToast) {
      void this.toasts.presentToast(this.language.text('session.loggedOut', { firstName }));
    }
    this.resetSession();
    if (!clearStored) {
      this.clubService.nextToLogoutClub();
    }
    this.socket.clearQueue();
    this.socket.setCurrentClubCode('');
  }

  /** Signs the person out without a message, and deletes the login details and all data except one folder. */
  logoutSilently(folderToKeep?: string): Promise<void> {
    return this.logout(true, false, folderToKeep);
  }

  /** Signs the person out without a message. Their login details and unsent data stay on the device. */
  logoutAndKeepLogin(): Promise<void> {
    return this.logout(false, false);
  }

  /** Signs the person in with their other account, which has replaced the current one in the club. */
  async switchTo(details: LoginDetails): Promise<void> {
    const { rememberMe } = this;
    // The server may now report that the old account was removed from the club. The app ignores this, because the
    // person stays in the club with their new account.
    this.isSwitchingAccount = true;
    await wait(ACCOUNT_SWITCH_DELAY_MS);
    await this.logoutSilently();
    this.isSwitchingAccount = false;
    await this.login(details, rememberMe);
  }

  /** Loads all data from the server again, by signing out and in. */
  async reinit(): Promise<void> {
    const { offline } = await this.offlineCheck.checkNow();
    // Without a connection, the data on the device would be deleted and couldn't be loaded again.
    if (offline) return;

    try {
      const isSignedIn = await this.loader.withLoader(() => this.signOutAndInAgain(), RELOAD_TIMEOUT_MS, {
        offline: true,
        message: 'session.reloading',
      });
      if (isSignedIn) {
        await this.navigation.navigateRoot('/app/dashboard');
      }
    } catch (error) {
      console.error('reinit', error);
    }
  }

  /** Returns false if the server refuses the new sign-in, because the person was signed out elsewhere. */
  private async signOutAndInAgain(): Promise<boolean> {
    this.fromReinit = true;
    const details = this.session.createDetailsForNextSignIn();
    const unansweredRequests = this.persistedRequests.requests.value;
    const unsentTexts = await readUnsentTexts(this.store, details.lastClubCode);
    this.ownClubs.rememberWhenClubsWereUsed();
    await this.logoutAndKeepLogin();
    const isSignedIn = firstValueFrom(
      race(this.session.authenticated.pipe(filter(Boolean)), this.refusedSignIns),
    );
    const login = this.loginOnThisPage(details, { rememberMe: this.rememberMe });
    // The store handles its calls in order: first it opens the new database, then it stores these messages, and only
    // later it reads the chats.
    restoreMessages(this.store, unsentTexts);
    await login;
    void this.persistedRequests.addRequests(unansweredRequests);
    this.unsentData.restorePagesWhenClubOpens(unsentTexts);
    return isSignedIn;
  }

  /**
   * Switches to another club. Resolves to true when its database is open, or to false if the person isn't a member
   * there.
   */
  async setCurrentClubByCode(code: string): Promise<boolean> {
    let isMember = this.clubService.nextCurrentClub(code);
    if (!isMember) {
      // The person may have joined the club on another device.
      await this.getFreshUserDetails();
      isMember = this.clubService.nextCurrentClub(code);
    }
    if (!isMember) return false;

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
    this.session.updateContactIsMe(contact, portraitChanged, hasCheckedProfile);
  }

  /** Updates the signed-in person after they got a new portrait, so that the old one isn't shown any more. */
  updateWithNewPortrait(user: Omit<CurrentUser, 'userHash'>): void {
    this.updateContactIsMe(user, true);
  }

  /** Updates the signed-in person after they have checked their profile, so that home doesn't ask for this again. */
  updateCheckedProfile(user: Omit<CurrentUser, 'userHash'>): void {
    this.updateContactIsMe(user, false, true);
  }

  /** Finds the signed-in person among the members that were loaded from the device, and updates their record. */
  processContactIsMe(contacts: Contact[]): void {
    this.session.processContactIsMe(contacts);
  }

  /** Loads the club's latest record. Returns false if this fails. */
  getLatestDravoVoucher(club: string, options?: RecordOptions): Promise<ClubRecord | false> {
    return this.clubRecords.getLatestDravoVoucher(club, options);
  }

  /**
   * Saves the given fields of the current club, and shows the result. A nested record has to be complete. Returns the
   * saved record, or the reason why it wasn't saved. If the page closes now, pass "below", so that the message doesn't
   * cover the heading of the next page.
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

  /** Returns false if this fails. The person has then already seen an error message. */
  setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    return this.clubRecords.setVoucherBranding(branding);
  }

  /** Returns false if this fails. The person has then already seen an error message. */
  findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    return this.clubRecords.findConsent(client, targetUserAccountId);
  }

  /** Returns false if this fails. The person has then already seen an error message. */
  recordConsent(client: string, consent: Consent, targetUserAccountId: number): Promise<Consent | false> {
    return this.clubRecords.recordConsent(client, consent, targetUserAccountId);
  }

  async searchTwitter(handle: string): Promise<TwitterProfile[]> {
    const { users } = await this.socket.request('searchTwitter', { handle });
    return users ?? [];
  }

  private memberSignIn(details: LoginDetails): SignInMethod {
    return {
      connect: () => this.socket.initSocketWithCredentials(details),
      loadUserAndClubs: () => this.socket.request('initUser', {}),
    };
  }

  /** When the app starts, this signs in the person whose login details are stored on the device. */
  private async signInFromDevice(): Promise<void> {
    const details = await this.storedLogin.load();
    const { pathname } = location;
    // Nobody is signed in on the page for people who want to create a club.
    const isPageForNewClub = pathname.startsWith('/welcome/push/');
    if (isPageForNewClub) return;

    const hasSessionStarted = this.sessionNumber > 0;
    if (!details || hasSessionStarted) return;

    const { isOnlyInTab } = this.storedLogin;
    if (isOnlyInTab && registrationPages.test(pathname)) {
      const { userAccountId: uaId, userHash, lastClubCode: lastClub } = details;
      this.justRegistered = { uaId, userHash, lastClub };
    }
    // Some links contain a credential. The pages behind these links decide themselves which page opens next.
    const hasCredentialInLink = withoutCredentials(pathname) !== pathname;
    const rememberMe = !isOnlyInTab;
    const opensNextPage = !hasCredentialInLink;
    await this.login(details, rememberMe, opensNextPage);
  }

  /** Explains to somebody who has joined a club in this tab why they have to sign in again. */
  explainSignOutOfTab(): void {
    if (this.storedLogin.wasTabSignedOut) {
      this.storedLogin.wasTabSignedOut = false;
      void this.toasts.presentError(SIGNED_OUT_TOAST_ID, 'session.joinedHereText', 'session.joinedHere');
    }
  }

  /** Lets somebody who has just joined a club stay signed in after a reload. */
  storeLoginInTab(): void {
    if (!this.rememberMe) {
      this.storedLogin.storeInTab(this.session.loginDetails);
    }
  }

  /** Loads the person's record and their clubs. Without `lastClubCode`, the person stays in the current club. */
  private async syncUser(lastClubCode = ''): Promise<void> {
    const { sessionNumber } = this;
    const { user, dravoVouchers } = await this.signInMethod.loadUserAndClubs();
    if (sessionNumber !== this.sessionNumber || this.isSwitchingAccount) return;

    this.session.updateUser(user);
    this.ownClubs.updateClubs(dravoVouchers, lastClubCode);
  }

  /** Called when the person is signed in: stores the login details, and opens the next page. */
  private completeSignIn(opensNextPage: boolean): void {
    const { userAccountId, userHash } = this.session.user.value;
    const { noPushTokens } = this.session.loginDetails;
    const isAdminTest = this.session.adminQr;
    if (this.session.storesLogin) {
      const lastClubCode = this.clubService.getCurrentClub().club;
      void this.session.storeLogin({ userAccountId, userHash, noPushTokens, isAdminTest, lastClubCode });
    }
    const wantsPushNotifications = this.rememberMe && !isAdminTest && !noPushTokens;
    if (wantsPushNotifications) {
      this.mayRegisterForPush.next(true);
    }
    this.pageAfterSignIn.leaveUnsuitablePage({
      opensNextPage,
      hasJustRegistered: !!this.justRegistered,
      invitingClub: this.invitingClub,
    });
  }

  private offerSignInAgain(message: string, isNeeded = false): Promise<void> {
    return this.signInAgain.offerSignInAgain(message, isNeeded, () =>
      this.signOutAndKeepUnsentData(this.session.user.value.userAccountId),
    );
  }

  /** Signs the person out, but keeps their unsent data on the device until they have signed in again. */
  private async signOutAndKeepUnsentData(userAccountId: number): Promise<void> {
    const unsentData = await this.unsentData.collectUnsentData(userAccountId);
    const isRemembered = this.session.storesLogin;
    const postDrafts = await this.storedLogin.readPostDrafts(userAccountId);
    const folderToKeep = unsentData.written?.unsent.length ? unsentFilesFolder : undefined;
    await this.signOutAndOpenWelcomePage(folderToKeep);
    if (isRemembered) {
      await postDrafts.restore();
    }
    await this.storedLogin.storeUnsentData(unsentData, isRemembered);
  }

  private async signOutAndOpenWelcomePage(folderToKeep?: string): Promise<void> {
    await this.logoutSilently(folderToKeep);
    // The check-in for visitors works without a sign-in, so it stays open.
    if (location.pathname.startsWith('/kestro')) return;

    const page = signedOutPage(this.platform);
    const hasLoginForm = page.startsWith('/welcome');
    await this.navigation.navigateRoot(page, hasLoginForm ? loginFormParams : undefined);
  }

  private resetSession(): void {
    this.unsentData.forgetTexts();
    this.mayRegisterForPush.next(false);
    this.session.end();
    this.clubService.clubLogout();
  }
}

/**
 * If the web shop shows the app in a frame to sign somebody in, this passes the login details to the shop and returns
 * true.
 */
function passLoginToWebShop(details: LoginDetails): boolean {
  const isInWebShop = !!(window as { webshopLogin?: boolean }).webshopLogin;
  const { webShopOrigin } = Environment;
  if (isInWebShop && webShopOrigin) {
    window.parent.postMessage(JSON.stringify({ webshop: { details } }), webShopOrigin);
  }
  return isInWebShop;
}
