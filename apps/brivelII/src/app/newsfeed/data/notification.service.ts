import { inject, Injectable, Injector } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { runInBackground } from '@app/session/data/quietly';
import { isWorthReporting } from '@app/session/data/request-error';
import { RightsService } from '@app/session/data/rights.service';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { VimblyProgressService } from '@app/vimbly/data/vimbly-progress.service';
import { firstCaptionLine } from '@common/media';
import { isDeletedMember } from '@common/members';
import { MINUTE_MS } from '@common/time';
import type { Contact, RestartWarning } from '@common/wire/contacts';
import type { Notification } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';
import type { VimblyPost } from '@common/wire/vimbly';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilChanged,
  EMPTY,
  filter,
  firstValueFrom,
  map,
  merge,
  type Observable,
  switchMap,
  timer,
} from 'rxjs';
import { restartWarning } from '../newsfeed.screens';
import { FavIconService } from './fav-icon.service';
import {
  buildFakeNotification,
  idOfDeletedCopy,
  isCreatedOnDevice,
  isShownInClub,
  isUnread,
  sortNots,
  UNALLOCATED_MEMBERS_ID,
  WAITING_ROOM_ID,
} from './notification-list';
import { StoredNotificationsService } from './stored-notifications.service';

const SYNC_INTERVAL_MS = 120_000;
/** The server is asked at most once within this time. */
const MIN_REQUEST_INTERVAL_MS = 2000;

/** Loads the notifications of all the person's clubs, and keeps them up to date. */
@Injectable({ providedIn: 'root' })
export class NotificationService {
  private readonly wss = inject(WebsocketService);
  private readonly rights = inject(RightsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedNotifications = inject(StoredNotificationsService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = this.account.clubService;
  private readonly addressBook = inject(AddressBookService);
  private readonly cls = inject(ContactLabelService);
  private readonly favIcon = inject(FavIconService);
  private readonly alerts = inject(AlertsService);
  private readonly state = inject(AppStateService);
  private readonly language = inject(LanguageService);
  private readonly offlineCheck = inject(OfflineCheckService);
  private readonly toasts = inject(ToastService);
  private readonly modals = inject(ModalService);
  private readonly clubRegister = inject(ClubRegisterService);
  private readonly progress = inject(VimblyProgressService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);
  private readonly isDisabled =
    inject(EventPublishService).showPuppet() || inject(MemoryWarningService).inIframe();

  private readonly unreadCount = new BehaviorSubject(0);
  private readonly newestMember = this.clubs.createClubState<Contact>();
  private readonly isReady = new BehaviorSubject(false);
  /**
   * Notifications that were deleted since the app started. A list that was requested earlier may still contain them.
   */
  private readonly deletedIds = new Set<number>();
  /** Vimbly graphics and videos that were finished while the person was in another club. */
  private unannouncedGraphics: VimblyPost[] = [];
  private lastSend = 0;
  private shownRestartToday = false;

  /** The notifications of all clubs, unsorted. Undefined until they are loaded. */
  readonly viewNotifications: Observable<Notification[] | undefined> = this.storedNotifications.notifications;
  /** The number of unread notifications in the current club. */
  readonly currentClubUnread = this.unreadCount.pipe(distinctUntilChanged());
  /** The member who joined the current club most recently since the app started. */
  readonly registeredUserBehaviour: Observable<Contact | undefined> = this.newestMember;
  /** True once the server has sent the notifications. */
  readonly notificationsReady = this.isReady.pipe(distinctUntilChanged());
  /** True if the last request failed. */
  readonly notificationsFailed = new BehaviorSubject(false);

  readonly sortNots = sortNots;

  constructor() {
    if (this.isDisabled) return;

    combineLatest([
      this.viewNotifications,
      this.clubs.clubsSubscriber,
      this.clubs.currentClubChanges,
    ]).subscribe(([rows]) => this.updateUnreadCounts(rows ?? []));
    this.store.isLoaded
      .pipe(filter(Boolean))
      .subscribe(() => runInBackground(this.storedNotifications.load(), 'The notifications'));
    // Wait until the members are loaded, then ask the server at regular intervals and whenever the app is opened again.
    this.addressBook.full2022AddressBookReady
      .pipe(switchMap((isReady) => (isReady ? merge(timer(0, SYNC_INTERVAL_MS), this.state.resumed) : EMPTY)))
      .subscribe(() => runInBackground(this.wsNotifications(), 'The notifications'));
    combineLatest([this.store.clubIsLoaded, this.addressBook.fullAddressBookReady])
      .pipe(
        map((both) => both.every(Boolean)),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => runInBackground(this.updateMemberNotifications(), 'The notifications'));
    this.listenForPushes();
  }

  /** The notifications of the current club, or of all clubs. */
  watchNotifications(ofCurrentClub = true): Observable<Notification[] | undefined> {
    if (!ofCurrentClub) return this.viewNotifications;
    return combineLatest([this.viewNotifications, this.clubs.currentClub]).pipe(
      map(([rows, { club }]) => rows?.filter((row) => isShownInClub(row, club))),
    );
  }

  /** Requests the unread notifications, unless that was done a moment ago. */
  async wsNotifications(): Promise<void> {
    if (this.isDisabled || this.clubRegister.isRegForm()) return;

    // The list can open before the club is known. Without waiting for the club, it would stay empty until the next
    // interval.
    const { club } = await firstValueFrom(this.clubs.currentClub.pipe(filter((record) => !!record.club)));
    if (Date.now() - this.lastSend < MIN_REQUEST_INTERVAL_MS && club !== SUPPORT_CLUB) return;

    this.lastSend = Date.now();
    await this.storedNotifications.load();
    const asked = Date.now();
    const known = this.storedNotifications.unread.map(
      ({ interactionNotificationId }) => interactionNotificationId,
    );
    const {
      unviewedNotifications: rows,
      takenBack = [],
      restartWarning: warning,
    } = await this.requestUnreadNotifications();
    for (const id of takenBack) {
      await this.storedNotifications.remove(id);
    }
    if (rows) {
      // Notifications that the server no longer lists as unread were read on another device.
      const unread = new Set(rows.map(({ interactionNotificationId }) => interactionNotificationId));
      const readElsewhere = known.filter((id) => !unread.has(id) && !isCreatedOnDevice(id));
      await this.storedNotifications.update(readElsewhere, { viewedMillis: String(asked) });
      await this.addNotifications(
        rows.filter(({ interactionNotificationId: id }) => !this.deletedIds.has(id)),
      );
      this.isReady.next(true);
      await this.updateMemberNotifications();
    }
    if (warning) {
      await this.showRestartWarning(warning);
    }
    await this.store.setGlobalSyncTime(SyncTimeKey.notificationsSyncTime);
  }

  /** Marks notifications as read. If the server refuses, they become unread again. */
  async recordViewed(ids: readonly number[], autoRead?: boolean): Promise<void> {
    if (!ids.length || this.account.adminLogin || this.account.getCurrentUser().adminQr) return;
    await this.storedNotifications.update(ids, { viewedMillis: String(Date.now()), autoRead });
    const interactionNotificationIds = ids.filter((id) => !isCreatedOnDevice(id));
    if (!interactionNotificationIds.length) return;
    try {
      await this.wss.request('setViewedNotifications', { interactionNotificationIds });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      const isRefused = error.reason === 'refused';
      if (isRefused) {
        await this.storedNotifications.update(interactionNotificationIds, {
          viewedMillis: '',
          autoRead: false,
        });
      }
    }
  }

  /** Returns false if the notification couldn't be deleted; the person has seen an error then. */
  async deleteNot(row: Notification): Promise<boolean> {
    const { interactionNotificationId, dravoVoucher } = row;
    if (!isCreatedOnDevice(interactionNotificationId) && (await this.offlineCheck.checkNow()).offline)
      return false;

    if (!isCreatedOnDevice(interactionNotificationId)) {
      const request = this.wss.request('deleteInteractionNotification', { interactionNotificationId });
      if (!(await toastOnError(this.toasts, request))) return false;
      this.deletedIds.add(interactionNotificationId);
    }
    if (isCreatedOnDevice(interactionNotificationId) && dravoVoucher) {
      const kept = idOfDeletedCopy(interactionNotificationId, dravoVoucher);
      await this.storedNotifications.merge([
        { ...row, interactionNotificationId: kept, viewedMillis: String(Date.now()) },
      ]);
    }
    await this.storedNotifications.remove(interactionNotificationId);
    return true;
  }

  async markEventNotificationAsRead(eventFixtureId: number): Promise<void> {
    await this.storedNotifications.load();
    const about = this.storedNotifications.unread.filter(
      ({ contentType, eventFixtures }) =>
        contentType === 'EventFixture' && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
    await this.recordViewed(about.map(({ interactionNotificationId }) => interactionNotificationId));
  }

  async markDiscussionsAsRead(newsfeedPostId: number): Promise<void> {
    const about = this.storedNotifications.unread.filter(
      ({ comment, interactionType }) =>
        comment?.newsfeedPostId === newsfeedPostId && interactionType.name === 'discussed',
    );
    await this.recordViewed(about.map(({ interactionNotificationId }) => interactionNotificationId));
  }

  /** Creates a notification for administrators about members without a team. */
  async checkForUnAllocated(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const members = await firstValueFrom(this.cls.getUnAllocated(club));
    if (!this.rights.rights().canManageMembers || !this.isCurrentClub(club)) return;

    const isDeleted = await this.wasDeleted(UNALLOCATED_MEMBERS_ID, club, members);
    if (!members.length || isDeleted) return this.storedNotifications.remove(UNALLOCATED_MEMBERS_ID);

    await this.removeOfOtherClub(UNALLOCATED_MEMBERS_ID);
    await this.addNotifications([
      buildFakeNotification({
        interactionNotificationId: UNALLOCATED_MEMBERS_ID,
        interactionType: { id: 123, name: 'fake' },
        interactionUsers: members,
        unallocatedUsers: true,
        dravoVoucher: club,
      }),
    ]);
  }

  /** Updates the administrators' notification about the waiting room, after somebody joined or left it. */
  waitingRoomCheck(): Promise<true | undefined> {
    this.cls.reloadWaitingList();
    return this.checkWaitingRoom();
  }

  private async checkWaitingRoom(): Promise<true | undefined> {
    const club = this.clubs.getCurrentClub();
    await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
    const user = this.account.getCurrentUser();
    if (!this.rights.rights().canManageMembers || !this.isCurrentClub(club)) return undefined;

    const members = await firstValueFrom(this.cls.getWaitingRoomUsers(user));
    if (!(await this.cls.hasLoadedWaitingList()) || !this.isCurrentClub(club)) return undefined;

    const waiting = members.filter(
      (member) =>
        member.address.waitingData && !member.address.waitingData.declinedById && !isDeletedMember(member),
    );
    await this.removeOfOtherClub(WAITING_ROOM_ID);
    const known = this.storedNotifications.get(WAITING_ROOM_ID);
    if (known && known.interactionUsers.length !== waiting.length) {
      await this.storedNotifications.remove(WAITING_ROOM_ID);
    }
    if ((await this.wasDeleted(WAITING_ROOM_ID, club, waiting)) || !waiting.length) return true;

    await this.addNotifications([
      buildFakeNotification({
        interactionNotificationId: WAITING_ROOM_ID,
        interactionType: { id: 124, name: 'fake' },
        interactionUsers: waiting,
        waitingRoomUsers: true,
        dravoVoucher: club,
      }),
    ]);
    return true;
  }

  /**
   * Whether the person has deleted this notification. It comes back when it is about somebody new, even if the number
   * of members is the same.
   */
  private async wasDeleted(id: number, club: ClubRecord, members: readonly Contact[]): Promise<boolean> {
    const kept = idOfDeletedCopy(id, club);
    const before = this.storedNotifications.get(kept)?.interactionUsers;
    if (!before) return false;

    const known = new Set(before.map((one) => (one as Contact).userAccountId));
    const isOver = !members.length || members.some(({ userAccountId }) => !known.has(userAccountId));
    if (isOver) {
      await this.storedNotifications.remove(kept);
    }
    // Forget members who are no longer in the list, so that they count as new if they return.
    else if (members.length < known.size) {
      await this.storedNotifications.update([kept], { interactionUsers: [...members] });
    }
    return !isOver;
  }

  /**
   * The notification has the same id in every club. Removes that of another club, because the new one would otherwise
   * count as read, too.
   */
  private async removeOfOtherClub(id: number): Promise<void> {
    const known = this.storedNotifications.get(id)?.dravoVoucher;
    if (known && !this.isCurrentClub(known)) {
      await this.storedNotifications.remove(id);
    }
  }

  private async addNotifications(rows: readonly Notification[]): Promise<void> {
    await this.recordViewed(await this.storedNotifications.merge(rows));
  }

  private async updateMemberNotifications(): Promise<void> {
    if (!(await this.rights.hasAnyRight('canManageMembers'))) {
      await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
      // The person no longer manages members, so remove the notifications about them.
      for (const id of [UNALLOCATED_MEMBERS_ID, WAITING_ROOM_ID]) {
        await this.storedNotifications.remove(id);
      }
      return;
    }
    // Run both at once: the first never finishes while the founder is the only member of the club.
    await Promise.all([this.checkForUnAllocated(), this.checkWaitingRoom()]);
  }

  private isCurrentClub({ club }: { club: string }): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /** Updates the numbers of unread notifications in the app, in the list of clubs and on the browser's tab. */
  private updateUnreadCounts(rows: Notification[]): void {
    const unread = rows.filter(isUnread);
    const { club } = this.clubs.getCurrentClub();
    const ofClub = (code: string) => unread.filter(({ dravoVoucher }) => dravoVoucher?.club === code).length;
    this.unreadCount.next(
      unread.filter((row) => row.dravoVoucher?.club === club || row.contentType === 'DravoVoucher').length,
    );
    const clubs = this.clubs.getClubs();
    const counted = clubs.map((record) => ({ ...record, unreadNotificationCount: ofClub(record.club) }));
    const isChanged = counted.some(
      ({ unreadNotificationCount }, at) =>
        unreadNotificationCount !== (clubs[at]?.unreadNotificationCount ?? 0),
    );
    if (isChanged) {
      this.clubs.setClubs(counted);
    }
    this.favIcon.notificationBadge(unread.length);
  }

  private async requestUnreadNotifications() {
    try {
      const answer = await this.wss.request('unviewedNotifications', {}, { noDuplicates: true });
      this.notificationsFailed.next(false);
      return answer;
    } catch (error) {
      this.notificationsFailed.next(isWorthReporting(error));
      throw error;
    }
  }

  private listenForPushes(): void {
    // The person has read notifications on another device.
    this.wss
      .pushes('setViewedNotifications', { everyClub: true })
      .subscribe(({ interactionNotificationIds: ids }) =>
        runInBackground(
          this.storedNotifications.update(ids, { viewedMillis: String(Date.now()) }),
          'The notifications',
        ),
      );
    this.wss
      .pushes('deleteInteractionNotification', { everyClub: true })
      .subscribe(({ interactionNotificationId: id }) =>
        runInBackground(this.storedNotifications.remove(id), 'The notifications'),
      );
    this.wss.pushes('registration').subscribe(({ userAccountId, players = [] }) => {
      if (userAccountId) {
        runInBackground(this.loadNewMembers(userAccountId, players), 'The notifications');
      }
    });
    this.wss.pushes('vimblyGenerate', { everyClub: true }).subscribe(({ vimblyPost, error }) => {
      this.progress.decreaseProgress(vimblyPost?.vimblyPostId);
      const isHere = vimblyPost?.dravoVoucherId === this.clubs.getCurrentClub().dravoVoucherId;
      if (vimblyPost?.generatedClubMedia && !error && !isHere) {
        this.unannouncedGraphics.push(vimblyPost);
      }
    });
    this.clubs.currentClubChanges.subscribe((club) =>
      runInBackground(this.announceMissedGraphics(club), 'The notifications'),
    );
    merge(this.wss.pushes('vimblyGenerate'), this.progress.missedResults).subscribe(
      ({ vimblyPost, error }) => {
        const isOpen = !!vimblyPost && this.progress.postsInBuilder.has(vimblyPost.vimblyPostId);
        // Check for an error first, because a failed post may still have its previous picture. If the post is open, its
        // page already shows the error.
        if (error) return isOpen ? undefined : void this.toasts.presentToastWithOptions(error);
        if (vimblyPost?.generatedClubMedia) {
          runInBackground(this.announceGraphic(vimblyPost), 'The notifications');
        }
      },
    );
  }

  /** Loads members who have just joined, and tells the people who manage members if somebody is in the waiting room. */
  private async loadNewMembers(
    userAccountId: number,
    players: { userAccountId: number; waiting?: boolean }[],
  ) {
    if (!(await this.rights.hasAnyRight('canManageMembers'))) return;

    for (const player of players) {
      const [contact] = await this.addressBook.getMissingContact(player.userAccountId);
      if (contact) {
        this.newestMember.next(contact);
      }
    }
    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    if (!contact) return;

    this.newestMember.next(contact);
    await this.updateMemberNotifications();
    if (players[0]?.waiting && !location.href.includes('/fullPreview')) {
      void this.toasts.presentToast('notifications.newInWaitingRoom');
    }
  }

  /** Announces the graphics and videos that were finished while the person was in another club. */
  private async announceMissedGraphics({ dravoVoucherId }: ClubRecord): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const made = this.unannouncedGraphics.filter(
      (post) => post.dravoVoucherId === dravoVoucherId && post.userAccountId === userAccountId,
    );
    this.unannouncedGraphics = this.unannouncedGraphics.filter((post) => !made.includes(post));
    for (const post of made) {
      await this.announceGraphic(post);
    }
  }

  /** Announces that a graphic or video is finished, and offers to open it. */
  private async announceGraphic(vimblyPost: VimblyPost): Promise<void> {
    const { mimeType = '', caption = '' } = vimblyPost.generatedClubMedia ?? {};
    const isOld = vimblyPost.status === 'Draft';
    const open = await this.alerts.getTop();
    // Don't close an alert in which the person may be typing.
    if (open?.inputs.length) {
      await open.onDidDismiss();
    } else {
      await open?.dismiss();
    }
    const kind = mimeType.includes('video') ? 'video' : 'image';
    const readyMessage = caption
      ? this.language.text('Vimbly.ready.message', { caption: firstCaptionLine(caption) })
      : 'Vimbly.ready.untitled';
    const message = isOld ? 'Vimbly.ready.changed' : readyMessage;
    const header = `Vimbly.ready.${kind}.heading`;
    if (!(await this.alerts.confirm(header, message, 'Vimbly.ready.ok', 'Vimbly.ready.later'))) return;
    await actionOf(this.slots, 'openVimblyPreview')?.(this.injector, vimblyPost);
  }

  /** Shows the warning at most once per start of the app, and never the same one twice. */
  private async showRestartWarning(warning: RestartWarning): Promise<void> {
    const { userAccountId, brivelSettings } = this.account.getCurrentUser();
    const hasEnded = warning.startTime + warning.duration * MINUTE_MS < Date.now();
    const isKnown = (brivelSettings?.restartWarning?.startTime ?? 0) >= warning.startTime;
    if (this.shownRestartToday || hasEnded || !userAccountId || isKnown) return;

    this.shownRestartToday = true;
    void this.addressBook.changeSettings((before) => ({ ...before, restartWarning: warning }));
    const look = { backdropDismiss: false, cssClass: 'restartWarningModal' };
    await this.modals.open(restartWarning, { restartWarning: warning }, look);
  }
}
