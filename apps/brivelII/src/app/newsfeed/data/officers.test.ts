/*
 * Builds one small club and checks which administrators are chosen when a post by each of its
 * members is reported, first with two administrators and then with one.
 */
import type { Contact } from '@common/wire/contacts';
import { expect, it } from 'vitest';
import { officersForReport } from './officers';

const addressBookId = 7;
const child = 5;

/**
 * The cast hides missing fields from the compiler, so a field that `officersForReport` newly reads
 * must be added here, too.
 */
function member(userAccountId: number, { roleRef = '', isAdministrator = false, childIds = [] as number[] }) {
  const relations = childIds.map((id) => [id, { userAccountId: id, guardian: true }]);
  return {
    userAccountId,
    addressBookId,
    voucherAdministrator: isAdministrator,
    deleted: -1,
    address: { clubAccesses: { roleRef }, deleted: -1 },
    dependants: { [addressBookId]: Object.fromEntries(relations) },
  } as unknown as Contact;
}

it('doesn’t report a post to its author or their family', () => {
  const [welfareOfficer, administrator, father, other] = [1, 2, 3, 4];
  const members = [
    member(welfareOfficer, { roleRef: 'safeGuarding', isAdministrator: true, childIds: [child] }),
    member(administrator, { isAdministrator: true }),
    member(father, { childIds: [child] }),
    member(child, {}),
    member(other, {}),
  ];
  const readersOfReport = (userAccountId: number, clubMembers = members) =>
    officersForReport({ userAccountId }, clubMembers).map((officer) => officer.userAccountId);
  // Both administrators qualify here, and the safeguarding role narrows them to one.
  expect(readersOfReport(other)).toEqual([welfareOfficer]);
  // The father isn't the officer's dependant: they count as family because both are guardians of
  // member 5.
  for (const author of [welfareOfficer, child, father]) {
    expect(readersOfReport(author)).toEqual([administrator]);
  }

  const withOneAdministrator = members.filter(({ userAccountId }) => userAccountId !== administrator);
  // Excluding family would leave nobody, so the child's own guardian decides.
  expect(readersOfReport(child, withOneAdministrator)).toEqual([welfareOfficer]);
  // The author stays excluded even if that leaves no one.
  expect(readersOfReport(welfareOfficer, withOneAdministrator)).toEqual([]);
});
