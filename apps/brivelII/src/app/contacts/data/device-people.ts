import type { DeviceContact } from '@app/platform/data/device-contacts.service';
import { parsePhone } from '@app/shared/data/phone-value';
import { normaliseForSearch } from '@app/shared/data/search-text';

/** Somebody who may be invited. */
export interface PhoneContact {
  firstName: string;
  lastName: string;
  number: string;
  /** The number can take an invitation. */
  validNumber: boolean;
  /** Of who was typed in, where there is no number. */
  email: string;
  selected: boolean;
  /** Why they could not be invited. */
  refusal?: string;
}

/** People of the device's address book, with the first of their numbers that can be dialled from the club. */
export function phoneContacts(contacts: readonly DeviceContact[], country: string): PhoneContact[] {
  return contacts.map((contact) => {
    const { name, phoneNumbers = [], displayName = '', nickname = '' } = contact;
    const whole = displayName || name?.formatted || nickname;
    const [first = '', ...others] = whole.trim().split(/\s+/);
    const numbers = phoneNumbers.flatMap(({ value }) => parsePhone(value, country) ?? []);
    const number = numbers[0]?.number ?? phoneNumbers[0]?.value ?? '';
    return {
      firstName: name?.givenName || first,
      lastName: name?.familyName || others.join(' '),
      number,
      validNumber: numbers.length > 0,
      email: '',
      selected: false,
    };
  });
}

/** By last name, as an address book is sorted. */
export function searchDeviceContacts(contacts: readonly DeviceContact[], text: string): DeviceContact[] {
  const wanted = normaliseForSearch(text.trim());
  return contacts.filter(({ name }) => normaliseForSearch(name?.familyName ?? '').includes(wanted));
}
