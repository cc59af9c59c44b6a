/*
 * Prepares charging people for an event: it finds the event and the current season, works out
 * which products come into question, and opens the page with them and the people to charge.
 * Depending on the event and its linked products, the manager is asked first. People picked
 * beforehand are handed over through `pendingUserAccountIds` of the utils service, which is
 * emptied here. A separate hint explains the page.
 */
import { inject, Injectable } from '@angular/core';
import type { ParamTarget } from '@app/chats/data/chat.service';
import { productsFor } from '@app/payments/invoices/data/product-choice';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalService, panel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { assignMatchFees } from '../events.screens';
import { EventFixtureUtilsService } from './event-fixture-utils.service';
import { EventFixtureService } from './event-fixture.service';

/** Opens the page on which people are charged for an event, with the price that most of them pay. */
@Injectable({ providedIn: 'root' })
export class MatchFeesService {
  private readonly events = inject(EventFixtureService);
  private readonly utils = inject(EventFixtureUtilsService);
  private readonly cps = inject(ClubProductsService);
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly alerts = inject(AlertsService);
  private seenHowTo = false;

  /**
   * The event's id comes in `matchFee` or `tickets`. An event that isn't known yet is loaded.
   * Without an event or a season this ends silently, and the pending people remain for a later
   * call.
   */
  async open({ matchFee, tickets, uaId, spId }: ParamTarget): Promise<void> {
    const eventFixtureId = matchFee ?? tickets ?? 0;
    const event = this.events.find(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    const season = await this.cps.getCurrentClubSeason();
    if (!event || !season) return;
    const pending = this.utils.pendingUserAccountIds;
    // Emptied before the questions below, so that people picked for this event can't turn up in a
    // later call if the manager stops here. This also happens when `uaId` names a single person
    // and the list isn't used.
    this.utils.pendingUserAccountIds = [];
    const possibleProducts = await this.possible(event, spId);
    // Undefined and an empty list get different messages: the first means that nothing was chosen,
    // the second that there is nothing to charge for.
    if (!possibleProducts) return this.toasts.presentToast('events.assignMatchFees.noneChosen');
    if (!possibleProducts.length) return this.toasts.presentToast('events.assignMatchFees.noProduct');
    await this.modals.open(
      assignMatchFees,
      {
        eventFixtureId,
        clubSeasonId: season.clubSeasonId,
        possibleProducts,
        targetUserAccountIds: uaId ? [uaId] : pending,
      },
      panel,
    );
  }

  /** Explains what to do there, to who comes from elsewhere. Once while the app runs. */
  async howTo({ eventType }: EventFixture): Promise<void> {
    if (this.seenHowTo) return;
    // Set before the alert is created, so that a second call in the meantime doesn't show another
    // one.
    this.seenHowTo = true;
    const alert = await this.alerts.create({
      header: `events.assignMatchFees.heading.${eventType}`,
      message: `events.assignMatchFees.howToMessage.${eventType}`,
      buttons: ['events.assignMatchFees.ok'],
    });
    await alert.present();
  }

  /**
   * What the event sells, first what most people pay; for a match that sells nothing yet the fee that the manager
   * chooses. Undefined when the manager turned back.
   */
  private async possible(event: EventFixture, productId: number | undefined) {
    // A product given by the caller replaces those linked to the event.
    const ids = productId ? [productId] : (event.stripeProductIds ?? []);
    const isMatch = event.eventType === 'Fixture';
    const linked = ids.length ? await this.cps.getStripeProduct(ids) : [];
    if (!isMatch && linked.length > 1) return this.askForUsual(linked);
    // A match with several linked products uses the first without asking. Other events without a
    // product end here with an empty list, because the club's match fees are only for matches.
    if (linked.length || !isMatch) return linked.slice(0, 1);
    const products = await this.cps.getCurrentClubSeasonProducts();
    const fees = productsFor(products, ProductType.MatchFee, event);
    // With one fee there is nothing to choose, and with none the empty list leads to the message
    // in `open()`.
    if (fees.length < 2) return fees;
    const chosen = await this.utils.openChooseProduct(ProductType.MatchFee, event);
    return fees.filter(({ stripeProductId }) => chosen?.stripeProductIds.includes(stripeProductId));
  }

  /** The chosen product goes to the front. */
  private async askForUsual(products: Product[]): Promise<Product[] | undefined> {
    const alert = await this.alerts.create({
      header: 'events.assignMatchFees.usual',
      message: 'events.assignMatchFees.usualExplain',
      inputs: products.map(({ title }, value) => ({ type: 'radio', label: title, value })),
      buttons: [
        { text: 'Cancel', role: 'cancel' },
        { text: 'Ok', role: 'ok' },
      ],
    });
    await alert.present();
    const { role, data } = await alert.onDidDismiss<{ values?: number }>();
    // The value is the index in `products`, so it is compared with undefined: 0 is a valid choice.
    // Confirming without a choice counts as cancelling.
    const usual = role === 'ok' && data?.values !== undefined && products[data.values];
    // Choosing index 1 of A, B, C gives B, A, C.
    return usual ? [usual, ...products.filter((product) => product !== usual)] : undefined;
  }
}
