/*
 * Checks the way from a chosen role to stored rights, and from there to what a person sees.
 * Choices become access records, `adminRights` turns these into flags, and the flags decide which
 * tools appear. Most tests call plain functions with partial records cast to the full types; the
 * one for `AdminRightsService` replaces its two services with fixed observables.
 */
import { TestBed } from '@angular/core/testing';
import { ContactLabelService } from '@app/contacts/data/contact-label.service';
import { UserAccountService } from '@app/session/data/user-account.service';
import type { ClubAccesses, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { firstValueFrom, of } from 'rxjs';
import { expect, it } from 'vitest';
import { adminRights, AdminRightsService } from './admin-rights.service';
import { accessesOf, choiceOf, type RoleChoice } from './club-roles';
import { clubTools, opensPeople } from './club-tools';

/**
 * The given fields come last, so they replace the defaults.
 */
const choice = (more: Partial<RoleChoice>): RoleChoice => ({
  ...{ title: '', socialMedia: false, manages: false },
  ...more,
});

it('makes a record of rights that says no more than what was chosen', () => {
  expect(accessesOf(choice({}))).toEqual({ access: { socialMedia: false } });
  const comms = { specialRole: 'commsOfficer', fixtureRole: 'clubFixtures' } as const;
  // The role of communications officer brings `clubFixturesReadOnly` with it, so choosing
  // `clubFixtures` has to switch that off.
  expect(accessesOf(choice(comms)).access).toMatchObject({ clubFixtures: true, clubFixturesReadOnly: false });
  expect(accessesOf(choice({ specialRole: 'brivelAdmin' })).roleRef).toBe('');
  const officer = { specialRole: 'safeGuarding', manages: true } as const;
  // Managing a team doesn't lift `noTeamAdmin` by itself. It takes a fixture role as well, as the
  // next line shows.
  expect(accessesOf(choice(officer)).access?.noTeamAdmin).toBe(true);
  expect(accessesOf(choice({ ...officer, fixtureRole: 'readOnlyFixtures' })).access?.noTeamAdmin).toBe(false);
  // What is saved is what is shown the next time.
  for (const specialRole of ['treasurer', 'commsOfficer', 'brivelAdmin'] as const) {
    // The second argument says that the member is an administrator. The treasurer still isn't read
    // back as `brivelAdmin`, because that role sets `noClubAdmin`.
    expect(choiceOf(accessesOf(choice({ specialRole, title: 'Jo' })), true)).toMatchObject({
      ...{ specialRole, title: 'Jo' },
    });
  }
});

it('knows who keeps the books of a section before the address book is there', async () => {
  const juniors = { contactLabelId: 5, displayAddressBook: true, deletedDate: -1, archiveSeasonId: -1 };
  const rightsOf = (name: string) => {
    const place = { contactLabelId: 5, deletedTimestamp: -1, clubRole: { name } };
    const user = { address: { addressBookId: 4 }, addressLabels: [place] };
    // Both address book ids must be 4. If they differed, `rights` would complete without a value
    // and `firstValueFrom` would reject.
    const account = { currentUser: of(user), clubService: { currentClub: of({ addressBookId: 4 }) } };
    // No managed teams are returned, so the result depends on the person's own labels alone.
    const labels = { currentContactLabels: of([juniors]), getTeamsIManage: () => of([]) };
    // The reset is needed because this function runs twice, and a test module can't be configured
    // again once something was injected from it.
    TestBed.resetTestingModule().configureTestingModule({
      providers: [
        { provide: UserAccountService, useValue: account },
        { provide: ContactLabelService, useValue: labels },
      ],
    });
    return firstValueFrom(TestBed.inject(AdminRightsService).rights);
  };
  expect(await rightsOf('Treasurer')).toMatchObject({ isSectionTreasurer: true });
  expect(await rightsOf('Player')).toMatchObject({ isSectionTreasurer: false });
});

it('explains the tools for people to who has few others', () => {
  const opens = (user: Partial<CurrentUser>) => opensPeople(adminRights(user as CurrentUser, [], false));
  const officer = (specialRole: 'safeGuarding' | 'treasurer') => ({
    voucherAdministrator: true,
    address: { clubAccesses: accessesOf(choice({ specialRole })) as ClubAccesses } as CurrentUser['address'],
  });
  // An administrator without a special role has no `noClubAdmin`, unlike the two officers below.
  expect(opens({ voucherAdministrator: true })).toBe(false);
  expect(opens(officer('treasurer'))).toBe(false);
  expect(opens(officer('safeGuarding'))).toBe(true);
  expect(opens({})).toBe(true);
});

it('shows each officer the tools for their post', () => {
  // Returns the names of the tools whose `shown` accepts the rights of this user and the labels
  // they manage.
  const tools = (user: Partial<CurrentUser>, managed: Partial<ContactLabel>[] = []) => {
    const rights = adminRights(user as CurrentUser, managed as ContactLabel[], false);
    return clubTools.filter((tool) => tool.shown(rights)).map(({ name }) => name);
  };
  const officer = (specialRole: 'safeGuarding' | 'treasurer') => ({
    voucherAdministrator: true,
    address: { clubAccesses: accessesOf(choice({ specialRole })) as ClubAccesses } as CurrentUser['address'],
  });
  const guard = tools(officer('safeGuarding'));
  expect(guard).toEqual(expect.arrayContaining(['membersCenter', 'notifications', 'pages']));
  expect(guard).not.toEqual(expect.arrayContaining(['clubRoles']));
  expect(guard).not.toContain('paymentCenter');
  const treasurer = tools(officer('treasurer'));
  expect(treasurer).toEqual(expect.arrayContaining(['paymentCenter', 'products']));
  expect(treasurer).not.toContain('editTeams');
  // `displayAddressBook` is enough to make a section manager here, although the parent id 4 isn't
  // below 1.
  const section = [{ displayAddressBook: true, parentContactLabelId: 4, deletedDate: -1 }];
  expect(tools({}, section)).toEqual(
    expect.arrayContaining(['membersCenter', 'selectionManager', 'notifications', 'ticker', 'fixtures']),
  );
  // The user is empty, so `clubAdmin` is false and the tools above come from the managed section
  // alone.
  expect(tools({}, section)).not.toContain('editClubDetails');
});
