/// <reference lib="webworker" />
import type { MergeAnswer, MergeRequest } from './chat-merge-worker.service';
import { mergeMessages } from './message-merge';

addEventListener('message', ({ data }: MessageEvent<MergeRequest>) => {
  const { method, uuid, newMessages, existingMessages } = data;
  const merged = mergeMessages(newMessages, existingMessages);
  // The answer repeats the request's method and uuid, so that it can be matched to the request
  // that caused it.
  postMessage({ method, uuid, merged } satisfies MergeAnswer);
});
