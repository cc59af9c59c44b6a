import { inject, Injectable } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { passView } from '../products.screens';

/** Passes admit to several events. */
@Injectable({ providedIn: 'root' })
export class PassService {
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly wss = inject(WebsocketService);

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

  /** The next first; none when that can't be found out. */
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
