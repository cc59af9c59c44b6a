import { compress, type Compression } from './compress';

onmessage = async ({ data }: MessageEvent<Compression>) => {
  try {
    postMessage(await compress(data));
  } catch {
    postMessage(undefined);
  }
};
