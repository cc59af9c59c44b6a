import type { Modal } from '@app/shared/modal.service';
import type { Conversation } from '@common/wire/chats';

// What other areas may open here.

/** Asks how the person likes the app. Open it with `RatingService`. */
export const rating: Modal<{ conversation: Conversation }, void> = () =>
  import('./components/rating-modal.component').then((m) => m.RatingModalComponent);
