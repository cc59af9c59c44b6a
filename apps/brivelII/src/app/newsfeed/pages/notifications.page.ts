import {
  Component,
  computed,
  DestroyRef,
  ElementRef,
  inject,
  input,
  type OnInit,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { DeepLinkService } from '@app/home/data/deep-link.service';
import { IMPORTANT_STATUS, OTHER_STATUS, withRecordAndStatus } from '@app/home/data/notification-list';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { TutorialOpenerService } from '@app/shared/data/tutorial-opener.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalService } from '@app/shared/modal.service';
import { clubPageOptions } from '@app/shared/shared.screens';
import type { Notification } from '@common/wire/newsfeed';
import type { CurrentUser } from '@common/wire/session';
import type { RefresherCustomEvent, ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import {
  combineLatest,
  distinctUntilChanged,
  filter,
  first,
  map,
  type Observable,
  of,
  switchMap,
  timer,
} from 'rxjs';
import { NotificationItemComponent } from '../components/notification-item.component';
import { NotificationLinksService } from '../data/notification-links.service';
import { NotificationService } from '../data/notification.service';

/** Which notice about reducing notifications is shown: the one for members, or the one for managers. */
type Notice = 'reduceApp' | 'reduceTeam';

/** The actions that are recorded when the person closes a notice. */
const dismissals: Record<Notice, string> = {
  reduceApp: 'dimissedSilentNotice',
  reduceTeam: 'dimissedSilentTeamNotice',
};

const TWO_WEEKS_MS = 1_210_000_000;
/** Until this time, the notice for managers is marked as new. */
const NOTICE_IS_NEW_UNTIL = 1_738_407_420_000;
/** The list begins with this number of notifications. Scrolling to its end adds as many again. */
const PAGE_SIZE = 30;
/** The number of old notifications that stay unread. Older ones are marked as read automatically. */
const MAX_OLD_UNREAD = 9;
/** Narrower windows have the layout for phones. */
const WIDE_WINDOW = 768;

/** The list of notifications in the current club, with the important ones first. */
@Component({
  selector: 'app-notifications',
  imports: [ionic, NotificationItemComponent, NotLoadedComponent, TranslatePipe],
  templateUrl: './notifications.page.html',
  styleUrl: './notifications.page.css',
})
export class NotificationsPage implements OnInit, ViewDidEnter {
  protected readonly rights = inject(RightsService).rights;
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly addressBook = inject(AddressBookService);
  private readonly labels = inject(ContactLabelService);
  private readonly deepLink = inject(DeepLinkService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly language = inject(LanguageService);
  private readonly links = inject(NotificationLinksService);
  private readonly navigation = inject(NavController);
  private readonly notificationStore = inject(NotificationService);
  private readonly modals = inject(ModalService);
  private readonly popovers = inject(PopoverController);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** True if the list is shown in a popover, on wide screens. */
  readonly inPop = input(false);

  protected readonly mobile = inject(ResolutionService).isMobileResolution;
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly contactLabels = toSignal(this.labels.allContactLabels);
  /** Undefined until the notifications are loaded. */
  protected readonly notifications = toSignal(
    this.notificationStore
      .watchNotifications()
      .pipe(
        map((notifications) => notifications?.map(withRecordAndStatus).sort(this.notificationStore.sortNots)),
      ),
  );
  protected readonly hasLoaded = toSignal(this.notificationStore.notificationsReady, { initialValue: false });
  protected readonly hasFailed = toSignal(this.notificationStore.notificationsFailed, { requireSync: true });
  private readonly members = toSignal(this.addressBook.viewAddressBook);
  /**
   * Whether the names of teams and members are loaded. When the app starts, it shows stored notifications before that.
   */
  protected readonly hasNames = computed(
    () => this.hasLoaded() || (!!this.contactLabels() && !!this.members()),
  );
  protected readonly unreadCount = computed(() => this.unread().length);
  private readonly unread = computed(() => this.notifications()?.filter(isUnread) ?? []);
  private readonly shownCount = signal(PAGE_SIZE);
  protected readonly hasMore = computed(() => (this.notifications()?.length ?? 0) > this.shownCount());

  /** Important notifications and the others. A group without notifications is left out. */
  protected readonly groups = computed(() => {
    const shownNotifications = this.notifications()?.slice(0, this.shownCount()) ?? [];
    const important = shownNotifications.filter(({ status }) => status === IMPORTANT_STATUS);
    const others = shownNotifications.filter(({ status }) => status !== IMPORTANT_STATUS);
    const groups = [
      { title: 'notifications.important', rows: important },
      { title: 'notifications.others', rows: others },
    ];
    return groups.filter(({ rows }) => rows.length);
  });

  /** Which of the two notices about reducing notifications is shown, if any. */
  protected readonly notice = toSignal(
    combineLatest([
      this.addressBook.getCurrentUserAddressLabels(),
      this.account.clubService.currentClub,
    ]).pipe(switchMap(([user]) => this.findNotice(user))),
  );
  protected readonly showNew = Date.now() < NOTICE_IS_NEW_UNTIL;

  constructor() {
    this.startMarkingAsRead();
    this.followDeepLinks();
  }

  /**
   * Some notifications are marked as read automatically. This starts once for each club, a few seconds after its
   * notifications have loaded.
   */
  private startMarkingAsRead(): void {
    const delay = 5000;
    combineLatest([this.account.clubService.currentClub, this.notificationStore.watchNotifications()])
      .pipe(
        filter(([{ club }, notifications]) => !!club && !!notifications?.length),
        map(([{ club }]) => club),
        distinctUntilChanged(),
        switchMap(() => timer(delay)),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.markAsReadAutomatically());
  }

  private async markAsReadAutomatically(): Promise<void> {
    if (innerWidth < WIDE_WINDOW) {
      this.runLater(8000, () => this.markOthersAsRead());
      return;
    }

    const oldNotifications = this.unread().filter(
      ({ status, lastInteractionMillis }) =>
        status === OTHER_STATUS && Date.now() - Number(lastInteractionMillis) > TWO_WEEKS_MS,
    );
    const hasMany = oldNotifications.length > 10;
    if (hasMany) {
      await this.showCountInToast('notifications.oldFound', oldNotifications.length);
    }
    const oldest = oldNotifications.slice(MAX_OLD_UNREAD);
    if (oldest.length > 2) {
      this.runLater(5000, () => this.markOldestAsRead(oldest));
    }
  }

  private async markOldestAsRead(oldest: Notification[]): Promise<void> {
    await this.showCountInToast('notifications.oldMarked', oldest.length);
    await this.notificationStore.recordViewedAutomatically(idsOf(oldest));
  }

  /** Opens links to teams that were opened outside the app, once the teams are loaded. */
  private followDeepLinks(): void {
    combineLatest([
      this.deepLink.deepLink,
      this.addressBook.getCurrentUserAddressLabels(),
      this.labels.allContactLabels,
    ])
      .pipe(
        filter(([link, , labels]) => !!link && !!labels?.length),
        takeUntilDestroyed(),
      )
      .subscribe(([link, { userAccountId }, labels = []]) => {
        this.deepLink.setDeep('');
        const isEncoded = link.includes('%2F');
        const decodedLink = isEncoded ? decodeURIComponent(link) : link;
        const member = this.addressBook.getContactSync(userAccountId);
        if (member) {
          void this.links.awkwardLink(decodedLink, member, labels);
        }
      });
  }

  /** Managers of a team are invited to reduce its notifications, and members those of the app. */
  private findNotice(user: CurrentUser): Observable<Notice | undefined> {
    return this.labels.getLabelsIManage(user.addressLabels).pipe(
      first((managedTeams) => managedTeams !== undefined),
      switchMap((managedTeams) => {
        if (managedTeams.length) return this.noticeUnlessDismissed('reduceTeam');

        const hasChosenSetting = (user.notificationSettings?.brivelSettings?.silent ?? -1) !== -1;
        const memberSince = user.address?.createdTimestamp ?? Date.now();
        const isNewMember = Date.now() - memberSince <= TWO_WEEKS_MS;
        if (hasChosenSetting || isNewMember) return of(undefined);
        return this.noticeUnlessDismissed('reduceApp');
      }),
    );
  }

  private noticeUnlessDismissed(notice: Notice): Observable<Notice | undefined> {
    const dismissal = this.userActions.hasAction(dismissals[notice]);
    return dismissal.pipe(map((isDismissed) => (isDismissed === false ? notice : undefined)));
  }

  ngOnInit(): void {
    if (!this.inPop()) return;

    // Ionic doesn't call `ionViewDidEnter()` in a popover, so call it here, and load the latest notifications.
    this.ionViewDidEnter();
    void this.sync();
  }

  ionViewDidEnter(): void {
    const isWholeListVisible = innerWidth < WIDE_WINDOW || this.inPop();
    if (isWholeListVisible) {
      this.runLater(800, () => this.markOthersAsRead());
    }
  }

  protected async pullToRefresh({ target }: RefresherCustomEvent): Promise<void> {
    const spinnerTime = 1000;
    setTimeout(() => void target.complete(), spinnerTime);
    await this.sync();
  }

  protected showMore(event: { target: HTMLIonInfiniteScrollElement }): void {
    this.shownCount.update((count) => count + PAGE_SIZE);
    void event.target.complete();
  }

  protected async processClick(notification: Notification): Promise<void> {
    void this.notificationStore.recordViewed([notification.interactionNotificationId]);
    if (this.inPop()) {
      await this.popovers.dismiss();
    }
    await this.links.open(notification);
  }

  protected async deleteNotification(notification: Notification): Promise<void> {
    await this.notificationStore.deleteNot(notification);
  }

  protected async options(event: Event): Promise<void> {
    const showAdmin = this.rights().canManageMembers;
    const choice = await this.modals.open(clubPageOptions, { showAdmin }, { openedBy: event });
    if (choice === 'waitingRoom') {
      await this.links.openWaitingAssign();
    }
    if (choice === 'settings') {
      await this.settings();
    }
  }

  protected async settings(section?: string): Promise<void> {
    if (this.inPop()) {
      await this.popovers.dismiss();
    }
    const from = this.inPop() ? undefined : 'notifications';
    await this.navigation.navigateForward('/app/settings', { queryParams: { section, from } });
  }

  protected dismissNotice(notice: Notice): void {
    this.userActions.record(dismissals[notice]);
  }

  protected watchTutorial(): void {
    void this.tutorials.openTutorial('notifications', '');
  }

  /** Loads new notifications. Without a connection, the list stays as it is. */
  protected async sync(): Promise<void> {
    try {
      await this.notificationStore.wsNotifications();
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
  }

  /** Marks the notifications as read, except important ones. */
  private async markOthersAsRead(): Promise<void> {
    if (!this.isVisible()) return;

    const others = this.unread().filter(({ status }) => status === OTHER_STATUS);
    await this.notificationStore.recordViewedAutomatically(idsOf(others));
  }

  /** Whether the person can see the list. It may be on another tab of the app, or beside the visible part. */
  private isVisible(): boolean {
    const { width, left, right } = this.element.getBoundingClientRect();
    const isInWindow = width > 0 && left < innerWidth && right > 0;
    return isInWindow && document.visibilityState === 'visible';
  }

  /** Runs an action after some milliseconds, unless the page is closed before. */
  private runLater(delay: number, action: () => Promise<void>): void {
    const timer = setTimeout(() => void action(), delay);
    this.destroyRef.onDestroy(() => clearTimeout(timer));
  }

  private showCountInToast(key: string, count: number): Promise<unknown> {
    return this.toasts.presentToast(this.language.text(key, { count }));
  }
}

const isUnread = ({ viewedMillis }: Notification) => !(Number(viewedMillis) >= 1);
const idsOf = (notifications: Notification[]) =>
  notifications.map(({ interactionNotificationId }) => interactionNotificationId);
