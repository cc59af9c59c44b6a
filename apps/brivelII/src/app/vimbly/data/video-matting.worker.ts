/// <reference lib="webworker" />
import { Matting, type MattingRequest } from './matting';

const folder = './assets/vimbly/video-matting/';
const matting = new Matting(folder, `${folder}model/model.json`);

addEventListener('message', ({ data }: MessageEvent<MattingRequest>) => {
  matting.handleRequest(data).then(
    (reply) => postMessage(reply),
    // There is no reply after an error. The caller stops waiting after a timeout.
    (error: unknown) => console.error('The picture was not cut out', error),
  );
});
