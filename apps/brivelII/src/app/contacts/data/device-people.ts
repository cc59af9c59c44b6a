import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import { parsePhone } from '@app/shared/data/phone-value';
import { normaliseForSearch } from '@app/shared/data/search-text';

/** Somebody who can be invited to the club. */
export interface PhoneContact {
  firstName: string;
  lastName: string;
  number: string;
  /** Whether an invitation can be sent to the number. */
  validNumber: boolean;
  /** Only set for people whose details were typed in. */
  email: string;
  selected: boolean;
  /** Why the person couldn't be invited. */
  refusal?: string;
}

/** Converts contacts of the device for an invitation. If a contact has several numbers, uses the first valid one. */
export function toPhoneContacts(contacts: readonly DeviceContact[], country: string): PhoneContact[] {
  return contacts.map((contact) => {
    const { name, phoneNumbers = [], displayName = '', nickname = '' } = contact;
    const nameOnDevice = displayName || name?.formatted || nickname;
    const [firstWord = '', ...otherWords] = nameOnDevice.trim().split(/\s+/);
    const validNumbers = phoneNumbers.flatMap(({ value }) => parsePhone(value, country) ?? []);
    return {
      firstName: name?.givenName || firstWord,
      lastName: name?.familyName || otherWords.join(' '),
      number: validNumbers[0]?.number ?? phoneNumbers[0]?.value ?? '',
      validNumber: validNumbers.length > 0,
      email: '',
      selected: false,
    };
  });
}

/** Finds contacts by their last name. */
export function searchDeviceContacts(contacts: readonly DeviceContact[], text: string): DeviceContact[] {
  const searchText = normaliseForSearch(text.trim());
  return contacts.filter(({ name }) => normaliseForSearch(name?.familyName ?? '').includes(searchText));
}
