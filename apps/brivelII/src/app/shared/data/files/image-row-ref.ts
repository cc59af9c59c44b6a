import type { StoreCollection, StoreRows, SubModelName } from '@app/session/data/store/schema';
import type { Attachment } from '@common/wire/chats';

/** The collections whose rows tell where the device's copy of their picture is. */
export type PictureCollection =
  StoreCollection.CONTACTS | StoreCollection.USER | StoreCollection.CLUBS | StoreCollection.CONVERSATIONS;

/** The row that a picture belongs to, and the field for the path of its copy. */
export interface ImageRowRef<C extends PictureCollection = PictureCollection> {
  collectionName: C;
  row: Partial<StoreRows[C]>;
  updateField: string;
  /** A message's attachment within its conversation. */
  subRow?: Attachment;
  subModelName?: SubModelName;
}
