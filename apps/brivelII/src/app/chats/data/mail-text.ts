import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import type { Attachment } from '@common/wire/chats';

/** Converts an email to plain text, for readers whose mail program doesn't show HTML. */
export function htmlToText(markup: string): string {
  return markup
    .replace(/<(style|script)\b[^>]*>[\s\S]*?<\/\1\s*>/gi, '')
    .replace(/<\/(?:div|li|ul|p)>|<br\s*\/?>/gi, '\n')
    .replace(/<li>/gi, '  *  ')
    .replace(/<[^>]*>/g, '')
    .replace(/&nbsp;/g, ' ')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&amp;/g, '&');
}

/** The title and URL of an attachment, for the link in an email. */
export function attachmentLink(attachment: Attachment): { text: string; url: string } {
  const { contentData, sketchData, sessionData } = attachment;
  const text = sketchData?.title || sessionData?.title || contentData?.title || 'Attachment';
  if (sketchData) return { text, url: urlOnHost(Environment.mediaHost, sketchData.imageSource ?? '') };
  if (sessionData) return { text, url: urlOnHost(Environment.clubFiles, sessionData.pdfUrl ?? '') };
  return { text, url: urlOnHost(Environment.mediaStorage, contentData?.externalFilePath ?? '') };
}

/** Makes sure that a link leads to our own host, even if the path contains another URL. */
function urlOnHost(host: string, path: string): string {
  const isOnHost = parseUrl(path)?.host === new URL(host).host;
  return isOnHost ? path : `${host}/${path.replace(/^\/+/, '')}`;
}
