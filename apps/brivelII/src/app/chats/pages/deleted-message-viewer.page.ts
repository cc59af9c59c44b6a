/*
 * Displays a deleted message like an ordinary one, with a line below that tells who deleted it and
 * when. The opener passes the message and its chat; the users of that chat are loaded into a map
 * that serves both the message component and `deletorName`. The message component gets a changed
 * copy, while the line below reads the original.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ModalScreen } from '@app/shared/modal.service';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { ChatMessageComponent } from '../components/chat-message.component';
import type { ConversationInput } from '../data/chat-creation.service';
import { ChatService } from '../data/chat.service';

/** Shows the text of a deleted message to people who may still see it. */
@Component({
  selector: 'app-deleted-message-viewer',
  imports: [ModalHeadComponent, ChatMessageComponent, DateTimePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'chatView.messageDeleted' | translate" />
    <div class="inner">
      <app-chat-message
        inViewer
        [message]="restoredMessage()"
        [conversation]="conversation()"
        [convUsers]="conversation().conversationUsers"
        [currentUser]="currentUser()"
        [usersMap]="usersMap()"
      />
      <p class="soft">
        {{
          'chatView.deletedAt'
            | translate
              : {
                  name: deletorName(),
                  time: (message().deleted ?? 0 | dateTime: 'toFormat' : 'd MMM, HH:mm'),
                }
        }}
      </p>
    </div>
  `,
  styles: `
    .inner {
      display: grid;
      gap: var(--space-2);
      padding: var(--space-2) var(--space-4) calc(var(--ion-safe-area-bottom, 0px) + var(--space-5));
      background: var(--page);
    }
  `,
})
export class DeletedMessageViewerComponent extends ModalScreen<ConversationInput> {
  private readonly addressBook = inject(AddressBookService);
  private readonly chats = inject(ChatService);

  readonly message = input.required<ConversationMessage>();
  readonly conversation = input.required<Conversation>();

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  /**
   * The map is empty until the users are loaded, so readers must cope with missing entries. If the
   * conversation changes, `switchMap` drops the load for the previous one.
   */
  protected readonly usersMap = toSignal(
    toObservable(this.conversation).pipe(switchMap((chat) => this.chats.makeUserArray(chat))),
    { initialValue: new Map() },
  );
  /**
   * Replaces the deletion time by -1 in a copy. The original has to stay as it is, because the
   * template still formats its `deleted` value as the time of deletion.
   */
  protected readonly restoredMessage = computed(() => ({ ...this.message(), deleted: -1 }));
  /**
   * Tries the loaded users first, then the users stored in the chat, then the address book, and
   * ends with an empty name. It runs again when the map arrives, so the name can appear a little
   * later.
   */
  protected readonly deletorName = computed(() => {
    const { deletorId = 0 } = this.message();
    const contact = this.usersMap().get(deletorId);
    const conversationUser = this.conversation().conversationUsers.find(
      ({ userAccountId }) => userAccountId === deletorId,
    );
    // A child who has taken back its photo may not be in the chat.
    const member = this.addressBook.getContactSync(deletorId);
    return contact?.firstName ?? conversationUser?.firstName ?? member?.firstName ?? '';
  });
}
