import { inject, Injectable } from '@angular/core';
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
