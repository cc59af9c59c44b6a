import { Component, effect, input, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** By then the loader is gone that held the screen. */
const PATIENCE = 5000;

/**
 * Stands above a button whose request may take a minute to be answered, since it is never sent twice. It says what the
 * greyed button waits for, and that nobody has to stay for it.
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
