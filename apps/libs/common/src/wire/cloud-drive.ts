/** A file in somebody's cloud drive, as the companion lists it. */
export interface DriveFile {
  id: string;
  name: string;
  /** Its MIME type. */
  type: string;
  size: number;
}
