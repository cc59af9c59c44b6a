import { inject, Injectable } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { LanguageService } from '@app/platform/data/language.service';
import { markup } from '@app/platform/data/markup';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ToastService } from '@app/platform/data/toast.service';
import { inAppPath } from '@app/platform/data/urls';
import { WindowMessagesService } from '@app/platform/data/window-messages.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { ModalService } from '@app/shared/modal.service';
import { Environment } from '@common/environment';
import type { ClubRecord } from '@common/wire/session';
import { NavController } from '@ionic/angular/nav-controller';
import {
  BehaviorSubject,
  combineLatest,
  distinctUntilKeyChanged,
  filter,
  type Observable,
  type Subscription,
  take,
} from 'rxjs';
import { roadMap } from '../settings.screens';

/** The data to sign in to the older web app. */
export interface OldLogin {
  uaId: number;
  userHash: string;
  target: 'wholeSite';
  mode?: 'live';
  branding: { voucher: ClubRecord };
}

/** A command for the frame with the older web app. */
export interface FrameOrder {
  visible?: boolean;
  remove?: true;
  jsonInput?: OldLogin;
}

interface OldMessage {
  source?: string;
  action?: string;
  dest?: string;
  data?: unknown[];
}

/** The sender's name in messages from the older web app. */
const older = 'brivel1';

/**
 * Connects this app with the older web app. If this app runs in a frame of the older one, it follows that one's
 * commands. Otherwise it can open the older one in a frame.
 */
@Injectable({ providedIn: 'root' })
export class OldBrivelService {
  private readonly account = inject(UserAccountService);
  private readonly alerts = inject(AlertsService);
  private readonly analytics = inject(AnalyticsService);
  private readonly language = inject(LanguageService);
  private readonly messages = inject(WindowMessagesService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly resolution = inject(ResolutionService);
  private readonly toasts = inject(ToastService);

  private readonly orders = new BehaviorSubject<FrameOrder>({});
  /** Contacts that the older web app has sent. */
  readonly contactsFromParentsBehaviour = new BehaviorSubject<unknown[]>([]);
  readonly phoneContactsFromParentsBehaviour = new BehaviorSubject<unknown[] | undefined>(undefined);

  /** The frame with the older web app, while it is open. */
  frame?: HTMLIFrameElement;
  private brivelReady = false;
  private connecting = false;
  private lastNav = '';
  private following?: Subscription;

  constructor() {
    if (!Environment.oldWebApp) return;
    if (window.top !== window.self) {
      this.obeyFrame();
      return;
    }
    this.hearFrame();
    // Support staff often switch between clubs, but the older web app only knows the club with which it was opened.
    if (this.account.isSupportUser()) {
      this.eachClub().subscribe(() => this.startAnew());
    }
  }

  /** Always false, because this app does all its work itself, even in a frame. */
  inIframe(): boolean {
    return false;
  }

  getShowHide(): Observable<FrameOrder> {
    return this.orders;
  }

  /**
   * Opens the older web app. Without a record, it signs the person in, and does so again after each switch to another
   * club.
   */
  login(record?: OldLogin): void {
    if (this.resolution.isMobileResolution || !Environment.oldWebApp) return;
    if (this.connecting || this.brivelReady) return void this.toasts.presentToast('oldBrivel.connecting');
    if (!record) return this.followClub();

    this.connecting = true;
    void this.toasts.presentToast('oldBrivel.connecting');
    this.orders.next({ jsonInput: record });
    setTimeout(() => (this.connecting = false), 5000);
  }

  /** Explains that a feature isn't available in this app yet. */
  async notAvailable(feature = ''): Promise<void> {
    this.analytics.trackPageView(`/incomplete/${feature.replace(/\s/g, '_')}`);
    if (feature && this.resolution.isMobileResolution) return this.tellIncomplete(feature);
    await this.modals.open(
      roadMap,
      { fromAction: feature || undefined },
      { backdropDismiss: false, cssClass: 'modal-height560' },
    );
  }

  async tellIncomplete(feature: string): Promise<void> {
    void this.alerts.showMessage(
      'oldBrivel.incomplete',
      markup`<strong>${feature}</strong><p>${this.language.text('oldBrivel.incompleteText')}</p>`,
    );
  }

  /** Opens a page that only exists in the older web app. */
  navigateTarget(path: string): void {
    this.lastNav = path;
    if (this.brivelReady) {
      this.say({ action: 'navigate', dest: path });
    } else {
      this.login();
    }
  }

  loginRecord(mode?: 'live'): OldLogin {
    const { userAccountId: uaId, userHash } = this.account.getCurrentUser();
    const voucher = this.account.clubService.getCurrentClub();
    return { uaId, userHash, target: 'wholeSite', ...(mode && { mode }), branding: { voucher } };
  }

  private followClub(): void {
    this.following?.unsubscribe();
    this.following = this.eachClub()
      .pipe(filter(({ branding }) => !!branding))
      .subscribe(() => {
        this.startAnew();
        this.login(this.loginRecord('live'));
      });
  }

  private eachClub(): Observable<ClubRecord> {
    return this.account.clubService.currentClub.pipe(
      filter(({ dravoVoucherId }) => dravoVoucherId > 0),
      distinctUntilKeyChanged('club'),
    );
  }

  private startAnew(): void {
    this.brivelReady = this.connecting = false;
    this.lastNav = '';
    this.orders.next({ remove: true });
  }

  private hearFrame(): void {
    this.messages
      .objectsFrom<OldMessage>(Environment.oldWebApp, () => this.frame?.contentWindow)
      .pipe(filter(({ source }) => source === older))
      .subscribe(({ action, dest }) => {
        if (action === 'ready') {
          this.brivelReady = true;
          this.orders.next({ visible: true });
          if (this.lastNav) {
            this.say({ action: 'navigate', dest: this.lastNav });
          }
        }
        if (action === 'close') {
          this.brivelReady = false;
          this.orders.next({ visible: false, remove: true });
        }
        const path = inAppPath(dest);
        if (action === 'navigate' && path) {
          void this.navigation.navigateRoot(path);
        }
      });
  }

  private say(message: object): void {
    const text = JSON.stringify({ source: 'brivel2', ...message });
    this.frame?.contentWindow?.postMessage(text, Environment.oldWebApp);
  }

  private obeyFrame(): void {
    this.messages
      .objectsFrom<OldMessage>(Environment.oldWebApp, () => window.parent)
      .pipe(filter(({ source }) => source === older))
      .subscribe((message) => this.obey(message));
    for (const side of ['top', 'bottom']) {
      document.documentElement.style.setProperty(`--ion-safe-area-${side}`, '0px');
    }
    const { currentUser, clubService } = this.account;
    combineLatest([currentUser, clubService.currentClub])
      .pipe(filter(([user, club]) => user.userAccountId > 0 && club.dravoVoucherId > 0))
      .pipe(take(1))
      .subscribe(([{ userAccountId }, { dravoVoucherId }]) => {
        this.brivelReady = true;
        window.parent.postMessage(readyMessage(userAccountId, dravoVoucherId), Environment.oldWebApp);
      });
  }

  private obey({ action, dest, data = [] }: OldMessage): void {
    if (action === 'noTabs') {
      document.body.classList.add('noTabs');
    }
    if (action === 'hereAreYourContacts') {
      this.contactsFromParentsBehaviour.next(data);
    }
    if (action === 'hereAreYourPhoneContacts') {
      this.phoneContactsFromParentsBehaviour.next(data);
    }
    const path = inAppPath(dest);
    if (action !== 'navigate' || !path) return;

    this.lastNav = path;
    // Try several times, because this app may still be starting.
    void this.navigation.navigateRoot(path);
    setTimeout(() => void this.navigation.navigateRoot(path), 1100);
    setTimeout(() => {
      if (!location.href.includes(path)) {
        void this.navigation.navigateForward(path);
      }
    }, 3000);
  }
}

/** Creates the message that this app is ready. The older web app needs exactly this format, including the spaces. */
export function readyMessage(userAccountId: number, dravoVoucherId: number): string {
  return [
    "{'source':'brivel2','message':'brivelReady','action':'none',",
    '        data:{',
    `          userAccountId: ${userAccountId},`,
    `          dravoVoucherId: ${dravoVoucherId}`,
    '        }}',
  ].join('\n');
}
