import { inject, Injector, Service } from '@angular/core';
import { actionOf, AREA_SLOTS } from '@app/area-slots';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import {
  buildFakeNotification,
  idOfDeletedCopy,
  isCreatedOnDevice,
  isShownInClub,
  isUnread,
  sortNots,
  UNALLOCATED_MEMBERS_ID,
  WAITING_ROOM_ID,
} from '@app/home/data/notification-list';
import { ReadNotificationsService } from '@app/home/data/read-notifications.service';
import { StoredNotificationsService } from '@app/home/data/stored-notifications.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AppStateService } from '@app/platform/data/app-state.service';
import { LanguageService } from '@app/platform/data/language.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ClubRegisterService } from '@app/registration/data/club-register.service';
import { SUPPORT_CLUB } from '@app/session/data/club.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { OfflineCheckService } from '@app/session/data/offline-check.service';
import { isWorthReporting } from '@app/session/data/request-error';
import { RightsService } from '@app/session/data/rights.service';
import { runInBackground } from '@app/session/data/run-in-background';
import { SyncTimeKey } from '@app/session/data/store/schema';
import { StoreWorkerAdapterService } from '@app/session/data/store/store-worker-adapter.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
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

/** The server is asked for new notifications at this interval. */
const SYNC_INTERVAL_MS = 120_000;
/** The server is asked at most once within this time. */
const MIN_REQUEST_INTERVAL_MS = 2000;

/** The server's message that a graphic or video is finished, or couldn't be created. */
interface GraphicResult {
  vimblyPost?: VimblyPost;
  error?: string;
}

/** Loads the notifications of all the person's clubs, and keeps them up to date. */
@Service()
export class NotificationService {
  private readonly socket = inject(WebsocketService);
  private readonly rights = inject(RightsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly storedNotifications = inject(StoredNotificationsService);
  private readonly readNotifications = inject(ReadNotificationsService);
  private readonly account = inject(UserAccountService);
  private readonly clubs = this.account.clubService;
  private readonly addressBook = inject(AddressBookService);
  private readonly clubMembers = inject(ClubMembersService);
  private readonly labels = inject(ContactLabelService);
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
  readonly registeredUserBehaviour: Observable<Contact | undefined> = this.clubMembers.newestMember;
  /** True once the server has sent the notifications. */
  readonly notificationsReady = this.storedNotifications.isUpToDate.pipe(distinctUntilChanged());
  /** True if the last request failed. */
  readonly notificationsFailed = new BehaviorSubject(false);

  readonly sortNots = sortNots;

  constructor() {
    if (this.isDisabled) return;

    combineLatest([
      this.viewNotifications,
      this.clubs.clubsSubscriber,
      this.clubs.currentClubChanges,
    ]).subscribe(([notifications]) => this.updateUnreadCounts(notifications ?? []));
    this.store.isLoaded
      .pipe(filter(Boolean))
      .subscribe(() => runInBackground(this.storedNotifications.load(), 'The notifications'));
    this.syncRegularly();
    combineLatest([this.store.clubIsLoaded, this.addressBook.fullAddressBookReady])
      .pipe(
        map(([isStoreReady, areMembersReady]) => isStoreReady && areMembersReady),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => runInBackground(this.updateMemberNotifications(), 'The notifications'));
    this.listenForPushes();
  }

  /** Once the members are loaded, asks the server at regular intervals, and whenever the app is opened again. */
  private syncRegularly(): void {
    const syncTimes = merge(timer(0, SYNC_INTERVAL_MS), this.state.resumed);
    this.addressBook.full2022AddressBookReady
      .pipe(switchMap((areMembersLoaded) => (areMembersLoaded ? syncTimes : EMPTY)))
      .subscribe(() => runInBackground(this.wsNotifications(), 'The notifications'));
  }

  /** The notifications of the current club, or of all clubs. */
  watchNotifications(ofCurrentClub = true): Observable<Notification[] | undefined> {
    if (!ofCurrentClub) return this.viewNotifications;

    return combineLatest([this.viewNotifications, this.clubs.currentClub]).pipe(
      map(([notifications, { club }]) =>
        notifications?.filter((notification) => isShownInClub(notification, club)),
      ),
    );
  }

  /** Requests the unread notifications, unless that was done a moment ago. */
  async wsNotifications(): Promise<void> {
    if (this.isDisabled || this.clubRegister.isRegForm()) return;

    // The list can open before the club is known. Without waiting for the club, it would stay empty until the next
    // interval.
    const { club } = await firstValueFrom(this.clubs.currentClub.pipe(filter((record) => !!record.club)));
    const wasRequestedRecently = Date.now() - this.lastSend < MIN_REQUEST_INTERVAL_MS;
    if (wasRequestedRecently && club !== SUPPORT_CLUB) return;

    this.lastSend = Date.now();
    await this.storedNotifications.load();
    const requestedAt = Date.now();
    const previousUnreadIds = idsOf(this.storedNotifications.unread);
    const reply = await this.requestUnreadNotifications();
    for (const id of reply.takenBack ?? []) {
      await this.storedNotifications.remove(id);
    }
    if (reply.unviewedNotifications) {
      await this.mergeUnreadNotifications(reply.unviewedNotifications, previousUnreadIds, requestedAt);
    }
    if (reply.restartWarning) {
      await this.showRestartWarning(reply.restartWarning);
    }
    await this.store.setGlobalSyncTime(SyncTimeKey.notificationsSyncTime);
  }

  private async requestUnreadNotifications() {
    try {
      const reply = await this.socket.request('unviewedNotifications', {}, { noDuplicates: true });
      this.notificationsFailed.next(false);
      return reply;
    } catch (error) {
      this.notificationsFailed.next(isWorthReporting(error));
      throw error;
    }
  }

  /**
   * Adds the unread notifications from the server. Notifications that are missing in its list were read on another
   * device, so they are marked as read here.
   */
  private async mergeUnreadNotifications(
    unreadNotifications: Notification[],
    previousUnreadIds: number[],
    requestedAt: number,
  ): Promise<void> {
    const unreadIds = idsOf(unreadNotifications);
    const idsReadElsewhere = previousUnreadIds.filter(
      (id) => !unreadIds.includes(id) && !isCreatedOnDevice(id),
    );
    await this.storedNotifications.update(idsReadElsewhere, { viewedMillis: String(requestedAt) });
    const existingNotifications = unreadNotifications.filter(
      ({ interactionNotificationId }) => !this.deletedIds.has(interactionNotificationId),
    );
    await this.addNotifications(existingNotifications);
    this.storedNotifications.isUpToDate.next(true);
    await this.updateMemberNotifications();
  }

  /** Shows the warning at most once per start of the app, and never the same one twice. */
  private async showRestartWarning(warning: RestartWarning): Promise<void> {
    const { userAccountId, brivelSettings } = this.account.getCurrentUser();
    const hasEnded = warning.startTime + warning.duration * MINUTE_MS < Date.now();
    const lastShownWarning = brivelSettings?.restartWarning?.startTime ?? 0;
    const wasShown = this.shownRestartToday || lastShownWarning >= warning.startTime;
    if (hasEnded || wasShown || !userAccountId) return;

    this.shownRestartToday = true;
    void this.addressBook.changeSettings((settings) => ({ ...settings, restartWarning: warning }));
    const modalOptions = { backdropDismiss: false, cssClass: 'restartWarningModal' };
    await this.modals.open(restartWarning, { restartWarning: warning }, modalOptions);
  }

  recordViewed(ids: readonly number[], autoRead?: boolean): Promise<void> {
    return this.readNotifications.recordViewed(ids, autoRead);
  }

  /** Marks notifications as read that the person hasn't opened. */
  recordViewedAutomatically(ids: readonly number[]): Promise<void> {
    return this.recordViewed(ids, true);
  }

  /** Returns false if the notification couldn't be deleted; the person has seen an error then. */
  async deleteNot(notification: Notification): Promise<boolean> {
    const id = notification.interactionNotificationId;
    if (isCreatedOnDevice(id)) {
      await this.storeDeletedCopy(notification);
    } else {
      const isDeleted = await this.deleteOnServer(id);
      if (!isDeleted) return false;
    }
    await this.storedNotifications.remove(id);
    return true;
  }

  private async deleteOnServer(interactionNotificationId: number): Promise<boolean> {
    const { offline } = await this.offlineCheck.checkNow();
    if (offline) return false;

    const request = this.socket.request('deleteInteractionNotification', { interactionNotificationId });
    const reply = await toastOnError(this.toasts, request);
    if (!reply) return false;

    this.deletedIds.add(interactionNotificationId);
    return true;
  }

  /** Remembers which members a deleted notification was about, so that it doesn't come back for the same ones. */
  private async storeDeletedCopy(notification: Notification): Promise<void> {
    const { interactionNotificationId, dravoVoucher } = notification;
    if (!dravoVoucher) return;

    const deletedCopy = {
      ...notification,
      interactionNotificationId: idOfDeletedCopy(interactionNotificationId, dravoVoucher),
      viewedMillis: String(Date.now()),
    };
    await this.storedNotifications.merge([deletedCopy]);
  }

  markEventNotificationAsRead(eventFixtureId: number): Promise<void> {
    return this.readNotifications.markEventNotificationAsRead(eventFixtureId);
  }

  async markDiscussionsAsRead(newsfeedPostId: number): Promise<void> {
    const aboutDiscussions = this.storedNotifications.unread.filter(
      ({ comment, interactionType }) =>
        comment?.newsfeedPostId === newsfeedPostId && interactionType.name === 'discussed',
    );
    await this.recordViewed(idsOf(aboutDiscussions));
  }

  /** Creates a notification for administrators about members without a team. */
  async checkForUnAllocated(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const membersWithoutTeam = await firstValueFrom(this.labels.getUnAllocated(club));
    if (!this.rights.rights().canManageMembers || !this.isCurrentClub(club)) return;

    const wasDeleted = await this.wasDeleted(UNALLOCATED_MEMBERS_ID, club, membersWithoutTeam);
    if (!membersWithoutTeam.length || wasDeleted) {
      await this.storedNotifications.remove(UNALLOCATED_MEMBERS_ID);
      return;
    }

    await this.removeOfOtherClub(UNALLOCATED_MEMBERS_ID);
    const notification = buildFakeNotification({
      interactionNotificationId: UNALLOCATED_MEMBERS_ID,
      interactionType: { id: 123, name: 'fake' },
      interactionUsers: membersWithoutTeam,
      unallocatedUsers: true,
      dravoVoucher: club,
    });
    await this.addNotifications([notification]);
  }

  /** Updates the administrators' notification about the waiting room, after somebody joined or left it. */
  waitingRoomCheck(): Promise<true | undefined> {
    this.labels.reloadWaitingList();
    return this.checkWaitingRoom();
  }

  private async checkWaitingRoom(): Promise<true | undefined> {
    const club = this.clubs.getCurrentClub();
    await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
    const user = this.account.getCurrentUser();
    if (!this.rights.rights().canManageMembers || !this.isCurrentClub(club)) return undefined;

    const membersInList = await firstValueFrom(this.labels.getWaitingRoomUsers(user));
    const hasLoaded = await this.labels.hasLoadedWaitingList();
    if (!hasLoaded || !this.isCurrentClub(club)) return undefined;

    const waitingMembers = membersInList.filter(isWaitingForDecision);
    await this.removeOfOtherClub(WAITING_ROOM_ID);
    const previousNotification = this.storedNotifications.get(WAITING_ROOM_ID);
    const previousCount = previousNotification?.interactionUsers.length;
    if (previousNotification && previousCount !== waitingMembers.length) {
      await this.storedNotifications.remove(WAITING_ROOM_ID);
    }
    const wasDeleted = await this.wasDeleted(WAITING_ROOM_ID, club, waitingMembers);
    if (wasDeleted || !waitingMembers.length) return true;

    const notification = buildFakeNotification({
      interactionNotificationId: WAITING_ROOM_ID,
      interactionType: { id: 124, name: 'fake' },
      interactionUsers: waitingMembers,
      waitingRoomUsers: true,
      dravoVoucher: club,
    });
    await this.addNotifications([notification]);
    return true;
  }

  /**
   * Whether the person has deleted this notification. It comes back when it is about somebody new, even if the number
   * of members is the same.
   */
  private async wasDeleted(id: number, club: ClubRecord, members: readonly Contact[]): Promise<boolean> {
    const copyId = idOfDeletedCopy(id, club);
    const deletedCopy = this.storedNotifications.get(copyId);
    if (!deletedCopy) return false;

    const previousMembers = deletedCopy.interactionUsers as Contact[];
    const previousIds = new Set(previousMembers.map(({ userAccountId }) => userAccountId));
    const hasNewMember = members.some(({ userAccountId }) => !previousIds.has(userAccountId));
    if (!members.length || hasNewMember) {
      await this.storedNotifications.remove(copyId);
      return false;
    }

    // Forget members who are no longer in the list, so that they count as new if they return.
    if (members.length < previousIds.size) {
      await this.storedNotifications.update([copyId], { interactionUsers: [...members] });
    }
    return true;
  }

  /**
   * A notification that the device creates has the same id in every club. This removes the one of another club, because
   * the new one would otherwise count as read, too.
   */
  private async removeOfOtherClub(id: number): Promise<void> {
    const notificationClub = this.storedNotifications.get(id)?.dravoVoucher;
    if (notificationClub && !this.isCurrentClub(notificationClub)) {
      await this.storedNotifications.remove(id);
    }
  }

  /** Stores notifications. Old ones that don't fit on the device any more are marked as read. */
  private async addNotifications(notifications: readonly Notification[]): Promise<void> {
    const removedIds = await this.storedNotifications.merge(notifications);
    await this.recordViewed(removedIds);
  }

  /** Updates the notifications about members without a team and about the waiting room. */
  private async updateMemberNotifications(): Promise<void> {
    const managesMembers = await this.rights.hasAnyRight('canManageMembers');
    if (managesMembers) {
      // Run both at once: the first never finishes while the founder is the only member of the club.
      await Promise.all([this.checkForUnAllocated(), this.checkWaitingRoom()]);
      return;
    }

    await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
    await this.storedNotifications.remove(UNALLOCATED_MEMBERS_ID);
    await this.storedNotifications.remove(WAITING_ROOM_ID);
  }

  private isCurrentClub({ club }: { club: string }): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /** Updates the numbers of unread notifications in the app, in the list of clubs and on the browser's tab. */
  private updateUnreadCounts(notifications: Notification[]): void {
    const unreadNotifications = notifications.filter(isUnread);
    const unreadHere = unreadNotifications.filter(({ dravoVoucher, contentType }) => {
      const isOfCurrentClub = !!dravoVoucher && this.isCurrentClub(dravoVoucher);
      return isOfCurrentClub || contentType === 'DravoVoucher';
    });
    this.unreadCount.next(unreadHere.length);
    this.updateClubList(unreadNotifications);
    this.favIcon.notificationBadge(unreadNotifications.length);
  }

  private updateClubList(unreadNotifications: Notification[]): void {
    const countIn = (club: string) =>
      unreadNotifications.filter(({ dravoVoucher }) => dravoVoucher?.club === club).length;
    const clubs = this.clubs.getClubs();
    const hasChanged = clubs.some(
      ({ club, unreadNotificationCount = 0 }) => unreadNotificationCount !== countIn(club),
    );
    if (hasChanged) {
      this.clubs.setClubs(
        clubs.map((record) => ({ ...record, unreadNotificationCount: countIn(record.club) })),
      );
    }
  }

  private listenForPushes(): void {
    this.listenForOtherDevices();
    this.socket.pushes('registration').subscribe(({ userAccountId, players = [] }) => {
      if (userAccountId) {
        runInBackground(this.loadNewMembers(userAccountId, players), 'The notifications');
      }
    });
    this.listenForGraphics();
  }

  /** The person may read or delete notifications on another device. */
  private listenForOtherDevices(): void {
    this.socket
      .pushes('setViewedNotifications', { everyClub: true })
      .subscribe(({ interactionNotificationIds: ids }) => {
        const markingAsRead = this.storedNotifications.update(ids, { viewedMillis: String(Date.now()) });
        runInBackground(markingAsRead, 'The notifications');
      });
    this.socket
      .pushes('deleteInteractionNotification', { everyClub: true })
      .subscribe(({ interactionNotificationId: id }) =>
        runInBackground(this.storedNotifications.remove(id), 'The notifications'),
      );
  }

  private listenForGraphics(): void {
    this.socket.pushes('vimblyGenerate', { everyClub: true }).subscribe(({ vimblyPost, error }) => {
      this.progress.decreaseProgress(vimblyPost?.vimblyPostId);
      const { dravoVoucherId } = this.clubs.getCurrentClub();
      const isOfOtherClub = vimblyPost?.dravoVoucherId !== dravoVoucherId;
      if (vimblyPost?.generatedClubMedia && !error && isOfOtherClub) {
        this.unannouncedGraphics.push(vimblyPost);
      }
    });
    this.clubs.currentClubChanges.subscribe((club) =>
      runInBackground(this.announceMissedGraphics(club), 'The notifications'),
    );
    merge(this.socket.pushes('vimblyGenerate'), this.progress.missedResults).subscribe((result) =>
      this.showGraphicResult(result),
    );
  }

  private showGraphicResult({ vimblyPost, error }: GraphicResult): void {
    // Check for an error first, because a failed post may still have its previous picture.
    if (error) {
      const isShownInBuilder = !!vimblyPost && this.progress.postsInBuilder.has(vimblyPost.vimblyPostId);
      if (!isShownInBuilder) {
        void this.toasts.presentToastWithOptions(error);
      }
    } else if (vimblyPost?.generatedClubMedia) {
      runInBackground(this.announceGraphic(vimblyPost), 'The notifications');
    }
  }

  /** Loads members who have just joined, and tells the people who manage members if somebody is in the waiting room. */
  private async loadNewMembers(
    userAccountId: number,
    players: { userAccountId: number; waiting?: boolean }[],
  ): Promise<void> {
    const managesMembers = await this.rights.hasAnyRight('canManageMembers');
    if (!managesMembers) return;

    for (const player of players) {
      await this.loadNewMember(player.userAccountId);
    }
    const registeredMember = await this.loadNewMember(userAccountId);
    if (!registeredMember) return;

    await this.updateMemberNotifications();
    const isInWaitingRoom = !!players[0]?.waiting;
    const isWebsitePreview = location.href.includes('/fullPreview');
    if (isInWaitingRoom && !isWebsitePreview) {
      void this.toasts.presentToast('notifications.newInWaitingRoom');
    }
  }

  private async loadNewMember(userAccountId: number): Promise<Contact | undefined> {
    const [member] = await this.addressBook.getMissingContact(userAccountId);
    if (member) {
      this.clubMembers.newestMember.next(member);
    }
    return member;
  }

  /** Announces the graphics and videos that were finished while the person was in another club. */
  private async announceMissedGraphics({ dravoVoucherId }: ClubRecord): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const isOwnGraphicOfClub = (post: VimblyPost) =>
      post.dravoVoucherId === dravoVoucherId && post.userAccountId === userAccountId;
    const missedGraphics = this.unannouncedGraphics.filter(isOwnGraphicOfClub);
    this.unannouncedGraphics = this.unannouncedGraphics.filter((post) => !isOwnGraphicOfClub(post));
    for (const post of missedGraphics) {
      await this.announceGraphic(post);
    }
  }

  /** Announces that a graphic or video is finished, and offers to open it. */
  private async announceGraphic(vimblyPost: VimblyPost): Promise<void> {
    await this.closeOpenAlert();
    const { mimeType = '' } = vimblyPost.generatedClubMedia ?? {};
    const kind = mimeType.includes('video') ? 'video' : 'image';
    const wantsToOpen = await this.alerts.confirm(
      `Vimbly.ready.${kind}.heading`,
      this.graphicMessage(vimblyPost),
      'Vimbly.ready.ok',
      'Vimbly.ready.later',
    );
    if (!wantsToOpen) return;

    const openPreview = actionOf(this.slots, 'openVimblyPreview');
    await openPreview?.(this.injector, vimblyPost);
  }

  private async closeOpenAlert(): Promise<void> {
    const openAlert = await this.alerts.getTop();
    const hasInputs = !!openAlert?.inputs.length;
    if (hasInputs) {
      // The person may be typing, so wait until they close the alert themselves.
      await openAlert.onDidDismiss();
    } else {
      await openAlert?.dismiss();
    }
  }

  private graphicMessage({ status, generatedClubMedia }: VimblyPost): string {
    const hasChangedMeanwhile = status === 'Draft';
    if (hasChangedMeanwhile) return 'Vimbly.ready.changed';

    const caption = generatedClubMedia?.caption;
    if (!caption) return 'Vimbly.ready.untitled';
    return this.language.text('Vimbly.ready.message', { caption: firstCaptionLine(caption) });
  }
}

const idsOf = (notifications: readonly Notification[]) =>
  notifications.map(({ interactionNotificationId }) => interactionNotificationId);

/** Whether a member is in the waiting room, and nobody has declined them yet. */
function isWaitingForDecision(member: Contact): boolean {
  const { waitingData } = member.address;
  return !!waitingData && !waitingData.declinedById && !isDeletedMember(member);
}
