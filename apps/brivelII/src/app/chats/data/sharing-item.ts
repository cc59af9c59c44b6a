import type { FileDate, FolderFile } from '@app/club-folders/data/folder.service';
import { toMediaUrl } from '@app/platform/data/urls';
import { pageLink } from '@app/shared/data/app-links';
import { Environment } from '@common/environment';
import type { Attachment } from '@common/wire/chats';
import type { SessionFolder } from '@common/wire/club-folders';
import { toAttachment } from './club-document';
import { escapeTypedText } from './message-text';

export interface QuickLink {
  isQuickLink: true;
  title: string;
  /** The path of the page, beginning with "/app". */
  helpLink: string;
  /** Above 0 if the link is important. */
  priority?: number;
}

type SharedFolder = Pick<SessionFolder, 'folderName' | 'sessionFolderId'>;
type SharedFile = FolderFile & FileDate & { width?: number; height?: number };

/** Something from the app that can be shared with members. */
export type SharingItem = SharedFolder | SharedFile | QuickLink;

const isQuickLinkItem = (item: SharingItem): item is QuickLink => 'isQuickLink' in item;
const isFolderItem = (item: SharingItem): item is SharedFolder => 'folderName' in item;

/** What the composer shows of the shared item. Undefined for a link. */
export function previewOfItem(item: SharingItem) {
  if (isQuickLinkItem(item)) return undefined;
  if (isFolderItem(item)) return { title: item.folderName, icon: 'folder-outline' };

  const { title, madeDateDisplay, width = 0, height = 0 } = item;
  const imageSource = 'imageSource' in item ? item.imageSource : undefined;
  return {
    title,
    date: madeDateDisplay,
    picture: imageSource ? toMediaUrl(imageSource) : undefined,
    icon: 'document-outline',
    isPortrait: height > 0 && width <= height,
  };
}

/** The attachments of the message. Only files are attached, but not folders or links. */
export function itemAttachments(item: SharingItem | undefined): Attachment[] {
  const isFile = item && !isQuickLinkItem(item) && !isFolderItem(item);
  return isFile ? [toAttachment(item)] : [];
}

/** The text of the message, as HTML. `translate` returns a text in the sender's language. */
export function sharingText(
  item: SharingItem,
  sender: string,
  translate: (key: 'folder' | 'file' | 'link' | 'important', values: Record<string, string>) => string,
): string {
  if (isFolderItem(item)) {
    const path = `/app/club/documents/${item.sessionFolderId}`;
    const text = escapeTypedText(translate('folder', { sender, title: item.folderName }));
    // Shows the full URL, because members may read a copy by email.
    return `${text} <b>${pageLink(path, `${Environment.webHost}${path}`)}</b>`;
  }
  if (isQuickLinkItem(item)) {
    const { helpLink, title, priority = 0 } = item;
    const text = escapeTypedText(translate(priority > 0 ? 'important' : 'link', { sender, title }));
    return `${text} ${pageLink(helpLink, title)}`;
  }
  return escapeTypedText(translate('file', { sender, title: item.title }));
}
