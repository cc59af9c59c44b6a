import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { passView } from '../products.screens';

/** Shows passes. A pass is one product that includes several events. */
@Injectable({ providedIn: 'root' })
export class PassService {
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

  /** Returns the passes that are on sale now. */
  filterForDisplay(products: readonly Product[] | undefined, now = Date.now()): Product[] {
    return (products ?? []).filter(
      ({ stripeProductTypeId, availableFromTimestamp: from, availableUntilTimestamp: until }) =>
        stripeProductTypeId === ProductType.Pass &&
        (from === -1 || from < now) &&
        (until === -1 || until > now),
    );
  }

  /** Opens a pass in a modal. In a preview, it can't be bought. */
  async openPass(
    pass: Product,
    {
      isPreview = false,
      isFromNewsfeedPromo = false,
      eventUsersNotPaid = undefined as readonly number[] | undefined,
    } = {},
  ): Promise<void> {
    const inputs = { pass, previewFromProducts: isPreview, isFromNewsfeedPromo, eventUsersNotPaid };
    await this.modals.open(passView, inputs, { id: 'pass-modal-present' });
  }

  /** Returns the events of a pass by date, or an empty list if they can't be loaded. */
  async getLinkedPassEvents(stripeProductId: number): Promise<EventFixture[]> {
    const answer = await toastOnError(
      this.toasts,
      this.wss.request('productEventFixtures', { stripeProductId }),
    );
    return ((answer && answer.eventFixtures) || [])
      .filter(({ deletedDate }) => deletedDate === -1)
      .sort((one, other) => one.startDate - other.startDate);
  }
}
