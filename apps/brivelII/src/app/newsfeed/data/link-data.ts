import type { LinkPreview } from '@common/wire/chats';
import type { LinkData } from '@common/wire/newsfeed';

/** Finds the first web address in a text, without the punctuation that follows it. */
export function findFirstLink(text: string): string | undefined {
  const [found] = /(?<![\w.@-])(?:https?:\/\/|www\.)[^\s<>"]+/i.exec(text) ?? [];
  const address = found?.replace(/[).,:;!?’”]+$/, '');
  return address?.replace(/^www\./i, (start) => `https://${start}`);
}

export function convertLinkPreview({ url, title, description, image, video }: LinkPreview): LinkData {
  return {
    title,
    description,
    requestedUrl: url,
    allMetaData: { ogImage: image ? [{ url: image }] : [], ogVideo: video ? [{ url: video }] : [] },
  };
}
