import { inject, Injectable } from '@angular/core';
import type { ParamTarget } from '@app/chats/data/chat.service';
import { productsFor } from '@app/payments/invoices/data/product-choice';
import { ClubProductsService } from '@app/payments/products/data/club-products.service';
import { ToastService } from '@app/platform/data/toast.service';
import { ModalService, panel } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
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

  async open({ matchFee, tickets, uaId, spId }: ParamTarget): Promise<void> {
    const eventFixtureId = matchFee ?? tickets ?? 0;
    const event = this.events.find(eventFixtureId) ?? (await this.events.getEventFixture(eventFixtureId));
    const season = await this.cps.getCurrentClubSeason();
    if (!event || !season) return;
    const pending = this.utils.pendingUserAccountIds;
    this.utils.pendingUserAccountIds = [];
    const possibleProducts = await this.possible(event, spId);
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

  /** What the event sells; for a match that sells nothing yet the fee that the manager chooses. */
  private async possible(event: EventFixture, productId: number | undefined) {
    const ids = productId ? [productId] : (event.stripeProductIds ?? []);
    const isMatch = event.eventType === 'Fixture';
    const linked = ids.length ? await this.cps.getStripeProduct(ids) : [];
    if (linked.length || !isMatch) return isMatch ? linked.slice(0, 1) : linked;
    const products = await this.cps.getCurrentClubSeasonProducts();
    const fees = productsFor(products, ProductType.MatchFee, event);
    if (fees.length < 2) return fees;
    const chosen = await this.utils.openChooseProduct(ProductType.MatchFee, event);
    return fees.filter(({ stripeProductId }) => chosen?.stripeProductIds.includes(stripeProductId));
  }
}
