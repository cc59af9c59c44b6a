/*
 * Holds the text of a comment while it is being written, and emits it trimmed when the form is
 * submitted. Typing writes to `commentText`, which feeds the value of the field, its growing and
 * the state of the button. The box does not send or empty anything itself: `sending` comes from
 * outside, and `commentText` is public so that other code can reset it.
 */
import { Component, ElementRef, input, output, signal, viewChild } from '@angular/core';
import { GrowsDirective } from '@app/shared/directives/grows.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { startsWithTag } from '../data/tagging';

@Component({
  selector: 'comment-input-box',
  imports: [ionic, GrowsDirective, TranslatePipe],
  template: `
    <form (submit)="$event.preventDefault(); submitComment()">
      <label>
        <span class="hidden">{{ label() | translate }}</span>
        <textarea
          #field
          rows="1"
          maxlength="2000"
          [placeholder]="label() | translate"
          [value]="commentText()"
          [appGrows]="commentText()"
          (input)="commentText.set(field.value)"
          (focus)="focused.emit()"
        ></textarea>
      </label>
      <button
        type="submit"
        [disabled]="!commentText().trim() || sending()"
        [attr.aria-label]="'Send' | translate"
      >
        <ion-icon name="arrow-up" />
      </button>
    </form>
  `,
  styles: `
    form {
      display: flex;
      align-items: end;
      gap: var(--space-2);
      padding: var(--space-2) var(--space-4);
    }
    label {
      flex: 1;
    }
    textarea {
      field-sizing: content;
      inline-size: 100%;
      min-block-size: var(--touch);
      max-block-size: 8em;
      padding: 9px var(--space-4);
      border: 0;
      border-radius: 22px;
      outline: 0;
      background: var(--page);
      box-shadow: inset 0 0 0 1px var(--line-strong);
      color: inherit;
      font: var(--text-body);
      resize: none;
    }
    textarea:focus {
      box-shadow: inset 0 0 0 2.5px var(--first-text);
    }
    button {
      display: grid;
      place-items: center;
      inline-size: var(--touch);
      block-size: var(--touch);
      border-radius: 50%;
      background: var(--club-first);
      box-shadow: inset 0 0 0 1.5px var(--first-edge);
      color: var(--on-first);
      font-size: 24px;
    }
    button:disabled {
      background: var(--sunk);
      box-shadow: none;
      color: var(--ink-soft);
    }
  `,
})
export class CommentInputBoxComponent {
  /**
   * A required view query throws when it is read before the view exists, so `focus()` and
   * `addMore()` can be called only after the first rendering.
   */
  private readonly field = viewChild.required<ElementRef<HTMLTextAreaElement>>('field');

  readonly label = input('home.newsfeed.comment.write');
  readonly sending = input(false);
  readonly postComment = output<string>();
  readonly focused = output<void>();
  readonly commentText = signal('');

  focus(): void {
    this.field().nativeElement.focus();
  }

  /** Adds an "@" before the text, so that the person can choose another member who may read the comment. */
  addMore(): void {
    const field = this.field().nativeElement;
    const text = this.commentText();
    if (!startsWithTag(text)) {
      // "hello" becomes "@ hello", where the space keeps the first word apart from the name to be
      // typed. For an empty text, `trimEnd` leaves just "@".
      const textWithTag = `@ ${text}`.trimEnd();
      this.commentText.set(textWithTag);
      // The field needs the text now, so that the cursor can be placed behind the "@".
      field.value = textWithTag;
    }
    field.focus();
    // Position 1 is directly behind the first character, so a name typed into "@ hello" lands
    // before the space. Text that already starts with a tag is kept, and the cursor goes to the
    // same place.
    field.setSelectionRange(1, 1);
  }

  protected submitComment(): void {
    const text = this.commentText().trim();
    // These are the same conditions as for the disabled button, but that changes only when the
    // view is refreshed. Checking the signals here also stops a submit that comes before then.
    if (text && !this.sending()) {
      this.postComment.emit(text);
    }
  }
}
