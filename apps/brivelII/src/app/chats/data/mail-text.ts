import { Environment } from '@common/environment';
import { parseUrl } from '@common/parse-url';
import type { Attachment } from '@common/wire/chats';

/** The text of a mail for who reads it without markup. */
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

/** Where a mail leads for one of its files. */
export function linkOf({ contentData, sketchData, sessionData }: Attachment): { text: string; url: string } {
  const text = sketchData?.title || sessionData?.title || contentData?.title || 'Attachment';
  if (sketchData) return { text, url: onHost(Environment.mediaHost, sketchData.imageSource ?? '') };
  if (sessionData) return { text, url: onHost(Environment.clubFiles, sessionData.pdfUrl ?? '') };
  return { text, url: onHost(Environment.mediaStorage, contentData?.externalFilePath ?? '') };
}

/** What lies elsewhere is no file of the club, whatever its name says. */
function onHost(host: string, path: string): string {
  const isThere = parseUrl(path)?.host === new URL(host).host;
  return isThere ? path : `${host}/${path.replace(/^\/+/, '')}`;
}
