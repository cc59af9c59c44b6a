import { inject, Injectable } from '@angular/core';
import { EventFixtureService } from '@app/events/data/event-fixture.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { passView } from '../products.screens';

/** Passes admit to several events. */
@Injectable({ providedIn: 'root' })
export class PassService {
  private readonly events = inject(EventFixtureService);
  private readonly modals = inject(ModalService);

  /** Those that are on sale now. */
  filterForDisplay(products: readonly Product[] | undefined, now = Date.now()): Product[] {
    return (products ?? []).filter(
      ({ stripeProductTypeId, availableFromTimestamp: from, availableUntilTimestamp: until }) =>
        stripeProductTypeId === ProductType.Pass &&
        (from === -1 || from < now) &&
        (until === -1 || until > now),
    );
  }

  /** Shows a pass until it is closed; as a preview nothing can be bought. */
  async openPass(pass: Product, { isPreview = false, isFromNewsfeedPromo = false } = {}): Promise<void> {
    const inputs = { pass, previewFromProducts: isPreview, isFromNewsfeedPromo };
    await this.modals.open(passView, inputs, { id: 'pass-modal-present' });
  }

  /** The next first; none when that can't be found out. */
  async getLinkedPassEvents(stripeProductId: number): Promise<EventFixture[]> {
    const events = (await this.events.linkedPassEvents(stripeProductId)) || [];
    return events
      .filter(({ deletedDate }) => deletedDate === -1)
      .sort((one, other) => one.startDate - other.startDate);
  }
}
