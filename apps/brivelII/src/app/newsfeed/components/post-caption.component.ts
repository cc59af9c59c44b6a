/*
 * Passes the text through bracket escaping and link creation before binding it as HTML. Length
 * alone decides whether the clamp and the button apply, and expanding lifts both.
 */
import { Component, computed, input, linkedSignal } from '@angular/core';
import { escapeTypedBrackets } from '@app/platform/data/markup';
import { LinkTextPipe } from '@app/shared/pipes/link-text.pipe';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * Counted in characters of the raw text: 280 are still shown in full, 281 are clamped to five
 * lines.
 */
const MAX_SHORT_LENGTH = 280;

/** The text of a post. A long text is shortened until somebody taps "more". */
@Component({
  selector: 'app-post-caption',
  imports: [LinkTextPipe, SafePipe, TranslatePipe],
  template: `
    <p
      class="linked"
      [class.short]="isLong() && !isExpanded()"
      [innerHTML]="markup() | linkText: 'b4r' | safe: 'html'"
    ></p>
    @if (isLong() && !isExpanded()) {
      <button type="button" (click)="showAll($event)">{{ 'home.newsfeed.more' | translate }}</button>
    }
  `,
  styles: `
    p {
      white-space: pre-line;
      overflow-wrap: anywhere;
    }
    .short {
      display: -webkit-box;
      -webkit-box-orient: vertical;
      -webkit-line-clamp: 5;
      overflow: hidden;
    }
    button {
      min-block-size: var(--touch);
      color: var(--first-text);
      font: var(--text-small);
      font-weight: 650;
    }
  `,
})
export class PostCaptionComponent {
  readonly text = input.required<string>();
  readonly showFull = input(false);

  /**
   * Must happen before the pipes in the template, which add markup of their own.
   */
  protected readonly markup = computed(() => escapeTypedBrackets(this.text()));
  /**
   * Starts from showFull and can be overwritten by a tap. A later change of showFull resets it.
   */
  protected readonly isExpanded = linkedSignal(() => this.showFull());
  protected readonly isLong = computed(() => this.text().length > MAX_SHORT_LENGTH);

  protected showAll(event: Event): void {
    // Expanding the text shouldn't also trigger a click handler around the caption.
    event.stopPropagation();
    this.isExpanded.set(true);
  }
}
