/*
 * Follows a member's role from the administrator's choice to the tools that it opens.
 * `clubAccessesFor` turns a choice into saved rights, and `roleChoiceOf` must read the same choice
 * back from them. The later tests put such rights into a partial user, and `rightsOf` combines
 * them with the club's labels to decide which tools are available. The tests share only the
 * `choice` helper, so their order doesn't matter.
 */
import { clubTools, startsWithPeopleTools } from '@app/home/data/club-tools';
import { rightsOf } from '@common/rights';
import type { AddressLabel, ClubAccesses, ContactLabel } from '@common/wire/contacts';
import type { CurrentUser } from '@common/wire/session';
import { expect, it } from 'vitest';
import { clubAccessesFor, roleChoiceOf, type RoleChoice } from './club-roles';

/**
 * By default there is no special role and no fixture role. `more` is spread last, so it overrides
 * these values.
 */
const choice = (more: Partial<RoleChoice>): RoleChoice => ({
  title: '',
  socialMedia: false,
  manages: false,
  ...more,
});

it('gives a member only the rights that belong to the chosen role', () => {
  expect(clubAccessesFor(choice({}))).toEqual({ access: { socialMedia: false } });
  const comms = { specialRole: 'commsOfficer', fixtureRole: 'clubFixtures' } as const;
  // The role of `commsOfficer` brings `clubFixturesReadOnly: true`. Choosing `clubFixtures` must
  // turn that off, since a member has only one of the two rights.
  expect(clubAccessesFor(choice(comms)).access).toMatchObject({
    clubFixtures: true,
    clubFixturesReadOnly: false,
  });
  expect(clubAccessesFor(choice({ specialRole: 'brivelAdmin' })).roleRef).toBe('');
  const officer = { specialRole: 'safeGuarding', manages: true } as const;
  // Managing a team isn't enough to lift `noTeamAdmin`. It becomes false only when a fixture role
  // is chosen too, as in the next check.
  expect(clubAccessesFor(choice(officer)).access?.noTeamAdmin).toBe(true);
  expect(clubAccessesFor(choice({ ...officer, fixtureRole: 'readOnlyFixtures' })).access?.noTeamAdmin).toBe(
    false,
  );
  // The form shows a saved role in the same way.
  for (const specialRole of ['treasurer', 'commsOfficer', 'brivelAdmin'] as const) {
    // All three are read back as administrators. The treasurer and the `commsOfficer` keep their
    // own role because their rights include `noClubAdmin: true`, while `brivelAdmin` has it as
    // false.
    expect(
      roleChoiceOf(clubAccessesFor(choice({ specialRole, title: 'Jo' })), { isAdministrator: true }),
    ).toMatchObject({
      specialRole,
      title: 'Jo',
    });
  }
});

it('treats the founder of a club as a full administrator, although they are also its treasurer', () => {
  // These rights lack `noClubAdmin`, which `clubAccessesFor` would set for a chosen treasurer.
  // That is the only thing that tells the two apart.
  const founder: ClubAccesses = { title: 'Treasurer', roleRef: 'treasurer', access: { isTreasurer: true } };
  expect(roleChoiceOf(founder, { isAdministrator: true }).specialRole).toBe('brivelAdmin');
  expect(roleChoiceOf(founder, { isAdministrator: false }).specialRole).toBe('treasurer');
});

it('explains the tools for people to officers who have few others', () => {
  const opens = (user: Partial<CurrentUser>) => startsWithPeopleTools(rightsOf(user, []));
  const officer = (specialRole: 'safeGuarding' | 'treasurer') => ({
    voucherAdministrator: true,
    address: {
      clubAccesses: clubAccessesFor(choice({ specialRole })) as ClubAccesses,
    } as CurrentUser['address'],
  });
  expect(opens({ voucherAdministrator: true })).toBe(false);
  expect(opens(officer('treasurer'))).toBe(false);
  expect(opens(officer('safeGuarding'))).toBe(true);
  expect(opens({})).toBe(true);
});

it('shows each officer the tools for their role', () => {
  const tools = (user: Partial<CurrentUser>, labels: Partial<ContactLabel>[] = []) => {
    // Without labels, an officer's tools can't come from a team, so they depend on the role alone.
    const rights = rightsOf(user, labels as ContactLabel[]);
    return clubTools.filter((tool) => tool.isAvailable(rights)).map(({ name }) => name);
  };
  const officer = (specialRole: 'safeGuarding' | 'treasurer') => ({
    voucherAdministrator: true,
    address: {
      clubAccesses: clubAccessesFor(choice({ specialRole })) as ClubAccesses,
    } as CurrentUser['address'],
  });
  const guard = tools(officer('safeGuarding'));
  // `arrayContaining` ignores order and accepts further tools, so adding a tool doesn't break this
  // check.
  expect(guard).toEqual(expect.arrayContaining(['membersCenter', 'notifications', 'pages']));
  expect(guard).not.toEqual(expect.arrayContaining(['clubRoles']));
  expect(guard).not.toContain('paymentCenter');
  const treasurer = tools(officer('treasurer'));
  expect(treasurer).toEqual(expect.arrayContaining(['paymentCenter', 'products']));
  expect(treasurer).not.toContain('editTeams');
  // The role below refers to this section by the id 5. The chair has no `clubAccesses` and isn't
  // marked as an administrator, so the tools must come from managing the section.
  const section = [{ contactLabelId: 5, displayAddressBook: true, parentContactLabelId: 4, deletedDate: -1 }];
  const leads = { contactLabelId: 5, deletedTimestamp: -1, clubRole: { name: 'Chair', isManager: true } };
  const chair = { addressLabels: [leads as AddressLabel] };
  expect(tools(chair, section)).toEqual(
    expect.arrayContaining(['membersCenter', 'selectionManager', 'notifications', 'ticker', 'fixtures']),
  );
  expect(tools(chair, section)).not.toContain('editClubDetails');
});
