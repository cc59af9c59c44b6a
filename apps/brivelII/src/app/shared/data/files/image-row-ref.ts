import type { StoreCollection, StoreRows, SubModelName } from '@app/session/data/store/schema';
import type { Attachment } from '@common/wire/chats';

/** The collections whose records store the path of a picture's copy on the device. */
export type PictureCollection =
  StoreCollection.CONTACTS | StoreCollection.USER | StoreCollection.CLUBS | StoreCollection.CONVERSATIONS;

/** The record to which a picture belongs, and the field for the path of its copy. */
export interface ImageRowRef<C extends PictureCollection = PictureCollection> {
  collectionName: C;
  row: Partial<StoreRows[C]>;
  updateField: string;
  /** The attachment to which the picture belongs, if the record is a chat. */
  subRow?: Attachment;
  subModelName?: SubModelName;
}
