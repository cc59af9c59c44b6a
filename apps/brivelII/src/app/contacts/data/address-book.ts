import { inject } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { runInBackground } from '@app/session/data/run-in-background';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { FirstViewService } from '@app/shared/data/first-view.service';
import { fullName, relativeIds } from '@common/members';
import { DAY_MS, MINUTE_MS } from '@common/time';
import type { AddressLabel, Contact } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import {
  asyncScheduler,
  BehaviorSubject,
  combineLatest,
  debounceTime,
  delay,
  distinctUntilChanged,
  filter,
  first,
  firstValueFrom,
  map,
  merge,
  type Observable,
  race,
  Subject,
  switchMap,
  throttleTime,
  timer,
} from 'rxjs';
import { ClubMembersService } from './club-members.service';
import { isInIframe, logUnexpectedError, MissingMembersService } from './missing-members.service';
import { StoredContactsService } from './stored-contacts.service';
import { createEmptyAddress, ensureAddress } from './with-address';

/** Two syncs within this time would bring the same data, so the second one is skipped. */
const SYNC_PAUSE_MS = 2000;
/** For a minute after the app has started, other work comes before the first complete sync. */
const START_UP_DURATION_MS = MINUTE_MS;
/** The shortest time between two syncs while the club is open. */
const MIN_RESYNC_INTERVAL_MS = MINUTE_MS;
/** The delay before another attempt if the club's members couldn't be loaded. */
const FAILED_SYNC_RETRY_MS = 10_000;
/** If support staff have fewer contacts than this, the clubs' administrators haven't been loaded yet. */
const MIN_SUPPORT_CONTACTS = 5;
/** The server sends all members if the time of the last sync is -1. */
const FULL_SYNC = -1;
const ARCHIVED_USER_ID = 100;

interface Sync {
  club: string;
  startedAt: number;
  /** The changed members. Undefined if they aren't known, for example after an error. */
  changes: Promise<Contact[] | undefined>;
}

/** Loads the members of the current club, and finds single members. */
export abstract class AddressBook {
  protected readonly socket = inject(WebsocketService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly language = inject(LanguageService);
  protected readonly storedContacts = inject(StoredContactsService);
  protected readonly clubMembers = inject(ClubMembersService);
  private readonly state = inject(AppStateService);
  private readonly basics = inject(ClubBasicsService);
  private readonly firstView = inject(FirstViewService);
  private readonly publishing = inject(EventPublishService);
  protected readonly missingMembers = inject(MissingMembersService);

  /** `start` is when the app started. `ready` is how many milliseconds later the first sync of changes began. */
  readonly addressBook: { start: number; count: number; ready?: number } = { start: Date.now(), count: 0 };

  /** The club's members, or undefined until they have loaded. */
  readonly viewAddressBook: Observable<Contact[] | undefined> = this.storedContacts.contacts;
  private readonly areMembersUsable = this.clubs.createClubState<boolean>();
  private readonly areAllMembersLoaded = this.clubs.createClubState<boolean>();
  readonly isMemberListOpen = new BehaviorSubject(false);
  /** True if a page is waiting for all members. This ends the delay before the first sync. */
  private readonly needsAllMembersNow = this.clubs.createClubState<boolean>();
  private readonly latestClubRecord = this.clubs.createClubState<ClubRecord>();

  /** True while `viewAddressBook` contains the club's members. */
  readonly addressBookReady = observeFlag(this.missingMembers.areMembersVisible);
  /** True as soon as pages may show the members that have loaded so far. The list may still be incomplete. */
  readonly fullAddressBookReady = observeFlag(this.areMembersUsable);
  /** True once the list of members is complete, except for changes since the last sync. */
  readonly full2022AddressBookReady = observeFlag(this.areAllMembersLoaded);
  /** The club's latest record from a sync. Undefined until a sync has brought one. */
  readonly updatedClub: Observable<ClubRecord | undefined> = this.latestClubRecord;

  /** Everybody in the club, including former members. Undefined until this list has been loaded. */
  readonly linkToAllMembers = this.clubMembers.members;
  /** When the last successful sync was sent, or -1 if there was none. */
  lastSyncTime = -1;

  private lastSync?: Sync;

  /** Emits the code of a club whose first complete sync has failed. */
  private readonly failedFirstSyncs = new Subject<string>();

  /** Emits when a member has joined or left a team. The members are then synced. */
  protected readonly teamMembershipsChanged = new Subject<void>();

  private readonly requestedSupportContactIds = new Set<number>();
  private hasLoadedAdministrators = false;

  constructor() {
    this.clubs.currentClubChanges.subscribe(() => this.openCurrentClub());
    this.basics.retry.subscribe(() => this.retryFamily());
    this.storedContacts.rightsChanged.subscribe(() => this.runInBackground(this.syncWithServer(FULL_SYNC)));
    this.syncAfterTeamChanges();
    this.retryFailedFirstSyncs();
    this.syncAfterInterruptions();
    this.mergePushedContacts();
  }

  private openCurrentClub(): void {
    this.missingMembers.forgetRequests();
    this.lastSyncTime = -1;
    this.runInBackground(this.initStoredContacts());
  }

  /** Shows the members that the device has stored, and then syncs them with the server. */
  private async initStoredContacts(): Promise<void> {
    this.missingMembers.areMembersVisible.next(false);
    this.areMembersUsable.next(false);
    await this.waitForClub();
    const { club } = this.currentClub;
    const isFamilyShown = this.firstView.isOpenedAtHome && (await this.loadStoredFamily());
    if (isFamilyShown) {
      await this.firstView.waitBeforeLongLists();
    }
    if (club !== this.currentClub.club) return;

    const hasStoredMembers = await this.storedContacts.loadContacts(isFamilyShown);
    if (hasStoredMembers) {
      this.missingMembers.areMembersVisible.next(true);
      this.basics.familyLoaded.next(true);
      // Without a completed sync, the device may only know some of the members.
      const lastSyncedAt = await this.store.getClubSyncTime(SyncTimeKey.addressBookSyncTime);
      if (lastSyncedAt) {
        this.areAllMembersLoaded.next(true);
      }
    }
    await this.wsSyncAddressBook(hasStoredMembers);

    const isClubStillOpen = club === this.currentClub.club;
    if (!hasStoredMembers || !isClubStillOpen) return;
    if (await this.storedContacts.lacksPaymentDetails()) {
      await this.syncWithServer(FULL_SYNC);
    }
  }

  /**
   * Reads the signed-in person and their children from the device. Home needs nobody else. Returns false if somebody is
   * missing.
   */
  private async loadStoredFamily(): Promise<boolean> {
    const person = await this.storedContacts.readContact(this.account.getCurrentUser().userAccountId);
    if (!person) return false;

    const dependantIds = relativeIds(person.dependants, this.currentClub.addressBookId);
    const dependants = await Promise.all(dependantIds.map((id) => this.storedContacts.readContact(id)));
    const storedDependants = dependants.filter((contact) => contact !== undefined);
    if (storedDependants.length < dependantIds.length) return false;

    this.missingMembers.addContactsOutsideAddressBook([person, ...storedDependants]);
    this.account.processContactIsMe([person]);
    this.basics.familyLoaded.next(true);
    return true;
  }

  private retryFamily(): void {
    const hasFailed = this.basics.familyLoaded.value === false;
    if (hasFailed) {
      this.runInBackground(this.loadFamilyFromServer());
    }
  }

  /** Syncs after somebody has joined or left a team, because their guardians' teams may have changed, too. */
  private syncAfterTeamChanges(): void {
    merge(this.teamMembershipsChanged, this.storedContacts.teamsChanged)
      .pipe(debounceTime(SYNC_PAUSE_MS))
      .subscribe(() => this.runInBackground(this.wsSyncAddressBook(true)));
  }

  private retryFailedFirstSyncs(): void {
    this.failedFirstSyncs
      .pipe(
        switchMap((club) => timer(FAILED_SYNC_RETRY_MS).pipe(map(() => club))),
        filter((club) => club === this.currentClub.club && !this.areAllMembersLoaded.value),
      )
      .subscribe(() => this.runInBackground(this.syncWithServer(FULL_SYNC)));
  }

  /**
   * Syncs when the app returns from the background or is connected again. Also syncs after a refused request, because
   * the signed-in person's role may have changed.
   */
  private syncAfterInterruptions(): void {
    const refusals = this.socket.clubsOfRefusedRequests.pipe(
      filter((club) => club === this.currentClub.club),
    );
    merge(this.state.resumed, refusals, this.socket.reconnected)
      .pipe(
        throttleTime(MIN_RESYNC_INTERVAL_MS, asyncScheduler, { leading: true, trailing: true }),
        // A sync right after the first one would be skipped, so wait for a moment.
        switchMap(() => this.full2022AddressBookReady.pipe(first(Boolean), delay(SYNC_PAUSE_MS))),
      )
      .subscribe(() => this.runInBackground(this.wsSyncAddressBook(true)));
  }

  private mergePushedContacts(): void {
    const methods = ['acceptedUser', 'activateUser', 'labelUser'] as const;
    merge(...methods.map((method) => this.socket.pushes(method)))
      .pipe(filter(({ contact }) => !!this.missingMembers.findKnownContact(contact.userAccountId)))
      .subscribe(({ contact }) => this.missingMembers.pushContactsToMerge([ensureAddress(contact)]));
  }

  private runInBackground(work: Promise<unknown>): void {
    runInBackground(work, 'The address book');
  }

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** Starts the first sync at once, and waits until all members have loaded. */
  async waitForAllMembers(): Promise<void> {
    this.needsAllMembersNow.next(true);
    await firstValueFrom(this.full2022AddressBookReady.pipe(filter(Boolean)));
  }

  watchViewAddressBook(): Observable<Contact[] | undefined> {
    return this.viewAddressBook;
  }

  getViewAddressBook(): Contact[] {
    return this.storedContacts.list;
  }

  /** Emits the signed-in person as soon as their teams in the current club are known. Support staff have no teams. */
  getCurrentUserAddressLabels(): Observable<CurrentUser> {
    return combineLatest([this.account.currentUser, this.account.member]).pipe(
      map(([user, member]) => (user.isSupportUser ? user : member)),
      filter((user) => !!user),
      filter((user) => !!user.isSupportUser || !!user.addressLabels),
      distinctUntilChanged(),
    );
  }

  /**
   * Returns a member from the data that the app has loaded. Requests a missing member in the background. `noFetch`
   * prevents the request.
   */
  getContactSync(userAccountId: number, noFetch = false): Contact | undefined {
    const contact = this.missingMembers.findKnownContact(userAccountId);
    if (contact) return contact;

    const isSignedInPerson = userAccountId === this.account.getCurrentUser().userAccountId;
    const areMembersReady = this.areMembersUsable.value && this.missingMembers.areMembersVisible.value;
    const hasAddressBook = areMembersReady && this.storedContacts.list.length > 0;
    if (isSignedInPerson || (hasAddressBook && !noFetch)) {
      this.missingMembers.queueMissingMember(userAccountId);
    }
    return undefined;
  }

  /** Returns a member if the app has loaded them. Only the signed-in person's own record is requested if it is missing. */
  getLoadedContact(userAccountId: number): Contact | undefined {
    return this.getContactSync(userAccountId, true);
  }

  /** Emits a member's record now and after every change. `members` are additional people to search. */
  getContact(userAccountId: number, members?: Contact[]): Observable<Contact | undefined> {
    return combineLatest([this.viewAddressBook, this.linkToAllMembers]).pipe(
      map(() => this.missingMembers.findKnownContact(userAccountId, members)),
      distinctUntilChanged(),
    );
  }

  /**
   * Returns a list with the member, and requests them from the server if necessary. The list is empty if this fails.
   */
  async getMissingContact(userAccountId: number, forceReload = false): Promise<Contact[]> {
    const knownContact = forceReload ? undefined : this.missingMembers.findKnownContact(userAccountId);
    if (knownContact) return [knownContact];
    return this.missingMembers.loadContacts([userAccountId], { mergeImmediately: forceReload });
  }

  /** Loads a member from the server, even if the app already has them. Returns undefined if this fails. */
  async reloadContact(userAccountId: number): Promise<Contact | undefined> {
    const [contact] = await this.getMissingContact(userAccountId, true);
    return contact;
  }

  /**
   * Loads a member from the server. Returns undefined if there is no such member. Throws an error if the request fails.
   */
  async requestContact(userAccountId: number): Promise<Contact | undefined> {
    const [contact] = await this.missingMembers.requestContacts([userAccountId], { mergeImmediately: true });
    return contact;
  }

  /** Loads members from the server, a limited number with each request. */
  getMissingContactList(userAccountIds: number[], start = 0): Promise<void> {
    return this.missingMembers.getMissingContactList(userAccountIds, start);
  }

  /** Merges members' records that came with other data, at most twice a second. */
  pushContactsToMerge(contacts: Contact[]): void {
    this.missingMembers.pushContactsToMerge(contacts);
  }

  /** Loads the signed-in person and their children. Their teams decide which events and messages concern the person. */
  private async loadFamilyFromServer(): Promise<void> {
    // After a failed attempt, show that the family is loading again.
    const hasFailed = this.basics.familyLoaded.value === false;
    if (hasFailed) {
      this.basics.familyLoaded.next(undefined);
    }
    await this.missingMembers.loadContacts(this.missingMembers.familyIds(), { mergeImmediately: true });
  }

  updateContact(contact: Contact): Promise<void> {
    return this.clubMembers.replaceMember(contact);
  }

  /** Changes a member's teams on this device. Then syncs, because the guardians' teams may have changed, too. */
  async updateAddressLabels(
    userAccountId: number,
    change: (addressLabels: AddressLabel[]) => AddressLabel[],
  ): Promise<void> {
    this.teamMembershipsChanged.next();
    if (!this.getContactSync(userAccountId)) return;

    await this.clubMembers.editMember(userAccountId, (contact) => ({
      ...contact,
      addressLabels: change(contact.addressLabels),
      lastEditedTimestamp: Date.now(),
    }));
  }

  /** Shows a member's new portrait. Pass the contact with its new `portraitSource`. */
  profilePictureUpdate(contact: Contact): Promise<void> {
    return this.clubMembers.replaceMember({
      ...contact,
      localPortraitSource: undefined,
      hasProfileImage: true,
    });
  }

  /** Returns the contact that stands for people whose data was erased. */
  getArchivedUser(): Contact {
    const { addressBookId } = this.currentClub;
    const person = { userAccountId: ARCHIVED_USER_ID, firstName: 'Anonymised', lastName: 'User' };
    return {
      ...createNonMemberContact(person, addressBookId),
      portraitSource: this.clubs.SUPPORT_USER.portraitSource,
      voucherAdministrator: true,
      isSupportUser: true,
    };
  }

  /**
   * Syncs the members, and returns those that have changed. With `fromStore`, only loads the changes since the last
   * sync.
   */
  async wsSyncAddressBook(fromStore: boolean): Promise<Contact[] | undefined> {
    try {
      await this.waitForClub();
      const { club } = this.currentClub;
      let changedSince = FULL_SYNC;
      if (fromStore) {
        const lastSyncedAt = await this.store.getClubSyncTime(SyncTimeKey.addressBookSyncTime);
        changedSince = lastSyncedAt ?? FULL_SYNC;
      }

      const recentSync = this.findRecentSync(club);
      if (recentSync) {
        if (this.storedContacts.list.length) {
          this.areMembersUsable.next(true);
        }
        return await recentSync.changes;
      }

      const changes = this.startSync(changedSince);
      this.lastSync = { club, startedAt: Date.now(), changes };
      return await changes;
    } catch (error) {
      logUnexpectedError(error);
      return undefined;
    }
  }

  private findRecentSync(club: string): Sync | undefined {
    const { lastSync } = this;
    if (lastSync?.club !== club || this.publishing.showPuppet()) return undefined;
    const isRecent = Date.now() - lastSync.startedAt < SYNC_PAUSE_MS;
    return isRecent ? lastSync : undefined;
  }

  private async startSync(changedSince: number): Promise<Contact[] | undefined> {
    if (this.account.isSupportUser()) {
      this.basics.familyLoaded.next(true);
      return this.loadClubAdministrators();
    }
    if (changedSince === FULL_SYNC || this.publishing.showPuppet()) {
      return this.loadFamilyThenEverybody(changedSince);
    }

    this.addressBook.ready ??= Date.now() - this.addressBook.start;
    this.areMembersUsable.next(true);
    if (!isInIframe()) return this.syncWithServer(changedSince);

    await this.getMeAndDependantsFresh();
    return undefined;
  }

  /** Loads the people whom support staff can see: the administrators of clubs that were active recently. */
  private async loadClubAdministrators(): Promise<undefined> {
    const hasContacts =
      this.areAllMembersLoaded.value && this.storedContacts.list.length > MIN_SUPPORT_CONTACTS;
    if (this.hasLoadedAdministrators || hasContacts) return;

    this.hasLoadedAdministrators = true;
    const lastActive = Date.now() - this.account.lastActive * DAY_MS;
    try {
      const { clubAdministators } = await this.socket.request('allClubAdministrators', { lastActive });
      await this.toasts.presentToast(`${clubAdministators.length} Admins Loaded`);
      const contacts = clubAdministators.map((administrator) => ({
        ...createNonMemberContact(administrator, administrator.addressBookId),
        isAdmin: true,
      }));
      await this.storedContacts.mergeContacts(contacts);
      this.missingMembers.areMembersVisible.next(true);
      this.areMembersUsable.next(true);
      this.areAllMembersLoaded.next(true);
    } catch (error) {
      await this.showRequestError(error);
    }
  }

  /**
   * Loads the signed-in person's family, and then all other members. An automated browser that makes pictures needs
   * only the family.
   */
  private async loadFamilyThenEverybody(changedSince: number): Promise<Contact[] | undefined> {
    if (!this.account.getCurrentUser().userAccountId) return undefined;

    this.runInBackground(this.loadFamilyFromServer());
    const isPuppet = this.publishing.showPuppet();
    const isAppStarting = Date.now() - this.addressBook.start < START_UP_DURATION_MS;
    if (isAppStarting || isPuppet) {
      this.missingMembers.areMembersVisible.next(true);
      this.areMembersUsable.next(true);
    }
    if (isPuppet) return undefined;

    const { club } = this.currentClub;
    await this.letOtherWorkPass(isAppStarting ? 5000 : SYNC_PAUSE_MS);
    if (club !== this.currentClub.club) return undefined;
    return this.syncWithServer(changedSince);
  }

  private async getMeAndDependantsFresh(): Promise<void> {
    await this.missingMembers.getMissingContactList(this.missingMembers.familyIds());
    this.areAllMembersLoaded.next(true);
  }

  /** Waits until a page needs the members, but no longer than `maxDelay`. */
  private async letOtherWorkPass(maxDelay: number): Promise<void> {
    const isPageWaiting = merge(this.isMemberListOpen, this.needsAllMembersNow).pipe(filter(Boolean));
    await firstValueFrom(race(timer(maxDelay), isPageWaiting));
  }

  /** Loads somebody to whom support staff want to write, even if this was already tried. */
  loadSupportContactNow(userAccountId: number): Promise<void> {
    return this.getMissingSupportContact(userAccountId, true);
  }

  /** Loads somebody to whom support staff want to write. `force` repeats an earlier request. */
  async getMissingSupportContact(targetUserAccountId: number, force = false): Promise<void> {
    if (!this.account.isSupportUser() || !this.areAllMembersLoaded.value) return;

    const hasAdministrators = this.storedContacts.list.length >= MIN_SUPPORT_CONTACTS;
    const canLoadWithoutThem = this.missingMembers.areMembersVisible.value && force;
    if (!hasAdministrators && !canLoadWithoutThem) return;
    if (this.requestedSupportContactIds.has(targetUserAccountId) && !force) return;

    this.requestedSupportContactIds.add(targetUserAccountId);
    try {
      const { contact } = await this.socket.request('getSupportContact', { targetUserAccountId });
      this.missingMembers.pushContactsToMerge([createNonMemberContact(contact, contact.addressBookId)]);
      this.areAllMembersLoaded.next(true);
    } catch (error) {
      await this.showRequestError(error);
    }
  }

  /** Shows the reason if a request has failed. Throws all other errors again. */
  private async showRequestError(error: unknown): Promise<void> {
    if (!(error instanceof RequestError)) throw error;
    if (isWorthReporting(error)) {
      await this.toasts.presentToast(error.message);
    }
  }

  /** Loads the members that have changed since a time. Returns undefined if this fails. */
  private async syncWithServer(changedSince: number): Promise<Contact[] | undefined> {
    const sentAt = Date.now();
    const { club } = this.currentClub;
    try {
      const { updatedClub, ...answer } = await this.socket.request(
        'syncAddressBook',
        { syncTimestamp: changedSince, timezoneOffset: 0 },
        { noDuplicates: true },
      );
      const contacts = answer.contacts.map(ensureAddress);
      this.lastSyncTime = sentAt;
      if (updatedClub) {
        this.account.updateClub(updatedClub, this.currentClub.club);
        this.latestClubRecord.next(updatedClub);
      }
      await this.missingMembers.mergeServerContacts(contacts);
      this.missingMembers.areMembersVisible.next(true);
      this.areMembersUsable.next(true);
      this.areAllMembersLoaded.next(true);
      this.basics.familyLoaded.next(true);

      const changedRecords = updatedClub ? [...contacts, updatedClub] : contacts;
      await this.storeSyncTime(changedRecords, changedSince, sentAt);
      return contacts.filter((contact) => contact.lastEditedTimestamp > changedSince);
    } catch (error) {
      this.handleFailedSync(error, club);
      return undefined;
    }
  }

  /**
   * Stores the time from which the next sync continues. The device's clock may be fast, so the time comes from the
   * server's data.
   */
  private async storeSyncTime(
    changedRecords: readonly { lastEditedTimestamp: number }[],
    changedSince: number,
    sentAt: number,
  ): Promise<void> {
    let lastChangeAt = changedSince;
    for (const { lastEditedTimestamp } of changedRecords) {
      lastChangeAt = Math.max(lastChangeAt, lastEditedTimestamp);
    }
    const syncedUntil = lastChangeAt > 0 ? Math.min(lastChangeAt, sentAt) : sentAt;
    await this.store.storeClubSyncTime(SyncTimeKey.addressBookSyncTime, syncedUntil);
    if (changedSince === FULL_SYNC) {
      await this.store.setClubSyncTime(SyncTimeKey.wholeAddressBookTime);
    }
  }

  private handleFailedSync(error: unknown, club: string): void {
    const hasLeftClub =
      error instanceof RequestError && error.serverMessage.includes('no active address link');
    const isFirstSyncMissing = club === this.currentClub.club && !this.areAllMembersLoaded.value;
    if (hasLeftClub) {
      this.runInBackground(this.account.getFreshUserDetails());
    } else if (isFirstSyncMissing) {
      this.failedFirstSyncs.next(club);
    }
    logUnexpectedError(error);
  }

  private waitForClub(): Promise<boolean> {
    return firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
  }
}

/** Emits false until the state is true. */
function observeFlag(state: BehaviorSubject<boolean | undefined>): Observable<boolean> {
  return state.pipe(map(Boolean), distinctUntilChanged());
}

/** Creates a contact for somebody outside the club, so that people can write to them. */
export function createNonMemberContact(
  person: Partial<Contact> & Pick<Contact, 'userAccountId' | 'firstName' | 'lastName'>,
  addressBookId: number,
): Contact {
  return {
    email: '',
    dob: null,
    gender: '',
    occupation: '',
    portraitSource: '',
    hasProfileImage: false,
    dependants: {},
    guardians: {},
    voucherAdministrator: false,
    lastActiveTimestamp: -1,
    lastEditedTimestamp: -1,
    registered: -1,
    deleted: -1,
    ...person,
    fullName: fullName(person),
    addressBookId,
    addressLabels: [],
    mobiles: [],
    address: createEmptyAddress(addressBookId),
  };
}
