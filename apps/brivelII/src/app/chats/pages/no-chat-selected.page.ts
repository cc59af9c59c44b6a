/*
 * Fills the empty pane of the wide layout with tiles that either open a recent chat or start a new
 * one. The list of conversations is filtered and handed to tilesForEmptyPane, which returns a mix
 * of chats and chat types. A tap on a chat navigates straight to it. A tap on a type, or on the
 * button for the options, first asks ChatUtilsService for a target and then lets ChatTargetService
 * open it.
 */
import { Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ResolutionService } from '@app/platform/data/resolution.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ChatType, type Conversation } from '@common/wire/chats';
import { NavController } from '@ionic/angular/nav-controller';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatIconComponent } from '../components/chat-icon.component';
import { findActiveChats, hasOnlyOwnBroadcasts, tilesForEmptyPane } from '../data/chat-list';
import { ChatTargetService } from '../data/chat-target.service';
import { ChatUtilsService } from '../data/chat-utils.service';
import { ChatService } from '../data/chat.service';
import { ConversationSyncService } from '../data/conversation-sync.service';

/**
 * Partial, so a chat type without an entry still compiles. Its lookup gives undefined, so a type
 * that is to be offered as a tile needs an entry here to get an icon.
 */
const chatTypeIcons: Partial<Record<ChatType, string>> = {
  [ChatType.SUPPORT]: 'headset',
  [ChatType.INDIVIDUAL]: 'person',
  [ChatType.GROUP]: 'people',
  [ChatType.TEAM]: 'shirt',
  [ChatType.BROADCAST]: 'megaphone',
};

/**
 * The page beside the list of chats while no chat is open. It offers the latest chats and buttons to start a new one.
 */
@Component({
  selector: 'app-no-chat-selected',
  imports: [ionic, ChatIconComponent, TranslatePipe],
  template: `
    @if (isLarge()) {
      <ion-content>
        <div class="middle">
          <h2>{{ 'chatsPage.noneSelected' | translate }}</h2>
          <div class="tiles">
            @for (tile of chatTiles(); track $index) {
              @if (isChatType(tile)) {
                <button type="button" (click)="startNew(tile)">
                  <span class="start"><ion-icon [name]="chatTypeIcons[tile]" /></span>
                  <span class="title">{{ 'newChat.' + tile + '.title' | translate }}</span>
                </button>
              } @else if (tile) {
                <button type="button" (click)="openChat(tile)">
                  <app-chat-icon [conversation]="tile" />
                  <span class="title">{{ tile.title }}</span>
                </button>
              }
            }
          </div>
          <ion-button fill="outline" (click)="explainChatOptions()">
            <ion-icon slot="start" name="chatbubbles" />{{ 'newChat.options' | translate }}
          </ion-button>
        </div>
      </ion-content>
    }
  `,
  styles: `
    .middle {
      display: grid;
      place-content: center;
      justify-items: center;
      gap: var(--space-5);
      min-block-size: 100%;
      text-align: center;
    }
    h2 {
      font: var(--kit-title);
    }
    .tiles {
      display: flex;
      flex-wrap: wrap;
      justify-content: center;
      gap: var(--space-3);
      max-inline-size: 528px;
    }
    button {
      display: grid;
      inline-size: 120px;
      justify-items: center;
      align-content: start;
      gap: var(--space-2);
      min-block-size: 98px;
      padding: var(--space-3) var(--space-2);
      border-radius: var(--radius-card);
      background: var(--card);
      box-shadow: var(--shadow-card);
    }
    .start {
      display: grid;
      place-items: center;
      inline-size: 44px;
      block-size: 44px;
      border-radius: 50% 50% 50% 6px;
      background: var(--first-tint);
      color: var(--first-text);
    }
    .title {
      display: -webkit-box;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 2;
      overflow: hidden;
      max-inline-size: 100%;
      font: var(--text-small);
      font-weight: 600;
      overflow-wrap: anywhere;
    }
  `,
})
export class NoChatSelectedComponent {
  private readonly navigation = inject(NavController);
  private readonly targets = inject(ChatTargetService);
  private readonly utils = inject(ChatUtilsService);
  private readonly chats = inject(ChatService);
  private readonly conversationSync = inject(ConversationSyncService);
  /**
   * Undefined until the service delivers its first list, which chatTiles treats like an empty one.
   */
  private readonly conversations = toSignal(this.chats.getViewConversations());
  /**
   * Starts as false, so that an empty list at the beginning counts as "still loading" and not as
   * "no chats".
   */
  private readonly areChatsReady = toSignal(this.chats.chatsReady2022, { initialValue: false });
  /**
   * The second way to end the wait. Without it, the pane would stay without tiles if the
   * synchronisation failed before any chat was loaded.
   */
  private readonly hasSyncFailed = toSignal(this.conversationSync.hasSyncFailed, { initialValue: false });
  /**
   * Holds noUser until the account is known, so the methods below always have a user to pass on.
   */
  private readonly user = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });

  /**
   * Makes the constant available to the template, which can't see names outside the class.
   */
  protected readonly chatTypeIcons = chatTypeIcons;
  /** On a small screen this page is never visible, so it renders nothing. */
  protected readonly isLarge = toSignal(inject(ResolutionService).isLarge, { requireSync: true });
  /**
   * Runs again when the conversations or one of the two loading signals change. It returns an
   * empty list while waiting, so the heading and the button are already visible without tiles.
   */
  protected readonly chatTiles = computed(() => {
    const activeChats = findActiveChats(this.conversations() ?? []);
    // This filter runs before the loading check. If the only chats so far are ones with nothing
    // but the person's own broadcasts, the count is 0 and the wait goes on.
    const latestChats = activeChats.filter((chat) => !hasOnlyOwnBroadcasts(chat));
    // Waits until the chats are loaded. Otherwise the tiles would move while somebody is about to tap them.
    const hasFinishedLoading = latestChats.length > 0 || this.areChatsReady() || this.hasSyncFailed();
    // One suitable chat is enough to show tiles, even if the synchronisation is still running.
    // With none, tiles appear only after the chats are ready or the synchronisation has failed,
    // and are then built from an empty list.
    return hasFinishedLoading ? tilesForEmptyPane(latestChats) : [];
  });

  /**
   * Chat types are strings and conversations are objects, so typeof tells them apart and narrows
   * the type for the template. An undefined tile also gives false, and the template's second
   * condition then skips it.
   */
  protected isChatType(tile?: ChatType | Conversation): tile is ChatType {
    return typeof tile === 'string';
  }

  /**
   * Needs only the id, because the opened page is addressed by its route.
   */
  protected async openChat({ conversationId }: Conversation): Promise<void> {
    await this.navigation.navigateForward(`/app/chats/open-md/${conversationId}`);
  }

  /**
   * The target is awaited first, since it depends on what the person chooses. Whatever comes back
   * is passed on unchanged, so openTarget decides what to do with it.
   */
  protected async explainChatOptions(): Promise<void> {
    const chatTarget = await this.utils.explainChatOptions(this.user());
    await this.targets.openTarget(chatTarget);
  }

  /**
   * Works like explainChatOptions, except that the tapped tile has already settled the type of
   * chat.
   */
  protected async startNew(chatType: ChatType): Promise<void> {
    const chatTarget = await this.utils.startNew(chatType, this.user());
    await this.targets.openTarget(chatTarget);
  }
}
