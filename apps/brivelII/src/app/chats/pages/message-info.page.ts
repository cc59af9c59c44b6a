/*
 * Sorts the people of a conversation into those who have read a message, those who have only
 * received it and those who are still waiting for it. The people come from the live conversation,
 * or from the opened one until that arrives, and for a broadcast also from the readers that are
 * loaded separately. This combined list feeds the receipt groups, the message bubble and the
 * lookup of names and pictures. Because everything is derived from signals, a new receipt moves a
 * person to another group while the page is open.
 */
import { Component, computed, inject, input, resource, signal } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { UserAccountService } from '@app/session/data/user-account.service';
import { noUser } from '@app/session/data/user-record';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { NotLoadedComponent } from '@app/shared/components/not-loaded.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { isInConversation, wasMemberWhenSent } from '@common/conversations';
import { fullName } from '@common/members';
import type { Conversation, ConversationMessage, ConversationUser } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap } from 'rxjs';
import { ChatMessageComponent } from '../components/chat-message.component';
import { ChatDisplayService } from '../data/chat-display.service';
import { ChatService } from '../data/chat.service';
import { isBroadcastOutbox } from '../data/conversation-display';
import { usersWithReceipt } from '../data/message-view';

/** The lists show this many people at first, and this many more after each tap. Some messages go to a whole club. */
const PEOPLE_BATCH_SIZE = 100;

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
        [convUsers]="recipients()"
        [currentUser]="currentUser()"
        [usersMap]="usersMap()"
      />
      @if (hasLoadingFailed()) {
        <app-not-loaded (retry)="broadcastMessage.reload()" />
      }
      @for (group of receiptGroups(); track group.title) {
        @if (group.people.length) {
          <section>
            <h2 class="head">{{ group.title | translate }}</h2>
            <div class="card list">
              @for (person of group.people.slice(0, maxShownPeople()); track person.userAccountId) {
                <ion-item>
                  <app-user-image slot="start" [contact]="usersMap().get(person.userAccountId)" />
                  <ion-label class="clip">{{
                    fullNameOf(person.userAccountId) || person.firstName
                  }}</ion-label>
                  @if (person.time > 0) {
                    <span slot="end" class="soft">{{
                      person.time | dateTime: 'toFormat' : 'd MMM, HH:mm'
                    }}</span>
                  }
                </ion-item>
              }
              @let more = group.people.length - maxShownPeople();
              @if (more > 0) {
                <ion-item
                  button
                  [detail]="false"
                  (click)="maxShownPeople.set(maxShownPeople() + peopleBatchSize)"
                >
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
  private readonly display = inject(ChatDisplayService);

  readonly message = input.required<ConversationMessage>();
  readonly conversation = input.required<Conversation>();

  protected readonly currentUser = toSignal(inject(UserAccountService).currentUser, { initialValue: noUser });
  /**
   * Undefined until the watched conversation arrives for the first time. If the input changes,
   * switchMap drops the previous conversation, so its late updates can't mix with the new one.
   */
  private readonly currentConversation = toSignal(
    toObservable(this.conversation).pipe(
      switchMap(({ conversationId }) => this.display.watchConversation(conversationId)),
    ),
  );
  /**
   * The message of a broadcast with the people who have read it. They have to be loaded, because they read it in
   * separate chats.
   */
  protected readonly broadcastMessage = resource({
    // With undefined as its parameter a resource stays idle and doesn't call its loader.
    // Conversations other than a broadcast's outbox therefore cause no request here.
    params: () => (isBroadcastOutbox(this.conversation()) ? this.message().conversationMessageId : undefined),
    loader: ({ params: id }) => this.chats.wsGetMessage(this.conversation(), id),
  });
  /**
   * True if the loader has finished but has returned no message. An idle resource never has the
   * status 'resolved', so the retry notice can't appear for an ordinary chat.
   */
  protected readonly hasLoadingFailed = computed(
    () => this.broadcastMessage.status() === 'resolved' && !this.broadcastMessage.hasValue(),
  );
  /**
   * Everything else on the page that concerns people starts from this list, so the groups, the
   * bubble and the map of users agree about who is included.
   */
  protected readonly recipients = computed(() => {
    const { conversationUsers } = this.currentConversation() ?? this.conversation();
    // The check with hasValue() comes first, because there is no message to read from while the
    // resource is idle or loading. Until then the list holds just the users of the conversation.
    const broadcastReaders = this.broadcastMessage.hasValue() ? this.broadcastMessage.value().readers : [];
    return [...conversationUsers, ...(broadcastReaders ?? [])];
  });
  /**
   * A template can only reach members of its class, so the constant is exposed here.
   */
  protected readonly peopleBatchSize = PEOPLE_BATCH_SIZE;
  /**
   * One limit for all three groups, so a tap in one group lengthens the others too. With 250
   * readers the list shows 100 and offers 150 more, then shows 200 and offers 50. After the next
   * tap the limit is 300 and the button disappears.
   */
  protected readonly maxShownPeople = signal(PEOPLE_BATCH_SIZE);
  /**
   * Starts as an empty map, so rows can appear before the contacts are found. In the meantime they
   * show the first name from the conversation. When the recipients change, switchMap abandons the
   * lookup for the former list.
   */
  protected readonly usersMap = toSignal(
    toObservable(this.recipients).pipe(
      switchMap((conversationUsers) =>
        this.chats.makeUserArray({ ...this.conversation(), conversationUsers }),
      ),
    ),
    { initialValue: new Map() },
  );

  /**
   * Puts each recipient into at most one group. If Ann has read the message, Ben has only received
   * it and Cleo has neither receipt, the groups are Ann, Ben and Cleo in this order. The template
   * leaves out a group without people.
   */
  protected readonly receiptGroups = computed(() => {
    const message = this.message();
    const messageId = message.conversationMessageId;
    const readers = usersWithReceipt(message, this.recipients(), 'viewedId');
    // Somebody who has read the message may also count as delivered, so readers are taken out
    // here. The comparison is by object identity, which is why both calls start from the same
    // recipients.
    const deliveredTo = usersWithReceipt(message, this.recipients(), 'deliveredId').filter(
      (user) => !readers.includes(user),
    );
    // A set, because every recipient is looked up in it and the list can be long.
    const reachedUsers = new Set([...readers, ...deliveredTo]);
    const waitingUsers = this.recipients().filter(
      (user) => !reachedUsers.has(user) && this.shouldGetMessage(user),
    );
    // The server only knows when each person read their latest message, so there is no time for earlier ones.
    const readAt = (user: ConversationUser) => (user.viewedId === messageId ? user.viewedDateTimestamp : -1);
    // The stored time belongs to the latest delivered message. If this is message 7 and
    // deliveredId is 9, the time is that of message 9, so -1 is used and the template shows no
    // time.
    const deliveredAt = (user: ConversationUser) =>
      user.deliveredId === messageId ? user.deliveredDateTimestamp : -1;
    // Each user is copied before the time is added, so the objects of the conversation stay
    // unchanged. The titles are translation keys and also the track keys of the template, so they
    // have to differ.
    return [
      { title: 'chatView.info.read', people: readers.map((user) => ({ ...user, time: readAt(user) })) },
      {
        title: 'chatView.info.delivered',
        people: deliveredTo.map((user) => ({ ...user, time: deliveredAt(user) })),
      },
      { title: 'chatView.info.waiting', people: waitingUsers.map((user) => ({ ...user, time: -1 })) },
    ];
  });

  /**
   * Applies to the waiting group alone. A person who fails this test but has a receipt still
   * appears among the readers or the delivered.
   */
  private shouldGetMessage(user: ConversationUser): boolean {
    const isSender = user.userAccountId === this.currentUser().userAccountId;
    return !isSender && isInConversation(user) && wasMemberWhenSent(user, this.message());
  }

  /**
   * Returns an empty string while the contact is unknown, which makes the template fall back to
   * the first name.
   */
  protected fullNameOf(userAccountId: number): string {
    const contact = this.usersMap().get(userAccountId);
    return contact ? fullName(contact) : '';
  }
}
