/*
 * Checks which groups new members are offered, and when an entered family is kept. The first test
 * calls a plain function. The second takes one service through a fixed order of calls, because the
 * family entered for one club must survive a second start there but not a change of club.
 */
import { TestBed } from '@angular/core/testing';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubRegisterData } from '@common/wire/registration';
import { expect, it } from 'vitest';
import { ClubRegisterService, groupsForNewMembers } from './club-register.service';

it('offers each group once, as it is this season, and distinguishes groups with the same name', () => {
  const group = (contactLabelId: number, name: string, more = {}) => ({
    contactLabelId,
    name,
    depthIndex: 0,
    ...more,
  });
  // Group 1 leads to 5 through `newSeasonId`, so both must end up as one entry. Group 2 becomes 7
  // although the list has no group 7, and 9 keeps its id without a `newSeasonId`.
  const offered = groupsForNewMembers([
    group(1, 'Under 12', { section: 'Girls', archiveSeasonId: 3, newSeasonId: 5 }),
    group(5, 'Under 12', { section: 'Girls' }),
    group(6, 'Under 12', { section: 'Boys' }),
    group(2, 'Seniors', { section: 'Adults', archiveSeasonId: 3, newSeasonId: 7 }),
    group(9, 'Over 40', { archiveSeasonId: 3 }),
  ]);
  // The section is added only where a name would occur twice, so Seniors stays plain despite its
  // section.
  expect(offered.map(({ contactLabelId, name }) => [contactLabelId, name])).toEqual([
    [5, 'Under 12 (Girls)'],
    [6, 'Under 12 (Boys)'],
    [7, 'Seniors'],
    [9, 'Over 40'],
  ]);
});

it('keeps the family that a mother has entered when she goes back, but not for another club', () => {
  TestBed.configureTestingModule({ providers: [{ provide: UserAccountService, useValue: {} }] });
  const registration = TestBed.inject(ClubRegisterService);
  const openClub = (club: string) =>
    registration.setClubData({ voucher: { club }, registrationLabels: [] } as unknown as ClubRegisterData);
  openClub('saltmarsh');
  registration.beginOnStepPages();
  registration.extendRegObject({ players: [{ ...registration.newPerson(), fullName: 'Leo Ruiz' }] });
  registration.beginOnStepPages();
  expect(registration.getRegObj()?.players).toHaveLength(1);

  openClub('other');
  registration.beginOnStepPages();
  expect(registration.getRegObj()?.players).toEqual([]);
});
