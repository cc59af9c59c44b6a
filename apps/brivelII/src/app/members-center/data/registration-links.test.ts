/*
 * Checks who is emailed a registration link and what that link holds, by running the real links
 * service against a simulated signed-in device. The helper answers the alerts, runs the progress
 * work itself and turns texts into their keys. Each test then takes members from the address book,
 * changes their relatives or the sending step, and reads the recorded requests and alert headers.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { parseRegistrationLink } from '@common/registration-link';
import type { Contact } from '@common/wire/contacts';
import type { TemplateMail } from '@common/wire/payments/invoices';
import { beforeEach, expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { RegistrationLinksService } from './registration-links.service';

beforeEach(() => vi.useFakeTimers());

/** Signs in an administrator who always chooses the same answer. */
async function administrator(role: string) {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  // Collects the alert headers in the order in which the alerts are created.
  const told: string[] = [];
  vi.spyOn(TestBed.inject(AlertsService), 'create').mockImplementation((async ({
    header,
  }: {
    header: string;
  }) => {
    told.push(header);
    return { present: async () => undefined, onDidDismiss: async () => ({ role }) };
  }) as never);
  // This loop goes on whatever a call to work returns, so stopping after a refusal has to come
  // from the callback itself.
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, items, work) => {
    for (const item of items) {
      await work(item);
    }
    return true;
  });
  // A text becomes its key, a space and the count, so a count of 1 ends in "sent 1". Without a
  // count, nothing follows the space.
  vi.spyOn(TestBed.inject(LanguageService), 'text').mockImplementation(
    (key, values) => `${key} ${String((values as { count?: number } | undefined)?.count ?? '')}`,
  );
  const book = TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  // Fake time doesn't move by itself, so six seconds are run here before the address book is read
  // synchronously.
  await vi.advanceTimersByTimeAsync(6000);
  const member = (name: string) =>
    book.getContactSync(device.world.personNamed(name).userAccountId) as Contact;
  // A function, so that each call reads the requests made up to then.
  const mails = () => device.asked('cmSmartEmail').map(({ fields }) => fields as unknown as TemplateMail);
  return { ...device, told, member, mails, links: TestBed.inject(RegistrationLinksService) };
}

it('sends adults their own link if their relative is only an emergency contact', async () => {
  const { member, mails, links } = await administrator('send');
  const wren = member('Wren Ito');
  const called = member('Bo Li').userAccountId;
  // Relatives are stored by address book and then by account id. This one has no guardian rights,
  // so Wren is treated as an adult who gets the email herself.
  const guardians = { [wren.addressBookId]: { [called]: { userAccountId: called, guardian: false } } };
  await links.askAndShareLink({ ...wren, guardians } as Contact);
  expect(mails().map(({ name }) => name)).toEqual(['Wren Ito']);
});

it('sends a child’s link to each guardian, with the child’s id in it', async () => {
  const { world, member, mails, links } = await administrator('send');
  const sami = member('Sami Haddad');
  const second = member('Bo Li').userAccountId;
  const guardians = {
    [sami.addressBookId]: {
      ...sami.guardians[sami.addressBookId],
      [second]: { userAccountId: second, guardian: true },
      [member('Wren Ito').userAccountId]: { userAccountId: 0, guardian: false },
    },
  };
  await links.askAndShareLink({ ...sami, guardians });
  expect(mails().map(({ name }) => name)).toEqual(expect.arrayContaining(['Noor Haddad', 'Bo Li']));
  // The check above allows extra names, so this one proves that Wren, who isn't a guardian here,
  // gets nothing.
  expect(mails()).toHaveLength(2);
  const [, path = ''] = /(\/reg\/.*)$/.exec(String(mails()[0]?.dataMap['theLink'])) ?? [];
  // The id must not be readable as a separate part of the path, although parsing the link gives it
  // back.
  expect(path.split(/\W/)).not.toContain(String(sami.userAccountId));
  const { userHash, ...whose } = parseRegistrationLink(path)!;
  expect(whose).toEqual({ club: 'saltmarsh', userAccountId: sami.userAccountId });
  expect(world.ownerOf(userHash)).toBe(0);
  expect(world.passFor(userHash)).toMatchObject({ ...whose, purpose: 'registration' });
});

it('stops at the first email that is refused, and counts only those that were sent', async () => {
  const { told, member, mails, links } = await administrator('send');
  const people = ['Noor Haddad', 'Wren Ito', 'Bo Li'].map(member);
  const send = vi.spyOn(links, 'sendLinkEmail');
  // Only two results are prepared. A third call would reach the real method, and both the call
  // count and the empty list of mails would show it.
  send.mockImplementationOnce(async () => true).mockImplementationOnce(async () => false);
  await links.confirmAndRemind([...people, { ...people[0]!, userAccountId: 7, email: '' }]);
  expect(send).toHaveBeenCalledTimes(2);
  expect(mails()).toHaveLength(0);
  // Two emails were tried and one was accepted, so the count is 1. Earlier headers are left out of
  // the comparison.
  expect(told.slice(-2)).toEqual(['registrationLink.chase.stopped', 'registrationLink.chase.sent 1']);
});
