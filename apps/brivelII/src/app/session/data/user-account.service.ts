import { inject, Injectable } from '@angular/core';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser, LoginDetails } from '@common/wire/session';
import { BehaviorSubject, distinctUntilChanged, type Observable } from 'rxjs';
import { ClubService } from './club.service';
import { WebsocketService } from './websocket.service';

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

/** The session: who is signed in, in which club, and what the device keeps of it. */
@Injectable({ providedIn: 'root' })
export class UserAccountService {
  readonly clubService = inject(ClubService);
  private readonly socket = inject(WebsocketService);

  private readonly user = new BehaviorSubject(noUser);
  private readonly authenticated = new BehaviorSubject(false);

  readonly currentUser: Observable<CurrentUser> = this.user;
  readonly isAuthenticated = this.authenticated.pipe(distinctUntilChanged());
  rememberMe = false;
  /** Days of activity that support staff load. */
  lastActive = 30;
  /** The frame of the signed-in app, while it is there. Modals that look like a card lie on its element. */
  tabsRouterOutlet?: { nativeEl: HTMLElement };

  constructor() {
    this.clubService.switching.subscribe(({ club }) => this.socket.setCurrentClubCode(club));
    const stored = localStorage.getItem('loginDetails');
    // Until the sign-in pages are there, the demo club's first member is let in.
    void this.login(
      stored
        ? JSON.parse(stored)
        : { userAccountId: 1, userHash: 'demo', lastClubCode: '', noPushTokens: true },
      false,
    );
  }

  getCurrentUser(): CurrentUser {
    return this.user.value;
  }

  /** Signs in. `forward` leaves a sign-in page for where the person was going. */
  async login(details: LoginDetails, rememberMe: boolean, forward = true): Promise<void> {
    void forward;
    this.rememberMe = rememberMe;
    if (rememberMe) localStorage.setItem('loginDetails', JSON.stringify(details));
    this.socket.initSocketWithCredentials(details);
    const { user, dravoVouchers } = await this.socket.request('initUser', {});
    this.publish({ ...user, userHash: details.userHash }, dravoVouchers, details.lastClubCode);
  }

  async logout(clearStored: boolean, toast = true): Promise<void> {
    void toast;
    if (clearStored) localStorage.removeItem('loginDetails');
    this.authenticated.next(false);
    this.user.next(noUser);
    this.clubService.clubLogout();
  }

  isSupportUser(): boolean {
    return !!this.user.value.isSupportUser;
  }

  /** Asks the server again for the person and their clubs. */
  async getFreshUserDetails(): Promise<void> {
    const { user, dravoVouchers } = await this.socket.request('initUser', {});
    this.publish({ ...this.user.value, ...user }, dravoVouchers, this.clubService.getCurrentClub().club);
  }

  /** Reloads the session. */
  async reinit(): Promise<void> {
    const { userAccountId, userHash } = this.user.value;
    const lastClubCode = this.clubService.getCurrentClub().club;
    await this.logout(false, false);
    await this.login({ userAccountId, userHash, lastClubCode, noPushTokens: false }, this.rememberMe);
  }

  /** Takes the person's own row from a club's contacts. */
  processContactIsMe(contacts: Contact[]): void {
    const own = contacts.find(({ userAccountId }) => userAccountId === this.user.value.userAccountId);
    if (own) this.updateContactIsMe(own);
  }

  /** Takes what changed of the person's own contact in the current club. */
  updateContactIsMe(
    contact: Omit<CurrentUser, 'userHash'>,
    portraitChanged = false,
    hasCheckedProfile?: boolean,
  ): void {
    const known = this.user.value;
    if (contact.userAccountId !== known.userAccountId) return;
    const samePortrait = !portraitChanged && contact.portraitSource === known.portraitSource;
    this.user.next({
      ...contact,
      userHash: known.userHash,
      rememberUser: known.rememberUser,
      hasCheckedProfile: hasCheckedProfile ?? known.hasCheckedProfile,
      localPortraitSource: samePortrait ? known.localPortraitSource : undefined,
      brivelSettings: contact.brivelSettings ?? known.brivelSettings,
      notificationSettings: contact.notificationSettings ?? known.notificationSettings,
    });
  }

  /** Puts a newer record of a club in the place of the known one. */
  updateClub(record: ClubRecord, club: string): void {
    if (record.club !== club) return;
    const current = this.clubService.getCurrentClub().club;
    const clubs = this.clubService.getClubs().map((known) => (known.club === club ? record : known));
    this.clubService.nextAllClubs(clubs, current);
  }

  /** Switches the club; answers once the club's database is there. */
  async setCurrentClubByCode(code: string): Promise<boolean> {
    return this.clubService.nextCurrentClub(code);
  }

  private publish(user: CurrentUser, clubs: ClubRecord[], lastClubCode: string): void {
    this.user.next(user);
    this.authenticated.next(true);
    this.clubService.nextAllClubs(clubs, lastClubCode);
  }
}
