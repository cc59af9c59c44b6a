import { Component, computed, input, model } from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import {
  isChat,
  isTeamOrGroup,
  recipientKey,
  recipientName,
  removeRecipient,
  type Recipient,
} from '../data/recipients';

/** At most this many recipients are shown, followed by the number of the others. */
const MAX_CHIPS = 30;

/**
 * The chosen recipients, each with a button to remove it. If they were found by one search, a single chip stands for
 * all of them.
 */
@Component({
  selector: 'app-recipient-chips',
  imports: [ionic, TranslatePipe],
  template: `
    <ul [class.line]="isSingleLine()">
      @if (showSearchTerm(); as term) {
        <li class="chip search">
          <ion-icon name="search" aria-hidden="true" />
          <span class="clip">{{ term }}</span>
          <b>{{ recipients().length }}</b>
          <button
            type="button"
            [attr.aria-label]="'recipients.remove' | translate: { name: term }"
            (click)="removeAll()"
          >
            <ion-icon name="close-outline" />
          </button>
        </li>
      } @else {
        @for (recipient of visibleRecipients(); track keyOf(recipient)) {
          <li class="chip" [class.fixed]="isReadOnly()">
            <ion-icon [name]="iconOf(recipient)" aria-hidden="true" />
            <span class="clip">{{ nameOf(recipient) }}</span>
            @if (!isReadOnly()) {
              <button
                type="button"
                [attr.aria-label]="'recipients.remove' | translate: { name: nameOf(recipient) }"
                (click)="removeChip(recipient)"
              >
                <ion-icon name="close-outline" />
              </button>
            }
          </li>
        }
        @if (recipients().length - visibleRecipients().length; as count) {
          <li class="chip fixed">{{ 'recipients.more' | translate: { count } }}</li>
        }
      }
    </ul>
  `,
  styles: `
    ul {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
      /* The last row is cut in half, to show that the list can be scrolled. */
      max-block-size: 178px;
      overflow-y: auto;
    }
    .line {
      flex-wrap: nowrap;
      overflow-x: auto;
    }
    .chip {
      flex: none;
      max-inline-size: 220px;
      min-block-size: var(--touch);
      padding-inline-end: 0;
    }
    .search {
      max-inline-size: 100%;
    }
    .fixed {
      padding-inline-end: 9px;
    }
    button {
      flex: none;
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
    }
  `,
})
export class RecipientChipsComponent {
  readonly recipients = model.required<Recipient[]>();
  /** The search term, if the person selected all of its results. */
  readonly showSearchTerm = model('');
  /** True if the recipients can't be removed here. */
  readonly isReadOnly = input(false);
  /** Shows the recipients in a single line that scrolls. */
  readonly isSingleLine = input(false);

  protected readonly visibleRecipients = computed(() => this.recipients().slice(0, MAX_CHIPS));
  protected readonly keyOf = recipientKey;
  protected readonly nameOf = recipientName;

  protected iconOf(recipient: Recipient): string {
    if (isChat(recipient)) return 'chatbubbles';
    if (isTeamOrGroup(recipient)) return recipient.displayTeam ? 'shirt' : 'people';
    return 'person';
  }

  protected removeChip(recipient: Recipient): void {
    this.recipients.update((recipients) => removeRecipient(recipients, recipient));
  }

  protected removeAll(): void {
    this.showSearchTerm.set('');
    this.recipients.set([]);
  }
}
