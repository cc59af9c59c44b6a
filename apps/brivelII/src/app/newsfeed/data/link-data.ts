import type { LinkPreview } from '@common/wire/chats';
import type { LinkData } from '@common/wire/newsfeed';

/** The first page to which a text links; what ends the sentence is no part of its address. */
export function linkIn(text: string): string | undefined {
  const [found] = /(?<![\w.@-])(?:https?:\/\/|www\.)[^\s<>"]+/i.exec(text) ?? [];
  const address = found?.replace(/[).,:;!?’”]+$/, '');
  return address?.replace(/^www\./i, (start) => `https://${start}`);
}

export function linkDataFrom({ url, title, description, image, video }: LinkPreview): LinkData {
  return {
    title,
    description,
    requestedUrl: url,
    allMetaData: { ogImage: image ? [{ url: image }] : [], ogVideo: video ? [{ url: video }] : [] },
  };
}
