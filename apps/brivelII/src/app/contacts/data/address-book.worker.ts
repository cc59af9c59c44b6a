/// <reference lib="webworker" />
import type { AddressBookMergeMessage } from './address-book-merge.service';
import { mergeContacts } from './merge-contacts';

addEventListener('message', ({ data }: MessageEvent<AddressBookMergeMessage>) => {
  const { callFunc, contacts, newContacts } = data;
  // Messages with any other `callFunc` get no answer, so a sender that waits for one would keep
  // waiting.
  if (callFunc === 'cpStoreAndImage') {
    postMessage({ merged: mergeContacts(contacts, newContacts), callFunc });
  }
});
