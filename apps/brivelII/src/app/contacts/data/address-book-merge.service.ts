import { Injectable } from '@angular/core';
import type { Contact } from '@common/wire/contacts';
import { mergeContacts } from './merge-contacts';

/** The message to the worker, which answers with `merged` and the same `callFunc`. */
export interface AddressBookMergeMessage {
  callFunc: 'cpStoreAndImage';
  contacts: Contact[];
  newContacts: Contact[];
}

interface Merge {
  message: AddressBookMergeMessage;
  resolve: (merged: Contact[]) => void;
  reject: (answer: unknown) => void;
}

/** How many contacts can be copied to the worker and back without a visible delay. */
const BATCH = 250;

/** Merges new contacts into the stored ones, in a worker if the browser supports it. */
@Injectable({ providedIn: 'root' })
export class AddressBookMergeService {
  private worker = startWorker();
  /** The oldest merge comes first, because the worker answers in this order. */
  private readonly running: Merge[] = [];

  constructor() {
    if (!this.worker) return;
    this.worker.onmessage = ({ data }) => {
      const merge = this.running.shift();
      if (data?.merged) {
        merge?.resolve(data.merged);
      } else {
        merge?.reject(data);
      }
    };
    this.worker.onerror = (error) => this.goOnWithout(error);
  }

  /**
   * Returns a new list in the order of the stored one, with new members at the end. Contacts without changes stay the
   * same objects.
   */
  async cpStoreAndImage(stored: readonly Contact[], incoming: readonly Contact[]): Promise<Contact[]> {
    if (!this.worker) return mergeContacts(stored, incoming);

    // Only contacts with changes are sent to the worker, a few at a time.
    const arriving = new Set(incoming.map((contact) => contact?.userAccountId));
    const changing = stored.filter((contact) => contact && arriving.has(contact.userAccountId));
    const merged = new Map<number, Contact>();
    for (let start = 0; start < changing.length; start += BATCH) {
      const contacts = changing.slice(start, start + BATCH);
      const ids = new Set(contacts.map(({ userAccountId }) => userAccountId));
      const newContacts = incoming.filter((contact) => contact && ids.has(contact.userAccountId));
      for (const contact of await this.mergeInWorker(contacts, newContacts)) {
        merged.set(contact.userAccountId, contact);
      }
    }
    return stored
      .filter(Boolean)
      .map((contact) => merged.get(contact.userAccountId) ?? contact)
      .concat(incoming.filter((contact) => contact && !merged.has(contact.userAccountId)));
  }

  private mergeInWorker(contacts: Contact[], newContacts: Contact[]): Promise<Contact[]> {
    const { worker } = this;
    if (!worker) return Promise.resolve(mergeContacts(contacts, newContacts));
    return new Promise((resolve, reject) => {
      const message: AddressBookMergeMessage = { callFunc: 'cpStoreAndImage', contacts, newContacts };
      this.running.push({ message, resolve, reject });
      worker.postMessage(message);
    });
  }

  private goOnWithout(error: ErrorEvent): void {
    console.error('The address book merges without its worker', error.message);
    this.worker?.terminate();
    this.worker = undefined;
    for (const { message, resolve } of this.running.splice(0)) {
      resolve(mergeContacts(message.contacts, message.newContacts));
    }
  }
}

function startWorker(): Worker | undefined {
  if (typeof Worker === 'undefined') {
    console.warn('book.worker says no worker');
    return undefined;
  }
  return new Worker(new URL('./address-book.worker', import.meta.url), {
    type: 'module',
    name: 'address-book-worker',
  });
}
