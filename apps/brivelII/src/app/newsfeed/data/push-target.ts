import { openEventPath } from '@app/events/events.screens';
import { inAppPath } from '@app/platform/data/urls';

/** The content of a push notification. */
export interface PushPayload {
  /** The id of the campaign to which the push belongs. */
  ct?: string;
  /** The code of the club that the push is about. */
  club?: string;
  /** The page to open. */
  ch?: string;
}

export interface PushNotificationData extends PushPayload {
  badge?: number | string;
  aps?: PushPayload;
  gcm?: PushPayload;
}

/** Finds the content of a push, which each platform puts in a different field. */
export function payloadOf(data: PushNotificationData): PushPayload {
  return data.aps ?? data.gcm ?? data;
}

/** The route that a push leads to: "notifications" for the list, or undefined if there is no such page. */
export function pushTarget(ch = ''): string | undefined {
  if (!ch) return undefined;
  // These values don't name a page, so open the list of notifications.
  if (ch.includes('noti') || /^(contact|email|join|login|settings):/.test(ch)) return 'notifications';

  const last = ch.split(/[/:]/).at(-1);
  if (ch.startsWith('#chats/open/')) return inAppPath(`/app/chats/open/${last}`);
  if (ch.includes('calendar/events/')) return inAppPath(`${openEventPath}/${last}`);
  if (ch.startsWith('connect:strivo:')) return inAppPath(`/app/club/team/${last}`);
  return inAppPath(ch.startsWith('#') ? `/app/${ch.slice(1)}` : ch);
}
