/*
 * Shows one prompt at a time about monthly payments, or nothing. Two services each say through an
 * observable whether they want a card, and a computed value merges both into one kind, which picks
 * the icon, the texts and what a tap opens. Each change of club is passed on for a new check.
 */
import { Component, computed, inject } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { ClubService } from '@app/session/data/club.service';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayPaymentService } from '../data/auto-pay-payment.service';
import { AutoPayService } from '../data/auto-pay.service';

/** A card above the newsfeed. It asks users to agree to monthly payments, or to add a card or direct debit for them. */
@Component({
  selector: 'app-auto-pay-card',
  imports: [ionic, TranslatePipe],
  template: `
    @if (promptType(); as kind) {
      <button type="button" class="card" (click)="openPrompt()">
        <ion-icon [name]="kind === 'agree' ? 'sync-outline' : 'card-outline'" aria-hidden="true" />
        <span>
          <b>{{ 'autoPay.card.' + kind + '.title' | translate }}</b>
          <span class="soft">{{ 'autoPay.card.' + kind + '.text' | translate }}</span>
        </span>
        <ion-icon name="chevron-forward" size="small" aria-hidden="true" />
      </button>
    }
  `,
  styles: `
    button {
      display: grid;
      grid-template-columns: auto 1fr auto;
      align-items: center;
      gap: var(--space-3);
      inline-size: 100%;
      text-align: start;
    }
    b {
      display: block;
      font: var(--text-name);
    }
  `,
})
export class AutoPayCardComponent {
  private readonly autoPay = inject(AutoPayService);
  private readonly clubs = inject(ClubService);
  private readonly autoPayPayment = inject(AutoPayPaymentService);

  /**
   * Both signals are undefined until their observable first emits, so no card shows before then.
   */
  private readonly showAutoPayCard = toSignal(this.autoPay.showNewsfeedCardObs);
  private readonly showAutoPayPaymentCard = toSignal(this.autoPayPayment.showNewsfeedCardObs);

  /**
   * The agreement goes first: while it is wanted, a missing payment method isn't mentioned.
   * 'hideCard' becomes undefined because the template shows the card for any non-empty string. The
   * kind is also part of the translation keys, so 'agree' reads `autoPay.card.agree.title`, and a
   * new kind needs texts of its own.
   */
  protected readonly promptType = computed(() => {
    if (this.showAutoPayCard()) return 'agree';
    const missingMethod = this.showAutoPayPaymentCard();
    return missingMethod === 'hideCard' ? undefined : missingMethod;
  });

  constructor() {
    this.clubs.currentClubChanges
      .pipe(takeUntilDestroyed())
      .subscribe((club) => void this.autoPay.checkClubAutoPay(club));
  }

  protected async openPrompt(): Promise<void> {
    const promptType = this.promptType();
    if (promptType === 'agree') {
      await this.autoPay.launchModal(this.clubs.getCurrentClub());
    } else {
      // Any kind but 'agree' and 'isAutoPayer' also ends here, and passes false.
      const isAutoPayer = promptType === 'isAutoPayer';
      await this.autoPayPayment.launchAlert(isAutoPayer);
    }
  }
}
