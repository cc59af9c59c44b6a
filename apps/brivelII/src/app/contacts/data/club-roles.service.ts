import { inject, Service } from '@angular/core';
import { Router } from '@angular/router';
import { LoaderService } from '@app/platform/data/loader.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubService } from '@app/session/data/club.service';
import { runInBackground } from '@app/session/data/run-in-background';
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

const MIN_FETCH_INTERVAL_MS = 3000;

/** The codes of clubs in which guardians don't join their child's team, but a group above it. */
const guardiansOnParentLabelClubs: string[] = [];

/** Finds the role for players who don't manage a team. */
export const findPlayerRole = (roles: readonly ClubRole[]) =>
  roles.find(({ isPlayer, isManager }) => isPlayer && !isManager);

const findGuardianRole = (roles: readonly ClubRole[]) =>
  roles.find(({ isPlayer, isManager, name }) => !isPlayer && !isManager && name === 'Guardian');

/** Loads the club's roles, and gives members their roles in teams. */
@Service()
export class ClubRolesService {
  private readonly socket = inject(WebsocketService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly clubs = inject(ClubService);
  private readonly toasts = inject(ToastService);
  private readonly loader = inject(LoaderService);
  private readonly router = inject(Router);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);

  private readonly isInIframe = inject(MemoryWarningService).inIframe();
  private readonly loadedRoles = this.clubs.createClubState<ClubRole[]>();
  private readonly requestedAt = this.clubs.createClubState<number>();

  constructor() {
    // The older web app can show this app inside one of its pages. That page has already loaded the roles.
    if (this.isInIframe) return;
    this.store.clubIsLoaded
      .pipe(filter(Boolean))
      .subscribe(() => runInBackground(this.loadStoredRoles(), 'The roles'));
  }

  /** The club's roles, or undefined until they are known. */
  watchClubRoles(): Observable<ClubRole[] | undefined> {
    return this.loadedRoles;
  }

  /** Returns the role of people who only play, or undefined if the club has none. */
  async getPlayerRole(): Promise<ClubRole | undefined> {
    return findPlayerRole(await this.getRoles());
  }

  /** Returns the club's roles. Loads them first if necessary, and throws an error if this fails. */
  async getRoles(): Promise<ClubRole[]> {
    if (!this.loadedRoles.value?.length) {
      await this.fetchRoles();
    }
    return this.loadedRoles.value ?? [];
  }

  /** Loads the roles from the server, at most once in three seconds. */
  wsClubRoles(): void {
    const lastRequestedAt = this.requestedAt.value ?? 0;
    const wasJustRequested = Date.now() - lastRequestedAt < MIN_FETCH_INTERVAL_MS;
    if (this.isInIframe || wasJustRequested) return;

    this.requestedAt.next(Date.now());
    runInBackground(this.fetchRoles(), 'The roles');
  }

  /** Creates a role. Returns false if the server refuses, and tells the person why. */
  async createClubRole(role: Omit<ClubRole, 'clubRoleId'>): Promise<ClubRole | false> {
    const { name, isPlayer, isManager } = role;
    const request = this.socket.request('createClubRole', { name, isPlayer, isManager });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.storeRoles([answer.clubRole]);
    return answer.clubRole;
  }

  /**
   * Gives a member a role in a team or group. If `clubRoleId` is -1, creates a new role from `details`. These can also
   * name the team that the member is leaving for this group.
   */
  async addLabel(
    targetUserId: number,
    contactLabelId: number,
    clubRoleId: number,
    details: Partial<Omit<ClubRole, 'clubRoleId'>> & Pick<Request<'labelUser'>, 'formerTeamId'> = {},
    sendNotifications = true,
    conversationMessageId?: number,
  ): Promise<AddressLabel | false> {
    const fields: Request<'labelUser'> = {
      targetUserId,
      contactLabelId,
      clubRoleId,
      sendNotifications,
      ...details,
    };
    if (conversationMessageId) {
      fields.conversationMessageId = conversationMessageId;
    }
    return this.requestRole(fields);
  }

  /**
   * Adds a member to a team or group. Existing players and managers keep their role. If the server refuses, `toasts` says
   * why.
   */
  addMember(
    targetUserId: number,
    contactLabelId: number,
    clubRoleId: number,
    sendNotifications = true,
    toasts: Pick<ToastService, 'presentToast'> = this.toasts,
  ): Promise<AddressLabel | false> {
    const fields = { targetUserId, contactLabelId, clubRoleId, sendNotifications, keepsRole: true };
    return this.requestRole(fields, toasts);
  }

  private async requestRole(
    fields: Request<'labelUser'>,
    toasts: Pick<ToastService, 'presentToast'> = this.toasts,
  ): Promise<AddressLabel | false> {
    const answer = await toastOnError(toasts, this.socket.request('labelUser', fields));
    if (!answer) return false;

    await this.storeAddressLabels([{ ...answer.addressLabel, userAccountId: fields.targetUserId }]);
    const isNewRole = fields.clubRoleId === -1;
    if (isNewRole) {
      await this.storeRoles([answer.addressLabel.clubRole]);
    }
    return answer.addressLabel;
  }

  /** Removes a member's role in a team or group. Returns false if the server refuses, and tells the person why. */
  async unLabelUser(targetUserId: number, contactLabelId: number, addressLabelId: number): Promise<boolean> {
    const request = this.socket.request('unLabelUser', { targetUserId, contactLabelId, addressLabelId });
    const answer = await toastOnError(this.toasts, request);
    if (!answer) return false;

    await this.addressBook.updateAddressLabels(targetUserId, (addressLabels) =>
      addressLabels.filter((addressLabel) => addressLabel.addressLabelId !== addressLabelId),
    );
    return true;
  }

  /** Changes whether a member gets the notifications and messages of a team. */
  async updateTeamNotifications(fields: Request<'updateTeamNotifications'>): Promise<AddressLabel[] | false> {
    const answer = await toastOnError(this.toasts, this.socket.request('updateTeamNotifications', fields));
    if (!answer) return false;

    await this.storeAddressLabels(answer.addressLabels);
    return answer.addressLabels;
  }

  /**
   * Adds an invited member and their guardians to a team or group. Then opens the payments. With `stay`, the current
   * page stays open.
   */
  async assignRole(
    member: Contact,
    label: ContactLabel,
    club: ClubRecord,
    stay = false,
    conversationMessageId?: number,
  ): Promise<boolean> {
    const roles = await this.getRoles();
    const playerRole = findPlayerRole(roles);
    if (!playerRole) return false;

    const { userAccountId } = member;
    const { contactLabelId } = label;
    if (!this.hasRoleIn(userAccountId, contactLabelId, { includeGuardians: false })) {
      const addressLabel = await this.addLabel(
        userAccountId,
        contactLabelId,
        playerRole.clubRoleId,
        {},
        true,
        conversationMessageId,
      );
      if (!addressLabel) return false;
    }

    const guardianRole = findGuardianRole(roles);
    if (guardianRole) {
      const guardiansLabelId = this.guardianLabelId(label, club);
      await this.addGuardians(member, guardiansLabelId, guardianRole.clubRoleId, conversationMessageId);
    }
    if (!stay) {
      void this.openPayments();
    }
    return true;
  }

  private async addGuardians(
    member: Contact,
    contactLabelId: number,
    clubRoleId: number,
    conversationMessageId?: number,
  ): Promise<void> {
    const guardianIds = guardianIdsOf(member, member.addressBookId);
    const missingIds = guardianIds.filter(
      (id) => this.addressBook.getContactSync(id) && !this.hasRoleIn(id, contactLabelId),
    );
    await Promise.all(
      missingIds.map((id) => this.addLabel(id, contactLabelId, clubRoleId, {}, true, conversationMessageId)),
    );
  }

  private hasRoleIn(userAccountId: number, labelId: number, { includeGuardians = true } = {}): boolean {
    const addressLabels = this.addressBook.getContactSync(userAccountId)?.addressLabels ?? [];
    return addressLabels.some((addressLabel) => {
      const isGuardian = addressLabel.clubRole.name === 'Guardian';
      const isInLabel = addressLabel.contactLabelId === labelId && isLive(addressLabel);
      return isInLabel && (includeGuardians || !isGuardian);
    });
  }

  /** Shows a loader for a second, and then the payments. */
  private async openPayments(): Promise<void> {
    await this.loader.withLoader(() => wait(1000), 2000, { offline: true, spinner: 'bubbles' });
    await this.router.navigateByUrl('/app/payments');
  }

  /** Returns the id of the team or group that the guardians of a team's members join. */
  private guardianLabelId(label: ContactLabel, { club }: ClubRecord): number {
    if (!guardiansOnParentLabelClubs.includes(club)) return label.contactLabelId;

    const labels = this.labels.getSeasonContactLabelsById(0);
    const section = labels.find(({ contactLabelId }) => contactLabelId === label.parentSectionContactLabelId);
    if (section?.name === 'Juniors') return section.contactLabelId;

    const isAdultSection = ["Women's", "Men's"].includes(section?.name ?? '');
    const juniorsInAdultTeams = labels.find(({ name }) => name === 'Juniors (in Senior teams)');
    if (isAdultSection && juniorsInAdultTeams) return juniorsInAdultTeams.contactLabelId;
    return label.parentContactLabelId;
  }

  /** Loads the roles from the device, and from the server if they are older than a day. */
  private async loadStoredRoles(): Promise<void> {
    const roles = await this.store.getCollectionData(StoreCollection.CLUB_ROLES);
    if (roles.length) {
      this.loadedRoles.next(roles);
    }
    const lastSyncedAt = await this.store.getClubSyncTime(SyncTimeKey.clubRolesSyncTime);
    const isUpToDate = !!lastSyncedAt && Math.abs(Date.now() - lastSyncedAt) <= DAY_MS;
    if (!roles.length || !isUpToDate) {
      this.wsClubRoles();
    }
  }

  private async fetchRoles(): Promise<void> {
    const sentAt = Date.now();
    const { clubRoles } = await this.socket.request('getClubRoles', {});
    this.loadedRoles.next(clubRoles);
    await this.store.updateStore({ collectionName: StoreCollection.CLUB_ROLES, row: clubRoles }, true);
    await this.store.storeClubSyncTime(SyncTimeKey.clubRolesSyncTime, sentAt);
  }

  private async storeRoles(newRoles: ClubRole[]): Promise<void> {
    const newIds = new Set(newRoles.map(({ clubRoleId }) => clubRoleId));
    const otherRoles = (this.loadedRoles.value ?? []).filter(({ clubRoleId }) => !newIds.has(clubRoleId));
    this.loadedRoles.next([...otherRoles, ...newRoles]);
    await this.store.updateStore({ collectionName: StoreCollection.CLUB_ROLES, row: newRoles });
  }

  /** Stores new or changed roles in the records of their members. */
  private async storeAddressLabels(changedLabels: MembersAddressLabel[]): Promise<void> {
    for (const { userAccountId, ...changedLabel } of changedLabels) {
      await this.addressBook.updateAddressLabels(userAccountId, (addressLabels) =>
        replaceOrAdd(addressLabels, changedLabel),
      );
    }
  }
}

function replaceOrAdd(addressLabels: AddressLabel[], newLabel: AddressLabel): AddressLabel[] {
  const isSame = (addressLabel: AddressLabel) => addressLabel.addressLabelId === newLabel.addressLabelId;
  if (!addressLabels.some(isSame)) return [...addressLabels, newLabel];
  return addressLabels.map((addressLabel) => (isSame(addressLabel) ? newLabel : addressLabel));
}
