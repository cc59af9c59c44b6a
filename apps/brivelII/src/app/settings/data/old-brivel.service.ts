import { inject, Service } from '@angular/core';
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

/** What the older web app needs to sign a person in. */
export interface OldLogin {
  uaId: number;
  userHash: string;
  target: 'wholeSite';
  mode?: 'live';
  branding: { voucher: ClubRecord };
}

/** A command for the frame with the older web app. */
export interface FrameCommand {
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

/** The name with which the older web app signs its messages to this app. */
const OLD_APP_NAME = 'brivel1';
const CONNECTION_TIMEOUT_MS = 5000;

/**
 * Connects this app with the older web app. Either of them can run in a frame of the other. Within the older app, this
 * app follows its commands.
 */
@Service()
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

  private readonly frameCommands = new BehaviorSubject<FrameCommand>({});
  /** The contacts that the older web app has sent to this app. */
  readonly contactsFromParentsBehaviour = new BehaviorSubject<unknown[]>([]);
  readonly phoneContactsFromParentsBehaviour = new BehaviorSubject<unknown[] | undefined>(undefined);

  /** The frame with the older web app, while it is open. */
  frame?: HTMLIFrameElement;
  private brivelReady = false;
  private isConnecting = false;
  private lastNav = '';
  private clubSubscription?: Subscription;

  constructor() {
    if (!Environment.oldWebApp) return;
    if (window.top !== window.self) {
      this.followSurroundingPage();
      return;
    }
    this.listenToFrame();
    // Support staff often switch between clubs. Close the older web app then, because it still shows the previous club.
    if (this.account.isSupportUser()) {
      this.clubChanges().subscribe(() => this.removeFrame());
    }
  }

  /**
   * Whether this app leaves a part of its work to the older web app, because it runs in a frame of that app. This is
   * always false now.
   */
  inIframe(): boolean {
    return false;
  }

  getShowHide(): Observable<FrameCommand> {
    return this.frameCommands;
  }

  /**
   * Opens the older web app and signs the person in. Without a record, it uses the current person, and signs them in
   * again after each switch to another club.
   */
  login(record?: OldLogin): void {
    const isAvailable = !this.resolution.isMobileResolution && !!Environment.oldWebApp;
    if (!isAvailable) return;

    const isAlreadyOpen = this.isConnecting || this.brivelReady;
    if (isAlreadyOpen) {
      void this.toasts.presentToast('oldBrivel.connecting');
    } else if (record) {
      this.openFrame(record);
    } else {
      this.signInAfterEachClubChange();
    }
  }

  private openFrame(login: OldLogin): void {
    this.isConnecting = true;
    void this.toasts.presentToast('oldBrivel.connecting');
    this.frameCommands.next({ jsonInput: login });
    setTimeout(() => {
      this.isConnecting = false;
    }, CONNECTION_TIMEOUT_MS);
  }

  /** Explains that a feature isn't available in this app yet. */
  async notAvailable(feature = ''): Promise<void> {
    this.analytics.trackPageView(`/incomplete/${feature.replace(/\s/g, '_')}`);
    if (feature && this.resolution.isMobileResolution) {
      await this.explainMissingFeature(feature);
      return;
    }
    const inputs = { fromAction: feature || undefined };
    await this.modals.open(roadMap, inputs, { backdropDismiss: false, cssClass: 'modal-height560' });
  }

  async explainMissingFeature(feature: string): Promise<void> {
    void this.alerts.showMessage(
      'oldBrivel.incomplete',
      markup`<strong>${feature}</strong><p>${this.language.text('oldBrivel.incompleteText')}</p>`,
    );
  }

  /** Opens a page that only exists in the older web app. */
  navigateTarget(path: string): void {
    this.lastNav = path;
    if (this.brivelReady) {
      this.sendToFrame({ action: 'navigate', dest: path });
    } else {
      this.login();
    }
  }

  createLoginRecord(mode?: 'live'): OldLogin {
    const { userAccountId, userHash } = this.account.getCurrentUser();
    const currentClub = this.account.clubService.getCurrentClub();
    const record: OldLogin = {
      uaId: userAccountId,
      userHash,
      target: 'wholeSite',
      branding: { voucher: currentClub },
    };
    if (mode) {
      record.mode = mode;
    }
    return record;
  }

  private signInAfterEachClubChange(): void {
    this.clubSubscription?.unsubscribe();
    this.clubSubscription = this.clubChanges()
      .pipe(filter(({ branding }) => !!branding))
      .subscribe(() => {
        this.removeFrame();
        this.login(this.createLoginRecord('live'));
      });
  }

  private clubChanges(): Observable<ClubRecord> {
    return this.account.clubService.currentClub.pipe(
      filter(({ dravoVoucherId }) => dravoVoucherId > 0),
      distinctUntilKeyChanged('club'),
    );
  }

  private removeFrame(): void {
    this.brivelReady = false;
    this.isConnecting = false;
    this.lastNav = '';
    this.frameCommands.next({ remove: true });
  }

  private listenToFrame(): void {
    this.messages
      .objectsFrom<OldMessage>(Environment.oldWebApp, () => this.frame?.contentWindow)
      .pipe(filter(({ source }) => source === OLD_APP_NAME))
      .subscribe((message) => this.handleFrameMessage(message));
  }

  private handleFrameMessage({ action, dest }: OldMessage): void {
    const path = inAppPath(dest);
    if (action === 'ready') {
      this.brivelReady = true;
      this.frameCommands.next({ visible: true });
      if (this.lastNav) {
        this.sendToFrame({ action: 'navigate', dest: this.lastNav });
      }
    } else if (action === 'close') {
      this.brivelReady = false;
      this.frameCommands.next({ visible: false, remove: true });
    } else if (action === 'navigate' && path) {
      void this.navigation.navigateRoot(path);
    }
  }

  private sendToFrame(message: object): void {
    const text = JSON.stringify({ source: 'brivel2', ...message });
    this.frame?.contentWindow?.postMessage(text, Environment.oldWebApp);
  }

  /** If this app runs in a frame of the older web app, follows the commands of that app. */
  private followSurroundingPage(): void {
    this.messages
      .objectsFrom<OldMessage>(Environment.oldWebApp, () => window.parent)
      .pipe(filter(({ source }) => source === OLD_APP_NAME))
      .subscribe((message) => this.handleCommand(message));
    removeSafeAreas();
    this.reportWhenReady();
  }

  /** Tells the older web app when a person is signed in here and their club is open. */
  private reportWhenReady(): void {
    const { currentUser, clubService } = this.account;
    combineLatest([currentUser, clubService.currentClub])
      .pipe(filter(([user, club]) => user.userAccountId > 0 && club.dravoVoucherId > 0))
      .pipe(take(1))
      .subscribe(([{ userAccountId }, { dravoVoucherId }]) => {
        this.brivelReady = true;
        window.parent.postMessage(createReadyMessage(userAccountId, dravoVoucherId), Environment.oldWebApp);
      });
  }

  private handleCommand({ action, dest, data = [] }: OldMessage): void {
    const path = inAppPath(dest);
    if (action === 'noTabs') {
      document.body.classList.add('noTabs');
    } else if (action === 'hereAreYourContacts') {
      this.contactsFromParentsBehaviour.next(data);
    } else if (action === 'hereAreYourPhoneContacts') {
      this.phoneContactsFromParentsBehaviour.next(data);
    } else if (action === 'navigate' && path) {
      this.lastNav = path;
      this.openPageWhileStarting(path);
    }
  }

  /** Opens a page. This is repeated, because the first attempts have no effect while this app is starting. */
  private openPageWhileStarting(path: string): void {
    void this.navigation.navigateRoot(path);
    setTimeout(() => void this.navigation.navigateRoot(path), 1100);
    setTimeout(() => {
      const isPageOpen = location.href.includes(path);
      if (!isPageOpen) {
        void this.navigation.navigateForward(path);
      }
    }, 3000);
  }
}

/** The frame doesn't reach the edges of the screen, so no space has to be left there for the phone's own controls. */
function removeSafeAreas(): void {
  for (const side of ['top', 'bottom']) {
    document.documentElement.style.setProperty(`--ion-safe-area-${side}`, '0px');
  }
}

/** Creates the message that this app is ready. The older web app needs exactly this format, including the spaces. */
export function createReadyMessage(userAccountId: number, dravoVoucherId: number): string {
  return [
    "{'source':'brivel2','message':'brivelReady','action':'none',",
    '        data:{',
    `          userAccountId: ${userAccountId},`,
    `          dravoVoucherId: ${dravoVoucherId}`,
    '        }}',
  ].join('\n');
}
