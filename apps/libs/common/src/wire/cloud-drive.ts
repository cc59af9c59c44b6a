/** A file in somebody's cloud drive. */
export interface DriveFile {
  id: string;
  name: string;
  /** The MIME type. */
  type: string;
  size: number;
}
