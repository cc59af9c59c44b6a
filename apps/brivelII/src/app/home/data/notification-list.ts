import type { Notification } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';

/**
 * The device creates two notifications itself. These are their ids: one is about members without a team, the other
 * about the waiting room.
 */
export const UNALLOCATED_MEMBERS_ID = 999;
export const WAITING_ROOM_ID = 9999;
export const isCreatedOnDevice = (id: number) =>
  id === UNALLOCATED_MEMBERS_ID || id === WAITING_ROOM_ID || id < 0;

/**
 * If the person deletes one of these two notifications, the device keeps a copy with this id, to remember which members
 * it was about.
 */
export const idOfDeletedCopy = (id: number, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>) =>
  -(dravoVoucherId * 10_000 + id);
export const isDeletedCopy = ({ interactionNotificationId: id }: Notification) => id < 0;

const MAX_PER_CLUB = 99;
const MAX_IN_TOTAL = 300;

/** The list is sorted by status, so that unread notifications that are important come first. */
export const IMPORTANT_STATUS = 1;
export const OTHER_STATUS = 2;

export const isUnread = ({ viewedMillis }: Pick<Notification, 'viewedMillis'>) => !viewedMillis;

/**
 * Whether a notification is shown in this club. Notifications without a club and invitations to other clubs are shown
 * everywhere.
 */
export const isShownInClub = ({ dravoVoucher, contentType }: Notification, club: string) =>
  !dravoVoucher || dravoVoucher.club === club || contentType === 'DravoVoucher';

/** Sorts by status, so that important notifications come first, and then from new to old. */
export function sortNots(a: Notification, b: Notification): number {
  const statusDifference = (a.status ?? Infinity) - (b.status ?? Infinity);
  return statusDifference || Number(b.lastInteractionMillis) - Number(a.lastInteractionMillis);
}

/** Merges new notifications into the stored ones. A notification that was read on this device stays read. */
export function mergeNotifications(
  storedNotifications: readonly Notification[],
  newNotifications: readonly Notification[],
): Notification[] {
  const storedById = new Map(storedNotifications.map((stored) => [stored.interactionNotificationId, stored]));
  const newById = new Map<number, Notification>();
  for (const notification of newNotifications) {
    const id = notification.interactionNotificationId;
    newById.set(id, keepReadState(notification, storedById.get(id)));
  }
  const unchanged = storedNotifications.filter((stored) => !newById.has(stored.interactionNotificationId));
  return [...newById.values(), ...unchanged];
}

function keepReadState(notification: Notification, storedCopy: Notification | undefined): Notification {
  if (!storedCopy?.viewedMillis) return notification;

  const { viewedMillis, autoRead } = storedCopy;
  return { ...notification, viewedMillis, autoRead };
}

/** Keeps the latest notifications of each club, up to a total limit. */
export function removeOldNotifications(notifications: readonly Notification[]): {
  remaining: Notification[];
  removedIds: number[];
} {
  const countsByClub = new Map<number | undefined, number>();
  const remaining: Notification[] = [];
  const removedIds: number[] = [];
  for (const [index, notification] of [...notifications].sort(sortNots).entries()) {
    const clubId = notification.dravoVoucher?.dravoVoucherId;
    const countInClub = (countsByClub.get(clubId) ?? 0) + 1;
    countsByClub.set(clubId, countInClub);
    if (countInClub <= MAX_PER_CLUB && index < MAX_IN_TOTAL) {
      remaining.push(notification);
    } else {
      removedIds.push(notification.interactionNotificationId);
    }
  }
  return { remaining, removedIds };
}

/** Creates a notification on the device, without the server. */
export function buildFakeNotification(
  fields: Partial<Notification> &
    Pick<Notification, 'interactionNotificationId' | 'interactionType' | 'dravoVoucher'>,
): Notification {
  const now = Date.now();
  return {
    contentType: 'fake',
    interactionUsers: [],
    created: '',
    createdMillis: now,
    lastInteraction: null,
    lastInteractionMillis: now,
    viewed: '',
    viewedMillis: '',
    userAccount: {},
    targetApp: 'BRIVEL',
    generalNotification: false,
    sharedFolderNotification: false,
    comment: null,
    contactLabel: null,
    pushCampaign: null,
    media: [],
    folders: [],
    ...fields,
  };
}

/** Unread notifications of these types are listed as important until somebody opens them. */
const importantTypes = [
  'gocardlessmandate',
  'pushcampaign',
  'fake',
  'dravovoucher',
  'directmessage',
  'reported',
];
const importantInteractions = ['asked', 'reported'];

/** Adds the record that the notification is about, and its status. */
export function withRecordAndStatus(notification: Notification): Notification {
  const { contentType, interactionType, viewedMillis, eventFixtures } = notification;
  if (!contentType) return notification;

  // The record has the name of its type, such as `stripeInvoice` for "StripeInvoice".
  const recordName = contentType.charAt(0).toLowerCase() + contentType.slice(1);
  const record = (notification as unknown as Record<string, unknown>)[recordName];
  const isImportant =
    importantTypes.includes(recordName.toLowerCase()) || importantInteractions.includes(interactionType.name);
  const isRead = Number(viewedMillis) >= 1;
  return {
    ...notification,
    status: isImportant && !isRead ? IMPORTANT_STATUS : OTHER_STATUS,
    TypedObject: record ?? eventFixtures?.[0],
  };
}
