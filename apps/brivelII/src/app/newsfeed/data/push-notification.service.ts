import { inject, Service } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { DeviceInfoService } from '@app/platform/data/device-info.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { WebPushService } from '@app/platform/data/web-push.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { registerPlugin } from '@capacitor/core';
import type { PushNotificationsPlugin } from '@capacitor/push-notifications';
import { Environment } from '@common/environment';
import type { PushToken } from '@common/wire/newsfeed';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, distinctUntilChanged, filter, type Observable, pairwise } from 'rxjs';
import { pushPermission } from '../newsfeed.screens';
import { FavIconService } from './fav-icon.service';
import { NotificationService } from './notification.service';
import { payloadOf, type PushNotificationData, type PushPayload, pushTarget } from './push-target';

/** The key of the time at which the person was last asked for permission. */
const ASKED_AT_KEY = 'lastAskForPermission';
/** The time of an update that changed how browsers ask for permission. People who were asked before are asked again. */
const BROWSER_PERMISSIONS_CHANGED_AT = 1_704_798_674_839;

const ANALYTICS_DELAY_MS = 2000;

const DeviceSettings = registerPlugin<{ open(options: { setting: string }): Promise<void> }>(
  'DeviceSettings',
);

/** Registers the device for push notifications, and opens the page that a tapped notification is about. */
@Service()
export class PushNotificationService {
  private readonly account = inject(UserAccountService);
  private readonly userActions = inject(UserActionService);
  private readonly analytics = inject(AnalyticsService);
  private readonly device = inject(DeviceInfoService);
  private readonly favIcon = inject(FavIconService);
  private readonly modals = inject(ModalService);
  private readonly navigation = inject(NavController);
  private readonly notifications = inject(NotificationService);
  private readonly platform = inject(PlatformService);
  private readonly publishing = inject(EventPublishService);
  private readonly storage = inject(KeyValueStorage);
  private readonly toasts = inject(ToastService);
  private readonly webPush = inject(WebPushService);
  private readonly socket = inject(WebsocketService);

  private readonly isPermitted = new BehaviorSubject(true);
  /** Whether this device may show notifications. */
  readonly notificationPermission: Observable<boolean> = this.isPermitted.pipe(distinctUntilChanged());

  /** The tokens that the server already has. */
  private userExistingPushTokens: PushToken[] = [];
  private hasListeners = false;

  constructor() {
    if (!this.isPushPlatform()) return;

    this.account.pushNotificationTrigger.pipe(filter(Boolean)).subscribe(() => void this.askForPermission());
    const signOuts = this.account.hasLoginDetails.pipe(
      pairwise(),
      filter(([wasSignedIn, isSignedIn]) => wasSignedIn && !isSignedIn),
    );
    signOuts.subscribe(() => void this.webPush.deleteToken());
    void this.permissionChecker();
  }

  isPushPlatform(): boolean {
    if (this.publishing.showPuppet()) return false;

    const { isNative, isOnHomeScreen, isSafari } = this.platform;
    const isSuitableBrowser = this.webPush.isAvailable && (isOnHomeScreen || !isSafari);
    return isNative || isSuitableBrowser;
  }

  /** Explains the notifications once, and then lets the device ask for permission. */
  async askForPermission(): Promise<void> {
    const { isNative } = this.platform;
    const lastAskedAt = Number(await this.storage.get(ASKED_AT_KEY));
    const isOutdated = !isNative && lastAskedAt < BROWSER_PERMISSIONS_CHANGED_AT;
    if (!lastAskedAt || isOutdated) {
      const isWanted = await this.explainNotifications();
      // In the app for phones, the system asks the person again. So their answer only counts in a browser.
      if (!isNative && !isWanted) return;
    }
    await this.setupPush();
  }

  /** Returns true if the person would like to get notifications. */
  private async explainNotifications(): Promise<boolean> {
    const { isNative } = this.platform;
    const modalOptions = {
      backdropDismiss: false,
      cssClass: isNative ? 'inset-modal' : 'pushDesktopModal',
    };
    const isWanted = await this.modals.open(pushPermission, { inApp: isNative }, modalOptions);
    await this.storage.set(ASKED_AT_KEY, String(Date.now())).catch(() => undefined);
    return !!isWanted;
  }

  async setupPush(): Promise<void> {
    // If a push has started the app, the phone keeps it until there is a listener. So add the listener before the
    // connection is ready.
    if (this.platform.isNative) {
      await this.addListeners();
    }
    try {
      const { tokens } = await this.socket.request('findUsersTokens', {});
      this.userExistingPushTokens = tokens;
    } catch (error) {
      // Ignore a failed request, because the next sign-in tries again.
      if (error instanceof RequestError) return;
      throw error;
    }
    if (this.platform.isNative) {
      await this.askForPermissionNative();
    } else {
      await this.askForPermissionWeb();
    }
  }

  async askForPermissionNative(): Promise<void> {
    const { PushNotifications } = await import('@capacitor/push-notifications');
    try {
      await PushNotifications.requestPermissions();
      await this.addListeners();
      if (this.platform.name === 'android') {
        void createSilentChannel(PushNotifications);
      }
      await PushNotifications.register();
    } catch (error) {
      console.warn('No push notifications', error);
    }
    await this.permissionChecker();
  }

  /** Adds the listeners, only once per start of the app. */
  private async addListeners(): Promise<void> {
    if (this.hasListeners) return;

    this.hasListeners = true;
    const { PushNotifications } = await import('@capacitor/push-notifications');
    try {
      await PushNotifications.addListener('registrationError', (error) => console.warn('error', error));
      await PushNotifications.addListener('registration', ({ value: token }) => {
        void this.pushTokenHandler(token);
        this.userActions.record('tappedGetPushNotification');
      });
      await PushNotifications.addListener('pushNotificationReceived', ({ data }) => {
        const isTapped = false;
        return this.processGotNotification(data, isTapped);
      });
      await PushNotifications.addListener('pushNotificationActionPerformed', ({ notification }) => {
        const isTapped = true;
        return this.processGotNotification(notification.data, isTapped);
      });
    } catch (error) {
      console.warn('No push notifications', error);
    }
  }

  async askForPermissionWeb(): Promise<void> {
    try {
      const token = await this.webPush.getToken();
      if (token) {
        await this.pushTokenHandler(token);
      }
    } catch (error) {
      console.info('User agent no web push', error);
    }
  }

  /** Sends the device's token to the server, unless it already has it. */
  async pushTokenHandler(token: string): Promise<void> {
    const [, { model, osVersion, platform }, { identifier }] = await this.device.getInfo();
    this.account.osVersionMajor = parseInt(osVersion, 10) || 0;
    const isRegistered = this.userExistingPushTokens.some((registered) => {
      const isSameToken = registered.token.toLowerCase() === token.toLowerCase();
      return isSameToken && registered.deviceUuid === identifier;
    });
    if (isRegistered) return;

    const deviceJson = {
      uuid: identifier,
      model,
      cordova: 'cap1' as const,
      version: osVersion,
      platform: this.correctPlatforms(platform),
    };
    try {
      await this.socket.request('saveNotificationToken', { deviceJson, appType: this.getApnsType(), token });
      this.userActions.record('hasNotificationToken');
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
  }

  getApnsType(): 'DEVELOPMENT' | 'PRODUCTION' {
    const isDevelopment = this.platform.isNative ? this.platform.isDebug : !Environment.production;
    return isDevelopment ? 'DEVELOPMENT' : 'PRODUCTION';
  }

  correctPlatforms(name: string): 'ANDROID' | 'IOS' | 'WEB' {
    const platforms = ['ANDROID', 'IOS', 'WEB'] as const;
    const platform = platforms.find((knownName) => knownName === name.toUpperCase());
    if (!platform) {
      console.warn('Got un planned for platform for pushes', name);
    }
    return platform ?? 'WEB';
  }

  /** A received push makes the phone vibrate and updates the badge. A tapped one also opens its page. */
  async processGotNotification(data: PushNotificationData | undefined, tapped: boolean): Promise<void> {
    if (this.platform.isNative) {
      void import('@capacitor/haptics').then(({ Haptics }) => Haptics.vibrate());
    }
    const unreadCount = parseInt(String(data?.badge), 10);
    if (unreadCount) {
      this.favIcon.updateBadge(0, unreadCount);
    }
    if (tapped && data) {
      await this.openTappedPush(payloadOf(data));
    }
  }

  private async openTappedPush({ ct: campaignId, club, ch: page }: PushPayload): Promise<void> {
    if (campaignId) {
      setTimeout(() => this.analytics.trackPageView(`/pushOpen/${campaignId}`), ANALYTICS_DELAY_MS);
    }
    // Switching clubs would lose an open form, so stop if the person doesn't want to close it.
    const areModalsClosed = await this.modals.dismissAll();
    if (!areModalsClosed) return;

    const isForOtherClub = !!club && club !== this.account.clubService.getCurrentClub().club;
    if (isForOtherClub) {
      const hasSwitched = await this.account.setCurrentClubByCode(club);
      // The person may have left the club in the meantime. Don't open the page in the wrong club.
      if (!hasSwitched) return this.toasts.presentToast('changeClub.failed');
    }
    await this.openTarget(pushTarget(page), isForOtherClub);
  }

  private async openTarget(target: string | undefined, hasSwitchedClub: boolean): Promise<void> {
    if (!target) return;

    if (target === 'notifications') {
      await this.notifications.wsNotifications();
    } else if (hasSwitchedClub) {
      // The back button must not lead to a page of the previous club.
      await this.navigation.navigateRoot(target, { animationDirection: 'forward' });
    } else {
      await this.navigation.navigateForward(target);
    }
  }

  /** Checks the permission again, because the person may have changed it in the phone's settings. */
  async permissionChecker(): Promise<void> {
    if (!this.platform.isNative) return;

    const { PushNotifications } = await import('@capacitor/push-notifications');
    try {
      const { receive } = await PushNotifications.checkPermissions();
      this.isPermitted.next(receive !== 'denied');
    } catch (error) {
      console.warn('No push notifications', error);
    }
  }

  async openNativeMenu(setting = 'notification_id'): Promise<void> {
    await DeviceSettings.open({ setting });
  }
}

/** Lets Android show notifications without a sound. */
async function createSilentChannel(pushNotifications: PushNotificationsPlugin): Promise<void> {
  await pushNotifications.createChannel({
    id: 'brivelSilent',
    name: 'Brivel Silent',
    sound: 'silence1sec.mp3',
    importance: 2,
    visibility: 1,
    lights: false,
  });
  console.info('Push channel created');
}
