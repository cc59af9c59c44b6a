import type { Modal } from '@app/shared/modal.service';
import type { ContactLabel } from '@common/wire/contacts';
import type { ConversationInput } from './data/chat.service';

// What other areas may open here.

/** Names and pictures a new group. */
export const newGroupChat = undefined as
  Modal<{ contactLabel: ContactLabel | undefined }, ConversationInput> | undefined;
