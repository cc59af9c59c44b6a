/*
 * Loads a stored answer by its id, spreads it over separate signals for the form, and puts them
 * together again on saving. The first message of an answer holds its plain text and the second one
 * the JSON of a rich card. The parsed JSON feeds the preview, the validity check and the saved
 * request alike. A successful save closes the screen with a short summary for the block that
 * refers to the answer; a failed one leaves the form open.
 */
import { Component, computed, inject, input, linkedSignal, resource, signal } from '@angular/core';
import { intentId, parseRichResponse } from '@app/chats/data/bot-intents';
import { BrivelChatBotService } from '@app/chats/data/brivel-chat-bot.service';
import { ToastService } from '@app/platform/data/toast.service';
import { BotMessageComponent } from '@app/shared/components/bot-message.component';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { InvalidDirective } from '@app/shared/directives/invalid.directive';
import { FormScreen } from '@app/shared/form-screen';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { Task } from '@app/shared/task';
import type { FaqBlockData, IntentSaveRequest } from '@common/wire/website';
import { TranslatePipe } from '@ngx-translate/core';

/** The actions that a card can trigger in the app. They are shown as help for authors. */
const cardActions = [
  'achievements - open achievements modal',
  'doRefresh - resync user',
  'switchClub - open switch club',
  'logout - logout',
  'myProfile - open myProfile',
  'brivelPay - start brivel pay choose account type',
  'addEvent - open add event modal',
  'addContact - add member',
  'support - start chat with support (bit pointless)',
  'startChat - start new chat',
  'appDesign - open app design modal',
];
/**
 * Listed separately in the help, because these names belong to funcNameDesktop instead of
 * funcName.
 */
const desktopCardActions = [
  'homeTeams - open homepage teams',
  'homeClubFixtures - open home page club fixtures calendar',
  'openTeam - n/a',
];

/** Edits an answer of the chatbot, or creates a new one. */
@Component({
  selector: 'app-faq-chatbot',
  imports: [
    ionic,
    BotMessageComponent,
    InvalidDirective,
    LoadingStateComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal-head [title]="(editIntentId() ? 'chatBot.edit' : 'chatBot.create') | translate" />
    <ion-content (ionInput)="hasChanges.set(true)">
      @if (storedIntent.isLoading() || storedIntent.error()) {
        <app-loading-state [value]="storedIntent" (retry)="storedIntent.reload()" />
      } @else {
        <ion-input
          labelPlacement="stacked"
          [label]="'chatBot.name' | translate"
          [helperText]="'chatBot.nameHint' | translate"
          [value]="displayName()"
          (ionInput)="displayName.set($event.detail.value ?? '')"
        />
        <section>
          <h2>{{ 'chatBot.phrases' | translate }}</h2>
          <p class="soft">{{ 'chatBot.phrasesHint' | translate }}</p>
          <ion-list>
            @for (phrase of phrases(); track $index) {
              <ion-item>
                <ion-textarea
                  rows="1"
                  autoGrow
                  [attr.aria-label]="'chatBot.phrase' | translate"
                  [value]="phrase"
                  (ionInput)="changePhrase($index, $event.detail.value ?? '')"
                />
                <ion-button
                  slot="end"
                  fill="clear"
                  [attr.aria-label]="'chatBot.removePhrase' | translate: { phrase }"
                  (click)="removePhrase($index)"
                >
                  <ion-icon slot="icon-only" name="close-outline" />
                </ion-button>
              </ion-item>
            }
            <ion-item lines="none">
              <ion-input
                [attr.aria-label]="'chatBot.newPhrase' | translate"
                [placeholder]="'chatBot.newPhrase' | translate"
                [value]="newPhrase()"
                (ionInput)="newPhrase.set($event.detail.value ?? '')"
                (keydown.enter)="addPhrase()"
              />
              @if (newPhrase().trim()) {
                <ion-button
                  slot="end"
                  fill="clear"
                  [attr.aria-label]="'chatBot.add' | translate"
                  (click)="addPhrase()"
                >
                  <ion-icon slot="icon-only" name="add" />
                </ion-button>
              }
            </ion-item>
          </ion-list>
        </section>
        <ion-input
          labelPlacement="stacked"
          [label]="'chatBot.answer' | translate"
          [value]="messageText()"
          (ionInput)="messageText.set($event.detail.value ?? '')"
        />
        <ion-textarea
          class="json"
          labelPlacement="stacked"
          rows="6"
          autoGrow
          [label]="'chatBot.rich' | translate"
          [helperText]="'chatBot.richHint' | translate"
          [value]="payload()"
          [appInvalid]="!isPayloadValid()"
          [errorText]="'chatBot.unsound' | translate"
          (ionInput)="payload.set($event.detail.value ?? '')"
          (ionBlur)="formatJSON()"
        />
        <section>
          <h2>{{ 'chatBot.preview' | translate }}</h2>
          <div class="card">
            <p>{{ messageText() }}</p>
            @if (jsonObject(); as answer) {
              <app-bot-message [jsonObject]="answer" />
            }
            <time>12:34</time>
          </div>
        </section>
        <details>
          <summary>{{ 'chatBot.links' | translate }}</summary>
          <p>funcName:</p>
          @for (action of cardActions; track action) {
            <code>{{ action }}</code>
          }
          <p>funcNameDesktop: {{ 'chatBot.desktop' | translate }}</p>
          @for (action of desktopCardActions; track action) {
            <code>{{ action }}</code>
          }
        </details>
      }
    </ion-content>
    <ion-footer>
      <ion-toolbar>
        <ion-button expand="block" [disabled]="!canSave() || save.running()" (click)="save.run()">
          {{ 'chatBot.save' | translate }}
        </ion-button>
      </ion-toolbar>
    </ion-footer>
  `,
  styles: `
    h2 {
      font: var(--text-name);
    }
    .json ::ng-deep textarea {
      font-family: monospace;
    }
    .card {
      display: grid;
      gap: var(--space-2);
      justify-items: start;
    }
    time {
      color: var(--ink-soft);
      font: var(--text-note);
    }
    summary {
      min-block-size: var(--touch);
      font: var(--text-name);
    }
    code {
      display: block;
      font-size: 0.8125rem;
    }
  `,
})
export class FaqChatbotPage extends FormScreen<FaqBlockData> {
  private readonly bot = inject(BrivelChatBotService);
  private readonly toasts = inject(ToastService);

  /** The id of the answer to edit. It is empty for a new answer. */
  readonly editIntentId = input.required<string>();
  /**
   * Supplies a name and a text when the stored answer has none, for example because it was not
   * found.
   */
  readonly blockData = input<{ isBlockEdit: boolean; blockData: FaqBlockData }>();

  protected readonly storedIntent = resource({
    // The id may start with a slash, which is removed: "/abc" becomes "abc". An empty id becomes
    // undefined, and a resource with undefined params doesn't run its loader, so a new answer
    // needs no request.
    params: () => this.editIntentId().replace(/^\//, '') || undefined,
    loader: async ({ params: editedId }) => {
      const allIntents = await this.bot.listIntents();
      // Throwing puts the resource into its error state, for which the template offers a retry.
      // Returning undefined instead would look like an answer that doesn't exist, and saving would
      // create a second one.
      if (!allIntents) throw new Error('The answers could not be read');
      // No match is not an error. The form then opens with the fallback values, and saving creates
      // an answer.
      return allIntents.find((intent) => intentId(intent) === editedId);
    },
  });
  /**
   * Set by the ionInput handler on the content element, which receives the events of the fields
   * inside it. Changes made by a click have to set it themselves.
   */
  protected readonly hasChanges = signal(false);
  /**
   * Checks hasValue first, because reading the value of a resource in its error state can throw.
   */
  private readonly loadedIntent = computed(() =>
    this.storedIntent.hasValue() ? this.storedIntent.value() : undefined,
  );
  /**
   * Prefers the stored name, then the one from the block. What the person types replaces it until
   * the loaded answer or the block data changes.
   */
  protected readonly displayName = linkedSignal(
    () => this.loadedIntent()?.displayName ?? this.blockData()?.blockData.displayName ?? '',
  );
  protected readonly phrases = linkedSignal(() => this.loadedIntent()?.trainingPhrases ?? []);
  /**
   * Only a missing text falls back to the block's data. A stored empty text is kept, because ??
   * doesn't replace empty strings.
   */
  protected readonly messageText = linkedSignal(
    () => this.loadedIntent()?.messages[0]?.text?.text[0] ?? this.blockData()?.blockData.messageText ?? '',
  );
  /**
   * Kept as the raw text, so that the person can pass through unsound JSON while typing.
   */
  protected readonly payload = linkedSignal(() => this.loadedIntent()?.messages[1]?.payload ?? '');
  protected readonly newPhrase = signal('');

  protected readonly jsonObject = computed(() => parseRichResponse(this.payload()));
  /**
   * A blank payload is fine, because the card is optional. Anything else has to be parsed
   * successfully.
   */
  protected readonly isPayloadValid = computed(() => !this.payload().trim() || !!this.jsonObject());
  /**
   * Waiting for the stored answer prevents saving with loadedIntent still empty, which would
   * create a new answer instead of updating the existing one. Either a text or a card is enough as
   * the answer.
   */
  protected readonly canSave = computed(() => {
    const isLoaded = !this.storedIntent.isLoading() && !this.storedIntent.error();
    const hasName = !!this.displayName().trim();
    const hasAnswer = !!this.messageText().trim() || !!this.jsonObject();
    return isLoaded && hasName && hasAnswer && this.isPayloadValid();
  });
  protected readonly cardActions = cardActions;
  protected readonly desktopCardActions = desktopCardActions;

  protected addPhrase(): void {
    const phrase = this.newPhrase().trim();
    // Enter in an empty field adds nothing. The same check lets save call this method without a
    // condition.
    if (!phrase) return;
    this.phrases.update((phrases) => [...phrases, phrase]);
    this.newPhrase.set('');
  }

  protected changePhrase(changedIndex: number, newPhrase: string): void {
    // Needs no call to hasChanges, because the typing that leads here has already set it through
    // the content element.
    this.phrases.update((phrases) =>
      phrases.map((phrase, index) => (index === changedIndex ? newPhrase : phrase)),
    );
  }

  protected removePhrase(removedIndex: number): void {
    this.phrases.update((phrases) => phrases.filter((_phrase, index) => index !== removedIndex));
    // A click on the remove button fires no ionInput event, so the change is marked here.
    this.hasChanges.set(true);
  }

  protected formatJSON(): void {
    const answer = this.jsonObject();
    // Runs when the field loses focus. Sound JSON is indented by two spaces, while unsound text
    // stays as typed so that it can be corrected.
    if (answer) {
      this.payload.set(JSON.stringify(answer, undefined, 2));
    }
  }

  protected readonly save = new Task(async () => {
    // Picks up a phrase that was typed but not yet added. This has to come before saveIntent,
    // which reads only the list.
    this.addPhrase();
    const savedIntent = await this.saveIntent();
    // Without a result the screen stays open and the person's input is kept.
    if (!savedIntent) return;

    // The id and name come from the saved answer, because a new answer has no id before that. The
    // text comes from the form.
    await this.close({
      intentId: intentId(savedIntent),
      displayName: savedIntent.displayName,
      messageText: this.messageText(),
    });
    void this.toasts.presentToast('chatBot.saved');
  });

  private saveIntent() {
    // The card is taken from the parsed object, not from the typed text, so its indentation isn't
    // sent.
    const richAnswer = this.jsonObject();
    // Phrases that were emptied while editing are still in the list, so they are dropped here.
    const phrases = this.phrases().filter((phrase) => phrase.trim());
    // Holds what both requests share. The text is left out, because creating takes it as an array
    // and updating as a single string. The card is sent as percent-encoded JSON: {"a":1} becomes
    // %7B%22a%22%3A1%7D. Without a card the field is an empty string.
    const fields: Omit<IntentSaveRequest, 'messageTexts'> = {
      displayName: this.displayName().trim(),
      trainingPhrasesParts: phrases.map((phrase) => ({ phrase })),
      payload: richAnswer ? encodeURIComponent(JSON.stringify(richAnswer)) : '',
      endInteraction: true,
      liveAgentHandoff: false,
    };
    // Whether to create or update depends on the answer that was found, not on the id from the
    // input.
    const loadedIntent = this.loadedIntent();
    const existingId = loadedIntent ? intentId(loadedIntent) : '';
    // If the answer was deleted in the meantime, it is created again.
    if (!existingId) return this.bot.createIntent({ ...fields, messageTexts: [this.messageText()] });
    return this.bot.updateIntent({ ...fields, intentId: existingId, messageTexts: this.messageText() });
  }
}
