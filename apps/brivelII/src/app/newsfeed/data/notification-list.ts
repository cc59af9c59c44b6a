import type { Notification } from '@common/wire/newsfeed';
import type { ClubRecord } from '@common/wire/session';

/** Rows that only this device knows: members without a team, and members in the waiting room. */
export const UNALLOCATED = 999;
export const WAITING_ROOM = 9999;
export const isSynthetic = (id: number) => id === UNALLOCATED || id === WAITING_ROOM || id < 0;

/** Under this id the device keeps one of them that the person deleted, to know whom it was about. */
export const idOfDeleted = (id: number, { dravoVoucherId }: Pick<ClubRecord, 'dravoVoucherId'>) =>
  -(dravoVoucherId * 10_000 + id);
export const isKeptDeleted = ({ interactionNotificationId: id }: Notification) => id < 0;

const OF_EACH_CLUB = 99;
const IN_ALL = 300;

export const isUnread = ({ viewedMillis }: Pick<Notification, 'viewedMillis'>) => !viewedMillis;

/** Whether it is shown in a club: its own, those of no club, and invitations into others. */
export const isShownIn = ({ dravoVoucher, contentType }: Notification, club: string) =>
  !dravoVoucher || dravoVoucher.club === club || contentType === 'DravoVoucher';

/** What is marked comes before the rest, the important first; then the latest. */
export function sortNots(one: Notification, other: Notification): number {
  return (
    (one.status ?? Infinity) - (other.status ?? Infinity) ||
    Number(other.lastInteractionMillis) - Number(one.lastInteractionMillis)
  );
}

/** The given rows, then the stored ones without a twin among them. What was read here stays read. */
export function mergeRows(stored: readonly Notification[], incoming: readonly Notification[]) {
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

/** The latest of each club and of all. */
export function trim(rows: readonly Notification[]): { kept: Notification[]; dropped: number[] } {
  const counts = new Map<number | undefined, number>();
  const kept: Notification[] = [];
  const dropped: number[] = [];
  for (const [position, row] of [...rows].sort(sortNots).entries()) {
    const club = row.dravoVoucher?.dravoVoucherId;
    const count = (counts.get(club) ?? 0) + 1;
    counts.set(club, count);
    if (count <= OF_EACH_CLUB && position < IN_ALL) {
      kept.push(row);
    } else {
      dropped.push(row.interactionNotificationId);
    }
  }
  return { kept, dropped };
}

/** A notification that no server sent. */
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

/** Unread, these stay until somebody opens them. */
const importantTypes = [
  'gocardlessmandate',
  'pushcampaign',
  'fake',
  'dravovoucher',
  'directmessage',
  'reported',
];

/** Finds the record that a notification is about, and says whether it still needs the person. */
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
