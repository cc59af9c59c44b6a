import { Component, input } from '@angular/core';
import { DependantInEventComponent } from '@app/shared/components/dependant-in-event.component';
import type { Person } from '@app/shared/data/person';
import type { ConversationUser } from '@common/wire/chats';
import { TranslatePipe } from '@ngx-translate/core';

/** The people who have read a message. */
@Component({
  selector: 'app-read-by',
  imports: [DependantInEventComponent, TranslatePipe],
  template: `
    <h2>{{ 'chatView.readBy' | translate }}</h2>
    <ul>
      @for (reader of whoReadThis(); track reader.data.userAccountId) {
        <li><app-dependant-in-event [contact]="reader.contact" /></li>
      }
      @if (others() > 0) {
        <li class="soft">{{ 'chatView.andMore' | translate: { count: others() } }}</li>
      }
    </ul>
  `,
  styles: `
    :host {
      display: block;
      padding: var(--space-4);
    }
    h2 {
      margin-block-end: var(--space-2);
      font: var(--text-name);
    }
    li {
      padding-block: 6px;
    }
  `,
})
export class ReadByComponent {
  readonly whoReadThis = input.required<{ contact: Person; data: ConversationUser }[]>();
  readonly others = input(0);
}
