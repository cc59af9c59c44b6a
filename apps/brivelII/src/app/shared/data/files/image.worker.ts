import type { ImageReply, ImageRequest } from './image-messages';

onmessage = async ({ data }: MessageEvent<ImageRequest>) => {
  const { url, redirect, targetPath, rowRef } = data;
  const imageURL =
    redirect && url.startsWith(redirect.from) ? redirect.to + url.slice(redirect.from.length) : url;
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
