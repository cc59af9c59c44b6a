import type { Conversation, ConversationMessage, Draft } from '@common/wire/chats';
import type { ClubRole, Contact, ContactLabel, MembershipCheck } from '@common/wire/contacts';
import type { Competition, EventFixture } from '@common/wire/events';
import type { NewsfeedPost, Notification } from '@common/wire/newsfeed';
import type { ClubSeason } from '@common/wire/payments/products';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { PageLayout, SitePage } from '@common/wire/website';
import type { PersistedRequest } from '../request-queue';

export enum StoreCollection {
  USER = 'user',
  CLUBS = 'clubs',
  CONVERSATIONS = 'conversations',
  CONVERSATION_MESSAGES = 'conversationMessages',
  UNSENT_MESSAGES = 'unsentMessages',
  DRAFTS = 'drafts',
  NOTIFICATIONS = 'notifications',
  PERSISTED_WEB_SOCKETS = 'persistedWs',
  CONTACTS = 'contacts',
  CONTACT_LABELS = 'contactLabels',
  CLUB_ROLES = 'clubRoles',
  EVENT_FIXTURES = 'eventFixtures',
  COMPETITIONS = 'competitions',
  NEWSFEED = 'newsfeed',
  POST_UPLOADS = 'postUploads',
  CLUB_MEDIA_UPLOADS = 'clubMediaUploads',
  profile = 'profile',
  SYNC_LOGS = 'syncLogs',
  STORED_FILES = 'storedFiles',
  USER_ACTIONS = 'userActions',
  FITNESS_DATA = 'fitnessData',
  UNSAVED_PAGES = 'unsavedPages',
  HELD_PAGES = 'heldPages',
  MEMBERSHIP_CARDS = 'membershipCards',
}

/** The fields that identify rows. */
export enum UniqueKey {
  userAccountId = 'userAccountId',
  dravoVoucherId = 'dravoVoucherId',
  clubMediaId = 'clubMediaId',
  contactLabelId = 'contactLabelId',
  conversationId = 'conversationId',
  conversationMessageId = 'conversationMessageId',
  eventFixtureId = 'eventFixtureId',
  notificationId = 'notificationId',
  interactionNotificationId = 'interactionNotificationId',
  newsfeedPostId = 'newsfeedPostId',
  competitionId = 'competitionId',
  clubRoleId = 'clubRoleId',
  timeStamp = 'timeStamp',
  NAME = 'name',
  fitnessDataId = 'fitnessDataId',
  UUID = 'uuid',
}

/** The type of the rows in each collection. A new collection needs an entry here. */
export interface StoreRows {
  [StoreCollection.USER]: CurrentUser;
  [StoreCollection.CLUBS]: ClubRecord;
  /** A chat without its messages. `pages` has the id of the first message in each group of stored messages. */
  [StoreCollection.CONVERSATIONS]: Omit<Conversation, 'messages'> & { pages: number[] };
  /** A group of messages in a chat. Thanks to the groups, a new message doesn't rewrite all others. */
  [StoreCollection.CONVERSATION_MESSAGES]: { name: string; messages: ConversationMessage[] };
  [StoreCollection.UNSENT_MESSAGES]: { uuid: string; message: ConversationMessage };
  /** Drafts are stored apart from their chats, because each tab overwrites a chat with its own version. */
  [StoreCollection.DRAFTS]: { conversationId: number } & Draft;
  [StoreCollection.NOTIFICATIONS]: Notification;
  [StoreCollection.PERSISTED_WEB_SOCKETS]: PersistedRequest;
  [StoreCollection.CONTACTS]: Contact;
  [StoreCollection.CONTACT_LABELS]: ContactLabel;
  [StoreCollection.CLUB_ROLES]: ClubRole;
  [StoreCollection.EVENT_FIXTURES]: EventFixture;
  [StoreCollection.COMPETITIONS]: Competition;
  [StoreCollection.NEWSFEED]: NewsfeedPost;
  [StoreCollection.POST_UPLOADS]: Unnamed<{ uuid: string }>;
  [StoreCollection.CLUB_MEDIA_UPLOADS]: Unnamed<{ clubMediaId: number }>;
  /**
   * Unsaved changes of a page on the club's website. `before` is the published text, and `record` the page on the
   * server.
   */
  [StoreCollection.UNSAVED_PAGES]: {
    uuid: string;
    page: SitePage;
    layout: PageLayout;
    before: string;
    record?: SitePage;
  };
  /** Pages of websites that the person is editing on this device. Nobody else can edit them at the same time. */
  [StoreCollection.HELD_PAGES]: {
    /** The club's folder and the name of the text. */
    name: string;
    srcUrl: string;
    dravoVoucherId: number;
    addressBookId: number;
    lockTimeStamp: number;
  };
  /** The last known state of a family's membership cards, to show them without a network. */
  [StoreCollection.MEMBERSHIP_CARDS]: {
    userAccountId: number;
    membership: MembershipCheck;
    season?: ClubSeason;
  };
}
type Unnamed<Key> = Key & { [field: string]: unknown };

/** All collections in which rows can be stored. */
export type Collection = keyof StoreRows;

/**
 * Whether a collection is in the person's own database or in that of each club, and which field identifies its rows.
 */
export const collections = {
  [StoreCollection.USER]: { masterDb: true, key: UniqueKey.userAccountId },
  [StoreCollection.CLUBS]: { masterDb: true, key: UniqueKey.dravoVoucherId },
  [StoreCollection.CONVERSATIONS]: { masterDb: true, key: UniqueKey.conversationId },
  [StoreCollection.CONVERSATION_MESSAGES]: { masterDb: true, key: UniqueKey.NAME },
  [StoreCollection.UNSENT_MESSAGES]: { masterDb: true, key: UniqueKey.UUID },
  [StoreCollection.DRAFTS]: { masterDb: true, key: UniqueKey.conversationId },
  [StoreCollection.NOTIFICATIONS]: { masterDb: true, key: UniqueKey.interactionNotificationId },
  [StoreCollection.PERSISTED_WEB_SOCKETS]: { masterDb: true, key: UniqueKey.UUID },
  [StoreCollection.CONTACTS]: { masterDb: false, key: UniqueKey.userAccountId },
  [StoreCollection.CONTACT_LABELS]: { masterDb: false, key: UniqueKey.contactLabelId },
  [StoreCollection.CLUB_ROLES]: { masterDb: false, key: UniqueKey.clubRoleId },
  [StoreCollection.EVENT_FIXTURES]: { masterDb: false, key: UniqueKey.eventFixtureId },
  [StoreCollection.COMPETITIONS]: { masterDb: false, key: UniqueKey.competitionId },
  [StoreCollection.NEWSFEED]: { masterDb: false, key: UniqueKey.newsfeedPostId },
  [StoreCollection.POST_UPLOADS]: { masterDb: false, key: UniqueKey.UUID },
  [StoreCollection.CLUB_MEDIA_UPLOADS]: { masterDb: true, key: UniqueKey.clubMediaId },
  [StoreCollection.UNSAVED_PAGES]: { masterDb: false, key: UniqueKey.UUID },
  [StoreCollection.HELD_PAGES]: { masterDb: true, key: UniqueKey.NAME },
  [StoreCollection.MEMBERSHIP_CARDS]: { masterDb: false, key: UniqueKey.userAccountId },
} as const satisfies { [C in Collection]: { masterDb: boolean; key: keyof StoreRows[C] } };

/** The value that identifies a row. */
export type Key = number | string;

export function rowKeyOf(collection: string, row: object): Key {
  const key =
    collection === StoreCollection.SYNC_LOGS ? UniqueKey.NAME : collections[collection as Collection].key;
  return (row as Record<string, Key>)[key] as Key;
}

/**
 * A row from the database. If a changed copy with the same `rowId` is written, it replaces the row and keeps its
 * position.
 */
export type Stored<Row> = Row & { rowId?: number; meta?: RowMeta };

/** Times in milliseconds since 1970. */
export interface RowMeta {
  created: number;
  updated: number;
}

/** One or several rows to write. */
export interface StoreWrite<C extends Collection = Collection> {
  collectionName: C;
  row: StoreRows[C] | StoreRows[C][];
  /** The only field that has changed, such as the path of a picture's copy on the device. */
  updateField?: string;
}

/** The names under which the times of the last syncs are stored. */
export enum SyncTimeKey {
  /**
   * The value was "addressBookSyncTime" before. It was changed so that all devices load the members again, because the
   * old data contains everybody's birthday.
   */
  addressBookSyncTime = 'membersSyncTime',
  /** When all members were last loaded, and not only changes. */
  wholeAddressBookTime = 'allMembersSyncTime',
  contactLabelsSyncTime = 'contactLabelsSyncTime',
  clubRolesSyncTime = 'clubRolesSyncTime',
  eventFixturesSyncTime = 'eventFixturesSyncTime',
  competitionsSyncTime = 'competitionsSyncTime',
  newsFeedSyncTime = 'newsFeedSyncTime',
  /** Each chat has a time of its own. Its id is added to this name. */
  conversationMessagesSyncTime = 'conversationMessagesSyncTime',
  conversationsSyncTime = 'conversationsSyncTime',
  notificationsSyncTime = 'notificationsSyncTime',
  fitnessDataSyncTime = 'fitnessDataSyncTime',
  fitnessInstallPromptTime = 'fitnessInstallPromptTime',
  useStrivoPromptTime = 'useStrivoPromptTime',
}
export type SyncTimeName = SyncTimeKey | `${SyncTimeKey.conversationMessagesSyncTime}${number}`;

/** Fields with the address of a picture on the server. */
export enum ImageField {
  portraitSource = 'portraitSource',
  groupIcon = 'groupIcon',
  imageUrl = 'imageUrl',
  image = 'image',
}

/** Fields with the path of a picture's copy on the device. */
export enum LocalImageField {
  localPortraitSource = 'localPortraitSource',
  localGroupIcon = 'localGroupIcon',
  localImageUrl = 'localImageUrl',
  localImage = 'localImage',
  localAttachmentImg = 'localAttachmentImg',
}

/** The name of a field with a nested record that has its own picture. */
export type SubModelName = 'attachment';

/** The codes that schools and clubs with several sports have in place of a single sport. */
export enum SportCodeId {
  schoolSportCodeId = 2902,
  multiSportClubCodeId = 4966,
}
