import { inject, Injectable } from '@angular/core';
import { AnalyticsService } from '@app/platform/data/analytics.service';
import { DeviceInfoService } from '@app/platform/data/device-info.service';
import { KeyValueStorage } from '@app/platform/data/key-value-storage';
import { PlatformService } from '@app/platform/data/platform.service';
import { ToastService } from '@app/platform/data/toast.service';
import { EventPublishService } from '@app/session/data/event-publish.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { ModalService } from '@app/shared/modal.service';
import { registerPlugin } from '@capacitor/core';
import { Environment } from '@common/environment';
import type { PushToken } from '@common/wire/newsfeed';
import { NavController } from '@ionic/angular/nav-controller';
import { BehaviorSubject, distinctUntilChanged, filter, type Observable, pairwise } from 'rxjs';
import { pushPermission } from '../newsfeed.screens';
import { FavIconService } from './fav-icon.service';
import { NotificationService } from './notification.service';
import { payloadOf, type PushNotificationData, pushTarget } from './push-target';
import { WebPushService } from './web-push.service';

const ASKED_AT_KEY = 'lastAskForPermission';
/** The time of an update that changed how browsers ask for permission. People who were asked before are asked again. */
const BROWSER_PERMISSIONS_CHANGED_AT = 1_704_798_674_839;
const ANALYTICS_DELAY_MS = 2000;

const DeviceSettings = registerPlugin<{ open(options: { setting: string }): Promise<void> }>(
  'DeviceSettings',
);

/** Registers the device for push notifications, and opens the page that a tapped notification is about. */
@Injectable({ providedIn: 'root' })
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
  private readonly wss = inject(WebsocketService);

  private readonly isPermitted = new BehaviorSubject(true);
  /** Whether this device may show notifications. */
  readonly notificationPermission: Observable<boolean> = this.isPermitted.pipe(distinctUntilChanged());

  /** The tokens that the server already has. */
  private userExistingPushTokens: PushToken[] = [];
  private hasListeners = false;

  constructor() {
    if (!this.isPushPlatform()) return;
    this.account.pushNotificationTrigger.pipe(filter(Boolean)).subscribe(() => void this.askForPermission());
    this.account.hasLoginDetails
      .pipe(
        pairwise(),
        filter(([before, now]) => before && !now),
      )
      .subscribe(() => void this.webPush.deleteToken());
    void this.permissionChecker();
  }

  isPushPlatform(): boolean {
    if (this.publishing.showPuppet()) return false;
    return this.platform.isNative || (this.webPush.isAvailable && !this.platform.isSafari);
  }

  /** Explains the notifications once, and then lets the device ask for permission. */
  async askForPermission(): Promise<void> {
    const { isNative } = this.platform;
    const last = Number(await this.storage.get(ASKED_AT_KEY));
    if (!last || (!isNative && last < BROWSER_PERMISSIONS_CHANGED_AT)) {
      const cssClass = isNative ? 'inset-modal' : 'pushDesktopModal';
      const look = { backdropDismiss: false, cssClass };
      const isWanted = await this.modals.open(pushPermission, { inApp: isNative }, look);
      await this.storage.set(ASKED_AT_KEY, String(Date.now())).catch(() => undefined);
      if (!isNative && !isWanted) return;
    }
    await this.setupPush();
  }

  async setupPush(): Promise<void> {
    // If a push has started the app, the phone keeps it until there is a listener. So add the listener before the
    // connection is ready.
    if (this.platform.isNative) {
      await this.addListeners();
    }
    try {
      this.userExistingPushTokens = (await this.wss.request('findUsersTokens', {})).tokens;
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
        void PushNotifications.createChannel({
          id: 'brivelSilent',
          name: 'Brivel Silent',
          sound: 'silence1sec.mp3',
          importance: 2,
          visibility: 1,
          lights: false,
        }).then(() => console.info('Push channel created'));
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
      await PushNotifications.addListener('registration', ({ value }) => {
        void this.pushTokenHandler(value);
        this.userActions.record('tappedGetPushNotification');
      });
      await PushNotifications.addListener('pushNotificationReceived', ({ data }) =>
        this.processGotNotification(data, false),
      );
      await PushNotifications.addListener('pushNotificationActionPerformed', ({ notification }) =>
        this.processGotNotification(notification.data, true),
      );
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
    const isKnown = this.userExistingPushTokens.some(
      (known) => known.deviceUuid === identifier && known.token.toLowerCase() === token.toLowerCase(),
    );
    if (isKnown) return;

    const deviceJson = {
      uuid: identifier,
      model,
      cordova: 'cap1' as const,
      version: osVersion,
      platform: this.correctPlatforms(platform),
    };
    try {
      await this.wss.request('saveNotificationToken', { deviceJson, appType: this.getApnsType(), token });
      this.userActions.record('hasNotificationToken');
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;
    }
  }

  getApnsType(): 'DEVELOPMENT' | 'PRODUCTION' {
    const isTrial = this.platform.isNative ? this.platform.isDebug : !Environment.production;
    return isTrial ? 'DEVELOPMENT' : 'PRODUCTION';
  }

  correctPlatforms(name: string): 'ANDROID' | 'IOS' | 'WEB' {
    const known = (['ANDROID', 'IOS', 'WEB'] as const).find((one) => one === name.toUpperCase());
    if (!known) {
      console.warn('Got un planned for platform for pushes', name);
    }
    return known ?? 'WEB';
  }

  /** A received push makes the phone vibrate and updates the badge. A tapped one also opens its page. */
  async processGotNotification(data: PushNotificationData | undefined, tapped: boolean): Promise<void> {
    if (this.platform.isNative) {
      void import('@capacitor/haptics').then(({ Haptics }) => Haptics.vibrate());
    }
    const count = parseInt(String(data?.badge), 10);
    if (count) {
      this.favIcon.updateBadge(0, count);
    }
    if (!tapped || !data) return;

    const { ct, club, ch } = payloadOf(data);
    if (ct) {
      setTimeout(() => this.analytics.trackPageView(`/pushOpen/${ct}`), ANALYTICS_DELAY_MS);
    }
    // Switching clubs would lose an open form, so stop if the person doesn't want to close it.
    if (!(await this.modals.dismissAll())) return;

    const isOther = !!club && club !== this.account.clubService.getCurrentClub().club;
    // The person may have left the club in the meantime. Don't open the page in the wrong club.
    if (isOther && !(await this.account.setCurrentClubByCode(club))) {
      return this.toasts.presentToast('changeClub.failed');
    }

    const target = pushTarget(ch);
    if (target === 'notifications') {
      await this.notifications.wsNotifications();
    }
    // After a switch of clubs, the back button must not lead to a page of the previous club.
    else if (target && isOther) {
      await this.navigation.navigateRoot(target, { animationDirection: 'forward' });
    } else if (target) {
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
