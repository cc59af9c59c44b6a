import { compress, type CompressionRequest } from './compress';

onmessage = async ({ data }: MessageEvent<CompressionRequest>) => {
  try {
    postMessage(await compress(data));
  } catch {
    postMessage(undefined);
  }
};
