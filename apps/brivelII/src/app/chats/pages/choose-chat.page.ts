/*
 * Lets the person pick one of their chats and closes the modal with its id. The list comes from a
 * live signal of conversations and from a resource that loads the remaining chats, and one
 * computed value merges both into a list, `undefined` or `false`. The template turns these into
 * rows, placeholder rows or a retry button, and an empty list into a hint to start a chat.
 */
import { Component, computed, inject, resource } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isInConversation } from '@common/conversations';
import type { Loadable } from '@common/loadable';
import type { Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatIconComponent } from '../components/chat-icon.component';
import { findActiveChats, hasOnlyOwnBroadcasts } from '../data/chat-list';
import { ChatService } from '../data/chat.service';

/** A list of the person's chats, to choose one for sharing something. */
@Component({
  selector: 'app-choose-chat',
  imports: [ionic, ModalHeadComponent, NotLoadedComponent, ChatIconComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'shareToChat.title' | translate" />
    <ion-content>
      @let chats = writableChats();
      @if (chats === false) {
        <app-not-loaded role="alert" (retry)="allChatsLoading.reload()" />
      } @else if (chats?.length === 0) {
        <div class="empty">
          <h2>{{ 'shareToChat.none' | translate }}</h2>
          <p>{{ 'shareToChat.startOne' | translate }}</p>
        </div>
      } @else {
        <ion-list>
          @for (chat of chats; track chat.conversationId) {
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
  private readonly chats = inject(ChatService);
  private readonly allConversations = toSignal(this.chats.getViewConversations());
  /** Waits until all chats are loaded, which takes longer on a new device. */
  protected readonly allChatsLoading = resource({ loader: () => this.chats.ensureAllChatsAreLoaded() });

  /** The chats in which the person can write. False if they couldn't be loaded. */
  protected readonly writableChats = computed((): Loadable<Conversation[]> => {
    // Until the observable emits, `allConversations()` is undefined and counts as an empty list
    // here.
    const activeChats = findActiveChats(this.allConversations() ?? []);
    const writableChats = activeChats.filter(canReceiveMessage);
    // Chats that are already known are shown at once, even if the rest is still loading or
    // couldn't be loaded.
    if (writableChats.length) return writableChats;

    const isLoading = this.allChatsLoading.isLoading() || !this.allConversations();
    if (isLoading) return undefined;

    const areAllLoaded = !!this.allChatsLoading.value();
    // An empty list may only be reported once everything is loaded. Otherwise the page would claim
    // that there are no chats when they are merely missing.
    return areAllLoaded ? writableChats : false;
  });

  protected chooseChat(conversationId: number): void {
    void this.close(conversationId);
  }
}

/**
 * Membership alone isn't enough: broadcasts are left out, and so are chats for which
 * `hasOnlyOwnBroadcasts` is true. Without the person's own conversation data, a chat is left out
 * as well.
 */
function canReceiveMessage(chat: Conversation): boolean {
  const conversationUser = chat.userConversationData;
  const isMember = !!conversationUser && isInConversation(conversationUser);
  return isMember && !chat.broadcast && !hasOnlyOwnBroadcasts(chat);
}
