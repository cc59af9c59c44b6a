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

/** The fields that tell rows apart. */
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

/** What the rows of each collection are: an area names its record here once it has one. */
export interface StoreRows {
  [StoreCollection.USER]: CurrentUser;
  [StoreCollection.CLUBS]: ClubRecord;
  /** Without its messages, but with the first number of each page of them. */
  [StoreCollection.CONVERSATIONS]: Omit<Conversation, 'messages'> & { pages: number[] };
  /** Some messages of a conversation, so that a new one doesn't rewrite all. */
  [StoreCollection.CONVERSATION_MESSAGES]: { name: string; messages: ConversationMessage[] };
  [StoreCollection.UNSENT_MESSAGES]: { uuid: string; message: ConversationMessage };
  /** Apart from their conversations, which each tab writes whole as it knows them. */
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
  /** What somebody wrote for the club's website, with the text that it was written over. */
  [StoreCollection.UNSAVED_PAGES]: {
    uuid: string;
    page: SitePage;
    layout: PageLayout;
    before: string;
    record?: SitePage;
  };
  /** Texts of websites that nobody else can write, since this device has them open. */
  [StoreCollection.HELD_PAGES]: {
    /** The club's folder and the text's name. */
    name: string;
    srcUrl: string;
    dravoVoucherId: number;
    addressBookId: number;
    lockTimeStamp: number;
  };
  /** What the membership cards of a family last showed, for a ground without reception. */
  [StoreCollection.MEMBERSHIP_CARDS]: {
    userAccountId: number;
    membership: MembershipCheck;
    season?: ClubSeason;
  };
}
type Unnamed<Key> = Key & { [field: string]: unknown };

/** The collections that are in use. */
export type Collection = keyof StoreRows;

/** Which database holds a collection, the person's own or the current club's, and what tells its rows apart. */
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

/** What tells rows apart. */
export type Key = number | string;

export function keyOf(collection: string, row: object): Key {
  const key =
    collection === StoreCollection.SYNC_LOGS ? UniqueKey.NAME : collections[collection as Collection].key;
  return (row as Record<string, Key>)[key] as Key;
}

/** A row as it was read. A copy that keeps both marks replaces the row in its place. */
export type Stored<Row> = Row & { rowId?: number; meta?: RowMeta };

/** Milliseconds since the epoch. */
export interface RowMeta {
  created: number;
  updated: number;
}

/** An order to write one row or many. */
export interface StoreWrite<C extends Collection = Collection> {
  collectionName: C;
  row: StoreRows[C] | StoreRows[C][];
  /** The one field that is new, such as the device's copy of a picture. */
  updateField?: string;
}

/** The names under which the time of the last sync is kept. */
export enum SyncTimeKey {
  /** Was "addressBookSyncTime" while everybody was sent all birthdays: what came then is asked for anew. */
  addressBookSyncTime = 'membersSyncTime',
  /** When all members came anew. */
  wholeAddressBookTime = 'allMembersSyncTime',
  contactLabelsSyncTime = 'contactLabelsSyncTime',
  clubRolesSyncTime = 'clubRolesSyncTime',
  eventFixturesSyncTime = 'eventFixturesSyncTime',
  competitionsSyncTime = 'competitionsSyncTime',
  newsFeedSyncTime = 'newsFeedSyncTime',
  /** One for each conversation: its id follows the name. */
  conversationMessagesSyncTime = 'conversationMessagesSyncTime',
  conversationsSyncTime = 'conversationsSyncTime',
  notificationsSyncTime = 'notificationsSyncTime',
  fitnessDataSyncTime = 'fitnessDataSyncTime',
  fitnessInstallPromptTime = 'fitnessInstallPromptTime',
  useStrivoPromptTime = 'useStrivoPromptTime',
}
export type SyncTimeName = SyncTimeKey | `${SyncTimeKey.conversationMessagesSyncTime}${number}`;

/** Fields with the server's address of a picture. */
export enum ImageField {
  portraitSource = 'portraitSource',
  groupIcon = 'groupIcon',
  imageUrl = 'imageUrl',
  image = 'image',
}

/** Fields with the path of the device's copy. */
export enum LocalImageField {
  localPortraitSource = 'localPortraitSource',
  localGroupIcon = 'localGroupIcon',
  localImageUrl = 'localImageUrl',
  localImage = 'localImage',
  localAttachmentImg = 'localAttachmentImg',
}

/** A record within a row that has a picture of its own. */
export type SubModelName = 'attachment';

/** Clubs without a sport of their own. */
export enum SportCodeId {
  schoolSportCodeId = 2902,
  multiSportClubCodeId = 4966,
}
