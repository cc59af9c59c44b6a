import { inject, Service } from '@angular/core';
import { yieldToBrowser } from '@app/platform/data/yield-to-browser';
import { ClubService } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import {
  dependantIdsOf,
  fullName,
  guardianIdsOf,
  isDeletedMember,
  isInCurrentSeason,
  isLive,
  isWaiting,
  managerLabelIds,
  parsePosition,
  relativeIds,
} from '@common/members';
import {
  canManageAllEvents,
  canManagePayments,
  canSeeAllDetails,
  canSeeAllFixtures,
  isOfficer,
  isTreasurer,
} from '@common/rights';
import { NOTHING_VISIBLE, visibleContact } from '@common/visibility';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { Subject } from 'rxjs';
import { AddressBookMergeService } from './address-book-merge.service';
import { ensureAddress } from './with-address';

/** For managers, the device stores the teams of the last three years. */
const MANAGER_HISTORY_MS = 94_670_000_000;
/** How many rows can be written at once without a visible delay. */
const ROWS_PER_WRITE = 250;

/** Stores the club's members on the device, but only what the signed-in person may see. */
@Service()
export class StoredContactsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly contactMerger = inject(AddressBookMergeService);
  private readonly labels = inject(StoredLabelsService);
  private readonly isPuppet = inject(EventPublishService).showPuppet();

  private readonly loadedContacts = this.clubs.createClubState<Contact[]>();
  private readonly changedRights = new Subject<void>();
  private readonly changedTeams = new Subject<void>();
  private contactIndex?: { list: Contact[]; contactsById: Map<number, Contact> };
  private sharedNames?: { list: Contact[]; names: ReadonlySet<string> };
  private lastWrite: Promise<unknown> = Promise.resolve();
  private hasReinitialised = false;

  readonly contacts = this.loadedContacts.asObservable();
  /**
   * Emits when the signed-in person's rights have changed. All members are then loaded again, with the details that the
   * person may see now.
   */
  readonly rightsChanged = this.changedRights.asObservable();
  /** Emits when the signed-in person or one of their children has joined or left a team. */
  readonly teamsChanged = this.changedTeams.asObservable();

  get list(): Contact[] {
    return this.loadedContacts.value ?? [];
  }

  get(userAccountId: number): Contact | undefined {
    const { list } = this;
    if (this.contactIndex?.list !== list) {
      const contactsById = new Map(list.map((contact) => [contact.userAccountId, contact]));
      this.contactIndex = { list, contactsById };
    }
    return this.contactIndex.contactsById.get(userAccountId);
  }

  /** Whether another member has the same name. */
  hasNamesake(contact: Pick<Contact, 'firstName' | 'lastName'>): boolean {
    const { list } = this;
    if (this.sharedNames?.list !== list) {
      this.sharedNames = { list, names: findSharedNames(list) };
    }
    return this.sharedNames.names.has(comparableName(contact));
  }

  /** Whether payment details are missing on a treasurer's device. An older version of the app didn't store them. */
  async lacksPaymentDetails(): Promise<boolean> {
    const viewer = this.findViewer([]);
    const isPaymentManager = canManagePayments(viewer) || isClubOrSectionTreasurer(viewer);
    if (!isPaymentManager || canSeeAllDetails(viewer)) return false;

    const lastCompleteSync = await this.store.getClubSyncTime(SyncTimeKey.wholeAddressBookTime);
    return !lastCompleteSync;
  }

  /** Reads a single member of the current club, before all members are loaded. */
  async readContact(userAccountId: number): Promise<Contact | undefined> {
    if (this.isPuppet) return undefined;

    const contact = await this.store.getCollectionRowPk(StoreCollection.CONTACTS, userAccountId);
    const isInCurrentClub = contact?.addressBookId === this.clubs.getCurrentClub().addressBookId;
    return contact && isInCurrentClub ? ensureAddress(contact) : undefined;
  }

  /** Loads the current club's members from the device. Returns false if there are none. */
  async loadContacts(isOwnRecordLoaded = false): Promise<boolean> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const rows = this.isPuppet ? [] : await this.store.getCollectionData(StoreCollection.CONTACTS);
    const storedContacts = rows.map(ensureAddress);
    const areFromCurrentClub = storedContacts.some((contact) => contact.addressBookId === addressBookId);
    if (areFromCurrentClub) {
      if (!isOwnRecordLoaded) {
        this.account.processContactIsMe(storedContacts);
      }
      this.loadedContacts.next(storedContacts);
      return true;
    }

    if (storedContacts.length) {
      await this.store.rmColl(StoreCollection.CONTACTS);
    }
    return false;
  }

  /** Merges new records into the stored ones. Resolves when they are visible and stored. */
  mergeContacts(incoming: readonly Contact[]): Promise<void> {
    return this.queueChange(async () => {
      // Merging would create a new list, which all open pages would sort and draw again.
      const hasNoChanges = !incoming.length && this.list.length > 0;
      if (hasNoChanges) return;

      const { club } = this.clubs.getCurrentClub();
      const isLongList = incoming.length > ROWS_PER_WRITE;
      // Reading a long answer has kept the browser busy. Let it react to the person before the members are merged.
      if (isLongList) {
        await yieldToBrowser();
      }
      this.throwIfClubChanged(club);

      const previousContacts = this.list;
      const access = this.accessOf(this.findViewer(incoming));
      if (!this.isSignedInPersonIn([...previousContacts, ...incoming])) {
        // The signed-in person's rights aren't known yet, so keep everything that the server has sent.
        access.seesEverything = true;
      }
      // Support staff get several records of somebody who administers several clubs. Keep one of them.
      const incomingById = new Map(incoming.map((contact) => [contact.userAccountId, contact]));
      const preparedContacts = [...incomingById.values()].map((contact) => prepareForViewer(contact, access));
      const mergedContacts = await this.contactMerger.cpStoreAndImage(previousContacts, preparedContacts);
      if (isLongList) {
        await yieldToBrowser();
      }
      this.throwIfClubChanged(club);
      await this.showAndStore(mergedContacts, previousContacts);
    });
  }

  private isSignedInPersonIn(contacts: readonly Contact[]): boolean {
    const { userAccountId } = this.account.getCurrentUser();
    return contacts.some((contact) => contact.userAccountId === userAccountId);
  }

  /** Replaces the stored record of a contact, or adds it. */
  replaceContact(newContact: Contact): Promise<void> {
    return this.queueChange(() => {
      const previousContacts = this.list;
      const isSamePerson = (contact: Contact) => contact.userAccountId === newContact.userAccountId;
      const contacts = previousContacts.some(isSamePerson)
        ? previousContacts.map((contact) => (isSamePerson(contact) ? newContact : contact))
        : [...previousContacts, newContact];
      return this.showAndStore(contacts, previousContacts);
    });
  }

  /** Changes the latest record of a contact, so that several quick changes don't overwrite each other. */
  changeContact(userAccountId: number, change: (contact: Contact) => Contact): Promise<void> {
    return this.queueChange(async () => {
      const previousContacts = this.list;
      if (!this.get(userAccountId)) return;

      const contacts = previousContacts.map((contact) =>
        contact.userAccountId === userAccountId ? change(contact) : contact,
      );
      await this.showAndStore(contacts, previousContacts);
    });
  }

  showWithoutStoring(change: (contact: Contact) => Contact): void {
    this.loadedContacts.next(this.list.map(change));
  }

  /** Runs changes one after another, so that each builds on the previous one. If one fails, the next still runs. */
  private queueChange(applyChange: () => Promise<void>): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const currentWrite = this.lastWrite.then(() => {
      this.throwIfClubChanged(club);
      return applyChange();
    });
    this.lastWrite = currentWrite.catch(() => undefined);
    return currentWrite;
  }

  private throwIfClubChanged(club: string): void {
    if (club !== this.clubs.getCurrentClub().club) {
      throw new RequestError('The club was changed meanwhile', 'club');
    }
  }

  /** Shows and stores only what the signed-in person may see. */
  private async showAndStore(contacts: Contact[], previousContacts: Contact[]): Promise<void> {
    const previousRecord = this.get(this.account.getCurrentUser().userAccountId);
    const viewer = this.findViewer(contacts);
    const haveRightsChanged =
      !!previousRecord && rightsFingerprint(previousRecord) !== rightsFingerprint(viewer);
    const { userAccountId, addressBookId = 0, dependants } = viewer;
    // Compare only people whom the device already knew. Otherwise, each new record would look like a change of teams.
    const knownFamilyIds = [userAccountId, ...relativeIds(dependants, addressBookId)].filter((id) =>
      this.get(id),
    );
    const previousTeams = this.teamsFingerprint(knownFamilyIds);

    const access = this.accessOf(viewer);
    const preparedContacts = haveRightsChanged
      ? contacts.map((contact) => prepareForViewer(contact, access))
      : contacts;
    const visibleContacts = this.selectVisibleContacts(preparedContacts, access);
    this.loadedContacts.next(visibleContacts);
    this.updateSignedInPerson(userAccountId, previousRecord);

    if (haveRightsChanged) {
      // Reset the time of the last sync before the rows are written. If the app is closed in between, it loads all
      // members again at the next start.
      await this.store.storeClubSyncTime(SyncTimeKey.addressBookSyncTime, undefined);
      this.changedRights.next();
    } else if (previousTeams !== this.teamsFingerprint(knownFamilyIds)) {
      this.changedTeams.next();
    }
    await this.storeChanges(visibleContacts, previousContacts);
  }

  private updateSignedInPerson(userAccountId: number, previousRecord: Contact | undefined): void {
    const record = this.get(userAccountId);
    if (!record || record === previousRecord) return;

    const hasNewPortrait = !!previousRecord && record.portraitSource !== previousRecord.portraitSource;
    this.account.updateContactIsMe(record, hasNewPortrait);
  }

  /** Returns the ids of the members' teams as one text, so that two states are easy to compare. */
  private teamsFingerprint(userAccountIds: readonly number[]): string {
    const contacts = userAccountIds.map((id) => this.get(id)).filter((contact) => contact !== undefined);
    // Until the club accepts somebody, they aren't really in their team.
    const members = contacts.filter((contact) => !isWaiting(contact));
    const addressLabels = members.flatMap((contact) => contact.addressLabels.filter(isLive));
    const teamIds = addressLabels.map(({ contactLabelId }) => contactLabelId);
    return teamIds.sort((a, b) => a - b).join();
  }

  /** Stores the contacts that differ from the previous ones, and deletes those that are gone. */
  private async storeChanges(contacts: Contact[], previousContacts: Contact[]): Promise<void> {
    const previousRecords = new Set(previousContacts);
    const changedContacts = contacts.filter((contact) => !previousRecords.has(contact));
    if (changedContacts.length > ROWS_PER_WRITE) {
      const { club } = this.clubs.getCurrentClub();
      await yieldToBrowser();
      this.throwIfClubChanged(club);
    }
    const ids = new Set(contacts.map(({ userAccountId }) => userAccountId));
    const previousIds = previousContacts.map(({ userAccountId }) => userAccountId);
    const removedIds = previousIds.filter((id) => !ids.has(id));
    try {
      for (let start = 0; start < changedContacts.length; start += ROWS_PER_WRITE) {
        const row = changedContacts.slice(start, start + ROWS_PER_WRITE);
        await this.store.updateStore({ collectionName: StoreCollection.CONTACTS, row });
      }
      if (removedIds.length) {
        await this.store.removeRows(StoreCollection.CONTACTS, removedIds);
      }
    } catch (error) {
      if (error instanceof RequestError) throw error;
      console.error('The address book was not stored', error);
      this.reinitialiseOnce();
    }
  }

  private reinitialiseOnce(): void {
    if (this.hasReinitialised) return;
    this.hasReinitialised = true;
    void this.account.reinit();
  }

  /** Returns the latest record of the signed-in person. It decides what they may see. */
  private findViewer(arrivingContacts: readonly Contact[]): Contact | CurrentUser {
    const user = this.account.getCurrentUser();
    const arrivingRecord = arrivingContacts.find((contact) => contact.userAccountId === user.userAccountId);
    return arrivingRecord ?? this.get(user.userAccountId) ?? user;
  }

  private accessOf(viewer: Contact | CurrentUser): ViewerAccess {
    // A new child is added to the person's account first, and to their record as a member later.
    const familyIds = [...familyIdsOf(viewer), ...familyIdsOf(this.account.getCurrentUser())];
    return {
      seesEverything: this.canSeeEverything(),
      isManager: this.isManager(viewer),
      seesPayments: isClubOrSectionTreasurer(viewer),
      familyIds: new Set(familyIds),
    };
  }

  /** Leaves out contacts and past teams that don't concern the signed-in person. */
  private selectVisibleContacts(contacts: Contact[], access: ViewerAccess): Contact[] {
    if (access.seesEverything) return contacts;

    const historyStart = access.isManager ? Date.now() - MANAGER_HISTORY_MS : Infinity;
    const pastLabelIds = this.findPastLabelIds(historyStart);
    return contacts.flatMap((contact) => {
      const currentContact = withoutPastTeams(contact, pastLabelIds);
      const isFamily = access.familyIds.has(contact.userAccountId);
      const isVisible = isFamily || isKeptOnDevice(contact, currentContact, access.isManager);
      return isVisible ? currentContact : [];
    });
  }

  /** Finds the teams, groups and sections of past seasons that were created before a time. */
  private findPastLabelIds(createdBefore: number): Set<number> {
    const labels: ContactLabel[] = this.labels.currentLabels ?? [];
    const pastLabels = labels.filter(
      (label) => !isInCurrentSeason(label) && label.createdDateTimestamp < createdBefore,
    );
    return new Set(pastLabels.map(({ contactLabelId }) => contactLabelId));
  }

  private isManager(viewer: Contact | CurrentUser): boolean {
    if (viewer.voucherAdministrator) return true;

    const pastLabelIds = this.findPastLabelIds(Infinity);
    const managedIds = [...managerLabelIds(viewer.addressLabels)];
    return managedIds.some((id) => !pastLabelIds.has(id));
  }

  private canSeeEverything(): boolean {
    const isPaymentsPage = location.href.includes('teamPayments');
    return this.isPuppet || this.account.isSupportUser() || isPaymentsPage;
  }
}

const comparableName = (contact: Pick<Contact, 'firstName' | 'lastName'>) =>
  fullName(contact).trim().toLowerCase();

/** Finds the names that several members have. */
function findSharedNames(contacts: readonly Contact[]): Set<string> {
  const names = new Set<string>();
  const sharedNames = new Set<string>();
  for (const contact of contacts) {
    if (isDeletedMember(contact)) continue;

    const name = comparableName(contact);
    if (names.has(name)) {
      sharedNames.add(name);
    }
    names.add(name);
  }
  return sharedNames;
}

/** Whether the person is a treasurer. The name of the role decides, because the sections may not have loaded yet. */
const isClubOrSectionTreasurer = (viewer: Contact | CurrentUser): boolean =>
  isTreasurer(viewer) ||
  !!viewer.addressLabels?.some(
    (addressLabel) => isLive(addressLabel) && /treasurer/i.test(addressLabel.clubRole.name),
  );

/** What the signed-in person may see. */
interface ViewerAccess {
  seesEverything: boolean;
  isManager: boolean;
  seesPayments: boolean;
  familyIds: ReadonlySet<number>;
}

/** Completes a contact, and removes the details that the signed-in person may not see. */
function prepareForViewer(contact: Contact, access: ViewerAccess): Contact {
  const completeContact = withParsedPosition(withFullName(contact));
  const isFamily = access.familyIds.has(contact.userAccountId);
  if (access.seesEverything || access.isManager || isFamily) return completeContact;
  return visibleContact({ ...NOTHING_VISIBLE, monthlyPayments: access.seesPayments }, completeContact);
}

const withFullName = (contact: Contact): Contact =>
  contact.fullName ? contact : { ...contact, fullName: fullName(contact) };

function withParsedPosition(contact: Contact): Contact {
  const { address } = contact;
  if (typeof address.position !== 'string') return contact;
  return { ...contact, address: { ...address, position: parsePosition(address.position) } };
}

/**
 * Whether to store a member on the device. Players of past seasons aren't needed. New members without a team are
 * stored, so that managers can add them to one.
 */
function isKeptOnDevice(contact: Contact, withoutPastTeams: Contact, isManager: boolean): boolean {
  const hasCurrentTeam = withoutPastTeams.addressLabels.length > 0;
  if (isDeletedMember(contact)) return isManager && hasCurrentTeam;

  const neverHadTeam = !contact.addressLabels.length && !isWaiting(contact);
  return hasCurrentTeam || neverHadTeam || isOfficer(contact);
}

function withoutPastTeams(contact: Contact, pastLabelIds: ReadonlySet<number>): Contact {
  const addressLabels = contact.addressLabels.filter(
    ({ contactLabelId }) => !pastLabelIds.has(contactLabelId),
  );
  const hasPastTeams = addressLabels.length < contact.addressLabels.length;
  // If nothing has changed, return the same object, because a new object would be stored again.
  return hasPastTeams ? { ...contact, addressLabels } : contact;
}

/** Returns the ids of the person, their dependants and their guardians. */
function familyIdsOf(viewer: Contact | CurrentUser): Set<number> {
  const { userAccountId, addressBookId = 0 } = viewer;
  return new Set([
    userAccountId,
    ...dependantIdsOf(viewer, addressBookId),
    ...guardianIdsOf(viewer, addressBookId),
  ]);
}

/** Returns the signed-in person's rights as one text, so that two states are easy to compare. */
function rightsFingerprint(viewer: Contact | CurrentUser): string {
  const managedLabelIds = [...managerLabelIds(viewer.addressLabels)].sort();
  return JSON.stringify([
    isWaiting(viewer),
    canSeeAllDetails(viewer),
    isClubOrSectionTreasurer(viewer),
    canManagePayments(viewer),
    canManageAllEvents(viewer),
    canSeeAllFixtures(viewer),
    managedLabelIds,
    [...familyIdsOf(viewer)].sort(),
  ]);
}
