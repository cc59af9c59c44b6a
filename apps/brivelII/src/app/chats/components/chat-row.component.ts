/*
 * Renders one conversation as a tappable list item, with icon, title, type and time on the first
 * line and a status or the latest message on the second. The values it shows are derived from the
 * `conversation` input through computed signals, so the row keeps no state of its own. The
 * functions in `data/chat-list` judge the sending state, missing polls and last activity, and the
 * component turns their results into icons, texts and a short time. A status in `chat.info` takes
 * the place of the message, the sending icon and the mute icon, while the unread badge stays.
 */
import { Component, computed, inject, input } from '@angular/core';
import { DateTimeService } from '@app/platform/data/date-time.service';
import type { Person } from '@app/shared/data/person';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { isMuted } from '@common/conversations';
import { ChatType, type Conversation } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';
import type { Observable } from 'rxjs';
import { isLatestPollMissing, lastActivityTimestamp, unsentState } from '../data/chat-list';
import { ChatIconComponent } from './chat-icon.component';

/** A conversation in a list, with its latest message and the number of unread ones. */
@Component({
  selector: 'app-chat-row',
  imports: [ionic, ChatIconComponent, TranslatePipe],
  template: `
    @let chat = conversation();
    <ion-item
      button
      [detail]="false"
      [attr.aria-current]="isCurrentChat() ? 'true' : null"
      [class.new]="chat.newMessages"
    >
      <app-chat-icon slot="start" [conversation]="iconConversation()" [usersFromMap]="usersFromMap()" />
      <ion-label>
        <span class="line">
          <b class="clip">{{ chat.title }}</b>
          @if (chat.chatType; as type) {
            <span [class]="typesWithoutLabel.includes(type) ? 'hidden' : 'chip'">{{
              'chatsPage.type.' + type | translate
            }}</span>
          }
          <time>{{ lastActivityTime() }}</time>
        </span>
        <span class="line">
          @if (chat.info?.message; as status) {
            <span class="clip status">{{ status }}</span>
          } @else {
            @if (sendingState(); as state) {
              <ion-icon
                size="small"
                role="img"
                [class]="state"
                [name]="state === 'failed' ? 'alert-circle' : 'time-outline'"
                [attr.aria-label]="'chatView.ticks.' + state | translate"
              />
            }
            <span class="clip soft">{{
              isUnloadedPoll()
                ? ('chatsPage.poll' | translate)
                : chat.recentMessage || ('chatView.noMessage' | translate)
            }}</span>
            @if (isMutedChat()) {
              <ion-icon
                name="notifications-off-outline"
                size="small"
                [attr.aria-label]="'chatsPage.muted' | translate"
              />
            }
          }
          @if (chat.newMessages; as count) {
            <ion-badge
              >{{ count }}<span class="hidden"> {{ 'chatView.new' | translate }}</span></ion-badge
            >
          }
        </span>
      </ion-label>
    </ion-item>
  `,
  styles: `
    :host {
      display: block;
    }
    ion-item {
      --min-height: 75px;
      block-size: 100%;
    }
    .line {
      display: flex;
      align-items: center;
      gap: 6px;
      min-block-size: 24px;
    }
    .clip {
      flex: 0 1 auto;
      min-inline-size: 0;
    }
    .line > :last-child:not(.clip) {
      margin-inline-start: auto;
    }
    b {
      font: var(--text-name);
    }
    .chip {
      min-block-size: 20px;
    }
    time {
      flex: none;
      color: var(--ink-soft);
      font: var(--text-note);
    }
    .new time {
      color: var(--first-text);
      font-weight: 700;
    }
    .new .soft {
      color: var(--ink);
      font-weight: 600;
    }
    .status {
      color: var(--first-text);
      font: var(--text-small);
      font-weight: 600;
    }
    ion-icon {
      flex: none;
      color: var(--ink-soft);
    }
    .failed {
      color: var(--no);
    }
    ion-badge {
      flex: none;
    }
  `,
})
export class ChatRowComponent {
  private readonly dates = inject(DateTimeService);

  readonly conversation = input.required<Conversation>();
  /** True if the chat is open beside the list. */
  readonly isCurrentChat = input(false);
  /**
   * Handed on unchanged to the icon component; the row never subscribes to it.
   */
  readonly usersFromMap = input<Observable<ReadonlyMap<number, Person>>>();

  /** Types of chats that need no label, because their icons already show the type. */
  protected readonly typesWithoutLabel: ChatType[] = [
    ChatType.INDIVIDUAL,
    ChatType.GROUP,
    ChatType.TEAM,
    ChatType.BROADCAST,
    ChatType.EVENT,
  ];

  /**
   * Hides the unread count from the icon, because the row shows it in its own badge. The spread
   * makes a copy, so the original count still drives the badge and the `new` class: with 3 unread
   * messages the icon gets 0 and the badge shows 3.
   */
  protected readonly iconConversation = computed(() => ({ ...this.conversation(), newMessages: 0 }));
  protected readonly isMutedChat = computed(() => isMuted(this.conversation()));
  /**
   * An empty result hides the icon. Otherwise the value is used three times: `failed` selects the
   * alert icon and any other state the clock, it is the CSS class, and it ends the translation key
   * `chatView.ticks.`. A new state therefore needs a translation, too.
   */
  protected readonly sendingState = computed(() => unsentState(this.conversation()));
  /** True if the latest message is a poll whose question isn't loaded yet. */
  protected readonly isUnloadedPoll = computed(() => isLatestPollMissing(this.conversation()));
  /**
   * Gives a clock time for today, a weekday for the six days before, and a date for anything
   * older. On 10 May, activity on 9 May is 1 day ago and shows its weekday, while activity on 3
   * May is 7 days ago and shows "3 May" in English.
   */
  protected readonly lastActivityTime = computed(() => {
    const timestamp = lastActivityTimestamp(this.conversation());
    const today = this.dates.fromMillis(this.dates.startOfToday());
    // Both sides are cut to the start of their day, so that calendar days are counted and not
    // periods of 24 hours. A message from 23:50 seen at 00:10 counts as 1 day ago, although only
    // 20 minutes have passed.
    const dayOfActivity = this.dates.fromMillis(timestamp).startOf('day');
    const { days: daysAgo } = today.diff(dayOfActivity, 'days');
    // A timestamp after today gives a negative difference and also ends up here.
    if (daysAgo < 1) return this.dates.toFormat(timestamp, 'HH:mm');
    // The limit is 7 because a weekday from exactly a week ago would have the same name as today.
    return daysAgo < 7 ? this.dates.getWeekDayShort(timestamp) : this.dates.toFormat(timestamp, 'd MMM');
  });
}
