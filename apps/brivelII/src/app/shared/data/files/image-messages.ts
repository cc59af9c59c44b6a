import type { ImageRowRef } from './image-row-ref';

export interface ImageRequest {
  url: string;
  targetPath: string;
  rowRef?: ImageRowRef;
  /** Addresses that begin with `from` are loaded from `to` instead. */
  redirect?: { from: string; to: string };
}

export interface ImageReply {
  url: string;
  /** The address from which the picture was loaded. */
  imageURL: string;
  /** Undefined if the picture couldn't be loaded. */
  blob?: Blob;
  targetPath: string;
  rowRefRet?: ImageRowRef;
}
