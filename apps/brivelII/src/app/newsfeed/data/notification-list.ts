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

/** The device keeps a deleted notification about members under this id, to remember which members it was about. */
export const idOfDeletedCopy = (id: number, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>) =>
  -(dravoVoucherId * 10_000 + id);
export const isDeletedCopy = ({ interactionNotificationId: id }: Notification) => id < 0;

const MAX_PER_CLUB = 99;
const MAX_IN_TOTAL = 300;

export const isUnread = ({ viewedMillis }: Pick<Notification, 'viewedMillis'>) => !viewedMillis;

/**
 * Whether a notification is shown in this club. Notifications without a club and invitations to other clubs are shown
 * everywhere.
 */
export const isShownInClub = ({ dravoVoucher, contentType }: Notification, club: string) =>
  !dravoVoucher || dravoVoucher.club === club || contentType === 'DravoVoucher';

/** Sorts by status, so that important notifications come first, and then from new to old. */
export function sortNots(one: Notification, other: Notification): number {
  return (
    (one.status ?? Infinity) - (other.status ?? Infinity) ||
    Number(other.lastInteractionMillis) - Number(one.lastInteractionMillis)
  );
}

/** Merges new notifications into the stored ones. A notification that was read on this device stays read. */
export function mergeNotifications(stored: readonly Notification[], incoming: readonly Notification[]) {
  const known = new Map(stored.map((row) => [row.interactionNotificationId, row]));
  const arriving = new Map(
    incoming.map((row) => {
      const twin = known.get(row.interactionNotificationId);
      const seen = twin?.viewedMillis ? { viewedMillis: twin.viewedMillis, autoRead: twin.autoRead } : {};
      return [row.interactionNotificationId, { ...row, ...seen }] as const;
    }),
  );
  return [...arriving.values(), ...stored.filter(({ interactionNotificationId: id }) => !arriving.has(id))];
}

/** Keeps the latest notifications of each club, up to a total limit. */
export function removeOldNotifications(rows: readonly Notification[]): {
  kept: Notification[];
  dropped: number[];
} {
  const counts = new Map<number | undefined, number>();
  const kept: Notification[] = [];
  const dropped: number[] = [];
  for (const [position, row] of [...rows].sort(sortNots).entries()) {
    const club = row.dravoVoucher?.dravoVoucherId;
    const count = (counts.get(club) ?? 0) + 1;
    counts.set(club, count);
    if (count <= MAX_PER_CLUB && position < MAX_IN_TOTAL) {
      kept.push(row);
    } else {
      dropped.push(row.interactionNotificationId);
    }
  }
  return { kept, dropped };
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

/** Adds the record that the notification is about, and a status: 1 if it is important and unread, otherwise 2. */
export function typedNotification(row: Notification): Notification {
  const { contentType, interactionType, viewedMillis, eventFixtures } = row;
  if (!contentType) return row;

  const key = contentType.charAt(0).toLowerCase() + contentType.slice(1);
  const isImportant =
    importantTypes.includes(key.toLowerCase()) || ['asked', 'reported'].includes(interactionType.name);
  const isNew = !(Number(viewedMillis) >= 1);
  return {
    ...row,
    status: isNew && isImportant ? 1 : 2,
    TypedObject: (row as unknown as Record<string, unknown>)[key] ?? eventFixtures?.[0],
  };
}
