import { inject } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { runInBackground } from '@app/session/data/quietly';
import { isWorthReporting } from '@app/session/data/request-error';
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
import { StoredContactsService } from './stored-contacts.service';
import { noAddress, withAddress } from './with-address';

/** Within this many milliseconds, a second sync would find nothing new. */
const SYNC_PAUSE = 2000;
/** For this many milliseconds after the start, other work comes before the first complete sync. */
const START_UP = MINUTE_MS;
/** The delay in milliseconds before an unknown person is requested again, because they may not exist. */
const ASK_AGAIN = MINUTE_MS;
/** The shortest time between two syncs while the club is open, in milliseconds. */
const LOOK_AGAIN = MINUTE_MS;
/** The delay in milliseconds before another attempt if the club's members couldn't be loaded. */
const TRY_AGAIN = 10_000;
/** How many missing members are requested together. */
const BATCH = 50;

const framed = () => window.self !== window.top;

/** Loads the members of the current club, and finds single ones. */
export abstract class AddressBook {
  protected readonly wss = inject(WebsocketService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly language = inject(LanguageService);
  protected readonly stored = inject(StoredContactsService);
  protected readonly clubMembers = inject(ClubMembersService);
  private readonly state = inject(AppStateService);
  private readonly basics = inject(ClubBasicsService);
  private readonly firstView = inject(FirstViewService);
  private readonly publishing = inject(EventPublishService);

  /**
   * When the app started. Other services use this time as well. `ready` is how many milliseconds later the first sync
   * of changes began.
   */
  readonly addressBook: { start: number; count: number; ready?: number } = { start: Date.now(), count: 0 };

  /** The club's members, or undefined until they are known. */
  readonly viewAddressBook: Observable<Contact[] | undefined> = this.stored.contacts;

  private readonly ready = this.clubs.createClubState<boolean>();
  private readonly fullReady = this.clubs.createClubState<boolean>();
  private readonly complete = this.clubs.createClubState<boolean>();
  /** True while the person is looking at the list of members. */
  readonly awaited = new BehaviorSubject(false);
  /** True if a page of the current club needs all members at once. */
  private readonly hurried = this.clubs.createClubState<boolean>();
  private readonly clubUpdate = this.clubs.createClubState<ClubRecord>();

  /** True while `viewAddressBook` contains the club's members. */
  readonly addressBookReady = flag(this.ready);
  /** True when the members can be used, although a sync may still be running. */
  readonly fullAddressBookReady = flag(this.fullReady);
  /** True when nearly all members have been loaded. */
  readonly full2022AddressBookReady = flag(this.complete);
  /** The club's record, if a sync has brought a newer one. */
  readonly updatedClub: Observable<ClubRecord | undefined> = this.clubUpdate;

  /** All members, if an administrator has loaded them. They are searched after the address book. */
  readonly linkToAllMembers = this.clubMembers.members;
  /** When the last successful sync was sent, or -1 if there was none. */
  lastSyncTime = -1;

  private syncing?: { club: string; at: number; changes: Promise<Contact[] | undefined> };

  /** People who were requested but aren't in the address book, such as former members in a chat. */
  private readonly strangers = this.clubs.createClubState<Map<number, Contact>>();
  private readonly asked = new Map<number, number>();
  private readonly missing = new Set<number>();
  private fetching = false;

  private readonly arrived = new Map<number, Contact>();
  private readonly arrivals = new Subject<void>();

  /** Emits the code of a club whose first complete sync has failed. */
  private readonly failures = new Subject<string>();

  /** Emits when a member has joined or left a team, because their guardians may have moved with them. */
  protected readonly familyMoved = new Subject<void>();

  private readonly askedSupport = new Set<number>();
  private loadedAdministrators = false;

  constructor() {
    this.clubs.currentClubChanges.subscribe(() => {
      this.asked.clear();
      this.missing.clear();
      this.arrived.clear();
      this.lastSyncTime = -1;
      runInBackground(this.initStoredContacts(), 'The address book');
    });
    this.basics.retry.subscribe(() => {
      if (this.basics.familyLoaded.value === false) {
        runInBackground(this.askForFamily(), 'The address book');
      }
    });
    this.arrivals
      .pipe(throttleTime(500, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => runInBackground(this.mergeArrived(), 'The address book'));
    this.stored.rightsChanged.subscribe(() => runInBackground(this.sync(-1), 'The address book'));
    // When somebody joins a team, its other members have to be loaded.
    merge(this.familyMoved, this.stored.teamsChanged)
      .pipe(debounceTime(SYNC_PAUSE))
      .subscribe(() => runInBackground(this.wsSyncAddressBook(true), 'The address book'));
    this.failures
      .pipe(
        switchMap((club) => timer(TRY_AGAIN).pipe(map(() => club))),
        filter((club) => club === this.currentClub.club && !this.complete.value),
      )
      .subscribe(() => runInBackground(this.sync(-1), 'The address book'));
    // In the background or without a connection, the app may have missed changes. And if a request is refused, the
    // person's role in the club may have changed.
    const isRefused = this.wss.clubsOfRefusedRequests.pipe(filter((club) => club === this.currentClub.club));
    merge(this.state.resumed, isRefused, this.wss.reconnected)
      .pipe(
        throttleTime(LOOK_AGAIN, asyncScheduler, { leading: true, trailing: true }),
        // The first sync may have ended just before this.
        switchMap(() => this.full2022AddressBookReady.pipe(first(Boolean), delay(SYNC_PAUSE))),
      )
      .subscribe(() => runInBackground(this.wsSyncAddressBook(true), 'The address book'));
    const news = ['acceptedUser', 'activateUser', 'labelUser'] as const;
    merge(...news.map((method) => this.wss.pushes(method)))
      .pipe(filter(({ contact }) => !!this.find(contact.userAccountId)))
      .subscribe(({ contact }) => this.pushContactsToMerge([withAddress(contact)]));
  }

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** Waits until all members of the club are known. They are then loaded before other work. */
  async whole(): Promise<void> {
    this.hurried.next(true);
    await firstValueFrom(this.full2022AddressBookReady.pipe(filter(Boolean)));
  }

  watchViewAddressBook(): Observable<Contact[] | undefined> {
    return this.viewAddressBook;
  }

  getViewAddressBook(): Contact[] {
    return this.stored.list;
  }

  /** Emits the signed-in person as soon as their teams in the current club are known. Support staff have none there. */
  getCurrentUserAddressLabels(): Observable<CurrentUser> {
    return combineLatest([this.account.currentUser, this.account.member]).pipe(
      map(([user, member]) => (user.isSupportUser ? user : member)),
      filter((user) => !!user),
      filter(({ isSupportUser, addressLabels }) => !!isSupportUser || !!addressLabels),
      distinctUntilChanged(),
    );
  }

  /**
   * Finds a member. An unknown one is requested from the server and appears in `viewAddressBook` later, unless
   * `noFetch` is set.
   */
  getContactSync(userAccountId: number, noFetch = false): Contact | undefined {
    const contact = this.find(userAccountId);
    if (contact) return contact;
    const usable = this.fullReady.value && this.ready.value && this.stored.list.length > 0;
    if (userAccountId === this.account.getCurrentUser().userAccountId || (usable && !noFetch)) {
      this.fetchLater(userAccountId);
    }
    return undefined;
  }

  /** Emits the contact now and after every change. `members` is searched, too. */
  getContact(userAccountId: number, members?: Contact[]): Observable<Contact | undefined> {
    return combineLatest([this.viewAddressBook, this.linkToAllMembers]).pipe(
      map(() => this.find(userAccountId, members)),
      distinctUntilChanged(),
    );
  }

  /**
   * Loads a member from the server if they are unknown, or if the copy has to be `fresh`. Returns an empty list if this
   * fails.
   */
  async getMissingContact(userAccountId: number, fresh = false): Promise<Contact[]> {
    const known = fresh ? undefined : this.find(userAccountId);
    return known ? [known] : this.fetch([userAccountId], fresh);
  }

  /**
   * Loads a member from the server. Undefined means that there is no such member. If the server doesn't answer, it
   * throws an error.
   */
  async readContact(userAccountId: number): Promise<Contact | undefined> {
    const [contact] = await this.ask([userAccountId], true);
    return contact;
  }

  /** Loads members from the server again, in groups of limited size. */
  async getMissingContactList(userAccountIds: number[], start = 0): Promise<void> {
    const left = new Set(userAccountIds.slice(start));
    while (left.size) {
      const lot = [...left].slice(0, BATCH);
      await this.fetch(lot);
      for (const id of lot) {
        left.delete(id);
      }
    }
  }

  /** Loads the person and their children. Their teams decide what concerns the person. */
  private async askForFamily(): Promise<void> {
    // If the family is already known, it stays visible while it is loaded again.
    if (this.basics.familyLoaded.value === false) {
      this.basics.familyLoaded.next(undefined);
    }
    await this.fetch(this.familyIds(), true);
  }

  /** Merges contacts that came with other data. All those that arrive within half a second are merged together. */
  pushContactsToMerge(contacts: Contact[]): void {
    // Only the latest record of each member is merged.
    for (const contact of contacts) {
      this.arrived.delete(contact.userAccountId);
      this.arrived.set(contact.userAccountId, contact);
    }
    this.arrivals.next();
  }

  /**
   * Merges contacts from the server's latest answer. They are visible when this resolves, and older copies that still
   * wait are dropped.
   */
  protected async take(contacts: readonly Contact[]): Promise<void> {
    for (const { userAccountId } of contacts) {
      this.arrived.delete(userAccountId);
    }
    await this.clubMembers.change(contacts);
    const strangers = contacts.filter(({ userAccountId }) => !this.stored.get(userAccountId));
    if (!strangers.length) return;

    const known = [...(this.strangers.value ?? [])];
    this.strangers.next(new Map([...known, ...strangers.map((one) => [one.userAccountId, one] as const)]));
    this.stored.show((contact) => contact);
  }

  updateContact(contact: Contact): Promise<void> {
    return this.clubMembers.replace(contact);
  }

  /**
   * Changes the teams of a member. An unknown member is loaded instead. Guardians join and leave a team with their
   * child, so the next sync updates them.
   */
  async changePlaces(
    userAccountId: number,
    change: (places: AddressLabel[]) => AddressLabel[],
  ): Promise<void> {
    this.familyMoved.next();
    if (!this.getContactSync(userAccountId)) return;
    await this.clubMembers.edit(userAccountId, (contact) => ({
      ...contact,
      addressLabels: change(contact.addressLabels),
      lastEditedTimestamp: Date.now(),
    }));
  }

  /** Shows a member's new portrait. Pass the contact with its new `portraitSource`. */
  profilePictureUpdate(contact: Contact): Promise<void> {
    return this.clubMembers.replace({ ...contact, localPortraitSource: undefined, hasProfileImage: true });
  }

  /** Stands for people whose data was erased. */
  getArchivedUser(): Contact {
    const { addressBookId } = this.currentClub;
    return {
      ...outsider({ userAccountId: 100, firstName: 'Anonymised', lastName: 'User' }, addressBookId),
      portraitSource: this.clubs.SUPPORT_USER.portraitSource,
      voucherAdministrator: true,
      isSupportUser: true,
    };
  }

  /**
   * Syncs the members. With `fromStore`, it only loads what has changed since the last sync. Returns the changed
   * members, or undefined if they can't be known.
   */
  async wsSyncAddressBook(fromStore: boolean): Promise<Contact[] | undefined> {
    try {
      await this.clubLoaded();
      const { club } = this.currentClub;
      const since = fromStore ? await this.store.getClubSyncTime(SyncTimeKey.addressBookSyncTime) : undefined;
      const { syncing } = this;
      if (syncing?.club === club && Date.now() - syncing.at < SYNC_PAUSE && !this.publishing.showPuppet()) {
        if (this.stored.list.length) {
          this.fullReady.next(true);
        }
        return await syncing.changes;
      }
      const changes = this.start(since ?? -1);
      this.syncing = { club, at: Date.now(), changes };
      return await changes;
    } catch (error) {
      return this.giveUp(error);
    }
  }

  /** Loads a person to whom support staff write. Each person is requested only once, unless `force` is set. */
  async getMissingSupportContact(targetUserAccountId: number, force = false): Promise<void> {
    const few = this.stored.list.length < 5;
    if (!this.account.isSupportUser() || !this.complete.value || (few && (!this.ready.value || !force)))
      return;
    if (this.askedSupport.has(targetUserAccountId) && !force) return;
    this.askedSupport.add(targetUserAccountId);
    try {
      const { contact } = await this.wss.request('getSupportContact', { targetUserAccountId });
      this.pushContactsToMerge([outsider(contact, contact.addressBookId)]);
      this.complete.next(true);
    } catch (error) {
      if (error instanceof RequestError) {
        if (isWorthReporting(error)) {
          await this.toasts.presentToast(error.message);
        }
      } else {
        throw error;
      }
    }
  }

  protected find(userAccountId: number, members?: Contact[]): Contact | undefined {
    const isAsked = (contact: Contact) => contact.userAccountId === userAccountId;
    return (
      this.stored.get(userAccountId) ??
      members?.find(isAsked) ??
      this.clubMembers.list?.find(isAsked) ??
      this.strangers.value?.get(userAccountId)
    );
  }

  /** Requests members and merges them. People whom the server doesn't know are missing from the result. */
  private async ask(userAccountIds: number[], atOnce: boolean): Promise<Contact[]> {
    for (const id of userAccountIds) {
      this.asked.set(id, Date.now());
    }
    const { addressBookId } = this.currentClub;
    const answer = await this.wss.request('getContacts', { addressBookId, userAccountIds });
    const contacts = answer.contacts.map(withAddress);
    if (atOnce) {
      runInBackground(this.takeAtOnce(contacts), 'The address book');
    } else {
      this.pushContactsToMerge(contacts);
    }
    return contacts;
  }

  /** Like `ask()`, but returns an empty list if the request fails. */
  private async fetch(userAccountIds: number[], atOnce = false): Promise<Contact[]> {
    try {
      return await this.ask(userAccountIds, atOnce);
    } catch (error) {
      const unknown = this.familyIds().filter((id) => !this.stored.get(id));
      if (isWorthReporting(error) && unknown.some((id) => userAccountIds.includes(id))) {
        this.basics.familyLoaded.next(false);
      }
      return this.giveUp(error) ?? [];
    }
  }

  private async takeAtOnce(contacts: readonly Contact[]): Promise<void> {
    await this.take(contacts);
    this.ready.next(true);
    const { userAccountId } = this.account.getCurrentUser();
    if (contacts.some((contact) => contact.userAccountId === userAccountId)) {
      this.basics.familyLoaded.next(true);
    }
  }

  private fetchLater(userAccountId: number): void {
    if (Date.now() - (this.asked.get(userAccountId) ?? 0) < ASK_AGAIN) return;

    this.asked.set(userAccountId, Date.now());
    this.missing.add(userAccountId);
    if (this.fetching) return;

    this.fetching = true;
    // A list that is being rendered needs many unknown members at once.
    queueMicrotask(async () => {
      while (this.missing.size) {
        const ids = [...this.missing];
        this.missing.clear();
        await this.getMissingContactList(ids);
      }
      this.fetching = false;
    });
  }

  private async mergeArrived(): Promise<void> {
    const contacts = [...this.arrived.values()];
    this.arrived.clear();
    if (!contacts.length) return;

    await this.take(contacts);
    this.ready.next(true);
    if (!this.account.isSupportUser() || framed()) return;

    const [only] = contacts;
    const who = contacts.length > 1 ? contacts.length : `${only?.firstName} ${only?.lastName}`;
    await this.toasts.presentToast(`Added ${who} contacts to address Book`);
  }

  private async initStoredContacts(): Promise<void> {
    this.ready.next(false);
    this.fullReady.next(false);
    await this.clubLoaded();
    const { club } = this.currentClub;
    const isMeKnown = this.firstView.isHome && (await this.loadFamily());
    if (isMeKnown) {
      await this.firstView.passed();
    }
    if (club !== this.currentClub.club) return;

    const found = await this.stored.load(isMeKnown);
    if (found) {
      this.ready.next(true);
      this.basics.familyLoaded.next(true);
      // The device may have stored single members before the first complete sync.
      const synced = await this.store.getClubSyncTime(SyncTimeKey.addressBookSyncTime);
      if (synced) {
        this.complete.next(true);
      }
    }
    await this.wsSyncAddressBook(found);
    const isStill = found && club === this.currentClub.club;
    if (isStill && (await this.stored.lacksMoney())) {
      await this.sync(-1);
    }
  }

  /**
   * Reads only the person's family from the device, because home needs nobody else. Returns false if one of them is
   * missing.
   */
  private async loadFamily(): Promise<boolean> {
    const me = await this.stored.read(this.account.getCurrentUser().userAccountId);
    if (!me) return false;

    const children = relativeIds(me.dependants, this.currentClub.addressBookId);
    const family = [me, ...(await Promise.all(children.map((id) => this.stored.read(id))))];
    if (family.includes(undefined)) return false;

    const known = family.flatMap((one) => (one ? [[one.userAccountId, one] as const] : []));
    this.strangers.next(new Map([...(this.strangers.value ?? []), ...known]));
    this.account.processContactIsMe([me]);
    this.basics.familyLoaded.next(true);
    return true;
  }

  private async start(since: number): Promise<Contact[] | undefined> {
    if (this.account.isSupportUser()) {
      this.basics.familyLoaded.next(true);
      return this.doClubAdmins();
    }

    const { userAccountId } = this.account.getCurrentUser();
    if (since === -1 || this.publishing.showPuppet()) {
      if (!userAccountId) return undefined;
      runInBackground(this.askForFamily(), 'The address book');
      const starting = Date.now() - this.addressBook.start < START_UP;
      if (starting || this.publishing.showPuppet()) {
        this.ready.next(true);
        this.fullReady.next(true);
      }
      if (this.publishing.showPuppet()) return undefined;
      const { club } = this.currentClub;
      // Other work at the start comes first, unless a page is waiting for the members.
      const asked = merge(this.awaited, this.hurried).pipe(filter(Boolean));
      await firstValueFrom(race(timer(starting ? 5000 : SYNC_PAUSE), asked));
      return club === this.currentClub.club ? this.sync(since) : undefined;
    }

    this.addressBook.ready ??= Date.now() - this.addressBook.start;
    this.fullReady.next(true);
    if (!framed()) return this.sync(since);

    await this.getMeAndDependantsFresh();
    return undefined;
  }

  private async getMeAndDependantsFresh(): Promise<void> {
    await this.getMissingContactList(this.familyIds());
    this.complete.next(true);
  }

  private familyIds(): number[] {
    const { userAccountId, dependants } = this.account.getCurrentUser();
    return [userAccountId, ...relativeIds(dependants, this.currentClub.addressBookId)];
  }

  private async sync(syncTimestamp: number): Promise<Contact[] | undefined> {
    const sent = Date.now();
    const { club } = this.currentClub;
    try {
      const { updatedClub, ...answer } = await this.wss.request(
        'syncAddressBook',
        { syncTimestamp, timezoneOffset: 0 },
        { noDuplicates: true },
      );
      const contacts = answer.contacts.map(withAddress);
      this.lastSyncTime = sent;
      if (updatedClub) {
        this.account.updateClub(updatedClub, this.currentClub.club);
        this.clubUpdate.next(updatedClub);
      }
      await this.take(contacts);
      this.ready.next(true);
      this.fullReady.next(true);
      this.complete.next(true);
      this.basics.familyLoaded.next(true);
      // The stored time comes from the server's data. If the device's clock were fast, its own time would hide the next
      // changes.
      const edited = [...contacts, ...(updatedClub ? [updatedClub] : [])].reduce(
        (latest, { lastEditedTimestamp }) => Math.max(latest, lastEditedTimestamp),
        syncTimestamp,
      );
      const known = edited > 0 ? Math.min(edited, sent) : sent;
      await this.store.setClubSyncTime(SyncTimeKey.addressBookSyncTime, false, known);
      if (syncTimestamp === -1) {
        await this.store.setClubSyncTime(SyncTimeKey.wholeAddressBookTime);
      }
      return contacts.filter(({ lastEditedTimestamp }) => lastEditedTimestamp > syncTimestamp);
    } catch (error) {
      const isOut = error instanceof RequestError && error.serverMessage.includes('no active address link');
      if (isOut) {
        runInBackground(this.account.getFreshUserDetails(), 'The address book');
      } else if (club === this.currentClub.club && !this.complete.value) {
        this.failures.next(club);
      }
      return this.giveUp(error);
    }
  }

  /** Support staff see the administrators of clubs that were active recently. */
  private async doClubAdmins(): Promise<undefined> {
    if (this.loadedAdministrators || (this.complete.value && this.stored.list.length > 5)) return;
    this.loadedAdministrators = true;
    const lastActive = Date.now() - this.account.lastActive * DAY_MS;
    try {
      const { clubAdministators } = await this.wss.request('allClubAdministrators', { lastActive });
      await this.toasts.presentToast(`${clubAdministators.length} Admins Loaded`);
      await this.stored.merge(
        clubAdministators.map((contact) => ({ ...outsider(contact, contact.addressBookId), isAdmin: true })),
      );
      this.ready.next(true);
      this.fullReady.next(true);
      this.complete.next(true);
    } catch (error) {
      if (error instanceof RequestError) {
        if (isWorthReporting(error)) {
          await this.toasts.presentToast(error.message);
        }
      } else {
        throw error;
      }
    }
  }

  private clubLoaded(): Promise<boolean> {
    return firstValueFrom(this.store.clubIsLoaded.pipe(filter(Boolean)));
  }

  /** Ends a failed sync. If the server has refused it or the club has changed, there is simply nothing new. */
  private giveUp(error: unknown): undefined {
    if (!(error instanceof RequestError)) {
      console.error('The address book failed', error);
    }
  }
}

function flag(held: BehaviorSubject<boolean | undefined>): Observable<boolean> {
  return held.pipe(map(Boolean), distinctUntilChanged());
}

/** Creates a contact for somebody who isn't a member of the club, but to whom people can write. */
export function outsider(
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
    address: noAddress(addressBookId),
  };
}
