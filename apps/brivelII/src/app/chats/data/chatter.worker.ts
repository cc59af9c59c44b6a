/// <reference lib="webworker" />
import type { MergeRequest } from './chat-merge-worker.service';
import { mergeMessages } from './message-merge';

addEventListener(
  'message',
  ({ data: { method, uuid, newVersions, existing } }: MessageEvent<MergeRequest>) => {
    postMessage({ method, uuid, merged: mergeMessages(newVersions, existing) });
  },
);
