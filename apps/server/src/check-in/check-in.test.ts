/*
 * Exercises venue check-ins from both ends: how a sent form becomes a stored row, and who may read
 * which rows afterwards. Each test builds its own World, so changes to roles, accesses or
 * invitations stay inside it. Some tests call checkInAtVenue or locationData directly, while
 * others send requests, so that the rules about the signed-in person apply too. A club starts with
 * demo check-ins, so the tests compare counts with an earlier count instead of expecting fixed
 * totals.
 */
import type { CheckInData, CheckInReportRow } from '@common/wire/check-in';
import { expect, it } from 'vitest';
import { labelsOf } from '../contacts/records';
import { directoryOf } from '../contacts/state';
import { calendarOf } from '../events/state';
import { RequestDispatcher } from '../request-dispatcher';
import { requestSender } from '../testing/asking';
import { World } from '../world';
import { checkInAtVenue, checkInsOf, locationData } from './locations';

const kestroUrl = 'saltmarsh-ground';

it('lets visitors check in only themselves, and counts a repeated check-in once', () => {
  const world = new World();
  const noor = world.personNamed('Noor Haddad').userAccountId;
  const sami = world.personNamed('Sami Haddad').userAccountId;
  // This is the stored array itself, not a copy. Check-ins are pushed to it or changed in place,
  // so its length shows later whether a row was added.
  const rows = checkInsOf(world)('saltmarsh');
  const before = rows.length;
  // The value of checkIn is stored as startedAt. It has to be above 0, because forms without a
  // start time are never recognised as repeated.
  const data: CheckInData = {
    kestroUrl,
    userAccountId: 0,
    name: 'Tom',
    number: '1',
    eventFixtureId: 0,
    checkIn: 7,
  };
  checkInAtVenue(world, data, 0);
  checkInAtVenue(world, data, 0);
  // Both forms have start time 7, the visitor id 0 and the same name, so the second overwrites the
  // first.
  expect(rows.length - before).toBe(1);
  // A visitor who got no reply corrects the form and sends it again.
  checkInAtVenue(world, { ...data, number: '2' }, 0);
  // The name differs from the stored one now, but the number 2 is the same, which is enough for a
  // visitor. The row is corrected again, not added.
  checkInAtVenue(world, { ...data, number: '2', name: 'Tom Bo' }, 0);
  expect(rows.slice(before).map(({ name, number }) => [name, number])).toEqual([['Tom Bo', '2']]);
  // Neither the name nor the number fits the corrected row, and empty email addresses don't count
  // as equal. So this is a second person, although the start time is the same.
  checkInAtVenue(world, { ...data, number: '3' }, 0);
  expect(rows.length - before).toBe(2);
  // Nobody is signed in here, so the member's id that was sent is dropped and the check-in counts
  // as a visitor's.
  expect(checkInAtVenue(world, { ...data, userAccountId: sami }, 0).userAccountId).toBe(0);
  // The signed-in person is a guardian of this member, so the id is kept.
  expect(checkInAtVenue(world, { ...data, name: 'Sami', userAccountId: sami }, noor).userAccountId).toBe(
    sami,
  );
  expect(() => checkInAtVenue(world, { ...data, kestroUrl: 'nowhere' }, noor)).toThrow();
});

it('treats a member of another club as a visitor with a phone number', async () => {
  const world = new World();
  const { userAccountId } = world.personNamed('Laila Haddad');
  // Without checkIn, the start time becomes 0, and this form can't replace an earlier one.
  const data = { kestroUrl, userAccountId, name: 'Laila Haddad', number: '0770', eventFixtureId: 0 };
  checkInAtVenue(world, data, world.personNamed('Noor Haddad').userAccountId);
  const { checkIns } = await requestSender(world)('Gwenllian Prys-Abercrombie', 'kestroCheckIns', {
    kestroUrl,
    startDate: -1,
    endDate: -1,
  });
  // The id was sent, but it belongs to no member of this club, so it turns into 0. The number has
  // to survive, as it's the only contact detail in this form.
  expect(checkIns.filter(({ name }) => name === data.name).at(-1)).toMatchObject({
    userAccountId: 0,
    mobileNumber: '0770',
  });
  // She is also the guardian of another child there, who checks in with her number.
  const [child] = world.members('tern').filter((one) => !one.detailsTypedByClub && !one.guardianIds.length);
  child!.namedGuardianIds = [world.personNamed('Noor Haddad').userAccountId];
  const rows = checkInsOf(world)('saltmarsh');
  const before = rows.length;
  // Both forms now share the start time 7, the number 0770 and, once stored, the id 0. Only the
  // names differ. If isSameCheckIn compared numbers here as it does for visitors, the child would
  // overwrite the first row.
  const together = { ...data, checkIn: 7 };
  for (const one of [together, { ...together, userAccountId: child!.userAccountId, name: 'Bo' }]) {
    checkInAtVenue(world, one, world.personNamed('Noor Haddad').userAccountId);
  }
  expect(rows.slice(before).map(({ name }) => name)).toEqual(['Laila Haddad', 'Bo']);
});

it('shows a section’s check-ins to its treasurer, and other members only their own', async () => {
  const world = new World();
  const { userAccountId: userId } = world.personNamed('Noor Haddad');
  const request = { method: 'kestroCheckIns', club: 'saltmarsh', kestroUrl: '', startDate: -1, endDate: -1 };
  const count = async () => {
    const metadata = { uuid: crypto.randomUUID() };
    const text = await new RequestDispatcher(world).answer({ ...request, metadata }, { userId });
    return JSON.parse(text ?? '').responseData.checkIns.length;
  };
  // Read straight from the store, past the access rules, this is the upper limit for what a
  // request may return.
  const all = checkInsOf(world)('saltmarsh').length;
  expect(await count()).toBeLessThan(all);
  const section = labelsOf(world, 'saltmarsh').find(({ displayAddressBook }) => displayAddressBook)!;
  const member = world.membership('saltmarsh', userId)!;
  // Has to be counted before the role is assigned, as the basis for the comparison below.
  const own = await count();
  // The role is assigned as an ordinary one and then renamed on the returned object. It belongs to
  // one section only.
  world.assignToTeam(member, section.contactLabelId, 'Member').name = 'Treasurer';
  expect(await count()).toBeGreaterThan(own);
  // A treasurer sees more than before, but still not the whole club.
  expect(await count()).toBeLessThan(all);
});

it('still finds the check-ins at a venue after it was renamed', async () => {
  const world = new World();
  const { userAccountId: userId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const request = { method: 'kestroCheckIns', club: 'saltmarsh', kestroUrl, startDate: -1, endDate: -1 };
  const count = async () => {
    const metadata = { uuid: crypto.randomUUID() };
    const text = await new RequestDispatcher(world).answer({ ...request, metadata }, { userId });
    return JSON.parse(text ?? '').responseData.checkIns.length;
  };
  const before = await count();
  // Without this check, the test would also pass if no check-ins were found before and after.
  expect(before).toBeGreaterThan(0);
  const { venues } = calendarOf(world, 'saltmarsh');
  const ground = [...venues.values()].find((venue) => venue.kestroUrl === kestroUrl)!;
  // The venue keeps its addressId and code, and only the name changes. Stored check-ins still
  // carry the old venueName, so a search by name would miss them.
  venues.set(ground.addressId, { ...ground, venueName: 'Ferry Lane' });
  expect(await count()).toBe(before);
});

it('hides phone numbers and health information from administrators without access to personal details', async () => {
  const world = new World();
  const { userAccountId } = world.personNamed('Gwenllian Prys-Abercrombie');
  const metadata = () => ({ uuid: crypto.randomUUID() });
  const rows = async (): Promise<CheckInReportRow[]> => {
    const request = {
      method: 'kestroCheckIns',
      club: 'saltmarsh',
      kestroUrl: '',
      startDate: -1,
      endDate: -1,
    };
    const text = await new RequestDispatcher(world).answer(
      { ...request, metadata: metadata() },
      { userId: userAccountId },
    );
    return JSON.parse(text ?? '').responseData.checkIns;
  };
  // Makes sure that there is something to hide before the access is restricted.
  expect((await rows()).some(({ number, symptomFree }) => number && symptomFree)).toBe(true);
  const { addressId } = world.membership('saltmarsh', userAccountId)!;
  const { addresses } = directoryOf(world);
  const clubAccesses = { title: 'Press', access: { noUserDetails: true } };
  addresses.set(addressId, { ...addresses.get(addressId), clubAccesses });
  // The administrator's own row is left out, so the expectations below cover other people's
  // details only.
  const known = (await rows()).filter((row) => row.userAccountId !== userAccountId);
  // An empty list would satisfy the next expectation too, so enough rows must remain.
  expect(known.length).toBeGreaterThan(10);
  expect(known.filter((row) => row.number || row.email || row.symptomFree)).toEqual([]);
});

it('shows somebody who only manages one event who was there, without phone numbers', async () => {
  const world = new World();
  const ask = requestSender(world);
  const [coach, helper] = ['Oluwaseun Adébáyò-Fairweather', 'Rhys Quigley'];
  const calendar = calendarOf(world, 'saltmarsh');
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!;
  const training = [...calendar.events.values()].find(
    ({ eventType, contactLabelIds }) => eventType === 'Training' && contactLabelIds.includes(otters.teamId),
  )!;
  const { eventFixtureId } = training;
  const { userAccountId: helperId } = world.personNamed(helper);
  const invitees = calendar.inviteesOf(training);
  // Makes the helper a manager of this single event. Spreading a missing invitation adds nothing,
  // so the id is set explicitly.
  invitees.set(helperId, { ...invitees.get(helperId)!, userAccountId: helperId, userType: 'captainManager' });
  const sami = world.personNamed('Sami Haddad').userAccountId;
  // Borrows the remaining fields from a demo check-in and writes to the store directly, because
  // checkInAtVenue accepts only events that take place today.
  const checkIn = { ...checkInsOf(world)('saltmarsh')[0]!, userAccountId: sami, eventFixtureId };
  checkInsOf(world)('saltmarsh').push({ ...checkIn, name: 'Sami Haddad', number: '0770' });

  const findNumber = async (name: string) => {
    const request = { kestroUrl: '', startDate: -1, endDate: -1, eventFixtureId };
    const { checkIns } = await ask(name, 'kestroCheckIns', request);
    // Gives undefined if the row is missing. So an empty string below proves that the helper sees
    // the person, just without the number.
    return checkIns.find(({ userAccountId }) => userAccountId === sami)?.number;
  };
  expect(await findNumber(coach)).toBe('0770');
  expect(await findNumber(helper)).toBe('');
});

it('lets people check in only at their own events, and only on the day', async () => {
  const world = new World();
  const { userAccountId } = world.personNamed('Tomasz Quill');
  const events = [...calendarOf(world, 'saltmarsh').events.values()];
  const otters = world.teamsOf('saltmarsh').find(({ name }) => name === 'Under 12 Otters')!.teamId;
  // Takes an event of the person's own team that has already begun, so that the day is the
  // obstacle and not the team.
  const past = events.find(
    (event) => event.contactLabelIds.includes(otters) && event.startDate < Date.now(),
  )!;
  const checkInData = { userAccountId, name: 'Sami Haddad', number: '', eventFixtureId: past.eventFixtureId };
  const request = { method: 'kestroCheckIn', club: 'saltmarsh', checkInData, metadata: { uuid: '1' } };
  const text = await new RequestDispatcher(world).answer(request, { userId: userAccountId });
  // The refusal comes back as a message in the reply, not as an exception. Its wording differs
  // from the refusals in checkInAtVenue.
  expect(JSON.parse(text ?? '').responseMessage).toContain('can’t check in');
});

it('shows no personal details of an event’s members on the public check-in page', () => {
  const shown = locationData(new World(), kestroUrl);
  // Compares the complete set of keys, so any field added to the public club data fails here until
  // it's listed. Sorting makes the order irrelevant.
  expect(Object.keys(shown.club).sort()).toEqual(
    ['club', 'title', 'branding', 'bannerImage', 'groupIcon', 'sportCodeId', 'clientSettings'].sort(),
  );
  for (const event of shown.eventFixtures) {
    expect(event).not.toHaveProperty('notes');
  }
});

it('lets check-in administrators write only to people who checked in', async () => {
  const world = new World();
  const ask = requestSender(world);
  const id = (name: string) => world.personNamed(name).userAccountId;
  const officer = 'Tomasz Quill';
  const { addressId } = world.membership('saltmarsh', id(officer))!;
  const { addresses } = directoryOf(world);
  // Somebody may have checked in several times, hence the set. It can also contain 0 for visitors,
  // which the membership check below removes.
  const came = [...new Set(checkInsOf(world)('saltmarsh').map(({ userAccountId }) => userAccountId))];
  const members = came.filter((one) => one !== id(officer) && world.membership('saltmarsh', one));
  const stranger = world.members('saltmarsh').find(({ userAccountId }) => !came.includes(userAccountId))!;
  const warn = (userAccountIds: number[]) =>
    ask(officer, 'sendNotification', { userAccountIds, message: 'Measles', showNotification: true });
  // Having checked in isn't enough: without the access, the officer can't write even to these
  // members.
  await expect(warn(members)).rejects.toThrow('Only managers');
  const clubAccesses = { title: 'Check-in', access: { kestroOnly: true } };
  addresses.set(addressId, { ...addresses.get(addressId), clubAccesses });
  expect((await warn(members)).sent).toBeGreaterThan(10);
  // One person who never checked in is enough for the whole request to be refused.
  await expect(warn([...members, stranger.userAccountId])).rejects.toThrow('Only managers');
});
