/*
 * Runs MemberViewService against a simulated club world, with fake timers in place of real
 * waiting. Each test signs in, enters the club and lets its data load before it creates the view
 * and sets `contactId`. The view's signals then follow from observables and requests, so time has
 * to pass before they are read.
 */
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubRegistrationOptionsService } from '@app/registration/data/club-registration-options.service';
import { expect, it, vi } from 'vitest';
import { questionsAndAnswersOf } from '../../../../../server/src/registration/questions';
import { signIn } from '../../../../../server/src/testing/device';
import { MemberViewService } from './member-view.service';

/**
 * `toObservable` emits from an effect, so the first tick can start new work. The extra 100 ms let
 * that work finish, and the second tick passes its results on. `passes(6000)` therefore moves the
 * clock by 6100 ms.
 */
const passes = async (time: number) => {
  await vi.advanceTimersByTimeAsync(time);
  TestBed.tick();
  await vi.advanceTimersByTimeAsync(100);
  TestBed.tick();
};

it('loads a member’s answers again when the club’s questions change, but not after other changes', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const questions = questionsAndAnswersOf(device.world).questionsByClub.get('saltmarsh')!;
  // The copy differs from a real question only in its id, type and title, so its type is what
  // keeps it out of `answers`.
  questions.push({ ...questions[0]!, registrationOptionId: 9001, type: 'STATEMENT', title: 'Shin pads!' });
  TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await passes(6000);
  // The service isn't provided automatically, and its `inject` calls need an injection context.
  const view = TestBed.runInInjectionContext(() => new MemberViewService());
  view.contactId.set(device.world.personNamed('Sami Haddad').userAccountId);
  await passes(100);
  await passes(100);
  expect(view.answers()?.length).toBeGreaterThan(0);
  // This is only a statement, without an answer.
  expect(view.answers()?.map(({ title }) => title)).not.toContain('Shin pads!');
  const asked = device.asked('clubRegistrationOptions').length;

  const club = device.world.clubs.get('saltmarsh')!;
  club.title = 'Saltmarsh United';
  device.enter('saltmarsh');
  await passes(100);
  expect(view.currentClub().title).toBe('Saltmarsh United');
  // The title isn't among the request's parameters. They stay shallowly equal, so the resource
  // doesn't load again.
  expect(device.asked('clubRegistrationOptions')).toHaveLength(asked);
  club.editedRegistrationOptions = Date.now();
  device.enter('saltmarsh');
  await passes(100);
  expect(device.asked('clubRegistrationOptions').length).toBeGreaterThan(asked);
});

it('shows answers without a connection if they were loaded before', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const [sami, noor] = ['Sami Haddad', 'Noor Haddad'].map((name) => device.world.personNamed(name));
  TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await passes(6000);
  // Only Sami's answers are loaded before the connection ends. Noor's stay missing, which the last
  // check needs.
  await TestBed.inject(ClubRegistrationOptionsService).preloadAnswers([sami!.userAccountId]);
  device.setOnline(false);
  const view = TestBed.runInInjectionContext(() => new MemberViewService());
  view.contactId.set(sami!.userAccountId);
  await passes(100);
  expect([view.hasEmergency(), view.isLoadingAnswers()]).toEqual([true, false]);
  view.contactId.set(noor!.userAccountId);
  await passes(100);
  expect([view.hasEmergency(), view.isLoadingAnswers()]).toEqual([false, true]);
});

it('shows a parent’s answers as a player, whatever the role is called', async () => {
  vi.useFakeTimers();
  const device = await signIn('Gwenllian Prys-Abercrombie');
  const { userAccountId } = device.world.personNamed('Noor Haddad');
  const { roles } = device.world.membership('saltmarsh', userAccountId)!;
  expect(roles.map(({ name }) => name).sort()).toEqual(['Guardian', 'Player']);
  // The name changes before the club is entered, so the app loads the new one. "Guardian" has to
  // stay, because the service finds that role by its name, but players by `isPlayer`.
  for (const role of roles) {
    if (role.isPlayer) {
      role.name = 'Jugadora';
    }
  }
  TestBed.inject(AddressBookService);
  device.enter('saltmarsh');
  await passes(6000);
  const view = TestBed.runInInjectionContext(() => new MemberViewService());
  view.contactId.set(userAccountId);
  await passes(100);
  await passes(100);
  expect(view.hasEmergency()).toBe(true);
});
