import { inject, Service } from '@angular/core';
import { ToastService } from '@app/platform/data/toast.service';
import { toastOnError } from '@app/session/data/toast-on-error';
import { WebsocketService } from '@app/session/data/websocket.service';
import { ModalService } from '@app/shared/modal.service';
import { ProductType } from '@common/product-type';
import type { EventFixture } from '@common/wire/events';
import type { Product } from '@common/wire/payments/products';
import { passView } from '../products.screens';
import { isInSalePeriod } from './offered-products';

export interface PassOptions {
  /** Shows the pass to a treasurer as members see it. It can't be bought there. */
  isPreview?: boolean;
  isFromNewsfeedPromo?: boolean;
  /** If the pass is opened from an event, the ids of the members who haven't paid for this event. */
  eventUsersNotPaid?: readonly number[] | undefined;
}

/** Shows passes. A pass is one product that includes several events. */
@Service()
export class PassService {
  private readonly modals = inject(ModalService);
  private readonly toasts = inject(ToastService);
  private readonly socket = inject(WebsocketService);

  /** Returns the passes that are on sale now. */
  filterForDisplay(products: readonly Product[] | undefined, now = Date.now()): Product[] {
    const passes = (products ?? []).filter(
      ({ stripeProductTypeId }) => stripeProductTypeId === ProductType.Pass,
    );
    return passes.filter((pass) => isInSalePeriod(pass, now));
  }

  /** Opens a pass in a modal. */
  async openPass(pass: Product, options: PassOptions = {}): Promise<void> {
    const { isPreview = false, isFromNewsfeedPromo = false, eventUsersNotPaid } = options;
    const inputs = { pass, previewFromProducts: isPreview, isFromNewsfeedPromo, eventUsersNotPaid };
    await this.modals.open(passView, inputs, { id: 'pass-modal-present' });
  }

  /** Returns the events of a pass by date, or an empty list if they can't be loaded. */
  async getLinkedPassEvents(stripeProductId: number): Promise<EventFixture[]> {
    const request = this.socket.request('productEventFixtures', { stripeProductId });
    const answer = await toastOnError(this.toasts, request);
    const events = (answer && answer.eventFixtures) || [];
    return events
      .filter(({ deletedDate }) => deletedDate === -1)
      .sort((event, otherEvent) => event.startDate - otherEvent.startDate);
  }
}
