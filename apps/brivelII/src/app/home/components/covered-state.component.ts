import { Component, computed, inject, signal, ViewEncapsulation } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { ConnectionBannerService } from '../data/connection-banner.service';

/** Shows a problem with the connection on top of a modal. On phones, modals cover the banner that normally shows it. */
@Component({
  selector: 'app-covered-state',
  imports: [TranslatePipe],
  template: `@if (textKey(); as key) {
    <p role="status">{{ key | translate }}</p>
  }`,
  encapsulation: ViewEncapsulation.None,
  styles: `
    app-covered-state > p {
      display: none;
      position: fixed;
      inset: auto 0 calc(var(--ion-safe-area-bottom, 0px) + 80px);
      z-index: 30000;
      inline-size: max-content;
      max-inline-size: calc(100% - 2 * var(--space-4));
      margin-inline: auto;
      padding: var(--space-2) var(--space-4);
      border-radius: var(--radius-round);
      background: var(--ink);
      color: white;
      box-shadow: var(--shadow-float);
      font: var(--text-small);
      font-weight: 650;
      text-align: center;
      text-wrap: balance;
      pointer-events: none;
    }
    html:not(.wide):has(ion-modal.modal-default.show-modal) app-covered-state > p {
      display: block;
    }
  `,
  host: {
    '(window:ionModalWillPresent)': 'isCovered.set(true)',
    '(window:ionModalDidDismiss)': 'updateIsCovered()',
  },
})
export class CoveredStateComponent {
  private readonly status = toSignal(inject(ConnectionBannerService).status, { initialValue: '' as const });

  protected readonly isCovered = signal(false);

  protected readonly textKey = computed(() => {
    if (!this.isCovered()) return '';

    const status = this.status();
    // The announcement of an outage can wait until the modal is closed.
    const hasProblem = status !== '' && status !== 'scheduled';
    return hasProblem ? `offLine.${status}` : '';
  });

  /** Checks whether another modal is still open. It waits a moment, because the closed one still exists at first. */
  protected updateIsCovered(): void {
    setTimeout(() => {
      const openModal = document.querySelector('ion-modal.show-modal');
      this.isCovered.set(openModal !== null);
    });
  }
}
