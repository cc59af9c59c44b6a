import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { noUser, UserAccountService } from '@app/session/data/user-account.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isInConversation, wasMemberWhenSent } from '@common/conversations';
import { fullName } from '@common/members';
import type { Conversation, ConversationMessage } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { ChatMessageComponent } from '../components/chat-message.component';
import { ChatService } from '../data/chat.service';
import { isBroadcastOutbox } from '../data/conversation-display';
import { usersWithReceipt } from '../data/message-view';

/** At most this many people are shown at first, because some messages go to a whole club. */
const MANY = 100;

/** Shows who has received and read one of the person's own messages. */
@Component({
  selector: 'app-message-info',
  imports: [
    ionic,
    ModalHeadComponent,
    ChatMessageComponent,
    DateTimePipe,
    NotLoadedComponent,
    TranslatePipe,
    UserImageComponent,
  ],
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
      @if (isLost()) {
        <app-not-loaded (retry)="sentToMany.reload()" />
      }
      @for (group of groups(); track group.title) {
        @if (group.people.length) {
          <section>
            <h2 class="head">{{ group.title | translate }}</h2>
            <div class="card list">
              @for (person of group.people.slice(0, most()); track person.userAccountId) {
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
              @let more = group.people.length - most();
              @if (more > 0) {
                <ion-item button [detail]="false" (click)="most.set(most() + many)">
                  <ion-label>{{ 'chatView.andMore' | translate: { count: more } }}</ion-label>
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
  /** A broadcast is read in separate chats, so its readers have to be loaded. */
  protected readonly sentToMany = resource({
    params: () => (isBroadcastOutbox(this.conversation()) ? this.message().conversationMessageId : undefined),
    loader: ({ params: id }) => this.chats.wsGetMessage(this.conversation(), id),
  });
  protected readonly isLost = computed(
    () => this.sentToMany.status() === 'resolved' && !this.sentToMany.hasValue(),
  );
  protected readonly users = computed(() => {
    const { conversationUsers } = this.live() ?? this.conversation();
    const readers = this.sentToMany.hasValue() ? this.sentToMany.value().readers : undefined;
    return [...conversationUsers, ...(readers ?? [])];
  });
  protected readonly many = MANY;
  protected readonly most = signal(MANY);
  protected readonly usersMap = toSignal(
    toObservable(this.users).pipe(
      switchMap((conversationUsers) =>
        this.chats.makeUserArray({ ...this.conversation(), conversationUsers }),
      ),
    ),
    { initialValue: new Map() },
  );

  protected readonly groups = computed(() => {
    const read = usersWithReceipt(this.message(), this.users(), 'viewedId');
    const delivered = usersWithReceipt(this.message(), this.users(), 'deliveredId').filter(
      (user) => !read.includes(user),
    );
    const reached = new Set([...read, ...delivered]);
    const others = this.users().filter(
      (user) =>
        !reached.has(user) &&
        isInConversation(user) &&
        wasMemberWhenSent(user, this.message()) &&
        user.userAccountId !== this.currentUser().userAccountId,
    );
    const { conversationMessageId: id } = this.message();
    return [
      {
        title: 'chatView.info.read',
        // Only the time of the last message that they have read is known, and not that of earlier ones.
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
