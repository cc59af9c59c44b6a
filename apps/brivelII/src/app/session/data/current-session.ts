import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import type { Contact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser, LoginDetails, SignedIn } from '@common/wire/session';
import { BehaviorSubject } from 'rxjs';
import { StoreCollection, type Stored } from './store/schema';
import { StoreWorkerAdapterService } from './store/store-worker-adapter.service';
import { StoredLoginService } from './stored-login.service';
import { mergeUserRecord, noUser } from './user-record';
import { WebsocketService } from './websocket.service';

/** Knows who is signed in, and with which login details. It also stores this on the device. */
@Service()
export class CurrentSession {
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedLogin = inject(StoredLoginService);
  private readonly toasts = inject(ToastService);

  readonly user = new BehaviorSubject<Stored<CurrentUser>>(noUser);
  readonly authenticated = new BehaviorSubject(false);
  /** True if somebody is signed in, or if the device has stored login details. */
  readonly loginDetailsKnown = new BehaviorSubject(false);

  loginDetails: LoginDetails = {
    userAccountId: 0,
    userHash: '',
    lastClubCode: '',
    noPushTokens: true,
  };
  /** Whether the person chose to stay signed in on this device. */
  rememberMe = false;
  /** True if an administrator is signed in as another member. */
  adminQr = false;

  /** Whether the login details of this session are stored on the device. A page in a frame doesn't store them. */
  get storesLogin(): boolean {
    const isInFrame = window.top !== window.self;
    return this.rememberMe && !isInFrame;
  }

  async storeLogin(details: LoginDetails): Promise<void> {
    const isStored = await this.storedLogin.storeDetails(details);
    if (!isStored) {
      void this.toasts.presentToast('session.notKept');
    }
  }

  /** Returns undefined if the device has no data of this person. Data of another person is deleted. */
  async readStoredUserAndClubs(): Promise<{ user: CurrentUser; clubs: ClubRecord[] } | undefined> {
    const [users, clubs] = await Promise.all([
      this.store.getCollectionData(StoreCollection.USER),
      this.store.getCollectionData(StoreCollection.CLUBS),
    ]);
    const user = users.at(-1);
    const isOtherPerson = !!user && Number(user.userAccountId) !== Number(this.loginDetails.userAccountId);
    if (isOtherPerson) {
      await this.store.remove(clubs);
      await this.store.initMasterDB(this.rememberMe);
      return undefined;
    }
    return user && clubs.length ? { user, clubs } : undefined;
  }

  publishUser(person: CurrentUser): void {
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

  /**
   * Updates the person's record. Fields about them as a member of the current club stay if the server hasn't sent them.
   */
  updateUser(sentUser: SignedIn['user']): void {
    const currentUser = this.user.value;
    const newUser = { ...currentUser, ...sentUser };
    const lacksMembership = !!currentUser.addressBookId && !sentUser.addressBookId;
    if (lacksMembership) {
      // The record may have been sent for another club. Then it doesn't say whether the person manages the current one.
      newUser.voucherAdministrator = currentUser.voucherAdministrator;
    }
    this.publishUser(mergeUserRecord(currentUser, newUser));
    if (sentUser.userHash && sentUser.userHash !== this.loginDetails.userHash) {
      this.replaceCredential(sentUser.userHash);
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

  /** Updates the signed-in person with their record from the club's address book. */
  updateContactIsMe(
    contact: Omit<CurrentUser, 'userHash'>,
    portraitChanged = false,
    hasCheckedProfile?: boolean,
  ): void {
    const currentUser = this.user.value;
    const isSamePerson = Number(contact.userAccountId) === Number(currentUser.userAccountId);
    if (!this.authenticated.value || !isSamePerson) return;

    const user = mergeUserRecord(currentUser, contact, portraitChanged);
    this.publishUser({ ...user, hasCheckedProfile: hasCheckedProfile ?? user.hasCheckedProfile });
  }

  /** Finds the signed-in person among the members that were loaded from the device, and updates their record. */
  processContactIsMe(contacts: Contact[]): void {
    const { userAccountId } = this.user.value;
    const ownContact = contacts.find((contact) => Number(contact.userAccountId) === Number(userAccountId));
    if (ownContact) {
      // The settings on the device may be out of date, so the person's current ones stay.
      const contactWithoutSettings = { ...ownContact, brivelSettings: null, notificationSettings: undefined };
      this.updateContactIsMe(contactWithoutSettings);
    }
  }

  createDetailsForNextSignIn(): LoginDetails {
    const { userAccountId, userHash } = this.user.value;
    const { noPushTokens = true } = this.storedLogin.currentDetails ?? {};
    const lastClubCode = this.socket.currentClubCode;
    return { userAccountId, userHash, noPushTokens, lastClubCode, isAdminTest: this.adminQr };
  }

  /** Called when the person has been signed out. */
  end(): void {
    this.authenticated.next(false);
    this.loginDetailsKnown.next(!!this.storedLogin.currentDetails);
    this.user.next(noUser);
  }
}
