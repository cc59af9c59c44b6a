import type { ImageRowRef } from './image-row-ref';

export interface ImageRequest {
  url: string;
  targetPath: string;
  rowRef?: ImageRowRef;
  /** Addresses that begin with the one are fetched from the other. */
  direct?: { from: string; to: string };
}

export interface ImageReply {
  url: string;
  /** What was fetched. */
  imageURL: string;
  /** Missing when the picture can't be had. */
  blob?: Blob;
  targetPath: string;
  rowRefRet?: ImageRowRef;
}
