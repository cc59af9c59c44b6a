import { Service } from '@angular/core';
import { Environment } from '@common/environment';
import type { Messaging } from '@firebase/messaging';

/**
 * Push notifications for browsers, which arrive even if the app isn't open. They need the key of the messaging service.
 */
@Service()
export class WebPushService {
  private messaging?: Messaging;
  /** The person's answer, or the question that is still open. */
  private permission?: Promise<NotificationPermission>;

  readonly isAvailable = 'Notification' in globalThis && !!Environment.pushMessagingConfig.vapidKey;

  /** Asks the person for permission. Safari and Firefox only do this during a tap. */
  requestPermission(): Promise<NotificationPermission> {
    this.permission = Notification.requestPermission();
    return this.permission;
  }

  /** Returns the browser's token if the person allows notifications. Asks them if nobody has done it yet. */
  async getToken(): Promise<string | undefined> {
    if (!this.isAvailable) return undefined;

    const permission = await (this.permission ?? this.requestPermission());
    if (permission !== 'granted') return undefined;

    const { getMessaging, getToken } = await import('@firebase/messaging');
    const { initializeApp } = await import('@firebase/app');
    const { vapidKey, ...config } = Environment.pushMessagingConfig;
    const serviceWorkerRegistration = await navigator.serviceWorker.register('push-worker.js');
    this.messaging = getMessaging(initializeApp(config));
    return getToken(this.messaging, { vapidKey, serviceWorkerRegistration });
  }

  /** Removes the token after signing out, so that the next person on this browser doesn't get these notifications. */
  async deleteToken(): Promise<void> {
    if (!this.messaging) return;
    const { deleteToken } = await import('@firebase/messaging');
    await deleteToken(this.messaging).catch((error) => console.info('The push token stays', error));
    this.messaging = undefined;
  }
}
