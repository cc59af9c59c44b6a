import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isInConversation, wasThere } from '@common/conversations';
import { fullName } from '@common/members';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { ChatMessageComponent } from '../components/chat-message.component';
import { ChatService } from '../data/chat.service';
import { reachedBy } from '../data/message-view';

/** How far one of the person's own messages has got. */
@Component({
  selector: 'app-message-info',
  imports: [ionic, ModalHeadComponent, ChatMessageComponent, DateTimePipe, TranslatePipe, UserImageComponent],
  template: `
    <app-modal-head [title]="'chatView.options.info' | translate" />
    <ion-content>
      <app-chat-message
        inViewer
        [message]="message()"
        [conversation]="conversation()"
        [convUsers]="users()"
        [currentUser]="currentUser()"
        [usersMap]="usersMap()"
      />
      @for (group of groups(); track group.title) {
        @if (group.people.length) {
          <section>
            <h2 class="head">{{ group.title | translate }}</h2>
            <div class="card list">
              @for (person of group.people; track person.userAccountId) {
                <ion-item>
                  <app-user-image slot="start" [contact]="usersMap().get(person.userAccountId)" />
                  <ion-label class="clip">{{ nameOf(person.userAccountId) || person.firstName }}</ion-label>
                  @if (person.time > 0) {
                    <span slot="end" class="soft">{{
                      person.time | dateTime: 'toFormat' : 'd MMM, HH:mm'
                    }}</span>
                  }
                </ion-item>
              }
            </div>
          </section>
        }
      }
    </ion-content>
  `,
})
export class MessageInfoComponent extends ModalScreen<void> {
  private readonly chats = inject(ChatService);

  readonly message = input.required<ConversationMessage>();
  readonly conversation = input.required<Conversation>();

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  private readonly live = toSignal(
    toObservable(this.conversation).pipe(
      switchMap(({ conversationId }) => this.chats.watchConversation(conversationId)),
    ),
  );
  protected readonly users = computed(() => (this.live() ?? this.conversation()).conversationUsers);
  protected readonly usersMap = toSignal(
    toObservable(this.conversation).pipe(switchMap((chat) => this.chats.makeUserArray(chat))),
    { initialValue: new Map() },
  );

  protected readonly groups = computed(() => {
    const read = reachedBy(this.message(), this.users(), 'viewedId');
    const delivered = reachedBy(this.message(), this.users(), 'deliveredId').filter(
      (user) => !read.includes(user),
    );
    const reached = new Set([...read, ...delivered]);
    const others = this.users().filter(
      (user) =>
        !reached.has(user) &&
        isInConversation(user) &&
        wasThere(user, this.message()) &&
        user.userAccountId !== this.currentUser().userAccountId,
    );
    const { conversationMessageId: id } = this.message();
    return [
      {
        title: 'chatView.info.read',
        // Of a message before the last that they saw, the time is not known.
        people: read.map((user) => ({ ...user, time: user.viewedId === id ? user.viewedDateTimestamp : -1 })),
      },
      {
        title: 'chatView.info.delivered',
        people: delivered.map((user) => ({
          ...user,
          time: user.deliveredId === id ? user.deliveredDateTimestamp : -1,
        })),
      },
      { title: 'chatView.info.waiting', people: others.map((user) => ({ ...user, time: -1 })) },
    ];
  });

  protected nameOf(userAccountId: number): string {
    const contact = this.usersMap().get(userAccountId);
    return contact ? fullName(contact) : '';
  }
}
