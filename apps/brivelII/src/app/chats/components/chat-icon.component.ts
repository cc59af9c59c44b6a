/*
 * Chooses the picture that stands for a conversation and lays the latest sender's image and the
 * unread count over it. The template takes the first match: a team's icon, the image of a contact,
 * a coloured avatar, and finally the stored picture. These choices are computed from the
 * conversation input, together with the labels and the senders, which arrive as streams and are
 * undefined until their first value.
 */
import { Component, computed, inject, input } from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import { StoredLabelsService } from '@app/session/data/stored-labels.service';
import { ContactLabelIconComponent } from '@app/shared/components/contact-label-icon.component';
import { StoreImageComponent } from '@app/shared/components/store-image.component';
import { UserImageComponent } from '@app/shared/components/user-image.component';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import type { Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import { EMPTY, type Observable, switchMap } from 'rxjs';

/** A conversation's picture with the number of its unread messages. */
@Component({
  selector: 'app-chat-icon',
  imports: [ionic, ContactLabelIconComponent, StoreImageComponent, TranslatePipe, UserImageComponent],
  template: `
    @if (displayedTeam(); as label) {
      <app-contact-label-icon [contactLabel]="label" />
    } @else if (conversation().noImageContact; as contact) {
      <app-user-image [contact]="contact" />
    } @else if (!hasUploadedPicture()) {
      <span class="avatar" aria-hidden="true" [style.--hue]="backgroundHue()">
        @if (conversation().imageData; as picture) {
          <img alt="" [src]="picture" />
        } @else {
          <ion-icon [name]="fallbackIcon()" />
        }
      </span>
    } @else {
      <app-store-image [conversation]="conversation()" />
    }
    @if (latestSender(); as sender) {
      <app-user-image class="sender" [width]="22" [contact]="sender" />
    }
    @if (conversation().newMessages; as count) {
      <span class="badge">
        {{ count }}<span class="hidden">{{ 'chatView.new' | translate }}</span>
      </span>
    }
    <ng-content />
  `,
  styles: `
    :host {
      position: relative;
      flex: none;
      display: grid;
      place-items: center;
      inline-size: 44px;
    }
    app-store-image {
      inline-size: 44px;
      block-size: 44px;
    }
    .sender {
      position: absolute;
      inset: auto -6px -4px auto;
      outline: 2px solid var(--card);
    }
    .badge {
      position: absolute;
      inset: -4px -8px auto auto;
    }
  `,
})
export class ChatIconComponent {
  readonly conversation = input.required<Conversation>();
  /** The people who wrote the latest message of each chat, by their `conversationUserId`. */
  readonly usersFromMap = input<Observable<ReadonlyMap<number, Person>>>();

  private readonly labels = toSignal(inject(StoredLabelsService).labels);
  /**
   * Without an input, EMPTY emits nothing, so the signal keeps its last value, at first undefined.
   * A new observable replaces the subscription to the old one.
   */
  private readonly latestSenders = toSignal(
    toObservable(this.usersFromMap).pipe(switchMap((senders) => senders ?? EMPTY)),
  );

  /** The team or group whose icon stands for the chat. For the chat of a match, this is the first team in it. */
  protected readonly displayedTeam = computed(() => {
    const { labels, eventFixture } = this.conversation();
    const onlyLabelId = labels?.length === 1 ? labels[0]?.contactLabelId : undefined;
    // Only a single label counts. With labels 4 and 7 and a fixture for 9 and 4, the result is 9.
    // If neither source gives an id, no label is found and the template moves on to the next kind
    // of picture.
    const displayedLabelId = onlyLabelId ?? eventFixture?.contactLabelIds?.[0];
    return this.labels()?.find(({ contactLabelId }) => contactLabelId === displayedLabelId);
  });
  protected readonly hasUploadedPicture = computed(() => {
    const { image } = this.conversation();
    // The value 'groupHTML' isn't treated as a picture, so such chats get the coloured avatar like
    // those with no image.
    return !!image && image !== 'groupHTML';
  });
  /** The icon for chats without a picture. */
  protected readonly fallbackIcon = computed(() => {
    const { broadcast, conversationType } = this.conversation();
    // Checked first, so a broadcast shows the megaphone whatever its conversationType is.
    if (broadcast) return 'megaphone';
    return conversationType === 'Standard' ? 'person' : 'people';
  });
  /**
   * Gives a chat the same colour each time and sets neighbouring ids far apart: 1 gives 137, 2
   * gives 274, and 3 gives 411 % 360 = 51.
   */
  protected readonly backgroundHue = computed(() => (this.conversation().conversationId * 137) % 360);
  protected readonly latestSender = computed(() => {
    const { latestMessage, conversationUsers, noImageContact } = this.conversation();
    const isBetweenTwo = conversationUsers.length === 2;
    // With exactly two people in the chat no sender is shown, and the same holds before the first
    // message.
    if (!latestMessage || isBetweenTwo) return undefined;

    const sender = this.latestSenders()?.get(latestMessage.conversationUserId);
    // Avoids showing one person twice, as the main picture and as the small one. If the sender
    // isn't in the map yet, the result is undefined either way.
    const isAlreadyShown = sender?.userAccountId === noImageContact?.userAccountId;
    return isAlreadyShown ? undefined : sender;
  });
}
