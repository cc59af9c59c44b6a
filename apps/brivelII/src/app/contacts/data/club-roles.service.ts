import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { LoaderService } from '@app/platform/data/loader.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/quietly';
import { StoreCollection, SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { guardianIdsOf, isLive } from '@common/members';
import { DAY_MS } from '@common/time';
import { wait } from '@common/wait';
import type {
  AddressLabel,
  ClubRole,
  Contact,
  ContactLabel,
  MembersAddressLabel,
} from '@common/wire/contacts';
import type { ClubRecord } from '@common/wire/session';
import type { Request } from '@common/wire/wire';
import { filter, type Observable } from 'rxjs';
import { AddressBookService } from './address-book.service';
import { ContactLabelService } from './contact-label.service';

const FETCH_PAUSE = 3000;

/** The codes of clubs in which guardians don't join their child's team, but a group above it. */
const guardiansOnParentLabelClubs: string[] = [];

export const playerRoleOf = (roles: readonly ClubRole[]) =>
  roles.find(({ isPlayer, isManager }) => isPlayer && !isManager);

/** The club's roles, and who has which role in which team. */
@Injectable({ providedIn: 'root' })
export class ClubRolesService {
  private readonly wss = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly loader = inject(LoaderService);
  private readonly router = inject(Router);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);

  private readonly isFramed = inject(MemoryWarningService).inIframe();
  private readonly held = this.clubs.createClubState<ClubRole[]>();
  private readonly asked = this.clubs.createClubState<number>();

  constructor() {
    // Inside a page of the older web app, that page already has the roles.
    if (this.isFramed) return;
    this.store.clubIsLoaded.pipe(filter(Boolean)).subscribe(() => runInBackground(this.load(), 'The roles'));
  }

  /** The club's roles, or undefined until they are known. */
  watchClubRoles(): Observable<ClubRole[] | undefined> {
    return this.held;
  }

  /** The role of people who only play, or undefined if the club has none. */
  async playerRole(): Promise<ClubRole | undefined> {
    return playerRoleOf(await this.known());
  }

  /** Returns the club's roles. If they aren't known yet, it loads them, and throws an error if this fails. */
  async known(): Promise<ClubRole[]> {
    if (!this.held.value?.length) {
      await this.fetch();
    }
    return this.held.value ?? [];
  }

  /** Loads the roles from the server, at most once in three seconds. */
  wsClubRoles(): void {
    if (this.isFramed || Date.now() - (this.asked.value ?? 0) < FETCH_PAUSE) return;
    this.asked.next(Date.now());
    runInBackground(this.fetch(), 'The roles');
  }

  /** Creates a role. Returns false if the server refuses, and tells the person why. */
  async createClubRole({
    name,
    isPlayer,
    isManager,
  }: Omit<ClubRole, 'clubRoleId'>): Promise<ClubRole | false> {
    const request = this.wss.request('createClubRole', { name, isPlayer, isManager });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;
    await this.keep([answer.clubRole]);
    return answer.clubRole;
  }

  /**
   * Adds a member to a team or group, or changes their role there. If `clubRoleId` is -1, the given role is created.
   */
  async addLabel(
    targetUserId: number,
    contactLabelId: number,
    clubRoleId: number,
    role: Partial<Omit<ClubRole, 'clubRoleId'>> = {},
    sendNotifications = true,
    conversationMessageId?: number,
  ): Promise<AddressLabel | false> {
    const fields = { targetUserId, contactLabelId, clubRoleId, sendNotifications, ...role };
    return this.label(conversationMessageId ? { ...fields, conversationMessageId } : fields);
  }

  /** Adds a member to a team or group. If they are already in it, and not only as a guardian, they keep their role. */
  addMember(
    targetUserId: number,
    contactLabelId: number,
    clubRoleId: number,
    sendNotifications = true,
  ): Promise<AddressLabel | false> {
    return this.label({ targetUserId, contactLabelId, clubRoleId, sendNotifications, keepsRole: true });
  }

  private async label(asked: Request<'labelUser'>): Promise<AddressLabel | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('labelUser', asked));
    if (!answer) return false;
    await this.place([{ ...answer.addressLabel, userAccountId: asked.targetUserId }]);
    if (asked.clubRoleId === -1) {
      await this.keep([answer.addressLabel.clubRole]);
    }
    return answer.addressLabel;
  }

  async unLabelUser(targetUserId: number, contactLabelId: number, addressLabelId: number): Promise<boolean> {
    const request = this.wss.request('unLabelUser', { targetUserId, contactLabelId, addressLabelId });
    if (!(await toastOnError(this.toasts, request))) return false;
    await this.addressBook.changePlaces(targetUserId, (places) =>
      places.filter((place) => place.addressLabelId !== addressLabelId),
    );
    return true;
  }

  /** Changes whether a member gets the notifications and messages of a team. */
  async updateTeamNotifications(fields: Request<'updateTeamNotifications'>): Promise<AddressLabel[] | false> {
    const answer = await toastOnError(this.toasts, this.wss.request('updateTeamNotifications', fields));
    if (!answer) return false;
    await this.place(answer.addressLabels);
    return answer.addressLabels;
  }

  /**
   * Adds an invited member and their guardians to a team or group, and then opens their payments, unless `stay` is set.
   * If the member is already there, and not only as a guardian, they keep their role. Returns false if nobody was
   * added, because the club has no role for players or the server has refused.
   */
  async assignRole(
    member: Contact,
    label: ContactLabel,
    club: ClubRecord,
    stay = false,
    conversationMessageId?: number,
  ): Promise<boolean> {
    const roles = await this.known();
    const player = roles.find((role) => role.isPlayer && !role.isManager);
    const { userAccountId, addressBookId } = member;
    const { contactLabelId } = label;
    const joined =
      player &&
      (this.isOn(userAccountId, contactLabelId, { forChild: false }) ||
        (await this.addLabel(
          userAccountId,
          contactLabelId,
          player.clubRoleId,
          {},
          true,
          conversationMessageId,
        )));
    if (!joined) return false;

    const guardian = roles.find((role) => !role.isPlayer && !role.isManager && role.name === 'Guardian');
    if (guardian) {
      const beside = this.labelForGuardians(label, club);
      const missing = guardianIdsOf(member, addressBookId).filter(
        (id) => this.addressBook.getContactSync(id) && !this.isOn(id, beside),
      );
      await Promise.all(
        missing.map((id) => this.addLabel(id, beside, guardian.clubRoleId, {}, true, conversationMessageId)),
      );
    }
    if (!stay) {
      void this.showPayments();
    }
    return true;
  }

  private isOn(userAccountId: number, labelId: number, { forChild = true } = {}): boolean {
    const places = this.addressBook.getContactSync(userAccountId)?.addressLabels ?? [];
    return places.some(
      (place) =>
        place.contactLabelId === labelId && isLive(place) && (forChild || place.clubRole.name !== 'Guardian'),
    );
  }

  private async showPayments(): Promise<void> {
    const soon = () => wait(1000);
    await this.loader.withLoader(soon, 2000, { offline: true, spinner: 'bubbles' });
    await this.router.navigateByUrl('/app/payments');
  }

  private labelForGuardians(label: ContactLabel, { club }: ClubRecord): number {
    if (!guardiansOnParentLabelClubs.includes(club)) return label.contactLabelId;

    const labels = this.labels.getSeasonContactLabelsById(0);
    const section = labels.find(({ contactLabelId }) => contactLabelId === label.parentSectionContactLabelId);
    if (section?.name === 'Juniors') return section.contactLabelId;

    const mixed = labels.find(({ name }) => name === 'Juniors (in Senior teams)');
    if (mixed && ["Women's", "Men's"].includes(section?.name ?? '')) return mixed.contactLabelId;
    return label.parentContactLabelId;
  }

  private async load(): Promise<void> {
    const roles = await this.store.getCollectionData(StoreCollection.CLUB_ROLES);
    if (roles.length) {
      this.held.next(roles);
    }
    const synced = await this.store.getClubSyncTime(SyncTimeKey.clubRolesSyncTime);
    if (!roles.length || !synced || Math.abs(Date.now() - synced) > DAY_MS) {
      this.wsClubRoles();
    }
  }

  private async fetch(): Promise<void> {
    const sent = Date.now();
    const { clubRoles } = await this.wss.request('getClubRoles', {});
    this.held.next(clubRoles);
    await this.store.updateStore({ collectionName: StoreCollection.CLUB_ROLES, row: clubRoles }, true);
    await this.store.setClubSyncTime(SyncTimeKey.clubRolesSyncTime, false, sent);
  }

  private async keep(roles: ClubRole[]): Promise<void> {
    const fresh = new Set(roles.map(({ clubRoleId }) => clubRoleId));
    const others = (this.held.value ?? []).filter(({ clubRoleId }) => !fresh.has(clubRoleId));
    this.held.next([...others, ...roles]);
    await this.store.updateStore({ collectionName: StoreCollection.CLUB_ROLES, row: roles });
  }

  /** Stores new or changed roles in the records of their members. */
  private async place(places: MembersAddressLabel[]): Promise<void> {
    for (const { userAccountId, ...place } of places) {
      await this.addressBook.changePlaces(userAccountId, (places) => {
        const isSame = ({ addressLabelId }: AddressLabel) => addressLabelId === place.addressLabelId;
        return places.some(isSame)
          ? places.map((other) => (isSame(other) ? place : other))
          : [...places, place];
      });
    }
  }
}
