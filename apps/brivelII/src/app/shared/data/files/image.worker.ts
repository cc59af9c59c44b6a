import type { ImageReply, ImageRequest } from './image-messages';

onmessage = async ({ data }: MessageEvent<ImageRequest>) => {
  const { url, direct, targetPath, rowRef } = data;
  const imageURL = direct && url.startsWith(direct.from) ? direct.to + url.slice(direct.from.length) : url;
  const reply: ImageReply = { url, imageURL, targetPath, rowRefRet: rowRef };
  try {
    const response = await fetch(imageURL);
    if (response.status === 200) {
      reply.blob = await response.blob();
    }
  } catch {
    // A reply without a `blob` means that the picture can't be loaded.
  }
  postMessage(reply);
};
