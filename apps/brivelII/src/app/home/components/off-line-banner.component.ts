import { afterNextRender, Component, computed, DestroyRef, ElementRef, inject, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { injectLater } from '@app/platform/data/inject-later';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { assumedLogin } from '@app/session/data/assumed-login';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { BadgesService } from '@app/shared/data/badges.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { HOUR_MS, MINUTE_MS } from '@common/time';
import type { RestartWarning } from '@common/wire/contacts';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, of, switchMap } from 'rxjs';
import { ConnectionBannerService, isLostConnection } from '../data/connection-banner.service';
import { keepPagesInPlace } from '../data/keep-place';
import { LoginTimeOutService } from '../data/login-time-out.service';
import { QueueBadgesComponent } from './queue-badges.component';

/** If the page's data is older than this, the banner says how old it is. */
const OUTDATED_AFTER_MS = HOUR_MS;

/** Without a connection, the library for dates may be missing. The banner then does without the time. */
const ignoreMissingDates = () => undefined;

/** A banner above the page that explains problems with the connection, and announces outages. */
@Component({
  selector: 'app-off-line',
  imports: [ionic, QueueBadgesComponent, TranslatePipe],
  templateUrl: './off-line-banner.component.html',
  styleUrl: './off-line-banner.component.css',
})
export class OffLineBannerComponent {
  /** Visitors see no dates here, so the library for dates isn't a part of their first download. */
  private readonly loadDates = injectLater(() =>
    import('@app/platform/data/date-time.service').then((m) => m.DateTimeService),
  );
  private readonly socket = inject(WebsocketService);
  private readonly basics = inject(ClubBasicsService);
  private readonly banner = inject(ConnectionBannerService);
  private readonly badges = inject(BadgesService);

  private readonly logOut = inject(LogOutService);
  private readonly account = inject(UserAccountService);
  private readonly user = toSignal(this.account.currentUser, { requireSync: true });
  /**
   * The first name of the person whose account is open in this window, if an administrator looks at it or somebody has
   * opened their link.
   */
  protected readonly visitedFirstName = computed(() => {
    const { userAccountId, firstName } = this.user();
    const isAdministratorsVisit = assumedLogin?.userAccountId === userAccountId;
    const isVisitByLink = this.account.isSignedInByLink && this.account.loggedInUsingAssume;
    return isAdministratorsVisit || isVisitByLink ? firstName : '';
  });

  protected readonly timeOut = inject(LoginTimeOutService);
  /** Whether to offer signing out, because the person's data doesn't arrive. */
  protected readonly offersSignOut = computed(
    () => this.timeOut.isLoginDelayed() && !(this.user().userAccountId > 0),
  );

  protected readonly status = toSignal(this.banner.status, { initialValue: '' as const });
  private readonly restartWarning = toSignal(this.banner.restartWarning);
  protected readonly lowMemoryWarning = signal(false);

  protected readonly isConnectionLost = computed(() => isLostConnection(this.status()));
  private readonly showsUnsentMessages = computed(
    () => this.isConnectionLost() && this.user().userAccountId > 0,
  );
  /** The number of messages in chats that wait for a connection. */
  protected readonly unsentMessageCount = toSignal(
    toObservable(this.showsUnsentMessages).pipe(
      switchMap((isShown) => (isShown ? this.badges.newItemCount('unsent') : of(0))),
    ),
    { initialValue: 0 },
  );
  /** The age of the page's data, or an empty text if the data is recent. */
  protected readonly dataAge = toSignal(
    this.banner.lastUpdate.pipe(switchMap((updatedAt) => this.ageIfOutdated(updatedAt))),
  );
  /** The day and time of an announced outage, such as "3 May 20:00 - 20:10". */
  protected readonly outageTimes = toSignal(
    this.banner.restartWarning.pipe(switchMap((warning) => this.formatOutage(warning))),
  );

  protected readonly retry = new Task(async () => {
    if (this.status() === 'missing') {
      this.basics.retry.next();
    } else {
      await firstValueFrom(this.socket.superConnectCheck('', '', 'BRIVEL'));
    }
  });

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    const destroyRef = inject(DestroyRef);
    afterNextRender(() => {
      const pages = nativeElement.parentElement!.lastElementChild as HTMLElement;
      const observer = keepPagesInPlace(pages);
      destroyRef.onDestroy(() => observer.disconnect());
    });

    void inject(MemoryWarningService)
      .listenForWarning(() => this.lowMemoryWarning.set(true))
      .catch((error) => console.warn(error));
  }

  private async ageIfOutdated(updatedAt: number | undefined): Promise<string> {
    const isOutdated = !!updatedAt && Date.now() - updatedAt > OUTDATED_AFTER_MS;
    if (!isOutdated) return '';

    const dates = await this.loadDates().catch(ignoreMissingDates);
    return dates?.toRelative(updatedAt) ?? '';
  }

  private async formatOutage(warning: RestartWarning | undefined): Promise<string> {
    const dates = warning && (await this.loadDates().catch(ignoreMissingDates));
    if (!dates) return '';

    const { startTime, duration } = warning;
    const endTime = startTime + duration * MINUTE_MS;
    const day = `${dates.toFormat(startTime, 'd')} ${dates.toFormat(startTime, 'LLL')}`;
    return `${day} ${dates.toFormat(startTime, 'HH:mm')} - ${dates.toFormat(endTime, 'HH:mm')}`;
  }

  protected dismissMessage(): void {
    this.lowMemoryWarning.set(false);
    if (this.status() === 'scheduled') {
      this.banner.dismissedOutage.next(this.restartWarning()?.startTime);
    }
  }

  protected async endVisit(): Promise<void> {
    await this.logOut.logout();
  }

  protected reload(): void {
    location.reload();
  }
}
