import { Injectable } from '@angular/core';
import { Environment } from '@common/environment';
import type { Messaging } from '@firebase/messaging';

/** Reaches a browser also while no page of the app is open. Without a key of the messaging service it is off. */
@Injectable({ providedIn: 'root' })
export class WebPushService {
  private messaging?: Messaging;

  readonly isOffered = 'Notification' in globalThis && !!Environment.pushMessagingConfig.vapidKey;

  /** Asks the person, and answers with the browser's token once they allow it. */
  async getToken(): Promise<string | undefined> {
    if (!this.isOffered || (await Notification.requestPermission()) !== 'granted') return undefined;

    const { getMessaging, getToken } = await import('@firebase/messaging');
    const { initializeApp } = await import('@firebase/app');
    const { vapidKey, ...config } = Environment.pushMessagingConfig;
    const serviceWorkerRegistration = await navigator.serviceWorker.register('push-worker.js');
    this.messaging = getMessaging(initializeApp(config));
    return getToken(this.messaging, { vapidKey, serviceWorkerRegistration });
  }

  /** Whoever uses the browser next gets none of the person's notifications. */
  async deleteToken(): Promise<void> {
    if (!this.messaging) return;
    const { deleteToken } = await import('@firebase/messaging');
    await deleteToken(this.messaging).catch((error) => console.info('The push token stays', error));
    this.messaging = undefined;
  }
}
