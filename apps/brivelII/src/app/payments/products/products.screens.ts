import type { Modal } from '@app/shared/modal.service';
import type { EventFixture } from '@common/wire/events';
import type { ClubSeason } from '@common/wire/payments/products';

// What other areas may open here.

/** A kind of product to begin with; without one the person chooses it. */
export type ProductInput =
  'membership' | 'matchFee' | 'ticket' | 'merchandise' | 'donation' | 'pass' | 'fine';

/** Makes a product, for an event if one is given. Offer it only where it is there. */
export const productEditor = undefined as
  Modal<{ productInput?: ProductInput; event?: Partial<EventFixture> }, void> | undefined;

/** Makes the club's first season, or another. */
export const seasonEditor = undefined as Modal<object, ClubSeason> | undefined;
