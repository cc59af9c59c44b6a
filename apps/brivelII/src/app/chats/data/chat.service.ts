import { inject, Injectable } from '@angular/core';
import { Router } from '@angular/router';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { ClubService, SUPPORT_CLUB } from '@app/session/data/club.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { WebsocketService } from '@app/session/data/websocket.service';
import type {
  BotOptions,
  Conversation,
  ConversationMessage,
  OutgoingMessage,
  SentMessage,
} from '@common/wire/chats';
import type { ContactLabel } from '@common/wire/contacts';
import { BehaviorSubject, type Observable } from 'rxjs';

/** What a new chat is made of, or found by. */
export type ConversationInput =
  /** A group of members. */
  | { subject: string; userIdArray: number[]; imageData?: string }
  /** The chat of a match day. */
  | { conversationType: 'SelectedTeam'; eventFixtureId: number }
  /** A team's chat. */
  | { contactLabel: ContactLabel; subject: string; imageData?: string };

/** The chats of the signed-in person, in all their clubs. */
@Injectable({ providedIn: 'root' })
export class ChatService {
  private readonly wss = inject(WebsocketService);
  private readonly clubs = inject(ClubService);
  private readonly user = inject(UserAccountService);
  private readonly router = inject(Router);
  private readonly resolution = inject(ResolutionService);

  private readonly conversations = new BehaviorSubject<Conversation[] | undefined>(undefined);
  private readonly ready = new BehaviorSubject(false);

  /** True once the chats are there. */
  readonly chatsReady2022: Observable<boolean> = this.ready;
  /** True each time a message to many people has gone out. */
  readonly broadcastSubject = new BehaviorSubject(false);
  /** When old chats were last tidied up; 0 has it done again. */
  lastCleared = Date.now();

  /** An administrator looks at the app as a member does: the member's chats stay private. */
  get adminLogin(): boolean {
    return this.user.adminLogin;
  }

  /** The newest first; undefined until they are known. */
  getViewConversations(): Observable<Conversation[] | undefined> {
    return this.conversations;
  }

  /** Asks for what is new, or for everything. `news` gets the chats that came. */
  async wsSyncConversations(
    full = false,
    lastDay = false,
    news?: (conversations: Conversation[]) => void,
    noDuplicates = true,
  ): Promise<void> {
    const syncTimestamp = lastDay && !full ? Date.now() - 86_400_000 : -1;
    const clubs = [...this.clubs.getClubs().map(({ club }) => club), SUPPORT_CLUB];
    const request = { syncTimestamp, timezoneOffset: 0, clubs } as const;
    const { conversations } = await this.wss.request('syncConversations', request, { noDuplicates });
    this.conversations.next(conversations);
    this.ready.next(true);
    news?.(conversations);
  }

  /** The conversation as `chat`, asked for when it isn't held, or must be `fresh`. */
  async getConversation(conversationId: number, fresh = false): Promise<{ chat?: Conversation }> {
    const held = this.conversations.value?.find((chat) => chat.conversationId === conversationId);
    if (held && !fresh) return { chat: held };
    return { chat: await this.wss.request('getConversation', { conversationId }) };
  }

  /** The one that exists, or a new one; nothing when it can't be had, which the person was told. */
  async createOrFindConversation(input: ConversationInput): Promise<Conversation | undefined> {
    return this.create(
      'subject' in input ? input.subject : '',
      'userIdArray' in input ? input.userIdArray : [],
    );
  }

  /** Opens the chat with a member, or a team's, with a text that is ready to be sent. */
  async findAndOpenStandardChat(target: number | ContactLabel, outside = false, message = ''): Promise<void> {
    const chat = await this.create('', typeof target === 'number' ? [target] : []);
    if (!chat) return;
    chat.pendingMessageText = message;
    await this.openChat(chat.conversationId, outside);
  }

  /** Opens the chat with the product's support. */
  openSupportChat(outside = true): Promise<void> {
    return this.findAndOpenStandardChat(this.clubs.SUPPORT_USER.userAccountId, outside);
  }

  /** A message of the signed-in person, ready to be sent. */
  newMessage(message: string, chat?: Conversation): ConversationMessage {
    const now = Date.now();
    return {
      conversationMessageId: 0,
      conversationId: chat?.conversationId ?? 0,
      conversationHash: chat?.conversationHash,
      message,
      sentLocal: now,
      localId: now,
      sentTimestamp: now,
      userAccountId: this.user.getCurrentUser().userAccountId,
      conversationUserId: chat?.userConversationData?.conversationUserId ?? -1,
      previousMessageId: 0,
      pinMessage: false,
      statusMessage: false,
      attachments: [],
      quotedMessageId: -1,
    };
  }

  /**
   * Sends a message to a conversation, or with `broadcast` to each of some people on their own. That one fails with
   * a `RequestError` when the server refuses; one to a conversation shows there what became of it.
   */
  async sendMessageMkII(
    message: ConversationMessage,
    conversation?: Conversation,
    showSentIndicator = false,
    broadcast = false,
    userAccountIds?: number[],
    bot?: BotOptions,
  ): Promise<SentMessage | undefined> {
    const conversationHash = conversation?.conversationHash ?? 'broadcast';
    const outgoing: OutgoingMessage = { ...message, conversationHash };
    const sent = await this.wss.request('sendMessageMkII', {
      ...outgoing,
      broadcast,
      userAccountIds,
      keepAudio: true,
      overwriteExisting: false,
      removeWatermark: true,
      mobileFirst: true,
      makePdfThumbs: true,
      bot,
    });
    if (showSentIndicator) this.broadcastSubject.next(true);
    return sent;
  }

  /** Without an end. */
  async toggleSilenceConversation(conversation: Conversation, silence?: boolean): Promise<boolean> {
    const { conversationId, conversationHash, userConversationData } = conversation;
    const silenceConversation = silence ?? !userConversationData?.silent;
    const request = { conversationId, conversationHash, silenceConversation };
    await this.wss.request('toggleSilenceConversation', request);
    await this.wsSyncConversations();
    return true;
  }

  private async openChat(conversationId: number, outside: boolean): Promise<void> {
    const wide = this.resolution.isMobileResolution ? '' : '-md';
    await this.router.navigateByUrl(`/app/chats/open${wide}/${conversationId}`, { state: { outside } });
  }

  private async create(title: string, userAccountIds: number[]): Promise<Conversation | undefined> {
    const localId = 1 + Math.floor(Math.random() * 100_000);
    const request = { localId, userAccountIds, title, image: '', labels: null };
    const { conversationId } = await this.wss.request('createConversation', request);
    return (await this.getConversation(conversationId, true)).chat;
  }
}
