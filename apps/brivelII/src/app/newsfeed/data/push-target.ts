import { openEvent } from '@app/events/events.screens';
import { inAppPath } from '@app/platform/data/urls';

/** What a push notification says about itself. */
export interface PushPayload {
  /** The campaign that it belongs to. */
  ct?: string;
  /** The code of the club that it is about. */
  club?: string;
  /** The screen that it leads to. */
  ch?: string;
}

export interface PushNotificationData extends PushPayload {
  badge?: number | string;
  aps?: PushPayload;
  gcm?: PushPayload;
}

/** Each platform wraps it in its own way. */
export function payloadOf(data: PushNotificationData): PushPayload {
  return data.aps ?? data.gcm ?? data;
}

/** The page of the app that a push names: "notifications" for their list, nothing for what is no page. */
export function pushTarget(ch = ''): string | undefined {
  if (!ch) return undefined;
  // What is no page opens from their list.
  if (ch.includes('noti') || /^(contact|email|join|login|settings):/.test(ch)) return 'notifications';

  const last = ch.split(/[/:]/).at(-1);
  if (ch.startsWith('#chats/open/')) return inAppPath(`/app/chats/open/${last}`);
  if (ch.includes('calendar/events/')) return inAppPath(`${openEvent}/${last}`);
  if (ch.startsWith('connect:strivo:')) return inAppPath(`/app/club/team/${last}`);
  return inAppPath(ch.startsWith('#') ? `/app/${ch.slice(1)}` : ch);
}
