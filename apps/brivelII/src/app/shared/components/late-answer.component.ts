import { Component, effect, input, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** The message appears after this time, when the loading indicator has disappeared. */
const MESSAGE_DELAY_MS = 5000;

/**
 * Explains above a disabled button that its request is still running, and that people can leave the page in the
 * meantime. The app sends some requests only once, such as payments. If the connection is poor, their answer can take
 * long.
 */
@Component({
  selector: 'app-late-answer',
  imports: [TranslatePipe],
  template: `
    @if (isMessageVisible()) {
      <p role="status">{{ 'shared.lateAnswer' | translate }}</p>
    }
  `,
  styles: `
    p {
      margin-block-end: var(--space-3);
      text-align: center;
      text-wrap: balance;
    }
  `,
})
export class LateAnswerComponent {
  readonly isWaiting = input.required<boolean>();

  protected readonly isMessageVisible = signal(false);

  constructor() {
    effect((onCleanup) => {
      if (!this.isWaiting()) return;
      const timer = setTimeout(() => this.isMessageVisible.set(true), MESSAGE_DELAY_MS);
      onCleanup(() => {
        clearTimeout(timer);
        this.isMessageVisible.set(false);
      });
    });
  }
}
