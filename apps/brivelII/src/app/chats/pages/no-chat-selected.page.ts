import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { Conversation } from '@common/wire/chats';
import { IonContent, NavController } from '@ionic/angular';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatIconComponent } from '../components/chat-icon.component';
import { isOwnBroadcast, listed } from '../data/chat-list';
import { ChatService } from '../data/chat.service';

const PLACES = 8;

/** Stands beside the list of chats while none is open, and leads into the latest ones. */
@Component({
  selector: 'app-no-chat-selected',
  imports: [ChatIconComponent, IonContent, TranslatePipe],
  template: `
    <ion-content>
      <div class="middle">
        <h2>{{ 'chatsPage.noneSelected' | translate }}</h2>
        <div class="tiles">
          @for (chat of viewConversations(); track chat.conversationId) {
            <button type="button" (click)="openChat(chat)">
              <app-chat-icon [conversation]="chat" />
              <span class="clip">{{ chat.title }}</span>
            </button>
          }
        </div>
      </div>
    </ion-content>
  `,
  styles: `
    .middle {
      display: grid;
      place-content: center;
      gap: var(--space-5);
      min-block-size: 100%;
      text-align: center;
    }
    h2 {
      font: var(--kit-title);
    }
    .tiles {
      display: grid;
      grid-template-columns: repeat(4, 120px);
      gap: var(--space-3);
    }
    button {
      display: grid;
      justify-items: center;
      gap: var(--space-2);
      padding: var(--space-3) var(--space-2);
      border-radius: var(--radius-card);
      background: var(--card);
      box-shadow: var(--shadow-card);
    }
    .clip {
      max-inline-size: 100%;
      font: var(--text-small);
      font-weight: 600;
    }
  `,
})
export class NoChatSelectedComponent {
  private readonly navigation = inject(NavController);
  private readonly conversations = toSignal(inject(ChatService).getViewConversations());

  protected readonly viewConversations = computed(() =>
    listed(this.conversations() ?? [])
      .filter((chat) => !isOwnBroadcast(chat))
      .slice(0, PLACES)
      .reverse(),
  );

  protected async openChat({ conversationId }: Conversation): Promise<void> {
    await this.navigation.navigateForward(`/app/chats/open-md/${conversationId}`);
  }
}
