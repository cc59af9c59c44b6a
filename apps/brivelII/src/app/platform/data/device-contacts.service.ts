import { inject, Service } from '@angular/core';
import type { ContactPayload } from '@capacitor-community/contacts';
import { PlatformService } from './platform.service';

/** A person in the device's own address book. */
export interface DeviceContact {
  displayName?: string;
  name?: { formatted?: string; givenName?: string; familyName?: string };
  nickname?: string;
  emails?: { value: string }[];
  phoneNumbers?: { value: string }[];
  /** The photo's address. */
  image?: string;
}

/** The contact picker of mobile browsers, in which the person chooses contacts. */
interface ContactPicker {
  select(properties: string[], options: { multiple: boolean }): Promise<PickedContact[]>;
}

interface PickedContact {
  name?: string[];
  tel?: string[];
  email?: string[];
}

/** Reads contacts from the device's address book, if the person allows it. */
@Service()
export class DeviceContactsService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly picker = (navigator as Navigator & { contacts?: ContactPicker }).contacts;

  /** False in browsers without a contact picker, such as those on a desktop. */
  readonly canReadContacts = this.isNative || !!this.picker;
  /**
   * In a browser, the person chooses the contacts in a picker, so all returned contacts are wanted. A phone returns its
   * whole address book.
   */
  readonly isAlreadySelected = !this.isNative;

  /** Returns undefined if the person refuses access. */
  async getContacts(): Promise<DeviceContact[] | undefined> {
    if (!this.isNative) return this.openContactPicker();

    const { Contacts } = await import('@capacitor-community/contacts');
    const { contacts: permission } = await Contacts.requestPermissions();
    if (permission === 'denied') return undefined;

    const { contacts } = await Contacts.getContacts({
      projection: { name: true, phones: true, emails: true, image: true },
    });
    return contacts.map(fromNativeContact);
  }

  private async openContactPicker(): Promise<DeviceContact[]> {
    try {
      const pickedContacts = await this.picker?.select(['name', 'tel', 'email'], { multiple: true });
      return (pickedContacts ?? []).map(fromPickedContact);
    } catch (error) {
      // Some browsers throw an error if the person cancels.
      console.debug('No contacts picked', error);
      return [];
    }
  }
}

function fromPickedContact({ name = [], tel = [], email = [] }: PickedContact): DeviceContact {
  const [displayName = ''] = name;
  const [, ...familyNames] = displayName.split(' ');
  return {
    displayName,
    name: { formatted: displayName, familyName: familyNames.join(' ') },
    phoneNumbers: tel.map((value) => ({ value })),
    emails: email.map((value) => ({ value })),
  };
}

function fromNativeContact({ name, phones = [], emails = [], image }: ContactPayload): DeviceContact {
  return {
    displayName: name?.display ?? undefined,
    name: { givenName: name?.given ?? undefined, familyName: name?.family ?? undefined },
    phoneNumbers: phones.flatMap(({ number }) => (number ? { value: number } : [])),
    emails: emails.flatMap(({ address }) => (address ? { value: address } : [])),
    image: image?.base64String ?? undefined,
  };
}
