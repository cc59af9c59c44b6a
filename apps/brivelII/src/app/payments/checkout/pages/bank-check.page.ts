/*
 * Shows the bank's page in a frame and polls the payment provider until there is a result, with
 * which it then closes itself. The timer and the page's destruction work together, so that polling
 * ends with the page.
 */
import { Component, DestroyRef, inject, input } from '@angular/core';
import { ModalHeadComponent } from '@app/shared/components/modal-head.component';
import { ionic } from '@app/shared/ionic';
import { ModalScreen } from '@app/shared/modal.service';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { IntentRequest } from '@common/card-provider';
import { TranslatePipe } from '@ngx-translate/core';
import { type CardOutcome, CardProviderService } from '../data/card-provider.service';

const CHECK_INTERVAL_MS = 1000;

/**
 * Shows the bank's own page, where the user confirms a payment. The bank's page doesn't report the result, so this
 * component asks the payment provider again and again.
 */
@Component({
  selector: 'app-bank-check',
  imports: [ionic, ModalHeadComponent, SafePipe, TranslatePipe],
  template: `
    <app-modal-head [title]="'cardEntry.bank' | translate" />
    <ion-content [scrollY]="false">
      <iframe [src]="address() | safe: 'resourceUrl'" [title]="'cardEntry.bank' | translate"></iframe>
    </ion-content>
  `,
  styles: `
    ion-content {
      --padding-start: 0;
      --padding-end: 0;
      --padding-top: 0;
      --padding-bottom: 0;
    }
    iframe {
      display: block;
      inline-size: 100%;
      block-size: 100%;
      border: 0;
    }
  `,
})
export class BankCheckPage extends ModalScreen<CardOutcome> {
  private readonly provider = inject(CardProviderService);

  readonly intent = input.required<IntentRequest>();
  readonly address = input.required<string>();

  constructor() {
    super();
    const destroyRef = inject(DestroyRef);
    // The first check waits for the interval too. By then `checkResult` is assigned and the
    // required input `intent` is set, which can't be read yet in the constructor.
    let timer = setTimeout(() => void checkResult(), CHECK_INTERVAL_MS);
    const checkResult = async () => {
      const outcome = await this.provider.checkIntent(this.intent());
      // An error ends the polling as well. Any other status without an error means asking again.
      const hasResult = outcome.status === 'completed' || !!outcome.error;
      // The user may have closed the page while the provider answered.
      const isPageOpen = !destroyRef.destroyed;
      if (hasResult) {
        await this.close(outcome);
      } else if (isPageOpen) {
        // Starts the next wait only after an answer, so checks never overlap, however slow the
        // provider is.
        timer = setTimeout(() => void checkResult(), CHECK_INTERVAL_MS);
      }
    };
    // Reads `timer` at the moment of destruction, so it cancels the latest one. A request already
    // under way isn't cancelled.
    destroyRef.onDestroy(() => clearTimeout(timer));
  }
}
