/*
 * Records that notifications were read, first in the stored list on the device and then on the
 * server. Lookup by event ends in the same method as a direct call with ids, so both follow the
 * same rules. An empty list of ids or a support login changes nothing in either place.
 */
import { inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { RequestError, WebsocketService } from '@app/session/data/websocket.service';
import { isCreatedOnDevice } from './notification-list';
import { StoredNotificationsService } from './stored-notifications.service';

/** Marks notifications as read, on this device and on the server. */
@Service()
export class ReadNotificationsService {
  private readonly account = inject(UserAccountService);
  private readonly socket = inject(WebsocketService);
  private readonly storedNotifications = inject(StoredNotificationsService);

  /** If the server refuses, the notifications become unread again. */
  async recordViewed(ids: readonly number[], autoRead?: boolean): Promise<void> {
    const isSupportLogin = this.account.adminLogin || this.account.getCurrentUser().adminQr;
    if (!ids.length || isSupportLogin) return;

    await this.storedNotifications.update(ids, { viewedMillis: String(Date.now()), autoRead });
    // Notifications created on the device are left out of the request. With ids 5 and 8, where 8
    // was created here, only 5 is sent.
    const idsOnServer = ids.filter((id) => !isCreatedOnDevice(id));
    if (!idsOnServer.length) return;

    try {
      await this.socket.request('setViewedNotifications', { interactionNotificationIds: idsOnServer });
    } catch (error) {
      if (!(error instanceof RequestError)) throw error;

      // Only a refusal is undone, and only for the ids that were sent. After other request errors
      // the notifications stay read on this device.
      if (error.reason === 'refused') {
        await this.storedNotifications.update(idsOnServer, { viewedMillis: '', autoRead: false });
      }
    }
  }

  async markEventNotificationAsRead(eventFixtureId: number): Promise<void> {
    // The unread list is empty until the stored notifications are loaded, so nothing would match
    // without this.
    await this.storedNotifications.load();
    const aboutEvent = this.storedNotifications.unread.filter(
      ({ contentType, eventFixtures }) =>
        contentType === 'EventFixture' && eventFixtures?.[0]?.eventFixtureId === eventFixtureId,
    );
    const ids = aboutEvent.map(({ interactionNotificationId }) => interactionNotificationId);
    await this.recordViewed(ids);
  }
}
