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

/** Managers keep the places that members had in the last three years. */
const KEPT_FOR = 94_670_000_000;
/** So many rows go to the store at once without the screen noticing. */
const BATCH = 250;

/** The club's members as the device keeps them: no more of each than the signed-in person may see. */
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
  /** The person may see other things than before: only a whole sync brings or takes them. */
  readonly rightsChanged = this.changedRights.asObservable();
  /** The person, or a child of theirs, came into a team or left one: other events are theirs now. */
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

  /** Whether who keeps the money was sent the members while they weren't told yet what AutoPay takes. */
  async lacksMoney(): Promise<boolean> {
    const viewer = this.viewer([]);
    const isTold = canManagePayments(viewer) || keepsBooks(viewer);
    if (!isTold || canSeeAllDetails(viewer)) return false;
    return !(await this.store.getClubSyncTime(SyncTimeKey.wholeAddressBookTime));
  }

  /** A single member of the current club, before all are loaded. */
  async read(userAccountId: number): Promise<Contact | undefined> {
    if (this.headless) return undefined;
    const contact = await this.store.getCollectionRowPk(StoreCollection.CONTACTS, userAccountId);
    return contact?.addressBookId === this.clubs.getCurrentClub().addressBookId
      ? withAddress(contact)
      : undefined;
  }

  /**
   * Publishes what is stored of the current club. False when that is nothing. With `isMeKnown` the person's own record was
   * taken from it already.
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

  /** Resolves once the contacts are shown and written. */
  merge(incoming: readonly Contact[]): Promise<void> {
    return this.inTurn(async () => {
      const { club } = this.clubs.getCurrentClub();
      const isLong = incoming.length > BATCH;
      // Reading so long an answer took its time already.
      if (isLong) {
        await yieldToBrowser();
      }
      this.stayIn(club);
      const known = this.list;
      const { userAccountId } = this.account.getCurrentUser();
      const isViewerKnown = [...known, ...incoming].some(
        (contact) => contact.userAccountId === userAccountId,
      );
      // Until it is known what somebody is here, they keep what the server let them see.
      const sight = { ...this.sightOf(this.viewer(incoming)), ...(!isViewerKnown && { everything: true }) };
      // Who administers several clubs comes once for each of them.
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

  /** Puts a contact in the place of the one that is stored. */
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

  /** Changes a stored contact as it is when its turn comes, so that quick changes in a row all count. */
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

  /** Shows changes that are not worth writing. */
  show(change: (contact: Contact) => Contact): void {
    this.held.next(this.list.map(change));
  }

  /** One after another, each on what the one before left. Neither a failure nor a club that was left holds up the rest. */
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
    // Who is only now known came into no team.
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
      // Before anything is written, so that a restart in between asks for everything, too.
      await this.store.setClubSyncTime(SyncTimeKey.addressBookSyncTime, true);
      this.changedRights.next();
    } else if (teams !== this.teamsOf(players)) {
      this.changedTeams.next();
    }
    await this.write(kept, known);
  }

  private teamsOf(people: readonly number[]): string {
    // Until the club lets somebody in, their team is only a wish.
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

  /** The person's own row says most about their rights, and may just be arriving. */
  private viewer(arriving: readonly Contact[]): Contact | CurrentUser {
    const user = this.account.getCurrentUser();
    return (
      arriving.find(({ userAccountId }) => userAccountId === user.userAccountId) ??
      this.get(user.userAccountId) ??
      user
    );
  }

  private sightOf(viewer: Contact | CurrentUser): Sight {
    // The account hears earlier than the person's row of a child whom they have just brought.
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
    const past = (this.labels.list ?? []).filter(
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

/** Of the club, or of a part of it: the server knows which, and the labels may come after the members. */
const keepsBooks = (viewer: Contact | CurrentUser): boolean =>
  isTreasurer(viewer) ||
  !!viewer.addressLabels?.some((place) => isLive(place) && /treasurer/i.test(place.clubRole.name));

/** What the signed-in person gets to see. */
interface Sight {
  everything: boolean;
  manager: boolean;
  money: boolean;
  /** The person's own family. */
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
 * Who only played in seasons that are over needs no place on the device. Who never had a team does: somebody has to find
 * them to give them one.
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

/** The person and those whom they answer for, or who answer for them. */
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
