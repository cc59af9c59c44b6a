/*
 * Checks whom `SquadsService` adds to a team or removes from it, and what it asks beforehand. The
 * first test carries an addition through to the stored contacts. The others answer the question
 * with no and read its text, in which the text keys show which notes were added. The service isn't
 * provided automatically, so each test creates it in a child injector, with a small stub as the
 * members table and the other services from the test bed.
 */
import { createEnvironmentInjector, EnvironmentInjector } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { AddressBookService } from '@app/contacts/data/address-book.service';
import { ClubMembersService } from '@app/contacts/data/club-members.service';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { AlertsService } from '@app/platform/data/alerts.service';
import { ProgressService } from '@app/shared/data/progress.service';
import { firstDefinedValue } from '@common/loadable';
import { isLive } from '@common/members';
import type { ContactLabel } from '@common/wire/contacts';
import { expect, it, vi } from 'vitest';
import { signIn } from '../../../../../server/src/testing/device';
import { MembersTableService } from './members-table.service';
import { SquadsService } from './squads.service';

it('keeps changes by a colleague while members are being added to a team', async () => {
  vi.useFakeTimers();
  const { world, enter } = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  const members = TestBed.inject(ClubMembersService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  // `inBoth` reads this list as well. If Wren were missing from it, the expectations with two
  // entries would fail.
  members.getMembers().subscribe();
  await vi.advanceTimersByTimeAsync(10);
  const labels = await firstDefinedValue(TestBed.inject(ContactLabelService).currentContactLabels);
  const veterans = labels.find(({ name }) => name === 'Veterans');
  if (!veterans) throw new Error('The team is gone');

  const { userAccountId } = world.personNamed('Wren Ito');
  // Reads the person anew on each call, first from the address book and then from the member list,
  // so that both copies can be compared.
  const inBoth = () =>
    [book.getContactSync(userAccountId), ...(members.list ?? [])].filter(
      (one) => one?.userAccountId === userAccountId,
    );
  vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(true);
  // Stands in for the progress dialog. After each addition, a colleague renames the same person,
  // and a sync fetches that change before the service continues.
  vi.spyOn(TestBed.inject(ProgressService), 'runWithProgress').mockImplementation(async (_, items, work) => {
    for (const item of items) {
      await work(item);
      world.personNamed('Wren Ito').lastName = 'Li';
      const place = world.membership('saltmarsh', userAccountId);
      if (place) {
        // Dated a second ahead, so the edit is later than the addition. The clock then moves past
        // this time before the sync.
        place.edited = Date.now() + 1000;
      }
      await vi.advanceTimersByTimeAsync(5000);
      await book.wsSyncAddressBook(true);
    }
    return true;
  });
  // Takes only the address book's copy, before the colleague's change. If this older contact were
  // stored again later, the new last name would be lost.
  const wren = inBoth()
    .slice(0, 1)
    .flatMap((one) => one ?? []);
  // Without current teams, nobody counts as a manager of a moved team, so Wren is added as a
  // player. `selectOnly` is called once the changes are done.
  const table = { selectedUsers: () => wren, contactLabelsById: () => new Map(), selectOnly: () => {} };
  const page = createEnvironmentInjector(
    [SquadsService, { provide: MembersTableService, useValue: table }],
    TestBed.inject(EnvironmentInjector),
  );
  await page.get(SquadsService).addSelectedToTeam(veterans, false);
  await vi.advanceTimersByTimeAsync(1000);
  expect(inBoth().map((one) => one?.lastName)).toEqual(['Li', 'Li']);
  const isThere = inBoth().map((one) =>
    one?.addressLabels.filter(isLive).some((place) => place.contactLabelId === veterans.contactLabelId),
  );
  expect(isThere).toEqual([true, true]);
});

it('tells who loses their last team, without counting previous seasons', async () => {
  await signIn('Gwenllian Prys-Abercrombie');
  // The answer no ends the removal before `keepInTable`, which the table stub doesn't have.
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const [otters, former] = [1, 2].map(
    (contactLabelId) => ({ contactLabelId, name: 'Otters' }) as ContactLabel,
  );
  const places = [otters, former].map((label) => ({
    ...label,
    deletedTimestamp: -1,
    clubRole: { name: 'Player' },
  }));
  const table = {
    selectedUsers: () => [{ addressLabels: places }],
    // Only team 1 is current. The role in team 2 is therefore not another team, and the count for
    // the note is 1. If it did count, the number would be 0 and the note would be left out.
    contactLabelsById: () => new Map([[1, otters]]),
  };
  const page = createEnvironmentInjector(
    [SquadsService, { provide: MembersTableService, useValue: table }],
    TestBed.inject(EnvironmentInjector),
  );
  await page.get(SquadsService).removeSelectedFromTeam(otters!);
  expect(confirm.mock.calls[0]?.[1]).toContain('squads.withoutOtherTeam');
});

it('leaves the coach in his team and out of the new one when the players move, unless he is selected alone', async () => {
  await signIn('Gwenllian Prys-Abercrombie');
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const on = (contactLabelId: number, isPlayer: boolean) => ({
    contactLabelId,
    deletedTimestamp: -1,
    clubRole: { name: isPlayer ? 'Player' : 'Coach', isPlayer, isManager: !isPlayer },
  });
  const player = { dob: '1/5/1990', dependants: {}, addressLabels: [on(1, true)] };
  // Manages team 1 but plays on team 2. Only the roles in a team that other selected members play
  // on decide whether he is left out.
  const coach = { dependants: {}, addressLabels: [on(1, false), on(2, true)] };
  const playingCoach = { dependants: {}, addressLabels: [on(1, false), on(1, true)] };
  // Team 9 is from the last season. There, one of the coaches still played, and somebody else was the coach.
  const veteran = { ...player, addressLabels: [on(1, true), on(9, true)] };
  const formerPlayer = { dependants: {}, addressLabels: [on(1, false), on(9, true)] };
  const formerCoach = { dependants: {}, addressLabels: [on(2, true), on(9, false)] };
  // Only the keys matter here: teams 1 and 2 are current, and team 9 is not.
  const labels = () => new Map([1, 2].map((id) => [id, {}]));
  const squadsFor = (ticked: object[]) => {
    const page = createEnvironmentInjector(
      [
        SquadsService,
        {
          provide: MembersTableService,
          useValue: { selectedUsers: () => ticked, contactLabelsById: labels },
        },
      ],
      TestBed.inject(EnvironmentInjector),
    );
    return page.get(SquadsService);
  };
  const asked = async (...ticked: object[]) => {
    await squadsFor(ticked).addSelectedToTeam({ contactLabelId: 3, name: 'Otters' } as ContactLabel, false);
    return confirm.mock.calls.at(-1)?.[1];
  };
  const askedToRemove = async (...ticked: object[]) => {
    await squadsFor(ticked).removeSelectedFromTeam({ contactLabelId: 1, name: 'Herons' } as ContactLabel);
    return confirm.mock.calls.at(-1)?.[1];
  };
  // The copy is a separate object, so it counts as a second player. Both play on team 1, which the
  // coach only manages, so he is left out.
  expect(await asked(player, { ...player }, coach)).toBe('squads.add.question squads.managersLeftOut');
  expect(await asked(player, playingCoach)).toBe('squads.add.question');
  // Nobody else is selected, so no team is being moved and he is added like any other member.
  expect(await asked(coach)).toBe('squads.add.question');
  // If team 9 counted, the shared player role there would make this coach a player, and he would
  // be added.
  expect(await asked(veteran, formerPlayer)).toBe('squads.add.question squads.managersLeftOut');
  // Here the only manager role is in team 9. If that counted, this member would be left out.
  expect(await asked(veteran, formerCoach)).toBe('squads.add.question');
  expect(await askedToRemove(player, coach)).toContain('squads.managersStay');
  expect(await askedToRemove(player, playingCoach)).not.toContain('squads.managersStay');
  expect(await askedToRemove(coach)).not.toContain('squads.managersStay');

  const coaches = { contactLabelId: 4, name: 'Coaches', displayManagement: true } as ContactLabel;
  // In a management group the check for managers is skipped, so the coach is added together with
  // the player.
  await squadsFor([player, coach]).addSelectedToTeam(coaches, false);
  expect(confirm.mock.calls.at(-1)?.[1]).toBe('squads.add.question');
});

it('says that a guardian stays connected to the team, unless the child is removed, too', async () => {
  vi.useFakeTimers();
  const { world, enter } = await signIn('Gwenllian Prys-Abercrombie');
  const book = TestBed.inject(AddressBookService);
  enter('saltmarsh');
  await vi.advanceTimersByTimeAsync(6000);
  const confirm = vi.spyOn(TestBed.inject(AlertsService), 'confirm').mockResolvedValue(false);
  const [father, child] = ['Tadhg Hughes', 'Rafa Hughes'].map((name) =>
    book.getContactSync(world.personNamed(name).userAccountId)!,
  );
  // Taken from the child's own roles. The father needs a live role in this team too, or he would
  // be filtered out before the notes are counted.
  const { contactLabelId } = child!.addressLabels[0]!;
  const questionFor = async (selectedMembers: object[]) => {
    const table = { selectedUsers: () => selectedMembers, contactLabelsById: () => new Map() };
    const page = createEnvironmentInjector(
      [SquadsService, { provide: MembersTableService, useValue: table }],
      TestBed.inject(EnvironmentInjector),
    );
    await page.get(SquadsService).removeSelectedFromTeam({ contactLabelId, name: 'Sprats' } as ContactLabel);
    return confirm.mock.calls.at(-1)?.[1];
  };
  // The child is still in the team and isn't being removed, so the father counts as connected.
  // With both selected, the child is among the removed ids and the count drops to 0. The empty
  // label map also adds the note about a last team, so only a part of the text is compared.
  expect(await questionFor([father!])).toContain('squads.guardiansStay');
  expect(await questionFor([father!, child!])).not.toContain('squads.guardiansStay');
});
