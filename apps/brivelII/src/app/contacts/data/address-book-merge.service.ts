import { Service } from '@angular/core';
import type { Contact } from '@common/wire/contacts';
import { mergeContacts } from './merge-contacts';

/** The message to the worker. The worker's answer contains the merged contacts in `merged`. */
export interface AddressBookMergeMessage {
  callFunc: 'cpStoreAndImage';
  contacts: Contact[];
  newContacts: Contact[];
}

interface PendingMerge {
  message: AddressBookMergeMessage;
  resolve: (merged: Contact[]) => void;
  reject: (answer: unknown) => void;
}

/** How many contacts can be copied to the worker and back without a visible delay. */
const CONTACTS_PER_MESSAGE = 250;

/** Merges new contacts into the stored ones, in a worker if the browser supports it. */
@Service()
export class AddressBookMergeService {
  private worker = startWorker();
  /** The oldest merge comes first, because the worker answers in this order. */
  private readonly pendingMerges: PendingMerge[] = [];

  constructor() {
    if (!this.worker) return;

    this.worker.onmessage = ({ data }) => {
      const merge = this.pendingMerges.shift();
      if (data?.merged) {
        merge?.resolve(data.merged);
      } else {
        merge?.reject(data);
      }
    };
    this.worker.onerror = (error) => this.continueWithoutWorker(error);
  }

  /**
   * Updates the stored contacts, and adds new members at the end. Unchanged contacts stay the same objects, so they
   * aren't stored again.
   */
  async cpStoreAndImage(stored: readonly Contact[], incoming: readonly Contact[]): Promise<Contact[]> {
    if (!this.worker) return mergeContacts(stored, incoming);

    // Only contacts with changes are sent to the worker, a few at a time.
    const incomingIds = new Set(incoming.map((contact) => contact?.userAccountId));
    const contactsToChange = stored.filter((contact) => contact && incomingIds.has(contact.userAccountId));
    const changedContacts = new Map<number, Contact>();
    for (let start = 0; start < contactsToChange.length; start += CONTACTS_PER_MESSAGE) {
      const contacts = contactsToChange.slice(start, start + CONTACTS_PER_MESSAGE);
      const mergedBatch = await this.mergeInWorker(contacts, incoming);
      for (const contact of mergedBatch) {
        changedContacts.set(contact.userAccountId, contact);
      }
    }
    const mergedContacts = stored
      .filter(Boolean)
      .map((contact) => changedContacts.get(contact.userAccountId) ?? contact);
    const newMembers = incoming.filter((contact) => contact && !changedContacts.has(contact.userAccountId));
    return [...mergedContacts, ...newMembers];
  }

  /** Updates some of the stored contacts in the worker. `incoming` may also contain other members. */
  private mergeInWorker(contacts: Contact[], incoming: readonly Contact[]): Promise<Contact[]> {
    const ids = new Set(contacts.map(({ userAccountId }) => userAccountId));
    const newContacts = incoming.filter((contact) => contact && ids.has(contact.userAccountId));
    const { worker } = this;
    if (!worker) return Promise.resolve(mergeContacts(contacts, newContacts));

    return new Promise((resolve, reject) => {
      const message: AddressBookMergeMessage = { callFunc: 'cpStoreAndImage', contacts, newContacts };
      this.pendingMerges.push({ message, resolve, reject });
      worker.postMessage(message);
    });
  }

  private continueWithoutWorker(error: ErrorEvent): void {
    console.error('The address book merges without its worker', error.message);
    this.worker?.terminate();
    this.worker = undefined;
    const unfinishedMerges = this.pendingMerges.splice(0);
    for (const { message, resolve } of unfinishedMerges) {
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
