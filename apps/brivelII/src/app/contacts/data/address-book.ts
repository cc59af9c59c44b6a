import { inject } from '@angular/core';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { quietly } from '@app/session/data/quietly';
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

/** A second sync within this time would bring nothing. */
const SYNC_PAUSE = 2000;
/** So long after the start, other work goes before the first whole sync. */
const START_UP = MINUTE_MS;
/** Nobody is asked for again sooner: who is unknown may stay so. */
const ASK_AGAIN = MINUTE_MS;
/** Between two looks at what changed in the club while it is open. */
const LOOK_AGAIN = MINUTE_MS;
/** How long after a failure the club's members are asked for again, while nobody has them yet. */
const TRY_AGAIN = 10_000;
/** So many missing members are asked for together. */
const BATCH = 50;

const framed = () => window.self !== window.top;

/** The members of the current club: their sync, and who is who. */
export abstract class AddressBook {
  protected readonly wss = inject(WebsocketService);
  protected readonly store = inject(StoreWorkerAdapterService);
  protected readonly account = inject(UserAccountService);
  protected readonly clubs = inject(ClubService);
  protected readonly toasts = inject(ToastService);
  protected readonly language = inject(LanguageService);
  protected readonly stored = inject(StoredContactsService);
  protected readonly everybody = inject(ClubMembersService);
  private readonly state = inject(AppStateService);
  private readonly basics = inject(ClubBasicsService);
  private readonly firstView = inject(FirstViewService);
  private readonly publishing = inject(EventPublishService);

  /** The start of the app, from which others count, too. `ready` is when the first sync of changes began. */
  readonly addressBook: { start: number; count: number; ready?: number } = { start: Date.now(), count: 0 };

  /** The club's members; undefined until they are known. */
  readonly viewAddressBook: Observable<Contact[] | undefined> = this.stored.contacts;

  private readonly ready = this.clubs.createClubState<boolean>();
  private readonly fullReady = this.clubs.createClubState<boolean>();
  private readonly complete = this.clubs.createClubState<boolean>();
  /** True while somebody looks at the list of members. */
  readonly awaited = new BehaviorSubject(false);
  /** A screen of the current club needs everybody. */
  private readonly hurried = this.clubs.createClubState<boolean>();
  private readonly clubUpdate = this.clubs.createClubState<ClubRecord>();

  /** True while `viewAddressBook` holds the club's members. */
  readonly addressBookReady = flag(this.ready);
  /** True once the book can be worked with, though a sync may still run. */
  readonly fullAddressBookReady = flag(this.fullReady);
  /** True once the book is substantially complete. */
  readonly full2022AddressBookReady = flag(this.complete);
  /** The club's record, when a sync brought a newer one. */
  readonly updatedClub: Observable<ClubRecord | undefined> = this.clubUpdate;

  /** Everybody, once an administrator has loaded them; looked through after the address book. */
  readonly linkToAllMembers = this.everybody.members;
  /** When the last sync that was answered was sent; -1 for never. */
  lastSyncTime = -1;

  private syncing?: { club: string; at: number; changes: Promise<Contact[] | undefined> };

  /** People who were asked for but don't belong into the book, such as former members in a chat. */
  private readonly strangers = this.clubs.createClubState<Map<number, Contact>>();
  private readonly asked = new Map<number, number>();
  private readonly missing = new Set<number>();
  private fetching = false;

  private readonly arrived = new Map<number, Contact>();
  private readonly arrivals = new Subject<void>();

  /** A first whole sync failed, of the club with this name. */
  private readonly failures = new Subject<string>();

  /** A member came to a team or left one, and may have taken others along. */
  protected readonly familyMoved = new Subject<void>();

  private readonly askedSupport = new Set<number>();
  private loadedAdministrators = false;

  constructor() {
    this.clubs.currentClubChanges.subscribe(() => {
      this.asked.clear();
      this.missing.clear();
      this.arrived.clear();
      this.lastSyncTime = -1;
      quietly(this.initStoredContacts(), 'The address book');
    });
    this.basics.retry.subscribe(() => {
      if (this.basics.family.value === false) {
        quietly(this.askForFamily(), 'The address book');
      }
    });
    this.arrivals
      .pipe(throttleTime(500, asyncScheduler, { leading: true, trailing: true }))
      .subscribe(() => quietly(this.mergeArrived(), 'The address book'));
    this.stored.rightsChanged.subscribe(() => quietly(this.sync(-1), 'The address book'));
    // Whoever comes to a team wants to know who else is there.
    merge(this.familyMoved, this.stored.teamsChanged)
      .pipe(debounceTime(SYNC_PAUSE))
      .subscribe(() => quietly(this.wsSyncAddressBook(true), 'The address book'));
    this.failures
      .pipe(
        switchMap((club) => timer(TRY_AGAIN).pipe(map(() => club))),
        filter((club) => club === this.currentClub.club && !this.complete.value),
      )
      .subscribe(() => quietly(this.sync(-1), 'The address book'));
    // Much may have changed meanwhile; and who is told no may no longer be what they were in the club.
    const isRefused = this.wss.refusals.pipe(filter((club) => club === this.currentClub.club));
    merge(this.state.resumed, isRefused, this.wss.reconnected)
      .pipe(
        throttleTime(LOOK_AGAIN, asyncScheduler, { leading: true, trailing: true }),
        // The sync of the start may have been answered just before.
        switchMap(() => this.full2022AddressBookReady.pipe(first(Boolean), delay(SYNC_PAUSE))),
      )
      .subscribe(() => quietly(this.wsSyncAddressBook(true), 'The address book'));
    const news = ['acceptedUser', 'activateUser', 'labelUser'] as const;
    merge(...news.map((method) => this.wss.pushes(method)))
      .pipe(filter(({ contact }) => !!this.find(contact.userAccountId)))
      .subscribe(({ contact }) => this.pushContactsToMerge([withAddress(contact)]));
  }

  get currentClub(): ClubRecord {
    return this.clubs.getCurrentClub();
  }

  /** Waits until all members of the club are known, which then doesn't wait for other work. */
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

  /** The signed-in person with their places in the current club, once it has told. Support staff come without any. */
  getCurrentUserAddressLabels(): Observable<CurrentUser> {
    return combineLatest([this.account.currentUser, this.account.member]).pipe(
      map(([user, member]) => (user.isSupportUser ? user : member)),
      filter((user) => !!user),
      filter(({ isSupportUser, addressLabels }) => !!isSupportUser || !!addressLabels),
      distinctUntilChanged(),
    );
  }

  /** Who is not known is asked for, and comes with `viewAddressBook`, unless `noFetch` is set. */
  getContactSync(userAccountId: number, noFetch = false): Contact | undefined {
    const contact = this.find(userAccountId);
    if (contact) return contact;
    const usable = this.fullReady.value && this.ready.value && this.stored.list.length > 0;
    if (userAccountId === this.account.getCurrentUser().userAccountId || (usable && !noFetch)) {
      this.fetchLater(userAccountId);
    }
    return undefined;
  }

  /** The contact, now and after every change; looked up in the given list, too. */
  getContact(userAccountId: number, members?: Contact[]): Observable<Contact | undefined> {
    return combineLatest([this.viewAddressBook, this.linkToAllMembers]).pipe(
      map(() => this.find(userAccountId, members)),
      distinctUntilChanged(),
    );
  }

  /** Asks the server for a member, also for one who is known when the copy must be `fresh`. Answers nobody on a failure. */
  async getMissingContact(userAccountId: number, fresh = false): Promise<Contact[]> {
    const known = fresh ? undefined : this.find(userAccountId);
    return known ? [known] : this.fetch([userAccountId], fresh);
  }

  /** The member as the server has them now, if there is one. Fails when nobody could say, so that none means none. */
  async readContact(userAccountId: number): Promise<Contact | undefined> {
    const [contact] = await this.ask([userAccountId], true);
    return contact;
  }

  /** Asks for fresh copies of members, one lot after another. */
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

  /** Asks for the person and their children, whose places say what concerns them. */
  private async askForFamily(): Promise<void> {
    // What the device has of them stays in sight meanwhile.
    if (this.basics.family.value === false) {
      this.basics.family.next(undefined);
    }
    await this.fetch(this.familyIds(), true);
  }

  /** For contacts that came with something else. Those of half a second are merged together. */
  pushContactsToMerge(contacts: Contact[]): void {
    // The latest of a member holds, wherever the earlier one waits.
    for (const contact of contacts) {
      this.arrived.delete(contact.userAccountId);
      this.arrived.set(contact.userAccountId, contact);
    }
    this.arrivals.next();
  }

  /** For what the server answered just now: it is there when the caller goes on, and no older copy comes after it. */
  protected async take(contacts: readonly Contact[]): Promise<void> {
    for (const { userAccountId } of contacts) {
      this.arrived.delete(userAccountId);
    }
    await this.everybody.change(contacts);
    const strangers = contacts.filter(({ userAccountId }) => !this.stored.get(userAccountId));
    if (!strangers.length) return;

    const known = [...(this.strangers.value ?? [])];
    this.strangers.next(new Map([...known, ...strangers.map((one) => [one.userAccountId, one] as const)]));
    this.stored.show((contact) => contact);
  }

  updateContact(contact: Contact): Promise<void> {
    return this.everybody.replace(contact);
  }

  /**
   * Changes the labels on which a member is. Who isn't known yet is asked for, and comes with them. Guardians come and
   * go with a player, which the next sync tells.
   */
  async changePlaces(
    userAccountId: number,
    change: (places: AddressLabel[]) => AddressLabel[],
  ): Promise<void> {
    this.familyMoved.next();
    if (!this.getContactSync(userAccountId)) return;
    await this.everybody.edit(userAccountId, (contact) => ({
      ...contact,
      addressLabels: change(contact.addressLabels),
      lastEditedTimestamp: Date.now(),
    }));
  }

  /** Shows a new portrait: pass the contact with its new `portraitSource`. */
  profilePictureUpdate(contact: Contact): Promise<void> {
    return this.everybody.replace({ ...contact, localPortraitSource: undefined, hasProfileImage: true });
  }

  /** Stands in for people whose data was erased. */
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
   * Brings the book up to date, with what changed since the last time when it is `fromStore`. Answers who changed,
   * and undefined when that cannot be known.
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

  /** Loads somebody whom support staff talk to. Each is asked for once, unless it must be (`force`). */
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
      this.everybody.list?.find(isAsked) ??
      this.strangers.value?.get(userAccountId)
    );
  }

  /** Asks for members and merges them. Who does not come is left out. */
  private async ask(userAccountIds: number[], atOnce: boolean): Promise<Contact[]> {
    for (const id of userAccountIds) {
      this.asked.set(id, Date.now());
    }
    const { addressBookId } = this.currentClub;
    const answer = await this.wss.request('getContacts', { addressBookId, userAccountIds });
    const contacts = answer.contacts.map(withAddress);
    if (atOnce) {
      quietly(this.takeAtOnce(contacts), 'The address book');
    } else {
      this.pushContactsToMerge(contacts);
    }
    return contacts;
  }

  /** The same for who can do without an answer. */
  private async fetch(userAccountIds: number[], atOnce = false): Promise<Contact[]> {
    try {
      return await this.ask(userAccountIds, atOnce);
    } catch (error) {
      const unknown = this.familyIds().filter((id) => !this.stored.get(id));
      if (isWorthReporting(error) && unknown.some((id) => userAccountIds.includes(id))) {
        this.basics.family.next(false);
      }
      return this.giveUp(error) ?? [];
    }
  }

  private async takeAtOnce(contacts: readonly Contact[]): Promise<void> {
    await this.take(contacts);
    this.ready.next(true);
    const { userAccountId } = this.account.getCurrentUser();
    if (contacts.some((contact) => contact.userAccountId === userAccountId)) {
      this.basics.family.next(true);
    }
  }

  private fetchLater(userAccountId: number): void {
    if (Date.now() - (this.asked.get(userAccountId) ?? 0) < ASK_AGAIN) return;

    this.asked.set(userAccountId, Date.now());
    this.missing.add(userAccountId);
    if (this.fetching) return;

    this.fetching = true;
    // A list that is being drawn misses many at once.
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
      this.basics.family.next(true);
      // Some come one by one before everybody does, and stay on the device.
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

  /** Home needs no others of a large club. False when the device doesn't have them all. */
  private async loadFamily(): Promise<boolean> {
    const me = await this.stored.read(this.account.getCurrentUser().userAccountId);
    if (!me) return false;

    const children = relativeIds(me.dependants, this.currentClub.addressBookId);
    const family = [me, ...(await Promise.all(children.map((id) => this.stored.read(id))))];
    if (family.includes(undefined)) return false;

    const known = family.flatMap((one) => (one ? [[one.userAccountId, one] as const] : []));
    this.strangers.next(new Map([...(this.strangers.value ?? []), ...known]));
    this.account.processContactIsMe([me]);
    this.basics.family.next(true);
    return true;
  }

  private async start(since: number): Promise<Contact[] | undefined> {
    if (this.account.isSupportUser()) {
      this.basics.family.next(true);
      return this.doClubAdmins();
    }

    const { userAccountId } = this.account.getCurrentUser();
    if (since === -1 || this.publishing.showPuppet()) {
      if (!userAccountId) return undefined;
      quietly(this.askForFamily(), 'The address book');
      const starting = Date.now() - this.addressBook.start < START_UP;
      if (starting || this.publishing.showPuppet()) {
        this.ready.next(true);
        this.fullReady.next(true);
      }
      if (this.publishing.showPuppet()) return undefined;
      const { club } = this.currentClub;
      // Other start-up work goes first, unless somebody waits for the members.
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
      this.basics.family.next(true);
      // The server's clock counts: a device whose own is ahead would never hear of what changes next.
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
        quietly(this.account.getFreshUserDetails(), 'The address book');
      } else if (club === this.currentClub.club && !this.complete.value) {
        this.failures.next(club);
      }
      return this.giveUp(error);
    }
  }

  /** Support staff see the administrators of the clubs that were active lately. */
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

  /** A refusal, and an answer for a club that was left, only mean that there is nothing new. */
  private giveUp(error: unknown): undefined {
    if (!(error instanceof RequestError)) {
      console.error('The address book failed', error);
    }
  }
}

function flag(held: BehaviorSubject<boolean | undefined>): Observable<boolean> {
  return held.pipe(map(Boolean), distinctUntilChanged());
}

/** Somebody who can be talked to, though not a member of the club. */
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
