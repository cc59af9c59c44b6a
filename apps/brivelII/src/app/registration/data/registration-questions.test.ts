/*
 * Drives `ClubRegistrationOptionsService` against a `World` from the server's code, so that
 * requests, stored data and results are tested together. Each test signs somebody in and enters
 * the club before it injects the services. Tests about members also wait for the address book,
 * because contacts are read from it synchronously. What a test changes in the world or in the
 * signed-in user's data is then seen through the service's results.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import { Environment } from '@common/environment';
import { afterEach, expect, it } from 'vitest';
import { clubRecordForMembers } from '../../../../../server/src/session/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { ClubRegisterService } from './club-register.service';
import { ClubRegistrationOptionsService, nextRequirement } from './club-registration-options.service';

// The setting is global, so a test that fails halfway would otherwise leave it changed for the
// next one.
afterEach(() => (Environment.templateClub = ''));

it('lets only Brivel’s own club change the questions that are suggested to all clubs', async () => {
  const world = new World();
  const club = { ...world.clubs.get('saltmarsh')!, voucherCode: 'makers', editedRegistrationOptions: 0 };
  world.clubs.set('saltmarsh', club);
  const { enter } = await signIn('Gwenllian Prys-Abercrombie', { world });
  enter('saltmarsh');
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  // Reloading skips the cache of three seconds, which would otherwise hide the switch. A failed
  // load gives an empty list, and then reading the first question below throws.
  const offered = async () =>
    (await registrationOptions.reloadClubRegistrationOptions(clubRecordForMembers(club))) || [];
  const before = await offered();
  const [{ registrationOptionId }] = before as [(typeof before)[number]];
  const switchOff = () =>
    registrationOptions.toggleLive('registrationOptionLive', { registrationOptionId, isLive: false });

  // A refused request makes `toggleLive` return false, while undefined means that it succeeded
  // without any settings of the club to return.
  expect(await switchOff()).toBe(false);
  Environment.templateClub = 'makers';
  expect(await switchOff()).toBeUndefined();
  // The template club gets the questions unfiltered, so the one that was just switched off is
  // still in its list.
  expect(await offered()).toHaveLength(before.length);
  Environment.templateClub = '';
  // For other clubs, `loadQuestions` drops suggestions that aren't live, so exactly the first
  // question is missing now.
  expect(await offered()).toEqual(before.slice(1));
});

it('first asks parents about the child whom they have just registered', async () => {
  const { enter, world } = await signIn('Noor Haddad');
  const club = clubRecordForMembers({
    ...world.clubs.get('saltmarsh')!,
    editedRegistrationOptions: Date.now(),
  });
  enter('saltmarsh');
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  await TestBed.inject(AddressBookService).waitForAllMembers();
  const register = TestBed.inject(ClubRegisterService);
  // Both children take a turn as the new member, so a fixed order of the family can't pass for
  // both.
  for (const name of ['Laila Haddad', 'Sami Haddad']) {
    const { userAccountId } = world.personNamed(name);
    register.newMemberIds = [userAccountId];
    await registrationOptions.checkRegistrationRequired(world.personNamed('Noor Haddad').userAccountId, club);
    // With a single entry, the check of the name below would say nothing about the order.
    expect(registrationOptions.regFormRequired.value?.length).toBeGreaterThan(1);
    expect(nextRequirement(registrationOptions.regFormRequired.value!)?.name).toBe(name);
  }
});

it('doesn’t treat the answers as complete if this can’t be checked', async () => {
  const { enter, trouble, world } = await signIn('Noor Haddad');
  const club = clubRecordForMembers({
    ...world.clubs.get('saltmarsh')!,
    editedRegistrationOptions: Date.now(),
  });
  enter('saltmarsh');
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  await TestBed.inject(AddressBookService).waitForAllMembers();
  // This child was added a moment ago.
  const child = world.addAccount({ firstName: 'Amal', lastName: 'Haddad', email: '', dob: '01/02/2018' });
  world.joinClub('saltmarsh', child.userAccountId, {
    namedGuardianIds: [world.personNamed('Noor Haddad').userAccountId],
  });
  // The request is repeated once, so both have to fail.
  trouble('getContacts', { refuse: 'Not today' });
  trouble('getContacts', { refuse: 'Not today' });
  // Undefined means that the check failed. It must differ from an answer that nothing is required.
  expect(await registrationOptions.checkRegistrationRequired(child.userAccountId, club)).toBeUndefined();
  expect(registrationOptions.regFormRequired.value).toBeUndefined();
  // Both refusals are used up, so the same call now gets through and finds that the child still
  // has questions to answer.
  expect(await registrationOptions.checkRegistrationRequired(child.userAccountId, club)).toBe(true);
});

it('doesn’t treat a written consent as a refusal of photos', async () => {
  const { enter, world } = await signIn('Noor Haddad');
  enter('saltmarsh');
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  const { userAccountId } = world.personNamed('Sami Haddad');
  const club = clubRecordForMembers(world.clubs.get('saltmarsh')!);
  const [question] = (await registrationOptions.reloadClubRegistrationOptions(club, userAccountId)) || [];
  const says = async (textValue: string) => {
    // The question is turned into a text question, whatever its own type is, so that the wording
    // of the answer decides.
    const answer = { ...question!, type: 'TEXT' as const, value: { userAccountId, textValue } };
    await registrationOptions.checkAndUpdateUserPref(answer, 'photoPermission');
    return book.getContactSync(userAccountId)?.address.photoPermission;
  };
  // The order matters, because both answers change the same field. If "No" came first while the
  // field was unset, `updateMemberField` would treat it as up to date and the result would be
  // undefined instead of false.
  expect([await says('Yes, of course'), await says('No')]).toEqual([true, false]);
});

it('asks a newly added child the questions for children', async () => {
  const { enter, world } = await signIn('Noor Haddad');
  enter('saltmarsh');
  const registrationOptions = TestBed.inject(ClubRegistrationOptionsService);
  const book = TestBed.inject(AddressBookService);
  await book.waitForAllMembers();
  // Counting back from the current year keeps the child 8 or 9 years old whenever the test runs.
  const dob = `01/02/${new Date().getFullYear() - 9}`;
  const { userAccountId } = world.addAccount({ firstName: 'Leo', lastName: 'Haddad', email: '', dob });
  world.joinClub('saltmarsh', userAccountId, {
    namedGuardianIds: [world.personNamed('Noor Haddad').userAccountId],
  });
  // The parent's own data already contains the child, but the address book doesn't connect them yet.
  const account = TestBed.inject(UserAccountService);
  const { dependants = {}, ...me } = account.getCurrentUser();
  const link = { userAccountId, dependant: true, guardian: true };
  // Spreading the existing links keeps the parent's other children beside the new one.
  const own = { ...dependants['101'], [userAccountId]: link } as (typeof dependants)[string];
  account.updateContactIsMe({ ...me, dependants: { ...dependants, 101: own } });
  await book.requestContact(userAccountId);
  // `getContactSync` doesn't wait for anything, so the contact has to be in the address book
  // before the next line.
  await new Promise((done) => setTimeout(done, 100));
  const leo = book.getContactSync(userAccountId)!;
  const club = clubRecordForMembers(world.clubs.get('saltmarsh')!);
  const questions = (await registrationOptions.reloadClubRegistrationOptions(club, userAccountId)) || [];
  expect((await registrationOptions.questionsForMember(leo, questions, club)).ageGroup).toBe('JUNIORS');
});
