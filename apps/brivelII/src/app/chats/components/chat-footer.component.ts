import {
  Component,
  computed,
  ElementRef,
  effect,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import type { Person } from '@app/shared/data/person';
import type { BotOptions, Conversation } from '@common/wire/chats';
import type { ClubRecord, CurrentUser } from '@common/wire/session';
import { IonIcon } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { addIcons } from 'ionicons';
import { arrowUp } from 'ionicons/icons';
import { ChatService } from '../data/chat.service';
import { typedText } from '../data/message-text';
import { ChatMessageComponent } from './chat-message.component';

/** Where people write: at the foot of an open chat. */
@Component({
  selector: 'app-chat-footer',
  imports: [ChatMessageComponent, IonIcon, TranslatePipe],
  templateUrl: './chat-footer.component.html',
  styleUrl: './chat-footer.component.css',
})
export class ChatFooterComponent {
  private readonly chats = inject(ChatService);

  readonly chat = input.required<Conversation>();
  readonly currentUaId = input.required<number>();
  readonly currentUser = input.required<CurrentUser>();
  readonly currentClub = input.required<ClubRecord>();
  readonly usersMap = input<ReadonlyMap<number, Person>>(new Map());
  readonly isMobile = input(true);
  readonly disableSend = input(false);
  /** What goes along with a message to the support's assistant. */
  readonly bot = input<BotOptions>();

  readonly messageSent = output<void>();

  private readonly field = viewChild.required<ElementRef<HTMLTextAreaElement>>('field');
  private readonly conversationId = computed(() => this.chat().conversationId);
  protected readonly text = signal('');
  protected readonly sendButtonActive = computed(() => !!this.text().trim());

  constructor() {
    addIcons({ arrowUp });
    effect(() => {
      this.conversationId();
      untracked(() => this.text.set(this.chat().pendingMessageText ?? ''));
    });
    // An answer is written at once.
    effect(() => {
      if (this.chat().pendingQuotedMessage) this.field().nativeElement.focus();
    });
  }

  protected changeInput(text: string): void {
    this.text.set(text);
    if (text) this.chats.typingMessage(this.chat());
    this.chats.keepDraft(this.conversationId(), text);
  }

  /** With a keyboard, Enter sends and Shift begins a new line. */
  protected pressed(event: KeyboardEvent): void {
    if (this.isMobile() || event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    void this.sendMessage();
  }

  protected async clearQuoted(): Promise<void> {
    await this.chats.quote(this.conversationId(), undefined);
  }

  protected async sendMessage(): Promise<void> {
    const text = this.text().trim();
    if (!text || this.disableSend()) return;
    const chat = this.chat();
    const message = this.chats.newMessage(typedText(text), chat);
    this.text.set('');
    this.field().nativeElement.focus();
    this.chats.keepDraft(chat.conversationId, '');
    if (chat.pendingQuotedMessage) void this.clearQuoted();
    const sent = this.chats.sendMessageMkII(message, chat, false, false, undefined, this.bot());
    this.messageSent.emit();
    await sent;
  }
}
