/*
 * Checks that a coach's device holds the registration answers of a player without the event having
 * been opened. It runs the Angular services against the server's own test world, brings a training
 * close to the present, lets time pass and then cuts the network before it looks for the answers.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { HOUR_MS } from '@common/time';
import { expect, it, vi } from 'vitest';
import { calendarOf } from '../../../../../server/src/events/state';
import { signIn } from '../../../../../server/src/testing/device';
import { PlayersCareService } from './players-care.service';

it('loads a coach’s players before anybody has opened tomorrow’s training', async () => {
  vi.useFakeTimers();
  const device = await signIn('Oluwaseun Adébáyò-Fairweather');
  const { world } = device;
  const calendar = calendarOf(world, 'saltmarsh');
  const { userAccountId } = world.personNamed('Sami Haddad');
  const training = [...calendar.events.values()].find(
    (event) =>
      event.eventType === 'Training' &&
      event.startDate > Date.now() &&
      event.cancelledDate < 0 &&
      calendar.inviteesOf(event).has(userAccountId),
  )!;
  // One hour ahead lies within the two days that the service preloads, whatever the time of day.
  const startDate = Date.now() + HOUR_MS;
  calendar.events.set(training.eventFixtureId, { ...training, startDate, matchTime: startDate, endDate: -1 });
  TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  TestBed.inject(PlayersCareService);
  // The preload starts in an effect and then waits for answers, so each round moves the fake clock
  // on by a second and lets effects run.
  for (let second = 0; second < 15; second++) {
    await vi.advanceTimersByTimeAsync(1000);
    TestBed.tick();
  }
  device.setOnline(false);
  expect(TestBed.inject(ClubRegistrationOptionsService).lastLoadedAnswers(userAccountId)).toBeTruthy();
});
