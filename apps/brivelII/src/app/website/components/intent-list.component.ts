/*
 * Offers the prepared answers in a modal that can be searched by display name. Typing updates
 * `searchText`, from which `matchingIntents` derives the visible rows. Both buttons of a row close
 * the modal with the chosen answer and an action, 'edit' or 'send'. Nothing is sent or changed
 * here; whoever opened the modal acts on the result.
 */
import { Component, computed, input, signal } from '@angular/core';
import { isDraft } from '@app/chats/data/bot-intents';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import type { BotIntent } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';
import type { IntentChoice } from '../website.screens';

/** Lists the chatbot's prepared answers. Closes with the answer that the person wants to send or edit. */
@Component({
  selector: 'app-intent-list',
  imports: [ionic, TranslatePipe],
  template: `
    <header>
      <ion-searchbar
        mode="ios"
        [placeholder]="'chatBot.search' | translate"
        (ionInput)="searchText.set($event.detail.value ?? '')"
      />
    </header>
    <ion-list>
      @for (intent of matchingIntents(); track intent.name) {
        <ion-item>
          <ion-label class="clip">{{ intent.displayName }}</ion-label>
          @if (intent.isDraft) {
            <ion-icon slot="end" size="small" name="pencil" [attr.aria-label]="'chatBot.draft' | translate" />
          }
          <ion-button
            slot="end"
            fill="clear"
            [attr.aria-label]="'chatBot.editNamed' | translate: { name: intent.displayName }"
            (click)="close({ intent, action: 'edit' })"
          >
            <ion-icon slot="icon-only" name="create-outline" />
          </ion-button>
          <ion-button
            slot="end"
            fill="clear"
            [attr.aria-label]="'chatBot.sendNamed' | translate: { name: intent.displayName }"
            (click)="close({ intent, action: 'send' })"
          >
            <ion-icon slot="icon-only" name="locate-outline" />
          </ion-button>
        </ion-item>
      } @empty {
        <p class="soft">{{ 'chatBot.none' | translate }}</p>
      }
    </ion-list>
  `,
  styles: `
    header {
      padding: var(--space-3);
    }
    ion-list {
      max-block-size: 50vh;
      overflow-y: auto;
      box-shadow: none;
    }
    ion-item > ion-button[slot='end'] {
      margin-inline-start: 0;
    }
    p {
      padding: var(--space-4);
    }
  `,
})
export class IntentListComponent extends ModalScreen<IntentChoice> {
  /**
   * The template tracks the rows by `name`, so names should be unique, while `displayName` is what
   * people see and search.
   */
  readonly intents = input.required<readonly BotIntent[]>();

  protected readonly searchText = signal('');
  protected readonly matchingIntents = computed(() => {
    // Both sides are compared in lower case, so "TRA" finds "Training". An empty search text is
    // contained in every name and therefore shows the whole list. Spaces count, since the text
    // isn't trimmed.
    const searchText = this.searchText().toLowerCase();
    const matches = this.intents().filter(({ displayName }) =>
      displayName.toLowerCase().includes(searchText),
    );
    // Adds the draft mark for the pencil icon to copies, so the objects of the input stay
    // unchanged. It is such a copy, including `isDraft`, that the modal returns, so the receiver
    // can't find it in its own list by object identity.
    return matches.map((intent) => ({ ...intent, isDraft: isDraft(intent) }));
  });
}
