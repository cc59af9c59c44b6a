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
import { renewClubRecord } from './club-record';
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
import { keepMessages, keepPages, takeWritten, unsentFiles, type Written } from './written-here';

/** Published while nobody is signed in, so readers test `userAccountId` and never for undefined. */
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

/** Somebody who has just joined a club and sees only the pages that complete it. */
export interface JustRegistered {
  uaId: number;
  userHash: string;
  lastClub?: string;
  from?: 'addRelative' | 'loginAndPay';
}

/** How a session begins. A page that shows something in a person's name does it in its own way. */
export interface SignIn {
  connect(): void;
  whoAmI(): Promise<SignedIn>;
}

/** Who was signed out elsewhere, and reads on, is asked so often. */
const ASKS_AGAIN = 300_000;
/** By then the device has told what somebody wrote, or can't. */
const STORE_PATIENCE = 3000;
/** The pages where people sign in, which they leave once they are in. Making or joining a club goes on. */
const signInPages = /^\/(welcome(?!\/(create|joinTeam))|doQR)/;
/** Who is in no club makes one or joins one, or reads what is for everybody. Anywhere else there would be nothing to see. */
const firstClubPages =
  /^\/(welcome\/(create|joinTeam)|club\/(register|team)|teamCode|kestro|features|fundraising\/forecast|bweb)/;
/** What completes a registration. */
const joiningPages = /^\/(registrationForm|payments)(\/|$)/;
const withinTab = /^\/app\/[^/?]+\/./;
/** Registration is over then; the register of an event isn't. */
const notAfterSignIn =
  /(?<!events\/)register|registrationForm|login|resetPassword|forgot|accessDenied|resume/;
const forwards = { replaceUrl: true, animationDirection: 'forward' } as const;

/** The session: who is signed in, in which club, and what the device keeps of it. */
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
  private readonly queue = inject(PersistedQueue);
  private readonly platform = inject(PlatformService);
  private readonly records = inject(ClubRecordsService);
  private readonly router = inject(Router);
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly stored = inject(StoredLoginService);
  private readonly toast = inject(ToastService);

  private readonly user = new BehaviorSubject<Stored<CurrentUser>>(noUser);
  private readonly authenticated = new BehaviorSubject(false);
  /** The server doesn't know the login details that the device has. */
  private readonly isRefused = new Subject<false>();
  private readonly knowsLogin = new BehaviorSubject(false);
  private readonly pushRegistration = new BehaviorSubject(false);
  private readonly developer = new BehaviorSubject(false);
  /** Counts sign-ins and sign-outs, so that work for an earlier one knows to stop. */
  private turn = 0;
  private isSwitching = false;
  /** Of the present sign-in. */
  private details: LoginDetails = { userAccountId: 0, userHash: '', lastClubCode: '', noPushTokens: true };
  private signIn = this.memberSignIn(this.details);
  /** The club whose mail brought the person. */
  private invitedTo = '';
  private adminQr = false;
  private offeredSignIn = 0;
  private isOffering = false;
  /** Pages that go into the database of their club once that is open. */
  private waitsForClub?: Written;
  /** When the person was in each club, which only this device knows, while the session is loaded anew. */
  private lastUsed = new Map<string, number | undefined>();

  /** The person was put into another club since the device last asked. */
  readonly newClub = new ReplaySubject<ClubRecord>(1);
  readonly currentUser: Observable<CurrentUser> = this.user;
  /** The signed-in person as the current club knows them; undefined until it has told. */
  readonly member = memberInCurrentClub(this.user, this.clubService.currentClub);
  readonly isAuthenticated = this.authenticated.pipe(distinctUntilChanged());
  /** True once somebody is signed in or the device knows who will be. */
  readonly hasLoginDetails = this.knowsLogin.pipe(distinctUntilChanged());
  readonly nativeStorageReady = this.stored.details.pipe(
    filter((details) => details !== null),
    distinctUntilKeyChanged('userAccountId'),
  );
  /** True lets the device register for push notifications. */
  readonly pushNotificationTrigger = this.pushRegistration.pipe(distinctUntilChanged());
  /** The developer pages are open. */
  readonly isDeveloper: Observable<boolean> = this.developer;

  /** The newest versions that people can install. */
  readonly appVersion = of(Environment.appVersion);

  /** The person chose to stay signed in on this device. */
  rememberMe = false;
  /** The session was reloaded, so home asks nothing again. */
  fromReinit = false;
  didReload = false;
  /** Of the device's system; 0 until it is known. */
  osVersionMajor = 0;
  /** Set before an administrator signs in as somebody else; the sign-in takes it over. */
  adminLogin = false;
  /** Somebody looks at the app as another member does, whose chats are none of their business. */
  get isAssumed(): boolean {
    return this.adminLogin || this.adminQr;
  }
  /** An administrator opened this window as another member. */
  loggedInUsingAssume = false;
  /** A mailed link signed them in, which opens the club's questions and nothing else. */
  get isSignedInByLink(): boolean {
    return !!registrationLink && registrationLink.userHash === this.user.value.userHash;
  }
  /** An automated browser is signed in to take a picture of a page. */
  isAutomatedBrowser = false;
  waitingIsLive = true;
  /** Days of activity that support asks for with a club's administrators. */
  lastActive = 30;
  justRegistered?: JustRegistered;
  /** Signed up, without a club yet. */
  pendingUser?: CurrentUser;
  /** The frame of the signed-in app, while it is there. Modals that look like a card lie on its element. */
  tabsRouterOutlet?: { nativeEl: HTMLElement };

  constructor() {
    // Before anybody hears of another club, requests and rows go to it.
    this.clubService.beforeClubChange.subscribe(({ club }) => {
      this.socket.setCurrentClubCode(club);
      if (!club) return;
      void this.store.loadClubDataBase(club);
      if (this.keepsLogin && club !== LOGOUT_CLUB) {
        void this.stored.setLastClub(club);
      }
    });
    this.clubService.lastUsed.subscribe((row) => {
      // Another club has questions of its own, however the person came there.
      this.fromReinit = false;
      this.didReload = false;
      void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row });
    });
    this.stored.details.subscribe((details) => {
      if (details) {
        this.knowsLogin.next(true);
      }
    });
    this.socket.signedOut
      .pipe(filter(() => this.authenticated.value))
      .subscribe(
        (isNeeded) => void this.offerSignIn(this.language.text('session.signInAgain.text'), isNeeded),
      );
    merge(
      this.socket.leftOut.pipe(throttleTime(10_000)),
      this.socket.pushes('deleteContact', { everyClub: true }),
    )
      .pipe(filter(() => this.authenticated.value))
      .subscribe(() => this.syncUser().catch(() => undefined));
    // They waited on the device, and the server has told the older ones meanwhile.
    this.socket.completedInBackground
      .pipe(filter(({ method }) => ['updateBrivelSettings', 'updateProfile'].includes(method)))
      .subscribe(() => this.getFreshUserDetails().catch(() => undefined));
    // The databases of this window are gone, or another person's.
    this.stored.changedElsewhere.subscribe(() => {
      if (!this.keepsLogin || !this.authenticated.value) return;
      this.stored.forgetBegun();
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
    this.developer.next(isDeveloper);
  }

  /** Null when the device keeps no login details; no value until it was asked. */
  observeNativeStorage(): Observable<LoginDetails | null> {
    return this.stored.details;
  }

  /**
   * Signs in, and answers once the person's database is open; `isAuthenticated` tells the rest.
   * `forward` leaves a sign-in page for where the person was going.
   */
  async login(
    details: LoginDetails,
    rememberMe: boolean,
    forward = true,
    signIn = this.memberSignIn(details),
  ): Promise<void> {
    if (handToWebShop(details)) return;

    const turn = ++this.turn;
    if (this.user.value.userAccountId) {
      this.leave();
    }
    this.details = details;
    this.invitedTo = invitation();
    this.signIn = signIn;
    this.isAutomatedBrowser = false;
    this.rememberMe = rememberMe;
    // Who signs in here for good doesn't only look in as another member.
    if (rememberMe) {
      this.loggedInUsingAssume = false;
    }
    if (this.keepsLogin && !this.knowsLogin.value) {
      void this.stored.set(details);
    }

    this.socket.clearQueue();
    // Pages may open before the club's record is there, and ask for it already.
    if (details.lastClubCode) {
      this.socket.setCurrentClubCode(details.lastClubCode);
    }
    this.store.setRememberUser(rememberMe);
    this.files.remember(rememberMe);
    signIn.connect();
    void this.warnWhenOffline(turn);
    await this.store.initMasterDB(rememberMe);
    if (turn !== this.turn) return;

    void this.enter(forward, turn);
    const { requests, written } = await this.stored.takeUnsent(details.userAccountId);
    if (turn !== this.turn) return;

    if (requests.length) {
      void this.queue.restore(requests);
    }
    // On a device that was signed out nobody reads the chats before the server has said who it is.
    if (!written) return;

    keepMessages(this.store, written);
    this.keepPages(written);
  }

  /**
   * Signs out and deletes what the device keeps of the person. Without `clearStored` the login details stay, and what no
   * server has yet.
   */
  async logout(clearStored: boolean, toast = true, neededFiles?: string): Promise<void> {
    this.turn++;
    const { firstName } = this.user.value;
    if (clearStored && !this.loggedInUsingAssume) {
      this.socket.endCredential();
    }
    this.authenticated.next(false);
    this.socket.clearQueue();
    this.socket.closeConnection();
    if (this.loggedInUsingAssume) {
      // What the device keeps is the administrator's own.
      await this.store.closeDatabases();
    } else {
      const clubs = this.clubService.getClubs();
      await (clearStored ? this.store.remove(clubs) : this.store.empty(clubs));
      if (clearStored) {
        await this.files.clear(neededFiles);
      }
      if (clearStored) {
        await withTimeout(this.stored.empty(), 20_000);
      }
    }
    if (firstName && toast) {
      void this.toast.presentToast(this.language.text('session.loggedOut', { firstName }));
    }
    this.leave();
    if (!clearStored) {
      this.clubService.nextToLogoutClub();
    }
    this.socket.clearQueue();
    this.socket.setCurrentClubCode('');
  }

  /** Goes on as another account of the same person, which has taken the place of this one in the club. */
  async switchTo(details: LoginDetails): Promise<void> {
    const { rememberMe } = this;
    // What the server says of this one now would only alarm them.
    this.isSwitching = true;
    await wait(1000);
    await this.logout(true, false);
    this.isSwitching = false;
    await this.login(details, rememberMe);
  }

  /** Signs out and in again, so that everything comes fresh from the server. */
  async reinit(): Promise<void> {
    // Otherwise the device's copy would go, and nothing could take its place.
    if ((await this.offlineCheck.checkNow()).offline) return;
    try {
      const isIn = await this.loader.withLoader(() => this.reload(), 10_000, {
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

  /** Switches the club. True once its database is open, false when the person isn't in that club. */
  async setCurrentClubByCode(code: string): Promise<boolean> {
    if (!this.clubService.nextCurrentClub(code)) {
      await this.getFreshUserDetails();
      if (!this.clubService.nextCurrentClub(code)) return false;
    }
    return firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
  }

  /** The club that the next sign-in opens. */
  setLastClub(code: string): void {
    void this.stored.setLastClub(code);
  }

  /** Asks the server again who the person is and in which clubs. */
  async getFreshUserDetails(): Promise<void> {
    await this.syncUser();
  }

  /** Takes over the person's own record from the club's address book. */
  updateContactIsMe(
    contact: Omit<CurrentUser, 'userHash'>,
    portraitChanged = false,
    hasCheckedProfile?: boolean,
  ): void {
    const known = this.user.value;
    if (!this.authenticated.value || Number(contact.userAccountId) !== Number(known.userAccountId)) return;
    const user = renewed(known, contact, portraitChanged);
    this.publish({ ...user, hasCheckedProfile: hasCheckedProfile ?? user.hasCheckedProfile });
  }

  /** For the club's contacts, when the address book has loaded them from the device. */
  processContactIsMe(contacts: Contact[]): void {
    const { userAccountId } = this.user.value;
    const me = contacts.find((contact) => Number(contact.userAccountId) === Number(userAccountId));
    // The server may have told newer settings already.
    if (me) {
      this.updateContactIsMe({ ...me, brivelSettings: null, notificationSettings: undefined });
    }
  }

  /** The club's record as the server has it now; false when it can't be had. */
  getLatestDravoVoucher(
    club: string,
    how?: { anew?: boolean; quietly?: boolean },
  ): Promise<ClubRecord | false> {
    return this.records.getLatestDravoVoucher(club, how);
  }

  /**
   * Saves the given fields of the current club, a nested record whole, and says how it went.
   * Answers with the saved record, or with why there is none. Who goes on to another screen is `told` below, where its
   * heading isn't.
   */
  updateClubWS(changes: Partial<ClubRecord>, club: string, told?: ToastPlace): Promise<ClubRecord | string> {
    return this.records.updateClubWS(changes, club, told);
  }

  /** For a part of a nested record: `change` gets the club as the server has it now. False when it wasn't saved. */
  editClub(club: string, change: ClubChange, told?: ToastPlace): Promise<ClubRecord | false> {
    return this.records.editClub(club, change, told);
  }

  updateClub(record: ClubRecord, club: string): void {
    this.records.updateClub(record, club);
  }

  /** Like the consents, false after a failure, of which the person knows already. */
  setVoucherBranding(branding: Branding): Promise<ClubRecord | false> {
    return this.records.setVoucherBranding(branding);
  }

  findConsent(client: string, targetUserAccountId: number): Promise<Consent | false> {
    return this.records.findConsent(client, targetUserAccountId);
  }

  recordConsent(client: string, consent: Consent, targetUserAccountId: number): Promise<Consent | false> {
    return this.records.recordConsent(client, consent, targetUserAccountId);
  }

  async searchTwitter(handle: string): Promise<TwitterProfile[]> {
    const { users } = await this.socket.request('searchTwitter', { handle });
    return users ?? [];
  }

  /** A page in a frame signs in for itself and leaves the device's login details alone. */
  private get keepsLogin(): boolean {
    return this.rememberMe && window.top === window.self;
  }

  private memberSignIn(details: LoginDetails): SignIn {
    return {
      connect: () => this.socket.initSocketWithCredentials(details),
      whoAmI: () => this.socket.request('initUser', {}),
    };
  }

  private async signInFromDevice(): Promise<void> {
    const details = await this.stored.load();
    // A link that signs somebody in decides itself where to go on.
    const { pathname } = location;
    // Who comes to make a new club there begins signed out.
    if (pathname.startsWith('/welcome/push/')) return;
    if (!details || this.turn) return;

    const { isOfTab } = this.stored;
    if (isOfTab && joiningPages.test(pathname)) {
      const { userAccountId: uaId, userHash, lastClubCode: lastClub } = details;
      this.justRegistered = { uaId, userHash, lastClub };
    }
    await this.login(details, !isOfTab, withoutCredentials(pathname) === pathname);
  }

  /** To whoever joined a club in this tab and comes back to a page that needs a login. */
  explainSignOut(): void {
    if (!this.stored.hasForgottenJoined) return;
    this.stored.hasForgottenJoined = false;
    void this.toast.presentToastWithOptions('session.joinedHereText', 'session.joinedHere');
  }

  /** Who has just joined stays signed in when the page is loaded again. */
  keepInTab(): void {
    if (!this.rememberMe) {
      this.stored.keepInTab(this.details);
    }
  }

  /** False when they were signed out elsewhere. */
  private async reload(): Promise<boolean> {
    this.fromReinit = true;
    const { userAccountId, userHash } = this.user.value;
    const { noPushTokens = true } = this.stored.current ?? {};
    const lastClubCode = this.socket.currentClubCode;
    const details = { userAccountId, userHash, noPushTokens, lastClubCode, isAdminTest: this.adminQr };
    const unanswered = this.queue.rows.value;
    const written = await takeWritten(this.store, lastClubCode);
    this.lastUsed = new Map(this.clubService.getClubs().map((club) => [club.club, club.clubLastUsed]));
    await this.logout(false, false);
    const isIn = firstValueFrom(race(this.authenticated.pipe(filter(Boolean)), this.isRefused));
    const login = this.login(details, this.rememberMe, false);
    // Once the new database is open, and before anybody reads it.
    keepMessages(this.store, written);
    await login;
    void this.queue.restore(unanswered);
    this.keepPages(written);
    return isIn;
  }

  /** Who is in that club no more has no pages there. */
  private keepPages(written: Written): void {
    if (!written.pages.length) return;
    this.waitsForClub = written;
    const isThere = () => this.clubService.getCurrentClub().club === written.club;
    const isOver = () => this.waitsForClub !== written;
    this.store.clubIsLoaded.pipe(first((isLoaded) => isOver() || (isLoaded && isThere()))).subscribe(() => {
      if (isOver()) return;
      this.waitsForClub = undefined;
      keepPages(this.store, written);
    });
  }

  /** Shows at once what the device knows, then what the server says. */
  private async enter(forward: boolean, turn: number): Promise<void> {
    const known = await this.readStored();
    if (turn !== this.turn) return;

    this.adminQr = this.adminLogin || this.loggedInUsingAssume || !!this.details.isAdminTest;
    this.adminLogin = false;
    if (known) {
      // The credential with which they signed in now; an older one may have ended.
      this.publish({ ...known.user, userHash: this.details.userHash });
      const isIn = known.clubs.some(({ club }) => club === this.invitedTo);
      this.clubService.nextAllClubs(known.clubs, isIn ? this.invitedTo : this.details.lastClubCode);
      this.welcome(forward);
    }
    try {
      const { lastClubCode } = this.details;
      // Who has just made or joined their last club may have closed the page before the device noted it.
      const isLastKnown = known?.clubs.some(({ club }) => club === lastClubCode);
      await this.syncUserPatiently(isLastKnown ? this.invitedTo : lastClubCode || this.invitedTo);
      if (!known && turn === this.turn) {
        this.welcome(forward);
      }
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      if (turn === this.turn) {
        await this.refused(error, !!known);
      }
    }
  }

  private async readStored(): Promise<{ user: CurrentUser; clubs: ClubRecord[] } | undefined> {
    const [users, clubs] = await Promise.all([
      this.store.getCollectionData(StoreCollection.USER),
      this.store.getCollectionData(StoreCollection.CLUBS),
    ]);
    const user = users.at(-1);
    if (user && Number(user.userAccountId) !== Number(this.details.userAccountId)) {
      // Somebody else was signed in on this device.
      await this.store.remove(clubs);
      await this.store.initMasterDB(this.rememberMe);
      return undefined;
    }
    return user && clubs.length ? { user, clubs } : undefined;
  }

  /** On a weak line no answer comes for long. That says nothing of who somebody is, and signs nobody out. */
  private async syncUserPatiently(lastClubCode: string): Promise<void> {
    for (;;) {
      try {
        return await this.syncUser(lastClubCode);
      } catch (error) {
        if (!(error instanceof RequestError) || error.reason !== 'late') throw error;
      }
    }
  }

  /**
   * The server doesn't say here what the person is in the current club; that stays as the address book told it.
   * Without a `lastClubCode` the person stays in the club that they are in when the answer comes.
   */
  private async syncUser(lastClubCode = ''): Promise<void> {
    const { turn } = this;
    const { user, dravoVouchers } = await this.signIn.whoAmI();
    if (turn !== this.turn || this.isSwitching) return;

    const { addressBookId, voucherAdministrator } = this.user.value;
    // An account that runs another club says so, too.
    const ofClub = addressBookId && !user.addressBookId ? { voucherAdministrator } : {};
    this.publish(renewed(this.user.value, { ...this.user.value, ...user, ...ofClub }));
    if (user.userHash && user.userHash !== this.details.userHash) {
      this.takeOver(user.userHash);
    }
    const known = new Map(this.clubService.getClubs().map((club) => [club.club, club]));
    const clubs = dravoVouchers.map((sent) => ({
      clubLastUsed: this.lastUsed.get(sent.club),
      ...renewClubRecord(known.get(sent.club), sent),
    }));
    const added = known.size ? clubs.find(({ club }) => !known.has(club)) : undefined;
    if (added) {
      this.newClub.next(added);
    }
    const before = this.clubService.getCurrentClub();
    this.clubService.nextAllClubs(clubs, lastClubCode || before.club);
    if (known.has(before.club) && !clubs.some(({ club }) => club === before.club)) {
      void this.takenOut(before);
    }
    void this.store.updateStore({ collectionName: StoreCollection.CLUBS, row: clubs }, true);
  }

  /** Somebody took the person out of the club that was open. */
  private async takenOut({ title: club }: ClubRecord): Promise<void> {
    // What they answer there would be of the next club.
    void this.leaveScreens();
    // There they join another one, or make one.
    const leave = () => this.navigation.navigateRoot('/welcome', forwards);
    // Who has just tapped something would stay among pages without a club.
    if (!this.clubService.getClubs().length) {
      void leave().then((isThere) => isThere || leave());
    }
    // An event or a team of that club isn't theirs any more.
    else if (withinTab.test(this.router.url)) {
      void this.navigation.navigateRoot('/app/dashboard');
    }
    // The club's name belongs into the text, which may still be on its way.
    await this.language.loadAllTexts();
    const text = this.language.text('session.notLinked', { club });
    void this.toast.presentToastWithOptions(text, 'session.takenOut');
  }

  private publish(person: CurrentUser): void {
    const user = {
      ...person,
      userHash: person.userHash || this.details.userHash,
      rememberUser: this.rememberMe,
      adminQr: this.adminQr,
    };
    this.knowsLogin.next(true);
    this.user.next(user);
    this.authenticated.next(true);
    void this.store.updateStore({ collectionName: StoreCollection.USER, row: user });
  }

  /** Once somebody is in. */
  private welcome(forward: boolean): void {
    const { userAccountId, userHash } = this.user.value;
    const { noPushTokens } = this.details;
    const { club } = this.clubService.getCurrentClub();
    if (this.keepsLogin) {
      const isAdminTest = this.adminQr;
      void this.keepLogin({ userAccountId, userHash, noPushTokens, isAdminTest, lastClubCode: club });
    }
    if (this.rememberMe && !this.adminQr && !noPushTokens) {
      this.pushRegistration.next(true);
    }
    const hasNone = !this.clubService.getClubs().length && !this.justRegistered;
    if (hasNone && !firstClubPages.test(location.pathname)) {
      void this.navigation.navigateRoot('/welcome/create', forwards);
    } else if (forward && signInPages.test(location.pathname)) {
      void this.goOn();
    }
  }

  /** The server gave this device a credential of its own in the place of an older one. */
  private takeOver(userHash: string): void {
    this.details = { ...this.details, userHash };
    this.socket.setCredential(userHash);
    const { current } = this.stored;
    if (this.keepsLogin && current) {
      void this.keepLogin({ ...current, userHash });
    }
  }

  private async keepLogin(details: LoginDetails): Promise<void> {
    if (!(await this.stored.set(details))) {
      void this.toast.presentToast('session.notKept');
    }
  }

  private async goOn(): Promise<void> {
    const { returnUrl } = this.router.routerState.snapshot.root.queryParams;
    const target = inAppPath(returnUrl);
    if (target && !notAfterSignIn.test(target)) {
      await this.navigation.navigateRoot(target, forwards);
    } else if (!this.justRegistered) {
      const isThere = [this.clubService.getCurrentClub().club, ''].includes(this.invitedTo);
      // Home looks whether they are in that club, too, and says so.
      const home = isThere ? '/' : `/app/dashboard/${encodeURIComponent(this.invitedTo)}`;
      await this.navigation.navigateRoot(home, forwards);
    }
  }

  /** The server doesn't take the login details, or not any more. Who is in already loses nothing unasked. */
  private async refused({ message, reason }: RequestError, isIn: boolean): Promise<void> {
    if (!isIn) {
      this.isRefused.next(false);
      void this.toast.presentToastWithOptions(message, 'session.signInRefused');
      // They may have asked for everything afresh without knowing that they were signed out elsewhere.
      await this.signOutForNow(this.details.userAccountId);
    } else if (reason === 'refused') {
      await this.offerSignIn(message);
    }
  }

  /** Who reads on isn't asked all the time; who writes is, since that waits. A tapped push may have closed the question. */
  private async offerSignIn(message: string, isNeeded = false): Promise<void> {
    if (this.isOffering || (!isNeeded && Date.now() - this.offeredSignIn < ASKS_AGAIN)) return;
    this.offeredSignIn = Date.now();
    this.isOffering = true;
    try {
      await this.signInAgain(message);
    } finally {
      this.isOffering = false;
    }
  }

  private async signInAgain(message: string): Promise<void> {
    const again = 'session.signInAgain';
    if (!(await this.alerts.confirm(`${again}.header`, message, `${again}.yes`))) return;
    // The form that they were filling in would lie over the page where they sign in.
    if (!(await this.leaveScreens())) return;
    this.offeredSignIn = 0;
    await this.signOutForNow(this.user.value.userAccountId);
  }

  /** What they wrote waits on the device until they have signed in again. */
  private async signOutForNow(userAccountId: number): Promise<void> {
    const taken = this.queue
      .takeOthers()
      .then(() => takeWritten(this.store, this.clubService.getCurrentClub().club))
      .catch(() => undefined);
    // A device that can't read it any more signs them out all the same.
    const here = await withTimeout(taken, STORE_PATIENCE);
    const requests = this.queue.rows.value.filter((row) => row.userAccountId === userAccountId);
    const waiting = this.waitsForClub;
    const written = here && waiting ? { ...here, pages: waiting.pages, club: waiting.club } : here;
    const isRemembered = this.keepsLogin;
    const posts = await this.stored.begunPosts(userAccountId);
    await this.signOut(written?.unsent.length ? unsentFiles : undefined);
    if (isRemembered) {
      await posts.keep();
    }
    await this.stored.keepUnsent({ userAccountId, requests, written }, isRemembered);
  }

  private async leaveScreens(): Promise<boolean> {
    const { ModalService } = await import('@app/shared/modal.service');
    const modals = this.injector.get(ModalService);
    await modals.whenAllOpened();
    return modals.dismissAll();
  }

  private async signOut(neededFiles?: string): Promise<void> {
    await this.logout(true, false, neededFiles);
    // Visitors check in at a venue as well.
    if (location.pathname.startsWith('/kestro')) return;
    const page = signedOutPage(this.platform);
    // A widget has nobody who could log in there.
    await this.navigation.navigateRoot(page, page.startsWith('/welcome') ? loginFormParams : undefined);
  }

  private leave(): void {
    this.waitsForClub = undefined;
    this.authenticated.next(false);
    this.knowsLogin.next(!!this.stored.current);
    this.pushRegistration.next(false);
    this.user.next(noUser);
    this.clubService.clubLogout();
  }

  private async warnWhenOffline(turn: number): Promise<void> {
    // What was open once isn't blocked: then the connection broke, which the bar says.
    const opened = this.socket.socketConnected.pipe(first((state) => state === 'isOpenWs'));
    if ((await firstValueFrom(race(opened, timer(5000)))) || turn !== this.turn) return;
    if (location.pathname.includes('app/join') || (await this.alerts.getTop())) return;
    // The alert says it all.
    if (await firstValueFrom(this.socket.superConnectCheck('', '', 'BRIVEL'))) return;

    await this.language.loadAllTexts();
    const text = (key: string) => this.language.text(`session.networkProtocolError.${key}`);
    const message = markup`${text('message')}<br/><br/>${text('advice')}`;
    const alert = await this.alerts.create({ header: text('header'), message, buttons: ['Ok'] });
    await alert.present();
    // Whoever comes out of a tunnel has nothing to check any more.
    await firstValueFrom(opened);
    await alert.dismiss();
  }
}

/** A newer record of the person, with what only this device knows of them. */
function renewed(
  known: Stored<CurrentUser>,
  sent: Omit<CurrentUser, 'userHash'> & { userHash?: string },
  portraitChanged = false,
): Stored<CurrentUser> {
  const { rowId, meta, localPortraitSource } = known;
  // Each club asks for what it needs.
  const hasCheckedProfile = sent.addressBookId === known.addressBookId && known.hasCheckedProfile;
  const samePortrait = !portraitChanged && sent.portraitSource === known.portraitSource;
  return {
    ...sent,
    dependants: inCare(known, sent),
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
 * The children for whom somebody answers, by their club's address book. A club tells only of its own, and also whose aunt
 * somebody is.
 */
function inCare(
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

/** A page of the web shop that frames the app only wants to know who signed in. */
function handToWebShop(details: LoginDetails): boolean {
  if (!(window as { webshopLogin?: boolean }).webshopLogin) return false;
  const { webShopOrigin } = Environment;
  if (webShopOrigin) {
    window.parent.postMessage(JSON.stringify({ webshop: { details } }), webShopOrigin);
  }
  return true;
}

/** Letters of a club lead to where people log in, and name it. */
function invitation(): string {
  const { pathname, search } = location;
  return (pathname.startsWith('/welcome') && new URLSearchParams(search).get('club')) || '';
}
