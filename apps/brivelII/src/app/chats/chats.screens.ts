import type { SharingInputs } from '@app/shared/data/general-modal.service';
import type { Person } from '@app/shared/data/person';
import type { ModalLoader, PageLoader } from '@app/shared/modal.service';
import type { ChatType, Conversation, ConversationMessage, PollQuestion } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { EventFixture } from '@common/wire/events';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { ConversationInput } from './data/chat-creation.service';
import type { Gif } from './data/gif-search.service';
import type { Recipient, RecipientFilter } from './data/recipients';
import type { SharingItem } from './data/sharing-item';

// The pages of this area that other areas can open.

/** Asks which kind of chat to start. */
export const newChat: ModalLoader<object, ChatType> = () =>
  import('./pages/new-chat.page').then((m) => m.NewChatComponent);

/**
 * Explains the kinds of chats, and lets the person choose one. If `priority` is "Match Day Chat", the chats of matches
 * are explained first.
 */
export const chatOptionsExplainer: ModalLoader<{ priority: string }, ChatType> = () =>
  import('./pages/chat-options-explainer.page').then((m) => m.ChatOptionsExplainerComponent);

export interface SavedList {
  title: string;
  teams: ContactLabel[];
  /** Members who were added to the saved list individually, and not as part of a team. */
  members: Contact[];
}

export interface BroadcastInputs {
  sendType: 'broadcast' | 'notification';
  showChoice: boolean;
  isModal: boolean;
  /** The recipients. If this is missing, the person chooses them on the page. */
  recipientUserAccounts?: Contact[];
  /** A saved list whose recipients are selected at first. */
  savedList?: SavedList;
  event?: EventFixture;
  /** Which of the event's participants receive the message, such as "available". */
  messageType?: string;
  suggestedMessage?: string;
  suggestedLink?: string;
  /**
   * True if the message is about fines, or about donations. On a phone, the form for these can open the composer, and
   * closing it leads back to the form.
   */
  forFines?: boolean;
  forDonations?: boolean;
  /**
   * Which table or page opened the composer. If it is one for payments, the message links to the recipient's payments.
   */
  adminSource?: AdminSource;
}

const loadComposer = () =>
  import('./pages/push-notifications.page').then((m) => m.PushNotificationsComponent);

/** A page to write a message to many people at once. Its result is true if the message was sent. */
export const broadcastComposer: ModalLoader<BroadcastInputs, boolean> = loadComposer;

/** Shares a folder, a file or a page of the app with members. Open it with `GeneralModalService.shareThis()`. */
export const shareWithMembers: ModalLoader<SharingInputs<SharingItem | undefined>, boolean> = loadComposer;

/**
 * The places that open the composer for a message: the table of members, the table of payments, and reminders to pay.
 */
export type AdminSource = 'membersCenter' | 'paymentsCenter' | 'chasePayments';

/**
 * The composer as a pane beside a table. The recipients are the members that the table has passed to
 * `ClubProductsService.setSelectedUsers()`. They change when the selection in the table changes.
 */
export const broadcastPane: PageLoader<
  BroadcastInputs & {
    /** The members who receive the message, in place of those that are selected in a table. */
    userAccountsIds?: number[];
    /** True if the pane deletes the selected members instead of writing to them. */
    isMassDelete?: boolean;
    /** Called when the pane is closed, so that the table can clear its selection. */
    callBack: (() => unknown) | undefined;
  }
> = loadComposer;

/**
 * Shows how an email will look. `showSend` and `showTest` add buttons, and the result says which of them was pressed.
 */
export const mailPreview: ModalLoader<
  { subject: string; html: string; showSend?: boolean; showTest?: boolean; sendMessage?: string },
  'send' | 'test'
> = () => import('./pages/mail-preview.page').then((m) => m.MailPreviewPage);

/** Asks for the name and picture of a new group or team chat. For a group, it opens after its members were chosen. */
export const newGroupChat: ModalLoader<{ contactLabel: ContactLabel | undefined }, ConversationInput> = () =>
  import('./pages/new-group-chat.page').then((m) => m.NewGroupChatPage);

/** Asks for the question and answers of a poll. The page closes when `send` has posted the poll in the chat. */
export const newPoll: ModalLoader<{ send: (poll: PollQuestion) => Promise<boolean> }, void> = () =>
  import('./pages/create-poll.page').then((m) => m.CreatePollComponent);

/** Lets the person search for a GIF and choose one. */
export const gifSearch: ModalLoader<{ currentUnsent: string }, { giphy: Gif }> = () =>
  import('./pages/gif-search.page').then((m) => m.GifSearchComponent);

const loadRecipientChooser = () => import('./pages/forward-message.page').then((m) => m.ForwardMessagePage);

/** Forwards a message. The result is the list of recipients, once the message was sent. */
export const forwardMessage: ModalLoader<
  { forwardMessage: ConversationMessage | undefined; fromShare: boolean },
  { messageRecipients: Recipient[] }
> = loadRecipientChooser;

/**
 * Lets the person change a list of recipients. Closes with the new list, and with the search term if the person
 * selected all results of a search. With `fromShare`, chats can be selected, too. `ForwardService.calcUserAccounts()`
 * finds the members who belong to the recipients.
 */
export const chooseRecipients: ModalLoader<
  { recipients: Recipient[]; showSearchTerm: string; fromShare: boolean },
  { recipients: Recipient[]; showSearchTerm: string }
> = loadRecipientChooser;

/**
 * Lets a treasurer choose the members who have to pay for a product of this type. For a fine, only one member can be
 * chosen.
 */
export const chooseProductMembers: ModalLoader<
  { productTypeId: number | undefined; callBack: ((members: Contact[]) => unknown) | undefined },
  never
> = loadRecipientChooser;

/** Shows the attempts to save a card, as the payment provider reports them. */
export const cardSetups: ModalLoader<{ result: unknown }, void> = () =>
  import('./pages/card-setups.page').then((m) => m.StripeCardSetupIntentResponseComponent);

/** Lets the person choose one of their chats. The result is its id. */
export const chooseChat: ModalLoader<object, number> = () =>
  import('./pages/choose-chat.page').then((m) => m.ChooseChatPage);

type MessageInputs = { message: ConversationMessage; conversation: Conversation };

/** Shows who has received a message, who has read it, and when. */
export const messageInfo: ModalLoader<MessageInputs, void> = () =>
  import('./pages/message-info.page').then((m) => m.MessageInfoComponent);

/**
 * Shows the text of a deleted message. If the person wants to talk about it, the result describes the chat to start.
 */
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
 * Shows a chat's members, name, picture and notification settings. The result is "blocked" if the person has blocked
 * the other member.
 */
export const conversationDetails: ModalLoader<
  { conversationId: number; currentUser: CurrentUser },
  'blocked'
> = () => import('./pages/conversation-details.page').then((m) => m.ConversationDetailsComponent);

/** Reports a problem in a chat to the administrators. */
export const reportChat: ModalLoader<{ conversationId: number }, void> = () =>
  import('./pages/report-chat.page').then((m) => m.ReportChatComponent);

/** A page to write an email from the club to members. The club can see later whether they have opened it. */
export const composeEmail: ModalLoader<
  { to: Contact[]; from: CurrentUser; currentClub: ClubRecord; subject: string },
  { sent: true }
> = () => import('./pages/compose-email.page').then((m) => m.ComposeEmailComponent);

/** Shows a chat on top of another page, such as that of an event. */
export const chat: ModalLoader<{ conversationId: string | number | undefined }, void> = () =>
  import('./pages/chat.page').then((m) => m.ChatPage);

/** Filters the members to whom somebody can send a message. Closes with the new filters. */
export const recipientFilter: ModalLoader<
  { currentFilters: readonly RecipientFilter[] },
  readonly RecipientFilter[]
> = () =>
  import('./components/recipient-filter-popover.component').then((m) => m.RecipientFilterPopoverComponent);

/** Says whether a member has chosen a certain answer of a poll. */
export interface MemberVote {
  userAccountId: number;
  checked: boolean;
}

/** Asks which members of the family choose an answer of a poll. Closes with the votes that have changed. */
export const pollDependants: ModalLoader<
  { votes: MemberVote[]; usersMap: ReadonlyMap<number, Person>; currentUser: CurrentUser },
  MemberVote[]
> = () => import('./components/poll-dependants.component').then((m) => m.PollDependantsComponent);
