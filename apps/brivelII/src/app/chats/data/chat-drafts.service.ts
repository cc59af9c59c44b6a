import { DestroyRef, inject, Service } from '@angular/core';
import { UserAccountService } from '@app/session/data/user-account.service';
import { hasDraft } from '@app/session/data/written-here';
import type { ConversationMessage, Draft } from '@common/wire/chats';
import { Subject } from 'rxjs';
import { runInBackground } from './chat-requests';
import { putBeforeDraft } from './message-text';
import { pickDraft, StoredConversationsService } from './stored-conversations.service';

const DRAFT_SAVE_DELAY_MS = 1000;

/** A draft that is sent to the app's other tabs. */
interface DraftUpdate {
  userAccountId: number;
  conversationId: number;
  draft: Draft;
}

/** Keeps the drafts of messages, on the device and in the app's other tabs. */
@Service()
export class ChatDraftsService {
  private readonly stored = inject(StoredConversationsService);
  private readonly account = inject(UserAccountService);

  /** Emits when another page or tab has changed the draft of a conversation. */
  readonly draftChanges = new Subject<{ conversationId: number; draft: Draft }>();
  /** The text that a page has last put into the draft of each conversation. */
  private readonly preparedTexts = new Map<number, string>();
  /** The conversations whose drafts still have to be stored on the device. */
  private readonly unsavedDraftIds = new Set<number>();
  private draftTimer?: ReturnType<typeof setTimeout>;
  /** Sends drafts to the app's other tabs. */
  private readonly draftChannel?: BroadcastChannel;

  constructor() {
    if (!('BroadcastChannel' in globalThis)) return;

    this.draftChannel = new BroadcastChannel('drafts');
    this.draftChannel.onmessage = ({ data }: MessageEvent<DraftUpdate>) => this.applyDraftOfOtherTab(data);
    inject(DestroyRef).onDestroy(() => this.draftChannel?.close());
  }

  /**
   * Changes a draft. It is stored on the device when the person stops typing for a moment, or at once if the draft is
   * empty.
   */
  updateDraft(conversationId: number, draft: Draft): void {
    this.stored.changeInMemory(conversationId, (chat) => ({ ...chat, ...draft }));
    this.sendDraftToOtherTabs(conversationId);
    this.unsavedDraftIds.add(conversationId);
    clearTimeout(this.draftTimer);
    const delay = hasDraft(draft) ? DRAFT_SAVE_DELAY_MS : 0;
    this.draftTimer = setTimeout(() => this.storeDrafts(), delay);
  }

  private storeDrafts(): void {
    for (const conversationId of this.unsavedDraftIds) {
      runInBackground(this.stored.storeDraft(conversationId));
    }
    this.unsavedDraftIds.clear();
  }

  /** Sets the message to which the person is replying, or removes it. */
  async setQuotedMessage(conversationId: number, message: ConversationMessage | undefined): Promise<void> {
    await this.stored.change(conversationId, (chat) => ({ ...chat, pendingQuotedMessage: message }));
    this.sendDraftToOtherTabs(conversationId);
  }

  /** Puts a text into the draft of a conversation. */
  async prepareMessage(conversationId: number, message: string): Promise<void> {
    const previousText = this.preparedTexts.get(conversationId);
    const chat = await this.stored.change(conversationId, (current) => ({
      ...current,
      pendingMessageText: putBeforeDraft(message, current.pendingMessageText, previousText),
    }));
    this.preparedTexts.set(conversationId, message);
    this.draftChanges.next({ conversationId, draft: chat ?? { pendingMessageText: message } });
    this.sendDraftToOtherTabs(conversationId);
  }

  private sendDraftToOtherTabs(conversationId: number): void {
    const { userAccountId } = this.account.getCurrentUser();
    const draft = pickDraft(this.stored.get(conversationId));
    const update: DraftUpdate = { userAccountId, conversationId, draft };
    this.draftChannel?.postMessage(update);
  }

  private applyDraftOfOtherTab({ userAccountId, conversationId, draft }: DraftUpdate): void {
    // In the other tab, another person may be signed in.
    if (userAccountId !== this.account.getCurrentUser().userAccountId) return;

    this.stored.changeInMemory(conversationId, (chat) => ({ ...chat, ...draft }));
    this.draftChanges.next({ conversationId, draft });
  }
}
