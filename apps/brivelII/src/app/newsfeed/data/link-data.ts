import type { LinkPreview } from '@common/wire/chats';
import type { LinkData } from '@common/wire/newsfeed';

/** Finds the first web address in a text, without the punctuation that follows it. */
export function findFirstLink(text: string): string | undefined {
  const [firstUrl] = /(?<![\w.@-])(?:https?:\/\/|www\.)[^\s<>"]+/i.exec(text) ?? [];
  const withoutPunctuation = firstUrl?.replace(/[).,:;!?’”]+$/, '');
  return withoutPunctuation?.replace(/^www\./i, 'https://$&');
}

export function convertLinkPreview({ url, title, description, image, video }: LinkPreview): LinkData {
  return {
    title,
    description,
    requestedUrl: url,
    allMetaData: { ogImage: image ? [{ url: image }] : [], ogVideo: video ? [{ url: video }] : [] },
  };
}
