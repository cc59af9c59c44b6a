import { inject, Service } from '@angular/core';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimeService } from '@app/platform/data/date-time.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ClubService } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { isDeletedMessage } from '@common/conversations';
import {
  POLL_TIME_MESSAGE,
  type Attachment,
  type Conversation,
  type ConversationMessage,
  type ConversationUser,
  type PollQuestion,
} from '@common/wire/chats';
import { lateJoinTimestamp } from './chat-list';
import { ChatUtilsService } from './chat-utils.service';
import { plainText } from './message-text';
import { fillPlaceholders, findAddressee } from './message-view';

type FileKind = 'photo' | 'video' | 'document';

/** Describes messages as a single line of text, for the list of chats and for toasts. */
@Service()
export class MessagePreviewService {
  private readonly language = inject(LanguageService);
  private readonly account = inject(UserAccountService);
  private readonly utils = inject(ChatUtilsService);
  private readonly clubs = inject(ClubService);
  private readonly addressBook = inject(AddressBookService);
  private readonly dates = inject(DateTimeService);

  /** Adds the latest message as a single line of text for the list. */
  updateRecentMessage(conversation: Conversation): Conversation {
    return { ...conversation, recentMessage: this.describeLatestMessage(conversation) };
  }

  private describeLatestMessage(conversation: Conversation): string | undefined {
    const latestMessage = conversation.messages.at(-1);
    if (!latestMessage) {
      const joinTimestamp = lateJoinTimestamp(conversation);
      return joinTimestamp ? this.describeJoinDate(joinTimestamp) : this.language.text('chatView.noMessage');
    }

    const sender = conversation.conversationUsers.find(
      ({ conversationUserId, userAccountId }) =>
        conversationUserId === latestMessage.conversationUserId ||
        userAccountId === latestMessage.userAccountId,
    );
    if (!latestMessage.statusMessage) return this.previewText(latestMessage, sender, conversation);

    const isOwn = latestMessage.userAccountId === this.account.getCurrentUser().userAccountId;
    return sender && this.prepareStatusMessage(latestMessage.message, conversation, sender, isOwn);
  }

  /** A message as a single line of text, for the list of chats and for toasts. */
  previewText(
    message: ConversationMessage,
    sender: ConversationUser | undefined,
    conversation: Conversation,
  ): string {
    if (isDeletedMessage(message)) return this.language.text('chatView.messageDeleted');
    if (message.message === POLL_TIME_MESSAGE) return this.previewPoll(message.poll);

    const files = this.describeFiles(message);
    const text = this.sanitizeString(this.fillPlaceholdersIn(message, conversation), sender);
    return [files, text].filter(Boolean).join(' · ');
  }

  private previewPoll(poll: PollQuestion | undefined): string {
    const question = poll && plainText(poll.questionText);
    if (question) return this.language.text('chatView.poll', { question });

    const [ballotBox = ''] = POLL_TIME_MESSAGE.split('~');
    return ballotBox;
  }

  private fillPlaceholdersIn(message: ConversationMessage, conversation: Conversation): string {
    const { message: text, userAccountId: senderId } = message;
    if (!text.includes('!{')) return text;

    const user = this.account.getCurrentUser();
    const addressee = findAddressee(senderId, conversation.conversationUsers, user);
    return fillPlaceholders(text, addressee, this.clubTitleOf(conversation) ?? '');
  }

  clubTitleOf(conversation: Conversation): string | undefined {
    const { club } = this.utils.clubOf(conversation);
    return this.clubs.getClubs().find((other) => other.club === club)?.title;
  }

  /** Describes the files of a message, such as "3 photos". Files that are still being uploaded are included. */
  private describeFiles(message: ConversationMessage): string {
    const { attachments, preUploadedAttachments = [], pendingAttachments = [] } = message;
    const fileKinds = [
      ...[...attachments, ...preUploadedAttachments].map(attachmentKind),
      ...pendingAttachments.map(({ type }) => fileKind(type)),
    ];
    const [firstKind] = fileKinds;
    if (!firstKind) return '';

    const isOneKind = fileKinds.every((kind) => kind === firstKind);
    const textKey = `chatView.attached.${isOneKind ? firstKind : 'file'}`;
    return this.language.text(textKey, { count: fileKinds.length });
  }

  /** A message without markup. For a GIF, it tells who has sent it. */
  sanitizeString(
    text: string,
    sender?: Pick<ConversationUser, 'userAccountId' | 'firstName'> | null,
  ): string {
    const isGif = text.includes('giphy.gif');
    const hidesSender = sender === null;
    if (!isGif || hidesSender) return plainText(text);

    const isOwn = sender?.userAccountId === this.account.getCurrentUser().userAccountId;
    const name = isOwn ? this.language.text('chatView.you') : (sender?.firstName ?? '');
    return `${name} ${this.language.text('chatView.sharedGif')}`.trim();
  }

  /**
   * Translates a status message, such as "addUserToGroup Noor", into a sentence for this person. Returns an empty text if
   * the message isn't meant for them.
   */
  prepareStatusMessage(
    text: string,
    conversation: Pick<Conversation, 'title'>,
    sender: { userAccountId?: number; firstName?: string } | undefined,
    isOwn: boolean,
  ): string {
    // Some messages ask the app of another person for its version. Only the answer is shown, but not to its sender.
    const isVersionRequest = text.includes('getAppVersionAnd');
    if (isVersionRequest) return '';
    const isVersionAnswer = text.includes('AppVersion');
    if (isVersionAnswer) return isOwn ? '' : text;

    const name = sender?.firstName || this.firstNameOf(sender?.userAccountId) || '';
    const perspective = isOwn ? 'sent' : 'received';
    const { key, detail } = splitStatusText(text);
    if (detail === undefined) {
      const values = { groupName: conversation.title, name };
      return this.language.text(`chatView.${key}.${perspective}`, values);
    }
    if (key === 'youJoined') return this.describeJoinDate(Number(detail));
    return this.language.text(`chatView.${key}.${perspective}`, { data: detail, name });
  }

  private firstNameOf(userAccountId = 0): string | undefined {
    return this.addressBook.getContactSync(userAccountId)?.firstName;
  }

  describeJoinDate(time: number): string {
    const date = this.dates.toFormat(time, 'dd/MM/yyyy, HH:mm');
    return this.language.text('chatView.youJoined', { data: date });
  }
}

/**
 * Splits a status message such as "addUserToGroup Noor" into the key of its text and a detail. Some messages have no
 * detail.
 */
function splitStatusText(text: string): { key: string; detail?: string } {
  const spaceIndex = text.indexOf(' ', 1);
  if (spaceIndex === -1) return { key: text };
  return { key: text.slice(0, spaceIndex), detail: text.slice(spaceIndex + 1) };
}

const attachmentKind = ({ contentType, sketchData }: Attachment): FileKind =>
  contentType === 'SessionEntity' ? 'document' : fileKind(sketchData?.mimeType);

function fileKind(mimeType = ''): FileKind {
  if (mimeType.includes('video')) return 'video';
  const isPhoto = !mimeType || mimeType.startsWith('image');
  return isPhoto ? 'photo' : 'document';
}
