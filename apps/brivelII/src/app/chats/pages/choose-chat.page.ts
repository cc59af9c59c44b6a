import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isInConversation } from '@common/conversations';
import type { Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatIconComponent } from '../components/chat-icon.component';
import { isOwnBroadcast, listed } from '../data/chat-list';
import { ChatService } from '../data/chat.service';

/** The person's chats, to choose the one that gets something. */
@Component({
  selector: 'app-choose-chat',
  imports: [ionic, ModalHeadComponent, ChatIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'shareToChat.title' | translate" />
    <ion-content>
      @if (conversations()?.length === 0) {
        <div class="empty">
          <h2>{{ 'shareToChat.none' | translate }}</h2>
          <p>{{ 'shareToChat.startOne' | translate }}</p>
        </div>
      } @else {
        <ion-list>
          @for (chat of conversations(); track chat.conversationId) {
            <ion-item button [detail]="false" (click)="chooseChat(chat.conversationId)">
              <app-chat-icon slot="start" [conversation]="chat" />
              <ion-label class="clip">{{ chat.title }}</ion-label>
            </ion-item>
          } @empty {
            @for (row of [1, 2, 3, 4]; track row) {
              <ion-item>
                <ion-label><ion-skeleton-text animated /></ion-label>
              </ion-item>
            }
          }
        </ion-list>
      }
    </ion-content>
  `,
})
export class ChooseChatPage extends ModalScreen<number> {
  private readonly all = toSignal(inject(ChatService).getViewConversations());

  /** Without those in which the person can't write. */
  protected readonly conversations = computed(() => {
    const all = this.all();
    return all && listed(all).filter(takesMessages);
  });

  protected chooseChat(conversationId: number): void {
    void this.close(conversationId);
  }
}

function takesMessages(chat: Conversation): boolean {
  const own = chat.userConversationData;
  return !!own && isInConversation(own) && !chat.broadcast && !isOwnBroadcast(chat);
}
