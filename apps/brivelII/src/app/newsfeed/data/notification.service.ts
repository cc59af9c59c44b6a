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
import { quietly } from '@app/session/data/quietly';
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
  idOfDeleted,
  isShownIn,
  isSynthetic,
  isUnread,
  sortNots,
  UNALLOCATED,
  WAITING_ROOM,
} from './notification-list';
import { StoredNotificationsService } from './stored-notifications.service';

const BETWEEN_SYNCS = 120_000;
/** A second request within this time would bring nothing. */
const PAUSE = 2000;

/** What the person is told of, in all their clubs. */
@Injectable({ providedIn: 'root' })
export class NotificationService {
  private readonly wss = inject(WebsocketService);
  private readonly rights = inject(RightsService);
  private readonly store = inject(StoreWorkerAdapterService);
  private readonly stored = inject(StoredNotificationsService);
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
  private readonly register = inject(ClubRegisterService);
  private readonly progress = inject(VimblyProgressService);
  private readonly injector = inject(Injector);
  private readonly slots = inject(AREA_SLOTS);
  private readonly isIdle =
    inject(EventPublishService).showPuppet() || inject(MemoryWarningService).inIframe();

  private readonly unread = new BehaviorSubject(0);
  private readonly registered = this.clubs.createClubState<Contact>();
  private readonly ready = new BehaviorSubject(false);
  /** A list that was asked for before may still bring them. */
  private readonly deleted = new Set<number>();
  /** What was made for a club while the person was in another one. */
  private madeElsewhere: VimblyPost[] = [];
  private lastSend = 0;
  private shownRestartToday = false;

  /** Of all clubs, in no order; undefined until they are known. */
  readonly viewNotifications: Observable<Notification[] | undefined> = this.stored.notifications;
  /** How many are new in the current club. */
  readonly currentClubUnread = this.unread.pipe(distinctUntilChanged());
  /** Who joined the current club last, while the app runs. */
  readonly registeredUserBehaviour: Observable<Contact | undefined> = this.registered;
  /** True once the server was heard. */
  readonly notificationsReady = this.ready.pipe(distinctUntilChanged());
  /** It refused when it was asked last. */
  readonly notificationsFailed = new BehaviorSubject(false);

  readonly sortNots = sortNots;

  constructor() {
    if (this.isIdle) return;

    combineLatest([
      this.viewNotifications,
      this.clubs.clubsSubscriber,
      this.clubs.currentClubChanges,
    ]).subscribe(([rows]) => this.count(rows ?? []));
    this.store.isLoaded
      .pipe(filter(Boolean))
      .subscribe(() => quietly(this.stored.load(), 'The notifications'));
    // Each club has its members first; then the server is asked, again and again.
    this.addressBook.full2022AddressBookReady
      .pipe(switchMap((isReady) => (isReady ? merge(timer(0, BETWEEN_SYNCS), this.state.resumed) : EMPTY)))
      .subscribe(() => quietly(this.wsNotifications(), 'The notifications'));
    combineLatest([this.store.clubIsLoaded, this.addressBook.fullAddressBookReady])
      .pipe(
        map((both) => both.every(Boolean)),
        distinctUntilChanged(),
        filter(Boolean),
      )
      .subscribe(() => quietly(this.checkMembers(), 'The notifications'));
    this.followPushes();
  }

  /** Those that concern the current club, or of all clubs. */
  watchNotifications(ofCurrentClub = true): Observable<Notification[] | undefined> {
    if (!ofCurrentClub) return this.viewNotifications;
    return combineLatest([this.viewNotifications, this.clubs.currentClub]).pipe(
      map(([rows, { club }]) => rows?.filter((row) => isShownIn(row, club))),
    );
  }

  /** Asks for what is unread, unless that was done just now. */
  async wsNotifications(): Promise<void> {
    if (this.isIdle || this.register.isRegForm()) return;

    // Their page can open before the club is known, and nobody may ask again for long.
    const { club } = await firstValueFrom(this.clubs.currentClub.pipe(filter((record) => !!record.club)));
    if (Date.now() - this.lastSend < PAUSE && club !== SUPPORT_CLUB) return;

    this.lastSend = Date.now();
    await this.stored.load();
    const asked = Date.now();
    const known = this.stored.unread.map(({ interactionNotificationId }) => interactionNotificationId);
    const { unviewedNotifications: rows, takenBack = [], restartWarning: warning } = await this.ask();
    for (const id of takenBack) {
      await this.stored.remove(id);
    }
    if (rows) {
      // What is not among them any more was read on another device.
      const unread = new Set(rows.map(({ interactionNotificationId }) => interactionNotificationId));
      const readElsewhere = known.filter((id) => !unread.has(id) && !isSynthetic(id));
      await this.stored.change(readElsewhere, { viewedMillis: String(asked) });
      await this.merge(rows.filter(({ interactionNotificationId: id }) => !this.deleted.has(id)));
      this.ready.next(true);
      await this.checkMembers();
    }
    if (warning) {
      await this.showRestartWarning(warning);
    }
    await this.store.setGlobalSyncTime(SyncTimeKey.notificationsSyncTime);
  }

  /** Marks them as read, here at once; when the server refuses, they are unread again. */
  async recordViewed(ids: readonly number[], autoRead?: boolean): Promise<void> {
    if (!ids.length || this.account.adminLogin || this.account.getCurrentUser().adminQr) return;
    await this.stored.change(ids, { viewedMillis: String(Date.now()), autoRead });
    const interactionNotificationIds = ids.filter((id) => !isSynthetic(id));
    if (!interactionNotificationIds.length) return;
    try {
      await this.wss.request('setViewedNotifications', { interactionNotificationIds });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
      const isRefused = error.reason === 'refused';
      if (isRefused) {
        await this.stored.change(interactionNotificationIds, { viewedMillis: '', autoRead: false });
      }
    }
  }

  /** False when the server refused, which the person was told. */
  async deleteNot(row: Notification): Promise<boolean> {
    const { interactionNotificationId, dravoVoucher } = row;
    if (!isSynthetic(interactionNotificationId) && (await this.offlineCheck.checkNow()).offline) return false;

    if (!isSynthetic(interactionNotificationId)) {
      const request = this.wss.request('deleteInteractionNotification', { interactionNotificationId });
      if (!(await toastOnError(this.toasts, request))) return false;
      this.deleted.add(interactionNotificationId);
    }
    if (isSynthetic(interactionNotificationId) && dravoVoucher) {
      const kept = idOfDeleted(interactionNotificationId, dravoVoucher);
      await this.stored.merge([
        { ...row, interactionNotificationId: kept, viewedMillis: String(Date.now()) },
      ]);
    }
    await this.stored.remove(interactionNotificationId);
    return true;
  }

  /** Whoever opens an event needs no more telling of it. */
  async markEventNotificationAsRead(eventFixtureId: number): Promise<void> {
    await this.stored.load();
    const about = this.stored.unread.filter(
      ({ contentType, eventFixtures }) =>
        contentType === 'EventFixture' && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
    await this.recordViewed(about.map(({ interactionNotificationId }) => interactionNotificationId));
  }

  /** Whoever reads what is said between them and others needs no more telling of it. */
  async markDiscussionsAsRead(newsfeedPostId: number): Promise<void> {
    const about = this.stored.unread.filter(
      ({ comment, interactionType }) =>
        comment?.newsfeedPostId === newsfeedPostId && interactionType.name === 'discussed',
    );
    await this.recordViewed(about.map(({ interactionNotificationId }) => interactionNotificationId));
  }

  /** Tells administrators of members who are on no team yet. */
  async checkForUnAllocated(): Promise<void> {
    const club = this.clubs.getCurrentClub();
    const members = await firstValueFrom(this.cls.getUnAllocated(club));
    if (!this.rights.rights().canManageMembers || !this.isCurrent(club)) return;

    const isDeleted = await this.wasDeleted(UNALLOCATED, club, members);
    if (!members.length || isDeleted) return this.stored.remove(UNALLOCATED);

    await this.forgetElsewhere(UNALLOCATED);
    await this.merge([
      buildFakeNotification({
        interactionNotificationId: UNALLOCATED,
        interactionType: { id: 123, name: 'fake' },
        interactionUsers: members,
        unallocatedUsers: true,
        dravoVoucher: club,
      }),
    ]);
  }

  /** Tells administrators who waits to be let into the club, after a change there. */
  waitingRoomCheck(): Promise<true | undefined> {
    this.cls.forgetWaiting();
    return this.checkWaitingRoom();
  }

  private async checkWaitingRoom(): Promise<true | undefined> {
    const club = this.clubs.getCurrentClub();
    await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
    const user = this.account.getCurrentUser();
    if (!this.rights.rights().canManageMembers || !this.isCurrent(club)) return undefined;

    const members = await firstValueFrom(this.cls.getWaitingRoomUsers(user));
    if (!(await this.cls.knowsWaiting()) || !this.isCurrent(club)) return undefined;

    const waiting = members.filter(
      (member) =>
        member.address.waitingData && !member.address.waitingData.declinedById && !isDeletedMember(member),
    );
    await this.forgetElsewhere(WAITING_ROOM);
    const known = this.stored.get(WAITING_ROOM);
    if (known && known.interactionUsers.length !== waiting.length) {
      await this.stored.remove(WAITING_ROOM);
    }
    if ((await this.wasDeleted(WAITING_ROOM, club, waiting)) || !waiting.length) return true;

    await this.merge([
      buildFakeNotification({
        interactionNotificationId: WAITING_ROOM,
        interactionType: { id: 124, name: 'fake' },
        interactionUsers: waiting,
        waitingRoomUsers: true,
        dravoVoucher: club,
      }),
    ]);
    return true;
  }

  /** Until it is about somebody who wasn't among them, which their number wouldn't tell. */
  private async wasDeleted(id: number, club: ClubRecord, members: readonly Contact[]): Promise<boolean> {
    const kept = idOfDeleted(id, club);
    const before = this.stored.get(kept)?.interactionUsers;
    if (!before) return false;

    const known = new Set(before.map((one) => (one as Contact).userAccountId));
    const isOver = !members.length || members.some(({ userAccountId }) => !known.has(userAccountId));
    if (isOver) {
      await this.stored.remove(kept);
    }
    // Who comes back is somebody new.
    else if (members.length < known.size) {
      await this.stored.change([kept], { interactionUsers: [...members] });
    }
    return !isOver;
  }

  /** Who read it about another club hasn't read it about this one. */
  private async forgetElsewhere(id: number): Promise<void> {
    const known = this.stored.get(id)?.dravoVoucher;
    if (known && !this.isCurrent(known)) {
      await this.stored.remove(id);
    }
  }

  private async merge(rows: readonly Notification[]): Promise<void> {
    await this.recordViewed(await this.stored.merge(rows));
  }

  private async checkMembers(): Promise<void> {
    if (!(await this.rights.hasAnyRight('canManageMembers'))) {
      await firstValueFrom(this.notificationsReady.pipe(filter(Boolean)));
      // What somebody was told who looked after members until now.
      for (const id of [UNALLOCATED, WAITING_ROOM]) {
        await this.stored.remove(id);
      }
      return;
    }
    // The first one has nothing to say, nor an end, as long as the founder is alone in the club.
    await Promise.all([this.checkForUnAllocated(), this.checkWaitingRoom()]);
  }

  private isCurrent({ club }: { club: string }): boolean {
    return club === this.clubs.getCurrentClub().club;
  }

  /** For the tab of the current club, the list of clubs, and the browser's tab. */
  private count(rows: Notification[]): void {
    const unread = rows.filter(isUnread);
    const { club } = this.clubs.getCurrentClub();
    const ofClub = (code: string) => unread.filter(({ dravoVoucher }) => dravoVoucher?.club === code).length;
    this.unread.next(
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

  private async ask() {
    try {
      const answer = await this.wss.request('unviewedNotifications', {}, { noDuplicates: true });
      this.notificationsFailed.next(false);
      return answer;
    } catch (error) {
      this.notificationsFailed.next(isWorthReporting(error));
      throw error;
    }
  }

  private followPushes(): void {
    // The person reads on another device.
    this.wss
      .pushes('setViewedNotifications', { everyClub: true })
      .subscribe(({ interactionNotificationIds: ids }) =>
        quietly(this.stored.change(ids, { viewedMillis: String(Date.now()) }), 'The notifications'),
      );
    this.wss
      .pushes('deleteInteractionNotification', { everyClub: true })
      .subscribe(({ interactionNotificationId: id }) => quietly(this.stored.remove(id), 'The notifications'));
    this.wss.pushes('registration').subscribe(({ userAccountId, players = [] }) => {
      if (userAccountId) {
        quietly(this.welcome(userAccountId, players), 'The notifications');
      }
    });
    this.wss.pushes('vimblyGenerate', { everyClub: true }).subscribe(({ vimblyPost, error }) => {
      this.progress.decreaseProgress(vimblyPost?.vimblyPostId);
      const isHere = vimblyPost?.dravoVoucherId === this.clubs.getCurrentClub().dravoVoucherId;
      if (vimblyPost?.generatedClubMedia && !error && !isHere) {
        this.madeElsewhere.push(vimblyPost);
      }
    });
    this.clubs.currentClubChanges.subscribe((club) => quietly(this.showMade(club), 'The notifications'));
    merge(this.wss.pushes('vimblyGenerate'), this.progress.missed).subscribe(({ vimblyPost, error }) => {
      const isOpen = !!vimblyPost && this.progress.watched.has(vimblyPost.vimblyPostId);
      // What failed may still have the picture that was made of it before. Who has it open reads there why.
      if (error) return isOpen ? undefined : void this.toasts.presentToastWithOptions(error);
      if (vimblyPost?.generatedClubMedia) {
        quietly(this.showRendered(vimblyPost), 'The notifications');
      }
    });
  }

  /** Somebody joined the club. */
  private async welcome(userAccountId: number, players: { userAccountId: number; waiting?: boolean }[]) {
    if (!(await this.rights.hasAnyRight('canManageMembers'))) return;

    for (const player of players) {
      const [contact] = await this.addressBook.getMissingContact(player.userAccountId);
      if (contact) {
        this.registered.next(contact);
      }
    }
    const [contact] = await this.addressBook.getMissingContact(userAccountId);
    if (!contact) return;

    this.registered.next(contact);
    await this.checkMembers();
    if (players[0]?.waiting && !location.href.includes('/fullPreview')) {
      void this.toasts.presentToast('notifications.newInWaitingRoom');
    }
  }

  /** The person is back in the club. */
  private async showMade({ dravoVoucherId }: ClubRecord): Promise<void> {
    const { userAccountId } = this.account.getCurrentUser();
    const made = this.madeElsewhere.filter(
      (post) => post.dravoVoucherId === dravoVoucherId && post.userAccountId === userAccountId,
    );
    this.madeElsewhere = this.madeElsewhere.filter((post) => !made.includes(post));
    for (const post of made) {
      await this.showRendered(post);
    }
  }

  /** A graphic or a video that the person asked for is there. */
  private async showRendered(vimblyPost: VimblyPost): Promise<void> {
    const { mimeType = '', caption = '' } = vimblyPost.generatedClubMedia ?? {};
    const isOld = vimblyPost.status === 'Draft';
    const open = await this.alerts.getTop();
    // What somebody types in it would be lost.
    if (open?.inputs.length) {
      await open.onDidDismiss();
    } else {
      await open?.dismiss();
    }
    const kind = mimeType.includes('video') ? 'video' : 'image';
    const message = isOld
      ? 'Vimbly.ready.changed'
      : caption
        ? this.language.text('Vimbly.ready.message', { caption: firstCaptionLine(caption) })
        : 'Vimbly.ready.untitled';
    const header = `Vimbly.ready.${kind}.heading`;
    if (!(await this.alerts.confirm(header, message, 'Vimbly.ready.ok', 'Vimbly.ready.later'))) return;
    await actionOf(this.slots, 'openVimblyPreview')?.(this.injector, vimblyPost);
  }

  /** Once in a run, and never the same announcement twice. */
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
