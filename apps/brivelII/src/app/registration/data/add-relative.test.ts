/*
 * Checks when `AddRelativeService` asks for a guardian and which message it shows once a child is
 * in the club. Both tests sign in through the server's testing helper. The first steers time and
 * the memory of earlier answers itself, while the second builds real members and teams in the
 * helper's world and reads the toasts.
 */
import { TestBed } from '@angular/core/testing';
import { AlertsService } from '@app/platform/data/alerts.service';
import { UserActionService } from '@app/shared/data/user-action.service';
import { DAY_MS } from '@common/time';
import type { RegistrationSaveResult } from '@common/wire/registration';
import type { ClubRecord } from '@common/wire/session';
import { BehaviorSubject } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { AddRelativeService } from './add-relative.service';

it('asks members under 18 for a guardian, and again after a week if they declined', async () => {
  vi.useFakeTimers();
  const { user } = await signIn('Tomasz Quill');
  const marks = new BehaviorSubject<Record<string, { name: string; latestDate: number }>>({});
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  Object.assign(TestBed.inject(UserActionService), {
    // Reads the marks at the moment of the call, so each check sees what `record` stored during
    // the checks before it.
    hasAction: (name: string) => new BehaviorSubject(marks.value[name] ?? false),
    record: (name: string) => marks.next({ ...marks.value, [name]: { name, latestDate: Date.now() } }),
  });
  const service = TestBed.inject(AddRelativeService);
  // Moves the clock on from the previous call and returns the running total of questions, so a
  // total that stays the same means that nobody was asked.
  const starts = async (days: number, addressBookId = 1) => {
    vi.advanceTimersByTime(days * DAY_MS);
    await service.guardianCheck(user.value, { club: 'saltmarsh', addressBookId } as ClubRecord);
    return confirm.mock.calls.length;
  };
  // The checks fall on days 0, 1, 2 and 9. Day 1 is too soon to ask again, day 2 concerns another
  // `addressBookId` with no answer yet, and day 9 is more than a week after the first refusal.
  expect([await starts(0), await starts(1), await starts(1, 2), await starts(7)]).toEqual([1, 1, 2, 3]);
});

it('says that the club still has to choose a team for a new child', async () => {
  const device = await signIn('Noor Haddad');
  device.enter('saltmarsh');
  const { world, userAccountId: motherId } = device;
  const teamNamed = (name: string) => world.teamsOf('saltmarsh').find((team) => team.name === name)!;
  const addChild = async (group: string, contactAccount = false) => {
    const { userAccountId } = world.addAccount({
      firstName: 'Leo',
      lastName: 'Haddad',
      email: '',
      dob: '01/02/2020',
    });
    const member = world.joinClub('saltmarsh', userAccountId);
    member.namedGuardianIds = [motherId];
    world.assignToTeam(member, teamNamed(group).teamId, 'Player');
    const players = [{ userAccountId, contactAccount, waiting: false }];
    const registration = { players, guardians: [] } as unknown as RegistrationSaveResult;
    await TestBed.inject(AddRelativeService).updateFamily(registration, world.clubs.get('saltmarsh')!);
    // Each call shows its own toast, so the last one belongs to the child just added.
    const [message] = device.toasts.mock.lastCall as unknown as string[];
    return message;
  };
  // A child in "New members" needs a team unless `contactAccount` is true. A child who is already
  // in a real team never gets that message.
  expect(await addChild('New members')).toBe('addRelative.needsTeam');
  expect(await addChild('New members', true)).toBe('addRelative.done');
  expect(await addChild('Under 12 Otters')).toBe('addRelative.done');
});
