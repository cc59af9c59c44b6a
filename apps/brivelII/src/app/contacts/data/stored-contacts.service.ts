import { inject, Injectable } from '@angular/core';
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
import { withAddress } from './with-address';

/** For managers, the device stores the teams of the last three years. This is their length in milliseconds. */
const KEPT_FOR = 94_670_000_000;
/** How many rows can be written at once without a visible delay. */
const BATCH = 250;

/** The club's members as the device stores them. It only stores what the signed-in person may see. */
@Injectable({ providedIn: 'root' })
export class StoredContactsService {
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubs = inject(ClubService);
  private readonly account = inject(UserAccountService);
  private readonly merging = inject(AddressBookMergeService);
  private readonly labels = inject(StoredLabelsService);
  private readonly headless = inject(EventPublishService).showPuppet();

  private readonly held = this.clubs.createClubState<Contact[]>();
  private readonly changedRights = new Subject<void>();
  private readonly changedTeams = new Subject<void>();
  private index?: { list: Contact[]; byId: Map<number, Contact> };
  private lastWrite: Promise<unknown> = Promise.resolve();
  private reloaded = false;

  readonly contacts = this.held.asObservable();
  /**
   * Emits when the person's rights have changed. All members are then loaded again, because they may contain more or
   * less.
   */
  readonly rightsChanged = this.changedRights.asObservable();
  /**
   * Emits when the person or one of their children has joined or left a team, because other events concern them now.
   */
  readonly teamsChanged = this.changedTeams.asObservable();

  get list(): Contact[] {
    return this.held.value ?? [];
  }

  get(userAccountId: number): Contact | undefined {
    const { list } = this;
    if (this.index?.list !== list) {
      this.index = { list, byId: new Map(list.map((contact) => [contact.userAccountId, contact])) };
    }
    return this.index.byId.get(userAccountId);
  }

  /** Whether all members have to be loaded again for a treasurer. An older version didn't store who pays by AutoPay. */
  async lacksMoney(): Promise<boolean> {
    const viewer = this.viewer([]);
    const isTold = canManagePayments(viewer) || keepsBooks(viewer);
    if (!isTold || canSeeAllDetails(viewer)) return false;
    return !(await this.store.getClubSyncTime(SyncTimeKey.wholeAddressBookTime));
  }

  /** Reads a single member of the current club, before all are loaded. */
  async read(userAccountId: number): Promise<Contact | undefined> {
    if (this.headless) return undefined;
    const contact = await this.store.getCollectionRowPk(StoreCollection.CONTACTS, userAccountId);
    return contact?.addressBookId === this.clubs.getCurrentClub().addressBookId
      ? withAddress(contact)
      : undefined;
  }

  /**
   * Loads the current club's members from the device. Returns false if there are none. With `isMeKnown`, the person's
   * own record has already been read.
   */
  async load(isMeKnown = false): Promise<boolean> {
    const { addressBookId } = this.clubs.getCurrentClub();
    const rows = this.headless ? [] : await this.store.getCollectionData(StoreCollection.CONTACTS);
    const stored = rows.map(withAddress);
    if (stored.some((contact) => contact.addressBookId === addressBookId)) {
      if (!isMeKnown) {
        this.account.processContactIsMe(stored);
      }
      this.held.next(stored);
      return true;
    }

    if (stored.length) {
      await this.store.rmColl(StoreCollection.CONTACTS);
    }
    return false;
  }

  /** Merges new records into the stored ones. Resolves when they are visible and stored. */
  merge(incoming: readonly Contact[]): Promise<void> {
    return this.inTurn(async () => {
      const { club } = this.clubs.getCurrentClub();
      const isLong = incoming.length > BATCH;
      // Such a long answer has already kept the browser busy.
      if (isLong) {
        await yieldToBrowser();
      }
      this.stayIn(club);
      const known = this.list;
      const { userAccountId } = this.account.getCurrentUser();
      const isViewerKnown = [...known, ...incoming].some(
        (contact) => contact.userAccountId === userAccountId,
      );
      // Until the person's own record is known, nothing is removed from what the server has sent.
      const sight = { ...this.sightOf(this.viewer(incoming)), ...(!isViewerKnown && { everything: true }) };
      // Support staff get an administrator of several clubs once for each club.
      const latest = new Map(incoming.map((contact) => [contact.userAccountId, contact]));
      const arriving = [...latest.values()].map((contact) => prepared(contact, sight));
      const merged = await this.merging.cpStoreAndImage(known, arriving);
      if (isLong) {
        await yieldToBrowser();
      }
      this.stayIn(club);
      await this.keep(merged, known);
    });
  }

  /** Replaces the stored record of a contact. */
  replace(contact: Contact): Promise<void> {
    return this.inTurn(() => {
      const known = this.list;
      const found = known.some(({ userAccountId }) => userAccountId === contact.userAccountId);
      if (!found) return this.keep([...known, contact], known);
      return this.keep(
        known.map((other) => (other.userAccountId === contact.userAccountId ? contact : other)),
        known,
      );
    });
  }

  /** Changes the latest record of a contact, so that several quick changes don't overwrite each other. */
  change(userAccountId: number, change: (contact: Contact) => Contact): Promise<void> {
    return this.inTurn(async () => {
      const known = this.list;
      if (!this.get(userAccountId)) return;
      const changed = known.map((contact) =>
        contact.userAccountId === userAccountId ? change(contact) : contact,
      );
      await this.keep(changed, known);
    });
  }

  /** Shows changes without storing them. */
  show(change: (contact: Contact) => Contact): void {
    this.held.next(this.list.map(change));
  }

  /** Runs changes one after another, so that each builds on the previous one. If one fails, the next still runs. */
  private inTurn(write: () => Promise<void>): Promise<void> {
    const { club } = this.clubs.getCurrentClub();
    const done = this.lastWrite.then(() => {
      this.stayIn(club);
      return write();
    });
    this.lastWrite = done.catch(() => undefined);
    return done;
  }

  private stayIn(club: string): void {
    if (club !== this.clubs.getCurrentClub().club)
      throw new RequestError('The club was changed meanwhile', 'club');
  }

  private async keep(merged: Contact[], known: Contact[]): Promise<void> {
    const before = this.get(this.account.getCurrentUser().userAccountId);
    const viewer = this.viewer(merged);
    const rightsDiffer = !!before && rightsOf(before) !== rightsOf(viewer);
    const { userAccountId, addressBookId = 0, dependants } = viewer;
    // People who have only just been loaded haven't joined a team now.
    const players = [userAccountId, ...relativeIds(dependants, addressBookId)].filter((id) => this.get(id));
    const teams = this.teamsOf(players);
    const sight = this.sightOf(viewer);
    const seen = rightsDiffer ? merged.map((contact) => prepared(contact, sight)) : merged;
    const kept = this.trim(seen, sight);
    this.held.next(kept);

    const own = this.get(viewer.userAccountId);
    if (own && own !== before) {
      this.account.updateContactIsMe(own, !!before && own.portraitSource !== before.portraitSource);
    }
    if (rightsDiffer) {
      // This comes before the rows are written, so that a restart in between also loads all members again.
      await this.store.setClubSyncTime(SyncTimeKey.addressBookSyncTime, true);
      this.changedRights.next();
    } else if (teams !== this.teamsOf(players)) {
      this.changedTeams.next();
    }
    await this.write(kept, known);
  }

  private teamsOf(people: readonly number[]): string {
    // Until the club accepts somebody, they aren't really in their team.
    const known = people.flatMap((id) => this.get(id) ?? []).filter((contact) => !isWaiting(contact));
    return known
      .flatMap(({ addressLabels }) => addressLabels.filter(isLive))
      .map(({ contactLabelId }) => contactLabelId)
      .sort((a, b) => a - b)
      .join();
  }

  private async write(kept: Contact[], known: Contact[]): Promise<void> {
    const unchanged = new Set(known);
    const changed = kept.filter((contact) => !unchanged.has(contact));
    if (changed.length > BATCH) {
      const { club } = this.clubs.getCurrentClub();
      await yieldToBrowser();
      this.stayIn(club);
    }
    const ids = new Set(kept.map(({ userAccountId }) => userAccountId));
    const gone = known.map(({ userAccountId }) => userAccountId).filter((id) => !ids.has(id));
    try {
      for (let start = 0; start < changed.length; start += BATCH) {
        const row = changed.slice(start, start + BATCH);
        await this.store.updateStore({ collectionName: StoreCollection.CONTACTS, row });
      }
      if (gone.length) {
        await this.store.removeRows(StoreCollection.CONTACTS, gone);
      }
    } catch (error) {
      if (error instanceof RequestError) throw error;
      console.error('The address book was not stored', error);
      if (!this.reloaded) {
        this.reloaded = true;
        void this.account.reinit();
      }
    }
  }

  /** The person's own record decides what they may see. It may be among the records that are just arriving. */
  private viewer(arriving: readonly Contact[]): Contact | CurrentUser {
    const user = this.account.getCurrentUser();
    return (
      arriving.find(({ userAccountId }) => userAccountId === user.userAccountId) ??
      this.get(user.userAccountId) ??
      user
    );
  }

  private sightOf(viewer: Contact | CurrentUser): Sight {
    // A child whom the person has just added is in their account earlier than in their record as a member.
    const near = new Set([...family(viewer), ...family(this.account.getCurrentUser())]);
    return { everything: this.seesAll(), manager: this.isManager(viewer), money: keepsBooks(viewer), near };
  }

  private trim(contacts: Contact[], { everything, manager, near }: Sight): Contact[] {
    if (everything) return contacts;
    const past = this.pastLabels(manager ? Date.now() - KEPT_FOR : Infinity);
    return contacts.flatMap((contact) => {
      const shown = withoutLabels(contact, past);
      return near.has(contact.userAccountId) || belongs(contact, shown, manager) ? shown : [];
    });
  }

  private pastLabels(createdBefore: number): Set<number> {
    const past = (this.labels.currentLabels ?? []).filter(
      (label: ContactLabel) => !isInCurrentSeason(label) && label.createdDateTimestamp < createdBefore,
    );
    return new Set(past.map(({ contactLabelId }) => contactLabelId));
  }

  private isManager(viewer: Contact | CurrentUser): boolean {
    if (viewer.voucherAdministrator) return true;
    const managed = managerLabelIds(viewer.addressLabels);
    for (const contactLabelId of this.pastLabels(Infinity)) {
      managed.delete(contactLabelId);
    }
    return managed.size > 0;
  }

  private seesAll(): boolean {
    return this.headless || this.account.isSupportUser() || location.href.includes('teamPayments');
  }
}

/**
 * Whether the person is a treasurer of the club or of a section. The name of the role decides, because the sections may
 * load after the members.
 */
const keepsBooks = (viewer: Contact | CurrentUser): boolean =>
  isTreasurer(viewer) ||
  !!viewer.addressLabels?.some((place) => isLive(place) && /treasurer/i.test(place.clubRole.name));

/** What the signed-in person may see. */
interface Sight {
  everything: boolean;
  manager: boolean;
  money: boolean;
  /** The ids of the person's own family. */
  near: ReadonlySet<number>;
}

function prepared(contact: Contact, { everything, manager, money, near }: Sight): Contact {
  let named = contact.fullName ? contact : { ...contact, fullName: fullName(contact) };
  const { address } = contact;
  if (typeof address.position === 'string') {
    named = { ...named, address: { ...address, position: parsePosition(address.position) } };
  }
  return everything || manager || near.has(contact.userAccountId)
    ? named
    : visibleContact({ ...NOTHING_VISIBLE, monthlyPayments: money }, named);
}

/**
 * Whether a member is stored on the device. Somebody who only played in past seasons isn't. Somebody who never had a
 * team is, so that others can find them and give them one.
 */
function belongs(sent: Contact, shown: Contact, manager: boolean): boolean {
  if (isDeletedMember(sent)) return manager && shown.addressLabels.length > 0;
  const waitsForTeam = !sent.addressLabels.length && !isWaiting(sent);
  return shown.addressLabels.length > 0 || waitsForTeam || isOfficer(sent);
}

function withoutLabels(contact: Contact, past: ReadonlySet<number>): Contact {
  if (!past.size || !contact.addressLabels.some(({ contactLabelId }) => past.has(contactLabelId))) {
    return contact;
  }
  const addressLabels = contact.addressLabels.filter(({ contactLabelId }) => !past.has(contactLabelId));
  return { ...contact, addressLabels };
}

/** The ids of the person, their dependants and their guardians. */
function family(viewer: Contact | CurrentUser): Set<number> {
  const { userAccountId, addressBookId = 0 } = viewer;
  return new Set([
    userAccountId,
    ...dependantIdsOf(viewer, addressBookId),
    ...guardianIdsOf(viewer, addressBookId),
  ]);
}

function rightsOf(viewer: Contact | CurrentUser): string {
  const managed = [...managerLabelIds(viewer.addressLabels)].sort();
  return JSON.stringify([
    isWaiting(viewer),
    canSeeAllDetails(viewer),
    keepsBooks(viewer),
    canManagePayments(viewer),
    canManageAllEvents(viewer),
    canSeeAllFixtures(viewer),
    managed,
    [...family(viewer)].sort(),
  ]);
}
