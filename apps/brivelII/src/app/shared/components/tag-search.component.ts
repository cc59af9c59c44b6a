import {
  Component,
  computed,
  ElementRef,
  inject,
  input,
  model,
  output,
  signal,
  viewChild,
} from '@angular/core';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { IonSearchbar } from '@ionic/angular/ion-searchbar';
import { TranslatePipe } from '@ngx-translate/core';

/** A suggested search word. If it ends with a colon, as in "team:", people have to type the rest. */
export interface TagSuggestion {
  value: string;
  /** An explanation, as a text or a translation key. */
  explanation?: string;
}

/** A search for several words. After Enter or a comma, the typed word becomes a tag. A tap on a tag changes it. */
@Component({
  selector: 'app-tag-search',
  imports: [ionic, TranslatePipe],
  template: `
    <ion-searchbar
      #field
      [placeholder]="placeholder() | translate"
      [value]="typedText()"
      (ionInput)="handleInput($event.detail.value ?? '')"
      (keydown.enter)="addTypedTag()"
      (ionFocus)="areSuggestionsOpen.set(true)"
    />
    @if (areSuggestionsOpen() && suggestions().length) {
      <!-- Keep the focus in the field when a suggestion is pressed. Otherwise the list would close before the click
           arrives. -->
      <ul class="card" (mousedown)="$event.preventDefault()">
        @if (suggestionsHeading()) {
          <li class="head">{{ suggestionsHeading() | translate }}</li>
        }
        @for (one of suggestions(); track one.value) {
          <li>
            <button type="button" (click)="selectSuggestion(one.value)">
              <strong>{{ one.value }}</strong>
              @if (one.explanation) {
                <small>{{ one.explanation | translate }}</small>
              }
            </button>
          </li>
        }
        @if (canHideSuggestions()) {
          <li>
            <button type="button" class="soft" (click)="suggestionsHidden.emit()">
              {{ 'paymentCentre.search.hide' | translate }}
            </button>
          </li>
        }
      </ul>
    }
    @if (tags().length) {
      <p>
        @for (tag of tags(); track tag) {
          <span class="chip" [class.keyword]="isKeyword()(tag)">
            <button type="button" (click)="editTag(tag); field.setFocus()">{{ tag }}</button>
            <button
              type="button"
              [attr.aria-label]="('paymentCentre.search.remove' | translate) + ' ' + tag"
              (click)="removeTag(tag)"
            >
              <ion-icon name="close" aria-hidden="true" />
            </button>
          </span>
        }
      </p>
    }
  `,
  host: {
    '(focusout)': 'closeSuggestionsOnFocusOut($event)',
    '(keydown.escape)': 'closeSuggestionsOnEscape($event)',
  },
  styles: `
    :host {
      position: relative;
      flex: 1 1 220px;
      display: block;
    }
    ion-searchbar {
      padding: 0;
    }
    ul {
      position: absolute;
      inset: calc(100% + 4px) 0 auto;
      z-index: 5;
      max-block-size: min(420px, 60vh);
      padding: var(--space-2);
      overflow-y: auto;
      box-shadow: var(--shadow-over, 0 8px 24px rgb(0 0 0 / 0.2));
    }
    li button {
      display: block;
      inline-size: 100%;
      min-block-size: var(--touch);
      padding: var(--space-1) var(--space-2);
      text-align: start;
    }
    li button:hover {
      background: var(--sunk);
      border-radius: var(--radius-control);
    }
    li.head {
      padding: var(--space-1) var(--space-2);
      color: var(--ink-soft);
      font: var(--text-note);
    }
    small {
      display: block;
      color: var(--ink-soft);
      font: var(--text-note);
    }
    p {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-2);
      padding-block-start: var(--space-2);
    }
    .keyword {
      box-shadow: inset 0 0 0 1px var(--first-text);
      color: var(--first-text);
    }
  `,
})
export class TagSearchComponent {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef);

  readonly tags = model.required<string[]>();
  /** The text in the field, which isn't a tag yet. */
  readonly typedText = model.required<string>();
  readonly placeholder = input.required<string>();
  readonly suggestions = input<readonly TagSuggestion[]>([]);
  /** The heading above the suggestions, as a translation key. */
  readonly suggestionsHeading = input('');
  /** Shows a button that hides the suggestions permanently. */
  readonly canHideSuggestions = input(false);
  readonly suggestionsHidden = output();
  /** Returns true for keywords, which look different from normal words. */
  readonly isKeyword = input<(tag: string) => boolean>(() => false);

  private readonly searchBar = viewChild<IonSearchbar>('field');
  protected readonly areSuggestionsOpen = signal(false);
  private readonly lowerCaseTags = computed(() => new Set(this.tags().map((tag) => tag.toLowerCase())));

  /** The suggestions stay open if the focus moves from the field to a suggestion. */
  protected closeSuggestionsOnFocusOut({ relatedTarget }: FocusEvent): void {
    const suggestionList = this.element.nativeElement.querySelector('ul');
    const isFocusInList = suggestionList?.contains(relatedTarget as Node | null);
    if (!isFocusInList) {
      this.areSuggestionsOpen.set(false);
    }
  }

  protected closeSuggestionsOnEscape(event: Event): void {
    if (!this.areSuggestionsOpen()) return;
    event.stopPropagation();
    // By default, the browser would also clear the field.
    event.preventDefault();
    this.areSuggestionsOpen.set(false);
  }

  /** Turns the typed or pasted text into tags, except for the part after the last comma. */
  protected handleInput(text: string): void {
    if (text) {
      this.areSuggestionsOpen.set(true);
    }
    const words = text.split(',');
    const unfinishedWord = words.pop() ?? '';
    this.addTags(words);
    this.typedText.set(unfinishedWord.trimStart());
  }

  protected addTypedTag(): void {
    this.addTags([this.typedText()]);
    this.setFieldText('');
    // Close the suggestions, because they cover the search results.
    this.areSuggestionsOpen.set(false);
  }

  protected selectSuggestion(suggestion: string): void {
    void this.searchBar()?.setFocus();
    const needsCompletion = suggestion.endsWith(':');
    if (needsCompletion) {
      this.setFieldText(`${suggestion} `);
      return;
    }

    this.addTags([suggestion]);
    this.setFieldText('');
    this.areSuggestionsOpen.set(false);
  }

  /** Also changes the input element itself, because people may type the next letter before Angular updates it. */
  private setFieldText(text: string): void {
    this.typedText.set(text);
    const searchBar = this.searchBar();
    if (!searchBar) return;

    searchBar.value = text;
    void searchBar.getInputElement().then((inputElement) => {
      inputElement.value = text;
    });
  }

  protected editTag(tag: string): void {
    this.removeTag(tag);
    this.addTags([this.typedText()]);
    this.typedText.set(tag);
  }

  protected removeTag(tag: string): void {
    this.tags.set(this.tags().filter((other) => other !== tag));
  }

  private addTags(texts: string[]): void {
    const uniqueTexts = new Set(texts.map((text) => text.trim()));
    const newTags = [...uniqueTexts].filter((text) => text && !this.lowerCaseTags().has(text.toLowerCase()));
    if (newTags.length) {
      this.tags.set([...this.tags(), ...newTags]);
    }
  }
}
