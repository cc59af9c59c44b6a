/*
 * Checks when PublishedPeopleService asks the user about a post and when it lets the post through
 * without a question. Three tests sign in on a test device and use its address book, while one
 * stubs the services to control a single contact. AlertsService.confirm is replaced in each test,
 * so the answer is fixed and the calls can be counted. The members have to be loaded before a test
 * picks contacts from the address book.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { LanguageService } from '@app/platform/data/language.service';
import { RightsService } from '@app/session/data/rights.service';
import { isDeletedMember } from '@common/members';
import type { Contact } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { signIn } from '../../../../../server/src/testing/device';
import { PublishedPeopleService, refusesPublication } from './published-people.service';

it('asks once for each post about people who do not want to be published or have left the club', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const members = book.getViewAddressBook().filter((contact) => !isDeletedMember(contact));
  const refused = members.find(refusesPublication)!;
  const [gone, other] = members.filter(
    ({ address, userAccountId }) => address?.publicationConsent && userAccountId !== device.userAccountId,
  );
  expect(await book.markAsDeleted(gone!.userAccountId)).toBeTruthy();

  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  const people = TestBed.inject(PublishedPeopleService);
  const ids = [refused, gone!, other!].map(({ userAccountId }) => userAccountId);
  // This person raises no concern, so nothing is remembered for post 7, not even that they were
  // checked.
  expect(await people.confirmPublication([other!.userAccountId], { vimblyPostId: 7 })).toBe(true);
  expect(confirm).not.toHaveBeenCalled();
  expect(await people.confirmPublication(ids, { vimblyPostId: 7 })).toBe(true);
  // The first warning becomes the title and the rest go into the text. People who refuse come
  // before former members, so "header" is the title and the text runs from "gone" to "ask".
  expect(confirm.mock.calls[0]?.slice(0, 2)).toEqual([
    expect.stringMatching(/header$/),
    expect.stringMatching(/gone\..*ask$/),
  ]);
  // Sharing a generated post doesn't ask again, but another post does.
  await people.confirmPublication(ids, { vimblyPostId: 7, isSharing: true });
  expect(confirm).toHaveBeenCalledTimes(1);
  // Confirmed members are stored by post id, so the answer for post 7 doesn't count for post 8.
  await people.confirmPublication(ids, { vimblyPostId: 8 });
  expect(confirm).toHaveBeenCalledTimes(2);

  // Another person on the post withdraws their consent later.
  const known = book.getContactSync.bind(book);
  // The original method was bound before this spy replaces it. Calling book.getContactSync in here
  // would call the spy again without end.
  vi.spyOn(book, 'getContactSync').mockImplementation((id) => {
    const contact = known(id);
    const isOther = contact && id === other!.userAccountId;
    // Returns a copy, so the contact in the address book keeps its consent.
    return isOther ? { ...contact, address: { ...contact.address, publicationConsent: false } } : contact;
  });
  // Post 7 remembers only the two people named in its question. The third is therefore looked up
  // again, now refuses, and causes the third call.
  expect(await people.confirmPublication(ids, { vimblyPostId: 7, isSharing: true })).toBe(true);
  expect(confirm).toHaveBeenCalledTimes(3);
});

it('asks about somebody who has withdrawn their consent since the app was opened', async () => {
  const device = await signIn('Gwenllian Prys-Abercrombie');
  device.enter('saltmarsh');
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const { userAccountId } = book
    .getViewAddressBook()
    .find((contact) => contact.address.publicationConsent && !isDeletedMember(contact))!;
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const people = TestBed.inject(PublishedPeopleService);
  // The mocked answer is false, so true can only mean that no question was asked. Without a post
  // id, nothing would be remembered either.
  expect(await people.confirmPublication([userAccountId])).toBe(true);

  const place = device.world.membership('saltmarsh', userAccountId)!;
  const { addresses } = directoryOf(device.world);
  addresses.set(place.addressId, { ...addresses.get(place.addressId)!, publicationConsent: false });
  // Two syncs within two seconds would be one.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5000 });
  // The clock now stands five seconds ahead, which dates this change after the first sync.
  place.edited = Date.now();
  expect(await people.confirmPublication([userAccountId])).toBe(false);
  expect(confirm).toHaveBeenCalledTimes(1);
  vi.useRealTimers();
});

it('asks about people who refuse photos only if a photo shows them', async () => {
  // The contact holds this same object, so a later change to it is visible in the next check. A
  // missing publicationConsent doesn't count as a refusal.
  const said = { photoPermission: false } as { photoPermission: boolean; publicationConsent?: boolean };
  const confirm = vi.fn(async () => false);
  const contact = { userAccountId: 3, firstName: 'Ana', lastName: 'Li', deleted: -1, address: said };
  const provide = (service: unknown, useValue: object) => ({ provide: service, useValue });
  TestBed.configureTestingModule({
    providers: [
      provide(AddressBookService, {
        waitForAllMembers: async () => undefined,
        wsSyncAddressBook: async () => undefined,
        getContactSync: () => contact,
        // Once the people have passed, the service still searches this list for children in tagged
        // teams, even if no team is tagged.
        getViewAddressBook: () => [],
      }),
      provide(AlertsService, { confirm }),
      provide(LanguageService, { locale: () => 'en', text: (key: string) => key }),
      provide(RightsService, { rights: () => ({ isManager: true }) }),
    ],
  });
  const people = TestBed.inject(PublishedPeopleService);
  expect(await people.confirmPublication([3])).toBe(true);
  // Only the id in photographedIds turns the refused photos into a concern. With no other warning,
  // "noPhotos" becomes the title.
  expect(await people.confirmPublication([3], { photographedIds: [3] })).toBe(false);
  expect(confirm.mock.calls[0]).toContainEqual(expect.stringMatching(/noPhotos$/));
  // Consent to be published was perhaps given before the photos were refused.
  said.publicationConsent = true;
  expect(await people.confirmPublication([3], { photographedIds: [3] })).toBe(false);
});

it('asks to check photos of a team only if a child in it must not be in photos', async () => {
  const device = await signIn('Tomasz Quill');
  device.enter('saltmarsh');
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const teamId = 8;
  const address = { photoPermission: false };
  const addressLabels = [{ contactLabelId: teamId, deletedTimestamp: -1 }];
  const members = vi.spyOn(book, 'getViewAddressBook');
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const people = TestBed.inject(PublishedPeopleService);
  const mayPublish = (ageGroup: string, teamIds: number[]) => {
    // Without member ids, only the team check can ask. It needs a child, refused photos and a
    // tagged team with the child in it, and the first two cases each lack one of these.
    members.mockReturnValue([{ ageGroup, address, addressLabels } as unknown as Contact]);
    return people.confirmPhotos([], teamIds);
  };
  expect(await mayPublish('adult', [teamId])).toBe(true);
  expect(await mayPublish('under18', [teamId + 1])).toBe(true);
  // With neither members nor teams, confirmPhotos returns true before it loads anything.
  expect(await mayPublish('under18', [])).toBe(true);
  expect(confirm).not.toHaveBeenCalled();
  expect(await mayPublish('under18', [teamId])).toBe(false);
});
