import type { Sharing } from '@app/shared/data/general-modal.service';
import type { Person } from '@app/shared/data/person';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { ChatType, Conversation, ConversationMessage, PollQuestion } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { ConversationInput } from './data/chat.service';
import type { Gif } from './data/gif-search.service';
import type { Recipient } from './data/recipients';
import type { SharingItem } from './data/sharing-item';

// What other areas may open here.

/** Asks which kind of chat to start. */
export const newChat: ModalLoader<object, ChatType> = () =>
  import('./pages/new-chat.page').then((m) => m.NewChatComponent);

/** The same for who wants to know more. `priority` may be "Match Day Chat". */
export const chatOptionsExplainer: ModalLoader<{ priority: string }, ChatType> = () =>
  import('./pages/chat-options-explainer.page').then((m) => m.ChatOptionsExplainerComponent);

export interface SavedList {
  title: string;
  teams: ContactLabel[];
  /** Beside the teams. */
  members: Contact[];
}

export interface BroadcastInputs {
  sendType: 'broadcast' | 'notification';
  showChoice: boolean;
  isModal: boolean;
  /** To these; without them the person chooses. */
  recipientUserAccounts?: Contact[];
  /** Begins with those on a list that the person has saved. */
  savedList?: SavedList;
  event?: EventFixture;
  /** Which of an event's people they are, such as "available". */
  messageType?: string;
  suggestedMessage?: string;
  /** A web address. */
  suggestedLink?: string;
  /** About fines or donations. On a phone it may follow on their form. */
  forFines?: boolean;
  forDonations?: boolean;
  /** Leads them to what they owe. */
  adminSource?: AdminSource;
}

const composer = () => import('./pages/push-notifications.page').then((m) => m.PushNotificationsComponent);

/** Writes to many people at once. True when that was sent. */
export const broadcastComposer: ModalLoader<BroadcastInputs, boolean> = composer;

/** Shares a folder, a file or a page of the app with members. Open it with `GeneralModalService.shareThis()`. */
export const shareWithMembers: ModalLoader<Sharing<SharingItem | undefined>, boolean> = composer;

/** Who opened the composer: a table of members or of payments that it stands beside, or who chases payments. */
export type AdminSource = 'membersCenter' | 'paymentsCenter' | 'chasePayments';

/**
 * The same as a page of the pane beside a table. It goes to the rows that the table named with
 * `ClubProductsService.setSelectedUsers()`, and follows them.
 */
export const broadcastPane: PageLoader<
  BroadcastInputs & {
    /** To these while no row is ticked. */
    userAccountsIds?: number[];
    /** Deletes the ticked members. */
    isMassDelete?: boolean;
    /** It was left: the table takes its ticks away. */
    callBack: (() => unknown) | undefined;
  }
> = composer;

/** Shows a mail before it goes out. With buttons for that it closes with what the person chose. */
export const mailPreview: ModalLoader<
  { subject: string; html: string; showSend?: boolean; showTest?: boolean; sendMessage?: string },
  'send' | 'test'
> = () => import('./pages/mail-preview.page').then((m) => m.MailPreviewPage);

/** Names a new group or a team's chat. Follows on the member picker, too. */
export const newGroupChat: ModalLoader<{ contactLabel: ContactLabel | undefined }, ConversationInput> = () =>
  import('./pages/new-group-chat.page').then((m) => m.NewGroupChatPage);

/** Asks a chat something, with answers to choose from. Closes once `send` has brought the question there. */
export const newPoll: ModalLoader<{ send: (poll: PollQuestion) => Promise<boolean> }, void> = () =>
  import('./pages/create-poll.page').then((m) => m.CreatePollComponent);

/** Finds a moving picture. */
export const gifSearch: ModalLoader<{ currentUnsent: string }, { giphy: Gif }> = () =>
  import('./pages/gif-search.page').then((m) => m.GifSearchComponent);

const recipientChooser = () => import('./pages/forward-message.page').then((m) => m.ForwardMessagePage);

/** Sends a message on to others. Closes with them once it has gone out. */
export const forwardMessage: ModalLoader<
  { forwardMessage: ConversationMessage | undefined; fromShare: boolean },
  { messageRecipients: Recipient[] }
> = recipientChooser;

/**
 * Chooses who gets something, starting from those chosen before. Closes with them, and with the search that found all
 * of them. With `fromShare` chats are offered, too. `ForwardService.calcUserAccounts()` tells which members they stand
 * for.
 */
export const chooseRecipients: ModalLoader<
  { recipients: Recipient[]; showSearchTerm: string; fromShare: boolean },
  { recipients: Recipient[]; showSearchTerm: string }
> = recipientChooser;

/** A page of the quick links: the members who get a product of a kind, one alone for a fine. */
export const chooseProductMembers: ModalLoader<
  { productTypeId: number | undefined; callBack: ((members: Contact[]) => unknown) | undefined },
  never
> = recipientChooser;

/** Attempts to save a card, as the provider tells them. */
export const cardSetups: ModalLoader<{ result: unknown }, void> = () =>
  import('./pages/card-setups.page').then((m) => m.StripeCardSetupIntentResponseComponent);

/** Asks for one of the person's chats, and closes with its id. */
export const chooseChat: ModalLoader<object, number> = () =>
  import('./pages/choose-chat.page').then((m) => m.ChooseChatPage);

type OneMessage = { message: ConversationMessage; conversation: Conversation };

/** Who has a message, who has read it, and when. */
export const messageInfo: ModalLoader<OneMessage, void> = () =>
  import('./pages/message-info.page').then((m) => m.MessageInfoComponent);

/** What a deleted message said. May close with the people to talk to about it. */
export const deletedMessageViewer: ModalLoader<OneMessage, ConversationInput> = () =>
  import('./pages/deleted-message-viewer.page').then((m) => m.DeletedMessageViewerComponent);

/** Says what deleting a message means. */
export const explainDelete: ModalLoader<object, 'delete'> = () =>
  import('./pages/explain-delete.page').then((m) => m.ExplainDeleteComponent);

/** Who gave which answer to a poll. */
export const pollDetails: ModalLoader<
  { poll: PollQuestion; usersMap: ReadonlyMap<number, Person> },
  void
> = () => import('./pages/poll-details.page').then((m) => m.PollDetailsComponent);

/** Who takes part in a conversation, its name and picture, and how much the person wants to hear of it. Blocking ends it. */
export const conversationDetails: ModalLoader<
  { conversationId: number; currentUser: CurrentUser },
  'blocked'
> = () => import('./pages/conversation-details.page').then((m) => m.ConversationDetailsComponent);

/** Tells the administrators what is wrong in a chat. */
export const reportChat: ModalLoader<{ conversationId: number }, void> = () =>
  import('./pages/report-chat.page').then((m) => m.ReportChatComponent);

/** Writes an e-mail of the club to members, which can be followed. Closes once it was sent. */
export const composeEmail: ModalLoader<
  { to: Contact[]; from: CurrentUser; currentClub: ClubRecord; subject: string },
  { sent: true }
> = () => import('./pages/compose-email.page').then((m) => m.ComposeEmailComponent);

/** A chat over another page, such as that of an event. It may begin at one of its messages. */
export const chat: ModalLoader<{ conversationId: string | number | undefined }, void> = () =>
  import('./pages/chat.page').then((m) => m.ChatPage);
