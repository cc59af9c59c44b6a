/*
 * Lists the kinds of chat as cards in a modal and closes with the `ChatType` of the tapped card,
 * so starting the chat is left to the opener. The club admin right adds the broadcast card, and
 * the `priority` input decides where the event card stands. The template builds its translation
 * keys from the `type` and `name` of each entry.
 */
import { Component, computed, inject, input } from '@angular/core';
import { RightsService } from '@app/session/data/rights.service';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { ChatType } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';

/** Explains each kind of chat, with a button to start one. */
@Component({
  selector: 'app-chat-options-explainer',
  imports: [ionic, ModalHeadComponent, TranslatePipe],
  template: `
    <app-modal-head [title]="'newChat.options' | translate" />
    <ion-content>
      @for (kind of chatKinds(); track kind.type; let at = $index) {
        @if (at === 1 && isMatchDay()) {
          <h2>{{ 'newChat.more' | translate }}</h2>
        }
        <section class="card">
          <h3><ion-icon [name]="kind.icon" />{{ 'newChat.' + kind.type + '.title' | translate }}</h3>
          <strong>{{ kind.name + ' Chat Heading' | translate }}</strong>
          <p class="soft">{{ kind.name + ' Chat Explained' | translate }}</p>
          <ion-button
            fill="outline"
            size="small"
            [attr.aria-label]="
              ('newChat.start' | translate) + ': ' + ('newChat.' + kind.type + '.title' | translate)
            "
            (click)="close(kind.type)"
          >
            {{ 'newChat.start' | translate }}
          </ion-button>
        </section>
      }
    </ion-content>
  `,
  styles: `
    h2 {
      font: var(--kit-title);
    }
    h3 {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      font: var(--text-name);
    }
    section {
      display: grid;
      gap: var(--space-2);
      justify-items: start;
    }
  `,
})
export class ChatOptionsExplainerComponent extends ModalScreen<ChatType> {
  private readonly rights = inject(RightsService).rights;
  /**
   * Reads the rights inside the computed, so the broadcast card follows a change of rights while
   * the modal is open.
   */
  protected readonly showBroadcast = computed(() => this.rights().clubAdmin);
  /** "Match Day Chat" puts the chats of events first. */
  readonly priority = input('');

  /**
   * The text must match exactly, including capitals and spaces. Any other value gives the usual
   * order.
   */
  protected readonly isMatchDay = computed(() => this.priority() === 'Match Day Chat');
  /**
   * The event goes in at exactly one of two places, because `type` is the track key and must stay
   * unique. On a match day it has to be first: the template puts the "more" heading before index
   * 1. A club admin then sees event, heading, individual, group, team, broadcast, support.
   */
  protected readonly chatKinds = computed(() => {
    // `name` isn't shown itself but is part of translation keys, such as "Event Chat Heading".
    const event = { type: ChatType.EVENT, icon: 'calendar', name: 'Event' };
    return [
      ...(this.isMatchDay() ? [event] : []),
      { type: ChatType.INDIVIDUAL, icon: 'person', name: 'Single' },
      { type: ChatType.GROUP, icon: 'people', name: 'Group' },
      { type: ChatType.TEAM, icon: 'shield', name: 'Team' },
      ...(this.showBroadcast() ? [{ type: ChatType.BROADCAST, icon: 'megaphone', name: 'Broadcast' }] : []),
      ...(this.isMatchDay() ? [] : [event]),
      { type: ChatType.SUPPORT, icon: 'headset', name: 'Support' },
    ];
  });
}
