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
import { TutorialOpenerService } from '@app/features/data/tutorial-opener.service';
import { DeepLinkService } from '@app/home/data/deep-link.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { RightsService } from '@app/session/data/rights.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError } from '@app/session/data/websocket.service';
import { ClubPageOptionsComponent } from '@app/shared/components/club-page-options.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserActionService } from '@app/shared/data/user-action.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Notification } from '@common/wire/newsfeed';
import type { RefresherCustomEvent, ViewDidEnter } from '@ionic/angular';
import { NavController } from '@ionic/angular/nav-controller';
import { PopoverController } from '@ionic/angular/popover-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { combineLatest, distinctUntilChanged, filter, first, map, of, switchMap, timer } from 'rxjs';
import { NotificationItemComponent } from '../components/notification-item.component';
import { NotificationLinksService } from '../data/notification-links.service';
import { typedNotification } from '../data/notification-list';
import { NotificationService } from '../data/notification.service';

const TWO_WEEKS_MS = 1_210_000_000;
/** Until this time, the notice for managers is marked as new. */
const NOTICE_IS_NEW_UNTIL = 1_738_407_420_000;
const PAGE_SIZE = 30;
const MAX_OLD_UNREAD = 9;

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
  private readonly cls = inject(ContactLabelService);
  private readonly deepLink = inject(DeepLinkService);
  private readonly destroyRef = inject(DestroyRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly language = inject(LanguageService);
  private readonly links = inject(NotificationLinksService);
  private readonly navigation = inject(NavController);
  private readonly ns = inject(NotificationService);
  private readonly popovers = inject(PopoverController);
  private readonly toasts = inject(ToastService);
  private readonly tutorials = inject(TutorialOpenerService);

  /** True if the list is shown in a popover, on wide screens. */
  readonly inPop = input(false);

  protected readonly mobile = inject(ResolutionService).isMobileResolution;
  protected readonly currentClub = toSignal(this.account.clubService.currentClub, { requireSync: true });
  protected readonly currentUser = toSignal(this.account.currentUser, { requireSync: true });
  protected readonly contactLabels = toSignal(this.cls.allContactLabels);
  /** Undefined until the notifications are loaded. */
  protected readonly notifications = toSignal(
    this.ns.watchNotifications().pipe(map((rows) => rows?.map(typedNotification).sort(this.ns.sortNots))),
  );
  protected readonly hasLoaded = toSignal(this.ns.notificationsReady, { initialValue: false });
  protected readonly hasFailed = toSignal(this.ns.notificationsFailed, { requireSync: true });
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
    const shown = this.notifications()?.slice(0, this.shownCount()) ?? [];
    return [
      { title: 'notifications.important', rows: shown.filter(({ status }) => status === 1) },
      { title: 'notifications.others', rows: shown.filter(({ status }) => status !== 1) },
    ].filter(({ rows }) => rows.length);
  });

  /** Which of the two notices about reducing notifications is shown, if any. */
  protected readonly notice = toSignal(
    combineLatest([
      this.addressBook.getCurrentUserAddressLabels(),
      this.account.clubService.currentClub,
    ]).pipe(
      switchMap(([user]) =>
        this.cls.getTeamsIManage(user.addressLabels, true).pipe(
          first((labels) => labels !== undefined),
          switchMap((labels) => {
            if (labels.length) return this.noticeUnlessDismissed('dimissedSilentTeamNotice', 'reduceTeam');
            const silent = user.notificationSettings?.brivelSettings?.silent ?? -1;
            const isNewHere = Date.now() - (user.address?.createdTimestamp ?? Date.now()) <= TWO_WEEKS_MS;
            return silent !== -1 || isNewHere
              ? of(undefined)
              : this.noticeUnlessDismissed('dimissedSilentNotice', 'reduceApp');
          }),
        ),
      ),
    ),
  );
  protected readonly showNew = Date.now() < NOTICE_IS_NEW_UNTIL;

  constructor() {
    // Some notifications are marked as read automatically. This starts once for each club, a few seconds after its
    // notifications have loaded.
    combineLatest([this.account.clubService.currentClub, this.ns.watchNotifications()])
      .pipe(
        filter(([{ club }, rows]) => !!club && !!rows?.length),
        map(([{ club }]) => club),
        distinctUntilChanged(),
        switchMap(() => timer(5000)),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.markAsReadAutomatically());
    combineLatest([
      this.deepLink.deepLink,
      this.addressBook.getCurrentUserAddressLabels(),
      this.cls.allContactLabels,
    ])
      .pipe(
        filter(([link, , labels]) => !!link && !!labels?.length),
        takeUntilDestroyed(),
      )
      .subscribe(([link, { userAccountId }, labels = []]) => {
        this.deepLink.setDeep('');
        const text = link.includes('%2F') ? decodeURIComponent(link) : link;
        const member = this.addressBook.getContactSync(userAccountId);
        if (member) {
          void this.links.awkwardLink(text, member, labels);
        }
      });
  }

  ngOnInit(): void {
    if (!this.inPop()) return;
    // Ionic doesn't call `ionViewDidEnter()` in a popover, so call it here, and load the latest notifications.
    this.ionViewDidEnter();
    void this.sync();
  }

  ionViewDidEnter(): void {
    if (innerWidth < 768 || this.inPop()) {
      this.runLater(800, () => this.markOthersAsRead());
    }
  }

  protected async pullToRefresh({ target }: RefresherCustomEvent): Promise<void> {
    setTimeout(() => void target.complete(), 1000);
    await this.sync();
  }

  protected showMore(event: { target: HTMLIonInfiniteScrollElement }): void {
    this.shownCount.update((limit) => limit + PAGE_SIZE);
    void event.target.complete();
  }

  protected async processClick(not: Notification): Promise<void> {
    void this.ns.recordViewed([not.interactionNotificationId]);
    if (this.inPop()) {
      await this.popovers.dismiss();
    }
    await this.links.open(not);
  }

  protected async deleteNotification(not: Notification): Promise<void> {
    await this.ns.deleteNot(not);
  }

  protected async options(event: Event): Promise<void> {
    const showAdmin = this.rights().canManageMembers;
    const popover = await this.popovers.create({
      component: ClubPageOptionsComponent,
      componentProps: { showAdmin },
      event,
      mode: 'ios',
      cssClass: 'clubPageOptions optionMenu21',
    });
    await popover.present();
    const { data } = await popover.onDidDismiss<'settings' | 'waitingRoom'>();
    if (data === 'waitingRoom') {
      await this.links.openWaitingAssign();
    }
    if (data === 'settings') {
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

  protected dismissNotice(notice: 'reduceApp' | 'reduceTeam'): void {
    this.userActions.record(notice === 'reduceTeam' ? 'dimissedSilentTeamNotice' : 'dimissedSilentNotice');
  }

  protected watchTutorial(): void {
    void this.tutorials.openTutorial('notifications', '');
  }

  /** Loads new notifications. Without a connection, the list stays as it is. */
  protected async sync(): Promise<void> {
    try {
      await this.ns.wsNotifications();
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
  }

  private noticeUnlessDismissed(action: string, notice: 'reduceApp' | 'reduceTeam') {
    return this.userActions.hasAction(action).pipe(map((done) => (done === false ? notice : undefined)));
  }

  private async markAsReadAutomatically(): Promise<void> {
    if (innerWidth < 768) return this.runLater(8000, () => this.markOthersAsRead());

    const old = this.unread().filter(
      ({ status, lastInteractionMillis }) =>
        status === 2 && Date.now() - Number(lastInteractionMillis) > TWO_WEEKS_MS,
    );
    if (old.length > 10) {
      await this.showCountInToast('notifications.oldFound', old.length);
    }
    const oldest = old.slice(MAX_OLD_UNREAD);
    if (oldest.length <= 2) return;
    this.runLater(5000, async () => {
      await this.showCountInToast('notifications.oldMarked', oldest.length);
      await this.ns.recordViewed(idsOf(oldest), true);
    });
  }

  /** Marks the notifications as read, except important ones. */
  private async markOthersAsRead(): Promise<void> {
    if (this.isVisible()) {
      await this.ns.recordViewed(idsOf(this.unread().filter(({ status }) => status === 2)), true);
    }
  }

  private isVisible(): boolean {
    const { width, left, right } = this.element.getBoundingClientRect();
    return width > 0 && left < innerWidth && right > 0 && document.visibilityState === 'visible';
  }

  private runLater(delay: number, work: () => Promise<void>): void {
    const wait = setTimeout(() => void work(), delay);
    this.destroyRef.onDestroy(() => clearTimeout(wait));
  }

  private showCountInToast(key: string, count: number): Promise<unknown> {
    return this.toasts.presentToast(this.language.text(key, { count }));
  }
}

const isUnread = ({ viewedMillis }: Notification) => !(Number(viewedMillis) >= 1);
const idsOf = (rows: Notification[]) =>
  rows.map(({ interactionNotificationId }) => interactionNotificationId);
