/*
 * Shows a member's saved cards and lets the user add one, make one the default or delete one. The
 * `stripeCards` signal is filled in two ways: `loadCards` fetches the list at the start and after
 * a card is added, while the other changes use the list that comes back in the server's reply.
 * Adding a card also leads to an offer to use it for automatic payments, and deleting one reloads
 * those payments.
 */
import { Component, inject, input, OnInit, signal } from '@angular/core';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { SheetsService } from '@app/platform/data/sheets.service';
import { DateTimePipe } from '@app/platform/pipes/date-time.pipe';
import { LoadingStateComponent } from '@app/shared/components/loading-state.component';
import { ThrottleClickDirective } from '@app/shared/directives/throttle-click.directive';
import '@app/shared/icons';
import { ionic } from '@app/shared/ionic';
import { SafePipe } from '@app/shared/pipes/safe.pipe';
import type { StripeCard } from '@common/wire/payments/checkout';
import type { ClubRecord } from '@common/wire/session';
import { TranslatePipe } from '@ngx-translate/core';
import { AutoPayPaymentService } from '../../accounts/data/auto-pay-payment.service';
import { StripeAccountService } from '../../accounts/data/stripe-account.service';
import { cardName, hasExpired } from '../data/card-details';

/** Lists the saved cards of a member. */
@Component({
  selector: 'app-saved-cards',
  imports: [ionic, DateTimePipe, LoadingStateComponent, SafePipe, ThrottleClickDirective, TranslatePipe],
  templateUrl: './saved-cards.component.html',
  styleUrl: './payment-methods.css',
})
export class SavedCardsComponent implements OnInit {
  private readonly alerts = inject(AlertsService);
  private readonly autoPayPayment = inject(AutoPayPaymentService);
  private readonly language = inject(LanguageService);
  private readonly sheets = inject(SheetsService);
  private readonly cardAccounts = inject(StripeAccountService);

  readonly targetUserAccountId = input<number>();
  readonly currentUser = input.required<{ userAccountId: number }>();
  readonly currentClub = input.required<ClubRecord>();

  /** Undefined while the cards load. */
  protected readonly stripeCards = signal<StripeCard[] | undefined>(undefined);
  /**
   * Only `loadCards` sets this. A failed change to a card leaves it untouched.
   */
  protected readonly hasFailedLoading = signal(false);
  /**
   * A template can only reach members of its class, so the imported function is exposed here.
   */
  protected readonly hasExpired = hasExpired;
  /** The card brands for which the app has no picture. */
  protected readonly brandsWithoutPicture = signal<readonly string[]>([]);

  ngOnInit(): void {
    void this.loadCards();
  }

  protected async loadCards(): Promise<void> {
    this.hasFailedLoading.set(false);
    // Without a target id, the cards are those of `currentUser`.
    const ownerId = this.targetUserAccountId() ?? this.currentUser().userAccountId;
    const cards = await this.cardAccounts.getAccountDetails(ownerId);
    // An empty list is truthy, so having no cards isn't a failure. After a real failure, the cards
    // loaded earlier stay in place.
    this.hasFailedLoading.set(!cards);
    if (cards) {
      this.stripeCards.set(cards);
    }
  }

  protected async addCard(): Promise<void> {
    const customer = await this.cardAccounts.addNewStripeAccount();
    const isAdded = !!customer;
    // Without a customer in the answer, the list isn't loaded again and no offer follows.
    if (!isAdded) return;

    // The list is loaded before the offer, so the new card can already appear while the user is
    // deciding.
    await this.loadCards();
    await this.autoPayPayment.offerNewMethod('STRIPE');
  }

  protected async cardMenu(card: StripeCard): Promise<void> {
    // The answer is the key of the chosen option, `default` or `remove`. A card that is already
    // the default gets no text for the first one. Any other answer changes nothing.
    const choice = await this.sheets.ask(cardName(card), {
      default: card.defaultCard ? undefined : 'payments.details.makeDefault',
      remove: { text: 'payments.details.deleteCard', role: 'destructive' },
    });
    if (choice === 'default') {
      const reply = await this.cardAccounts.makeDefaultStripeCard(card.stripeCardId);
      this.showChangedCards(reply);
    }
    if (choice === 'remove') {
      await this.deleteCard(card);
    }
  }

  private async deleteCard(card: StripeCard): Promise<void> {
    // The question names the card by its type and last four digits, for example "Visa •••• 4242",
    // so that the user can tell similar cards apart.
    const question = this.language.text('payments.details.deleteCardQuestion', { card: cardName(card) });
    const isSure = await this.alerts.confirm(
      'payments.details.deleteCard',
      question,
      'payments.details.delete',
    );
    if (!isSure) return;

    const reply = await this.cardAccounts.deleteStripeCard(card.stripeCardId);
    // This has no effect if the request failed, but the automatic payments are reloaded in both
    // cases.
    this.showChangedCards(reply);
    await this.autoPayPayment.reloadPayments();
  }

  protected addBrandWithoutPicture(brand: string): void {
    // The signal needs a new array. Pushing to the old one would keep the same reference, and the
    // signal wouldn't report a change.
    this.brandsWithoutPicture.update((brands) => [...brands, brand]);
  }

  /**
   * Shows the cards that the server has returned after a change. If the request has failed, the list stays as it is.
   */
  private showChangedCards(reply: { stripeCards: StripeCard[] } | false): void {
    if (reply) {
      this.stripeCards.set(reply.stripeCards);
    }
  }
}
