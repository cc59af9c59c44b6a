import type { Modal } from '@app/shared/modal.service';
import type { Person } from '@app/shared/data/person';
import type { Conversation, ConversationMessage, PollQuestion } from '@common/wire/chats';
import type { Contact, ContactLabel } from '@common/wire/contacts';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import type { ConversationInput } from './data/chat.service';

// What other areas may open here.

/** Names and pictures a new group. */
export const newGroupChat = undefined as
  Modal<{ contactLabel: ContactLabel | undefined }, ConversationInput> | undefined;

/** Sends a message on to others. Closes with them once it has gone out. */
export const forwardMessage = undefined as
  | Modal<
      { forwardMessage: ConversationMessage; fromShare: boolean },
      { messageRecipients: { conversationId?: number }[] }
    >
  | undefined;

type OneMessage = { message: ConversationMessage; conversation: Conversation };

/** Who has a message, who has read it, and when. */
export const messageInfo: Modal<OneMessage, void> = () =>
  import('./pages/message-info.page').then((m) => m.MessageInfoComponent);

/** What a deleted message said. May close with the people to talk to about it. */
export const deletedMessageViewer: Modal<OneMessage, ConversationInput> = () =>
  import('./pages/deleted-message-viewer.page').then((m) => m.DeletedMessageViewerComponent);

/** Says what deleting a message means. */
export const explainDelete: Modal<object, 'delete'> = () =>
  import('./pages/explain-delete.page').then((m) => m.ExplainDeleteComponent);

/** Who gave which answer to a poll. */
export const pollDetails: Modal<{ poll: PollQuestion; usersMap: ReadonlyMap<number, Person> }, void> = () =>
  import('./pages/poll-details.page').then((m) => m.PollDetailsComponent);

/** Who takes part in a conversation, its name and picture, and how much the person wants to hear of it. */
export const conversationDetails = undefined as
  Modal<{ conversationId: number; currentUser: CurrentUser }, void> | undefined;

/** Writes an e-mail of the club to members, which can be followed. Closes once it was sent. */
export const composeEmail = undefined as
  | Modal<{ to: Contact[]; from: CurrentUser; currentClub: ClubRecord; subject: string }, { sent: true }>
  | undefined;
