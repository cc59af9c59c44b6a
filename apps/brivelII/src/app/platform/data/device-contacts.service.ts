import { inject, Injectable } from '@angular/core';
import { PlatformService } from './platform.service';

/** Somebody in the device's own address book. */
export interface DeviceContact {
  displayName?: string;
  name?: { formatted?: string; givenName?: string; familyName?: string };
  nickname?: string;
  emails?: { value: string }[];
  phoneNumbers?: { value: string }[];
  /** Address of the photo. */
  image?: string;
}

/** What a browser on a phone offers: the person picks in a window of its own. */
interface ContactPicker {
  select(
    properties: string[],
    options: { multiple: boolean },
  ): Promise<{ name?: string[]; tel?: string[]; email?: string[] }[]>;
}

/** The device's address book, as far as the person opens it to the app. */
@Injectable({ providedIn: 'root' })
export class DeviceContactsService {
  private readonly isNative = inject(PlatformService).isNative;
  private readonly picker = (navigator as Navigator & { contacts?: ContactPicker }).contacts;

  /** False on a desktop, which has no address book to offer. */
  readonly canRead = this.isNative || !!this.picker;
  /** The person has chosen already whom the app gets to see. */
  readonly isChoice = !this.isNative;

  /** Undefined when the person doesn't allow it. */
  async getContacts(): Promise<DeviceContact[] | undefined> {
    if (!this.isNative) return this.pick();

    const { Contacts } = await import('@capacitor-community/contacts');
    const { contacts: permission } = await Contacts.requestPermissions();
    if (permission === 'denied') return undefined;

    const { contacts } = await Contacts.getContacts({
      projection: { name: true, phones: true, emails: true, image: true },
    });
    return contacts.map(({ name, phones = [], emails = [], image }) => ({
      displayName: name?.display ?? undefined,
      name: { givenName: name?.given ?? undefined, familyName: name?.family ?? undefined },
      phoneNumbers: phones.flatMap(({ number }) => (number ? { value: number } : [])),
      emails: emails.flatMap(({ address }) => (address ? { value: address } : [])),
      image: image?.base64String ?? undefined,
    }));
  }

  private async pick(): Promise<DeviceContact[]> {
    try {
      const chosen = (await this.picker?.select(['name', 'tel', 'email'], { multiple: true })) ?? [];
      return chosen.map(({ name: [displayName = ''] = [], tel = [], email = [] }) => ({
        displayName,
        name: { formatted: displayName, familyName: displayName.split(' ').slice(1).join(' ') },
        phoneNumbers: tel.map((value) => ({ value })),
        emails: email.map((value) => ({ value })),
      }));
    } catch (error) {
      // Turning back is a failure to some browsers.
      console.debug('No contacts picked', error);
      return [];
    }
  }
}
