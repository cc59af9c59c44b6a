import { Component, effect, input, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** The delay in milliseconds before the message appears. By then, the loading indicator has disappeared. */
const PATIENCE = 5000;

/**
 * Explains above a disabled button that its request is still running, and that people needn't wait for it. Some
 * requests take long because the app never sends them twice.
 */
@Component({
  selector: 'app-late-answer',
  imports: [TranslatePipe],
  template: `
    @if (isLate()) {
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
  readonly waits = input.required<boolean>();

  protected readonly isLate = signal(false);

  constructor() {
    effect((onCleanup) => {
      if (!this.waits()) return;
      const timer = setTimeout(() => this.isLate.set(true), PATIENCE);
      onCleanup(() => {
        clearTimeout(timer);
        this.isLate.set(false);
      });
    });
  }
}
