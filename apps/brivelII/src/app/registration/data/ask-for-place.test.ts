/*
 * Checks which answer askForPlace gives a member who follows a link to their whole club. Each case
 * stores its waitingData on the address before the sign-in, so the device loads the member in that
 * state. The clock is faked, so timers run only when the test advances it.
 */
import { TestBed } from '@angular/core/testing';
import type { TeamRegistrationData } from '@common/wire/registration';
import { NavController } from '@ionic/angular/nav-controller';
import { expect, it, vi } from 'vitest';
import { directoryOf } from '../../../../../server/src/contacts/state';
import { toFoundClub } from '../../../../../server/src/sign-up/clubs';
import { signIn } from '../../../../../server/src/testing/device';
import { World } from '../../../../../server/src/world';
import { AskForPlaceService } from './ask-for-place.service';

it.each([
  { title: 'shows the existing request to somebody who is waiting', needsNoRegistration: true },
  {
    title: 'lets somebody whom the club has declined register again',
    waitingData: { message: '', declinedById: 9 },
    needsNoRegistration: false,
  },
])('a link to the club $title', async ({ waitingData, needsNoRegistration }) => {
  vi.useFakeTimers();
  const world = new World();
  const { addressId } = world.membership('saltmarsh', world.personNamed('Íñigo Etxeberria').userAccountId)!;
  directoryOf(world).addresses.set(addressId, { waitingData });
  const device = await signIn('Íñigo Etxeberria', { world });
  device.enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);

  // Without a contactLabel, a waiting member counts as having asked already, and the answer is
  // true unless they choose a child.
  const team: TeamRegistrationData = {
    dravoVoucher: toFoundClub(world.clubs.get('saltmarsh')!),
    members: [],
    membersCount: 0,
  };
  vi.spyOn(TestBed.inject(NavController), 'navigateRoot').mockResolvedValue(true);
  // The promise is awaited only after the clock has moved, because a timer it depends on would
  // otherwise never fire.
  const answer = TestBed.inject(AskForPlaceService).askForPlace(team);
  await vi.advanceTimersByTimeAsync(1000);
  expect(await answer).toBe(needsNoRegistration);
});
