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
export function pushTarget(page = ''): string | undefined {
  if (!page) return undefined;

  const isAboutNoPage = page.includes('noti') || /^(contact|email|join|login|settings):/.test(page);
  if (isAboutNoPage) return 'notifications';

  const id = page.split(/[/:]/).at(-1);
  if (page.startsWith('#chats/open/')) return inAppPath(`/app/chats/open/${id}`);
  if (page.includes('calendar/events/')) return inAppPath(`${openEventPath}/${id}`);
  if (page.startsWith('connect:strivo:')) return inAppPath(`/app/club/team/${id}`);
  return inAppPath(page.startsWith('#') ? `/app/${page.slice(1)}` : page);
}
