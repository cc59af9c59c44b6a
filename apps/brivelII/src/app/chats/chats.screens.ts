import type { SharingInputs } from '@app/shared/data/general-modal.service';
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

// The pages of this area that other areas can open.

/** Asks which kind of chat to start. */
export const newChat: ModalLoader<object, ChatType> = () =>
  import('./pages/new-chat.page').then((m) => m.NewChatComponent);

/** Explains the kinds of chats, and lets the person choose one. `priority` may be "Match Day Chat". */
export const chatOptionsExplainer: ModalLoader<{ priority: string }, ChatType> = () =>
  import('./pages/chat-options-explainer.page').then((m) => m.ChatOptionsExplainerComponent);

export interface SavedList {
  title: string;
  teams: ContactLabel[];
  /** Members of the list who were chosen in addition to its teams. */
  members: Contact[];
}

export interface BroadcastInputs {
  sendType: 'broadcast' | 'notification';
  showChoice: boolean;
  isModal: boolean;
  /** The recipients. Without them, the person chooses the recipients on the page. */
  recipientUserAccounts?: Contact[];
  /** A saved list whose recipients are selected at first. */
  savedList?: SavedList;
  event?: EventFixture;
  /** The group of the event's people that receives the message, such as "available". */
  messageType?: string;
  suggestedMessage?: string;
  suggestedLink?: string;
  /** The message is about fines or donations. On a phone the composer may open after the form for these. */
  forFines?: boolean;
  forDonations?: boolean;
  /** Where the composer was opened. From a page for payments, the message links to the recipient's payments. */
  adminSource?: AdminSource;
}

const loadComposer = () =>
  import('./pages/push-notifications.page').then((m) => m.PushNotificationsComponent);

/** Writes a message to many people at once. Closes with true when it was sent. */
export const broadcastComposer: ModalLoader<BroadcastInputs, boolean> = loadComposer;

/** Shares a folder, a file or a page of the app with members. Open it with `GeneralModalService.shareThis()`. */
export const shareWithMembers: ModalLoader<SharingInputs<SharingItem | undefined>, boolean> = loadComposer;

/** Where the composer was opened: beside the table of members or of payments, or to remind people of payments. */
export type AdminSource = 'membersCenter' | 'paymentsCenter' | 'chasePayments';

/**
 * The composer as a pane beside a table. It writes to the rows that the table passes to
 * `ClubProductsService.setSelectedUsers()`, and updates when the selection changes.
 */
export const broadcastPane: PageLoader<
  BroadcastInputs & {
    /** The recipients while no row is selected. */
    userAccountsIds?: number[];
    /** The pane deletes the selected members instead of writing to them. */
    isMassDelete?: boolean;
    /** Called when the pane is closed, so that the table can clear its selection. */
    callBack: (() => unknown) | undefined;
  }
> = loadComposer;

/** Previews an email. With `showSend` or `showTest` it has buttons, and closes with the person's choice. */
export const mailPreview: ModalLoader<
  { subject: string; html: string; showSend?: boolean; showTest?: boolean; sendMessage?: string },
  'send' | 'test'
> = () => import('./pages/mail-preview.page').then((m) => m.MailPreviewPage);

/** Asks for the name of a new group or of a team's chat. It can also open after the member picker. */
export const newGroupChat: ModalLoader<{ contactLabel: ContactLabel | undefined }, ConversationInput> = () =>
  import('./pages/new-group-chat.page').then((m) => m.NewGroupChatPage);

/** Creates a poll. Closes once `send` has posted the poll in the chat. */
export const newPoll: ModalLoader<{ send: (poll: PollQuestion) => Promise<boolean> }, void> = () =>
  import('./pages/create-poll.page').then((m) => m.CreatePollComponent);

/** Searches for a GIF. */
export const gifSearch: ModalLoader<{ currentUnsent: string }, { giphy: Gif }> = () =>
  import('./pages/gif-search.page').then((m) => m.GifSearchComponent);

const loadRecipientChooser = () => import('./pages/forward-message.page').then((m) => m.ForwardMessagePage);

/** Forwards a message. Closes with the recipients once the message was sent. */
export const forwardMessage: ModalLoader<
  { forwardMessage: ConversationMessage | undefined; fromShare: boolean },
  { messageRecipients: Recipient[] }
> = loadRecipientChooser;

/**
 * Chooses recipients, beginning with those already chosen. Closes with them, and with the search term if the person
 * selected all of its results. With `fromShare` it also offers chats. `ForwardService.calcUserAccounts()` turns the
 * recipients into members.
 */
export const chooseRecipients: ModalLoader<
  { recipients: Recipient[]; showSearchTerm: string; fromShare: boolean },
  { recipients: Recipient[]; showSearchTerm: string }
> = loadRecipientChooser;

/**
 * Chooses the members who get a product of a certain type. For a fine it is a single member. The quick links open this
 * page.
 */
export const chooseProductMembers: ModalLoader<
  { productTypeId: number | undefined; callBack: ((members: Contact[]) => unknown) | undefined },
  never
> = loadRecipientChooser;

/** Shows the attempts to save a card, as the payment provider reports them. */
export const cardSetups: ModalLoader<{ result: unknown }, void> = () =>
  import('./pages/card-setups.page').then((m) => m.StripeCardSetupIntentResponseComponent);

/** Asks for one of the person's chats, and closes with its id. */
export const chooseChat: ModalLoader<object, number> = () =>
  import('./pages/choose-chat.page').then((m) => m.ChooseChatPage);

type MessageInputs = { message: ConversationMessage; conversation: Conversation };

/** Shows who has received a message, who has read it, and when. */
export const messageInfo: ModalLoader<MessageInputs, void> = () =>
  import('./pages/message-info.page').then((m) => m.MessageInfoComponent);

/** Shows the text of a deleted message. May close with the people with whom to start a chat about it. */
export const deletedMessageViewer: ModalLoader<MessageInputs, ConversationInput> = () =>
  import('./pages/deleted-message-viewer.page').then((m) => m.DeletedMessageViewerComponent);

/** Explains what happens when a message is deleted. */
export const explainDelete: ModalLoader<object, 'delete'> = () =>
  import('./pages/explain-delete.page').then((m) => m.ExplainDeleteComponent);

/** Shows who chose which answer in a poll. */
export const pollDetails: ModalLoader<
  { poll: PollQuestion; usersMap: ReadonlyMap<number, Person> },
  void
> = () => import('./pages/poll-details.page').then((m) => m.PollDetailsComponent);

/**
 * Shows a chat's members, name, picture and notification settings. Closes with "blocked" if the person blocks the other member.
 */
export const conversationDetails: ModalLoader<
  { conversationId: number; currentUser: CurrentUser },
  'blocked'
> = () => import('./pages/conversation-details.page').then((m) => m.ConversationDetailsComponent);

/** Reports a problem in a chat to the administrators. */
export const reportChat: ModalLoader<{ conversationId: number }, void> = () =>
  import('./pages/report-chat.page').then((m) => m.ReportChatComponent);

/** Writes an email from the club to members, and tracks whether they open it. Closes once it was sent. */
export const composeEmail: ModalLoader<
  { to: Contact[]; from: CurrentUser; currentClub: ClubRecord; subject: string },
  { sent: true }
> = () => import('./pages/compose-email.page').then((m) => m.ComposeEmailComponent);

/** Shows a chat on top of another page, such as that of an event. */
export const chat: ModalLoader<{ conversationId: string | number | undefined }, void> = () =>
  import('./pages/chat.page').then((m) => m.ChatPage);
