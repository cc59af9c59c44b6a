import type { Dated, FolderFile } from '@app/club-folders/data/folder.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { Environment } from '@common/environment';
import type { Attachment } from '@common/wire/chats';
import type { SessionFolder } from '@common/wire/club-folders';
import { attachmentOf } from './club-document';
import { pageLink } from './link-targets';
import { typedText } from './message-text';

/** A page of the app. */
export interface QuickLink {
  isQuickLink: true;
  title: string;
  /** Begins with "/app". */
  helpLink: string;
  /** Above 0 for what members shouldn't miss. */
  priority?: number;
}

type SharedFolder = Pick<SessionFolder, 'folderName' | 'sessionFolderId'>;
type SharedFile = FolderFile & Dated & { width?: number; height?: number };

/** What an area shares with members. */
export type SharingItem = SharedFolder | SharedFile | QuickLink;

const isLink = (item: SharingItem): item is QuickLink => 'isQuickLink' in item;
const isFolder = (item: SharingItem): item is SharedFolder => 'folderName' in item;

/** How it looks to who shares it; nothing for a link. */
export function cardOf(item: SharingItem) {
  if (isLink(item)) return undefined;
  if (isFolder(item)) return { title: item.folderName, icon: 'folder-outline' };
  const { title, madeDateDisplay: date, width = 0, height = 0 } = item;
  const picture = 'imageSource' in item && item.imageSource ? toMediaUrl(item.imageSource) : undefined;
  return { title, date, picture, icon: 'document-outline', isPortrait: !!height && width <= height };
}

/** A file goes along with the message. */
export function sharedFiles(item: SharingItem | undefined): Attachment[] {
  return item && !isLink(item) && !isFolder(item) ? [attachmentOf(item)] : [];
}

/** What the message says of it, as markup. `text` gives the words in the sender's language. */
export function sharingText(
  item: SharingItem,
  sender: string,
  text: (key: 'folder' | 'file' | 'link' | 'important', values: Record<string, string>) => string,
): string {
  if (isFolder(item)) {
    const path = `/app/club/documents/${item.sessionFolderId}`;
    // Who reads a copy by mail needs the address.
    const link = pageLink(path, `${Environment.webHost}${path}`);
    return `${typedText(text('folder', { sender, title: item.folderName }))} <b>${link}</b>`;
  }
  if (!isLink(item)) return typedText(text('file', { sender, title: item.title }));
  const { helpLink, title, priority = 0 } = item;
  const words = typedText(text(priority > 0 ? 'important' : 'link', { sender, title }));
  return `${words} ${pageLink(helpLink, title)}`;
}
