import { afterNextRender, Component, computed, DestroyRef, ElementRef, inject, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { MemoryWarningService } from '@app/platform/data/memory-warning.service';
import { QueueBadgesComponent } from '@app/session/components/queue-badges.component';
import { assumedLogin } from '@app/session/data/assumed-login';
import { ClubBasicsService } from '@app/session/data/club-basics.service';
import { LogOutService } from '@app/session/data/log-out.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import { BadgesService } from '@app/shared/data/badges.service';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import { HOUR_MS, MINUTE_MS } from '@common/time';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom, map, of, switchMap } from 'rxjs';
import { ConnectionBannerService, isLost } from '../data/connection-banner.service';
import { keepPlace } from '../data/keep-place';
import { LoginTimeOutService } from '../data/login-time-out.service';

/** The age in milliseconds from which the banner says how old the page is. */
const RECENT = HOUR_MS;

/** A banner above the page that explains why nothing new arrives. */
@Component({
  selector: 'app-off-line',
  imports: [ionic, QueueBadgesComponent, TranslatePipe],
  templateUrl: './off-line-banner.component.html',
  styleUrl: './off-line-banner.component.css',
})
export class OffLineBannerComponent {
  private readonly dates = inject(DateTimeService);
  private readonly wss = inject(WebsocketService);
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
  protected readonly visited = computed(() => {
    const { userAccountId, firstName } = this.user();
    const isVisit = assumedLogin?.userAccountId === userAccountId;
    return isVisit || (this.account.isSignedInByLink && this.account.loggedInUsingAssume) ? firstName : '';
  });

  protected readonly timeOut = inject(LoginTimeOutService);
  /** Whether to offer signing out, because the person's data doesn't arrive. */
  protected readonly mayLeave = computed(() => this.timeOut.waitsLong() && !(this.user().userAccountId > 0));

  protected readonly status = toSignal(this.banner.status, { initialValue: '' as const });
  private readonly restartWarning = toSignal(this.banner.restartWarning);
  protected readonly lowMemoryWarning = signal(false);

  protected readonly lost = computed(() => isLost(this.status()));
  /** The number of messages in chats that wait for a connection. */
  protected readonly messages = toSignal(
    toObservable(computed(() => this.lost() && this.user().userAccountId > 0)).pipe(
      switchMap((counts) => (counts ? this.badges.newItemCount('unsent') : of(0))),
    ),
    { initialValue: 0 },
  );
  /** The age of the page's data, if it isn't recent. */
  protected readonly asOf = toSignal(
    this.banner.knownSince.pipe(
      map((since) => (since && this.dates.now() - since > RECENT ? this.dates.toRelative(since) : '')),
    ),
  );
  protected readonly outage = computed(() => {
    const warning = this.restartWarning();
    if (this.status() !== 'scheduled' || !warning) return undefined;

    const end = warning.startTime + warning.duration * MINUTE_MS;
    const day = `${this.dates.toFormat(warning.startTime, 'd')} ${this.dates.toFormat(warning.startTime, 'LLL')}`;
    const times = [warning.startTime, end].map((time) => this.dates.toFormat(time, 'HH:mm'));
    return `${day} ${times.join(' - ')}`;
  });

  protected readonly retry = new Task(async () => {
    if (this.status() === 'missing') {
      this.basics.retry.next();
    } else {
      await firstValueFrom(this.wss.superConnectCheck('', '', 'BRIVEL'));
    }
  });

  constructor() {
    const { nativeElement } = inject<ElementRef<HTMLElement>>(ElementRef);
    const destroyed = inject(DestroyRef);
    afterNextRender(() => {
      const places = keepPlace(nativeElement.parentElement!.lastElementChild as HTMLElement);
      destroyed.onDestroy(() => places.disconnect());
    });
    void inject(MemoryWarningService)
      .listenForWarning(() => this.lowMemoryWarning.set(true))
      .catch((error) => console.warn(error));
  }

  protected dismiss(): void {
    this.lowMemoryWarning.set(false);
    if (this.status() === 'scheduled') {
      this.banner.notedOutage.next(this.restartWarning()?.startTime);
    }
  }

  protected async endVisit(): Promise<void> {
    await this.logOut.logout();
  }

  protected reload(): void {
    location.reload();
  }
}
