import { Component, computed, inject, signal, ViewEncapsulation } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TranslatePipe } from '@ngx-translate/core';
import { ConnectionBannerService } from '../data/connection-banner.service';

/** On a phone a dialog covers the whole page, and with it the bar that says why nothing new arrives. */
@Component({
  selector: 'app-covered-state',
  imports: [TranslatePipe],
  template: `@if (text(); as text) {
    <p role="status">{{ text | translate }}</p>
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
    '(window:ionModalDidDismiss)': 'look()',
  },
})
export class CoveredStateComponent {
  private readonly status = toSignal(inject(ConnectionBannerService).status, { initialValue: '' as const });

  protected readonly isCovered = signal(false);

  protected readonly text = computed(() => {
    const status = this.isCovered() ? this.status() : '';
    // What is only announced can wait until the person is back at the page.
    return status && status !== 'scheduled' ? `offLine.${status}` : '';
  });

  /** There may be another under the one that goes, which is still there for a moment. */
  protected look(): void {
    setTimeout(() => this.isCovered.set(!!document.querySelector('ion-modal.show-modal')));
  }
}
